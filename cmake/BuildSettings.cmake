# What whoever builds Kestrune decides. The code reads it from src/port/build_settings.h.

set(KESTRUNE_TRANSLATIONS_URL "https://kestrune.invalid/translations"
    CACHE STRING "The repository whose releases have languages.json and the packs; without a final slash")
set(KESTRUNE_REPOSITORY_URL "https://kestrune.invalid/kestrune"
    CACHE STRING "The web page of the program's repository; without a final slash")
set(KESTRUNE_REPOSITORY_API_URL "https://kestrune.invalid/repos/kestrune"
    CACHE STRING "The same repository in its host's release interface; without a final slash")
set(KESTRUNE_SUPPORT_URL "https://kestrune.invalid/support"
    CACHE STRING "The page that the menu's icon for supporting the project opens")
set(KESTRUNE_PACKS "" CACHE STRING
    "The packs of ru and uk, from the releases that languages.cpp names: a list of CODE:SHA256:SIZE")
set(KESTRUNE_TRANSLATION "" CACHE PATH "Folder of the generated units of another game's translation")
set(KESTRUNE_GAME_DIGESTS "" CACHE STRING
    "SHA-256 digests of the executables that KESTRUNE_TRANSLATION fits; none accepts any")

# kestrune_build_settings(TARGET): compiles build_settings.cpp.in of the current folder into it.
function(kestrune_build_settings target)
  string(REPEAT "[0-9a-f]" 64 digest)
  set(packs)
  foreach(pack ${KESTRUNE_PACKS})
    if(NOT pack MATCHES "^([a-z-]+):(${digest}):([0-9]+)$")
      message(FATAL_ERROR "KESTRUNE_PACKS: ${pack} is not CODE:SHA256:SIZE.")
    endif()
    string(APPEND packs "{\"${CMAKE_MATCH_1}\", {\"${CMAKE_MATCH_2}\", ${CMAKE_MATCH_3}}}, ")
  endforeach()
  configure_file(build_settings.cpp.in build_settings.cpp @ONLY)

  set(list ${CMAKE_CURRENT_BINARY_DIR}/game_digests.inc)
  if(KESTRUNE_TRANSLATION)
    set(digests ${KESTRUNE_GAME_DIGESTS})
    list(FILTER digests EXCLUDE REGEX "^${digest}$")
    if(digests)
      message(FATAL_ERROR "KESTRUNE_GAME_DIGESTS: ${digests} is not a SHA-256 digest in lower case.")
    endif()
    list(TRANSFORM KESTRUNE_GAME_DIGESTS REPLACE "(.+)" "\"\\1\"," OUTPUT_VARIABLE digests)
    string(REPLACE ";" "\n" digests "${digests}")
    file(CONFIGURE OUTPUT ${list} CONTENT "${digests}\n")
  else()
    # The sample title's own is known only once that is built.
    set(sample ${CMAKE_BINARY_DIR}/sample/varnholt.exe)
    add_custom_command(
      OUTPUT ${list}
      COMMAND Python3::Interpreter -c
              "import hashlib, sys; print('\"%s\"' % hashlib.sha256(sys.stdin.buffer.read()).hexdigest())"
              < ${sample} > ${list}
      DEPENDS sample_title ${sample}
      VERBATIM)
  endif()
  target_sources(${target} PRIVATE ${CMAKE_CURRENT_BINARY_DIR}/build_settings.cpp ${list})
endfunction()
