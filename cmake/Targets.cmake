# kestrune_folder([REGISTERS] [LAYERS FOLDERS...] [USES FOLDERS...] [LIBS ...]): the library
# kestrune_NAME of all sources in and below the current folder, src/NAME. It may include the folders that
# it USES and no others, which the test Tree.FoldersIncludeOnlyWhatTheyUse checks.
# LAYERS: the folders in it from the ground up. Each may include only those before it, and the files
# beside them, which include none of them.
# REGISTERS: its units announce themselves through static objects. From an archive the linker would
# silently drop those that nobody asks for by name, so whoever uses the folder gets all of them.
# `folder` names the target that compiles, for whatever else it needs.
function(kestrune_folder)
  cmake_parse_arguments(arg "REGISTERS" "" "LAYERS;USES;LIBS" ${ARGN})
  cmake_path(GET CMAKE_CURRENT_SOURCE_DIR FILENAME name)
  set(library kestrune_${name})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
  if(arg_REGISTERS)
    set(compiled ${library}_objects)
    add_library(${compiled} OBJECT ${sources})
    add_library(${library} INTERFACE)
    target_link_libraries(${library} INTERFACE ${compiled} $<TARGET_OBJECTS:${compiled}>)
  else()
    set(compiled ${library})
    add_library(${compiled} STATIC ${sources})
  endif()
  string(REPLACE ";" "," rules "${name}=${arg_USES}=${arg_LAYERS}")
  set_property(GLOBAL APPEND PROPERTY KESTRUNE_FOLDERS ${rules})
  list(TRANSFORM arg_USES PREPEND kestrune_)
  target_link_libraries(${compiled} PUBLIC ${arg_USES} ${arg_LIBS})
  set(folder ${compiled} PARENT_SCOPE)
endfunction()

# kestrune_embed(OUT SCRIPT PATTERN): compiles data files into the current folder's library. SCRIPT gets
# the FILES that match PATTERN and writes OUT, which is a source file or one that a source includes.
function(kestrune_embed out script pattern)
  set(out ${CMAKE_CURRENT_BINARY_DIR}/${out})
  file(GLOB files CONFIGURE_DEPENDS ${pattern})
  add_custom_command(
    OUTPUT ${out}
    COMMAND ${CMAKE_COMMAND} -DOUT=${out} "-DFILES=${files}" -P ${CMAKE_CURRENT_SOURCE_DIR}/${script}
    DEPENDS ${script} ${files}
    VERBATIM)
  target_sources(${folder} PRIVATE ${out})
endfunction()

# kestrune_test(NAME SOURCES... [LIBS ...]): a GoogleTest program whose cases CTest runs one by one.
function(kestrune_test name)
  cmake_parse_arguments(arg "" "" "LIBS" ${ARGN})
  add_executable(${name} ${arg_UNPARSED_ARGUMENTS})
  target_link_libraries(${name} PRIVATE ${arg_LIBS} GTest::gtest GTest::gtest_main)
  gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST NO_PRETTY_VALUES)
endfunction()

# kestrune_bench(NAME SOURCES... [LIBS ...]): a Google Benchmark program, run by hand.
function(kestrune_bench name)
  cmake_parse_arguments(arg "" "" "LIBS" ${ARGN})
  add_executable(${name} ${arg_UNPARSED_ARGUMENTS})
  target_link_libraries(${name} PRIVATE ${arg_LIBS} benchmark::benchmark benchmark::benchmark_main)
endfunction()

# kestrune_fuzz(NAME SOURCES... [SEEDED] [LIBS ...]): a libFuzzer program, built by the preset "fuzz"
# and run by hand. SEEDED: it brings sound inputs of its own (tests/mutate.h) to start from, and the
# other presets make a test of it that feeds it some thousands of damaged ones.
add_custom_target(fuzzers)
function(kestrune_fuzz name)
  cmake_parse_arguments(arg "SEEDED" "" "LIBS" ${ARGN})
  if(KESTRUNE_SANITIZE MATCHES fuzzer)
    add_executable(${name} ${arg_UNPARSED_ARGUMENTS})
    target_link_options(${name} PRIVATE -fsanitize=fuzzer)
    target_link_libraries(${name} PRIVATE atomic)  # clang calls it for an atomic pair of numbers
    add_dependencies(fuzzers ${name})
    if(arg_SEEDED)
      target_sources(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests/seed_corpus.cpp)
    endif()
  elseif(arg_SEEDED)
    add_executable(${name} ${arg_UNPARSED_ARGUMENTS} ${CMAKE_SOURCE_DIR}/tests/mutate.cpp)
    add_test(NAME ${name} COMMAND ${name})
  else()
    return()
  endif()
  target_link_libraries(${name} PRIVATE ${arg_LIBS})
endfunction()

# kestrune_subdirectories([FIRST...]): adds these folders, then all others that have a CMakeLists.txt.
function(kestrune_subdirectories)
  file(GLOB lists CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} */CMakeLists.txt)
  list(TRANSFORM lists REPLACE "/CMakeLists.txt" "")
  set(folders ${ARGN} ${lists})
  list(REMOVE_DUPLICATES folders)
  foreach(folder ${folders})
    add_subdirectory(${folder})
  endforeach()
endfunction()
