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
# and run by hand. SEEDED: it brings sound inputs of its own (tests/mutate.h), and the other presets
# make a test of it that feeds it some thousands of damaged ones.
function(kestrune_fuzz name)
  cmake_parse_arguments(arg "SEEDED" "" "LIBS" ${ARGN})
  if(KESTRUNE_SANITIZE MATCHES fuzzer)
    add_executable(${name} ${arg_UNPARSED_ARGUMENTS})
    target_link_options(${name} PRIVATE -fsanitize=fuzzer)
  elseif(arg_SEEDED)
    add_executable(${name} ${arg_UNPARSED_ARGUMENTS} ${CMAKE_SOURCE_DIR}/tests/mutate.cpp)
    add_test(NAME ${name} COMMAND ${name})
  else()
    return()
  endif()
  target_link_libraries(${name} PRIVATE ${arg_LIBS})
endfunction()
