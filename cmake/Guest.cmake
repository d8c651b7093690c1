# Programs for the guest, made from our own C sources, and their translation.

set(guest_crt ${CMAKE_SOURCE_DIR}/sample/crt)
set(guest_compiler clang --target=i686-pc-windows-msvc -march=i486 -mno-sse)
set(guest_c -std=c11 -ffreestanding -O2 -Wall -Wextra -Werror)
# These export their functions by decorated names, such as _BinkOpen@8.
set(guest_decorated_libraries binkw32 mss32)

# kestrune_guest_program(NAME SOURCES...): builds NAME.exe, whose entry point is the function `start`,
# in the current binary folder. The file NAME.def lists what a library NAME.dll has; all those under
# sample/ and in the current folder are there to be imported from.
function(kestrune_guest_program name)
  set(folder ${CMAKE_CURRENT_BINARY_DIR}/${name}.dir)
  file(GLOB crt CONFIGURE_DEPENDS ${guest_crt}/*.c ${guest_crt}/*.s)
  file(GLOB libraries CONFIGURE_DEPENDS ${guest_crt}/*.def ${CMAKE_CURRENT_SOURCE_DIR}/*.def)
  file(MAKE_DIRECTORY ${folder})

  set(linked)
  foreach(source ${ARGN} ${crt})
    cmake_path(ABSOLUTE_PATH source)
    cmake_path(GET source FILENAME file)
    cmake_path(GET source PARENT_PATH source_folder)
    set(object ${folder}/${file}.obj)
    if(source MATCHES "\\.rc$")
      set(resources ${folder}/${file}.res)
      # A full path can look like an option: /check/main.rc is read as /c.
      add_custom_command(
        OUTPUT ${resources}
        COMMAND llvm-rc /no-preprocess /FO ${resources} ${file}
        WORKING_DIRECTORY ${source_folder}
        DEPENDS ${source}
        COMMENT "Compiling ${file} for the guest"
        VERBATIM)
      list(APPEND linked ${resources})
      continue()
    endif()
    # Assembling writes no list of dependencies. To wait for one would repeat it in every build, and
    # the translation after it.
    set(options)
    set(depfile)
    if(NOT source MATCHES "\\.s$")
      set(options -I${CMAKE_SOURCE_DIR}/sample -I${CMAKE_CURRENT_SOURCE_DIR} -MD -MF ${object}.d
                  ${guest_c})
      set(depfile DEPFILE ${object}.d)
    endif()
    add_custom_command(
      OUTPUT ${object}
      COMMAND ${guest_compiler} ${options} -c ${source} -o ${object}
      DEPENDS ${source}
      ${depfile}
      COMMENT "Compiling ${file} for the guest"
      VERBATIM)
    list(APPEND linked ${object})
  endforeach()

  foreach(library ${libraries})
    cmake_path(GET library STEM stem)
    set(import ${folder}/${stem}.lib)
    set(list_imports llvm-dlltool -m i386 -k -d ${library} -l ${import})
    if(stem IN_LIST guest_decorated_libraries)
      set(list_imports lld-link /nologo /machine:x86 /def:${library} /out:${import})
    endif()
    add_custom_command(
      OUTPUT ${import}
      COMMAND ${list_imports}
      DEPENDS ${library}
      COMMENT "Listing the imports of ${stem}.dll"
      VERBATIM)
    list(APPEND linked ${import})
  endforeach()

  # The linker, too, could read a full path as an option.
  set(linked_names)
  foreach(input ${linked})
    cmake_path(GET input FILENAME file)
    list(APPEND linked_names ${file})
  endforeach()

  # The translator wants relocations and symbols. /Brepro leaves the time of the build out.
  add_custom_command(
    OUTPUT ${name}.exe
    COMMAND lld-link /nologo /out:../${name}.exe /entry:start /subsystem:windows /base:0x400000
            /fixed:no /dynamicbase:no /safeseh:no /debug:symtab /Brepro ${linked_names}
    WORKING_DIRECTORY ${folder}
    DEPENDS ${linked}
    COMMENT "Linking ${name}.exe"
    VERBATIM)
endfunction()

# kestrune_translated_units(LIBRARY UNITS...): an object library of generated units. From any other
# kind the linker would drop the table, which nobody asks for by name.
function(kestrune_translated_units library)
  add_library(${library} OBJECT ${ARGN})
  target_include_directories(${library} PRIVATE ${CMAKE_SOURCE_DIR}/src)
  target_link_libraries(${library} PRIVATE kestrune_translated_form)
  # They only ever become part of a program, and reach its globals more quickly for it. Sanitizers would
  # keep jumps between them from being host tail calls.
  # Names and lines are all the debug information they get. The full one is 25 times as large as the code,
  # which for a game is more than 100 MB.
  target_compile_options(${library} PRIVATE -fPIE -fno-sanitize=all -g1)
endfunction()

# kestrune_translate(LIBRARY NAME): the object library of NAME.exe's translated functions.
function(kestrune_translate library name)
  set(folder ${CMAKE_CURRENT_BINARY_DIR}/${name}.gen)
  set(units ${folder}/lifted_table.cpp)
  foreach(unit RANGE 7)
    list(APPEND units ${folder}/gen_00${unit}.cpp)
  endforeach()
  add_custom_command(
    OUTPUT ${units}
    COMMAND translate ${name}.exe ${folder}
    DEPENDS translate ${CMAKE_CURRENT_BINARY_DIR}/${name}.exe
    COMMENT "Translating ${name}.exe"
    VERBATIM)
  kestrune_translated_units(${library} ${units})
endfunction()
