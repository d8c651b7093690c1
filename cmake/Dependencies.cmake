# Everything the build takes from outside. scripts/setup installs it.

find_package(Threads REQUIRED)
find_package(ZLIB REQUIRED)
find_package(JPEG REQUIRED)
find_package(CURL 7.87 REQUIRED)
find_package(OpenSSL 3 REQUIRED)
find_package(Python3 REQUIRED COMPONENTS Interpreter)

# Where scripts/setup keeps what it builds from source.
if(NOT "$ENV{KESTRUNE_DEPS}" STREQUAL "")
  set(kestrune_deps $ENV{KESTRUNE_DEPS})
elseif(NOT "$ENV{XDG_CACHE_HOME}" STREQUAL "")
  set(kestrune_deps $ENV{XDG_CACHE_HOME}/kestrune)
else()
  set(kestrune_deps $ENV{HOME}/.cache/kestrune)
endif()

if(NOT EXISTS ${kestrune_deps}/softfloat-3e)
  message(FATAL_ERROR "Dependencies are missing: run scripts/setup first.")
endif()

# The library keeps its modes and flags for each thread. Its headers read the structures and
# variables wrongly unless they see the definitions that it was built with.
add_library(SoftFloat::SoftFloat STATIC IMPORTED)
set_target_properties(
  SoftFloat::SoftFloat
  PROPERTIES
    IMPORTED_LOCATION ${kestrune_deps}/softfloat-3e/lib/libsoftfloat.a
    INTERFACE_INCLUDE_DIRECTORIES ${kestrune_deps}/softfloat-3e/include
    INTERFACE_COMPILE_DEFINITIONS
    "THREAD_LOCAL=__thread;LITTLEENDIAN=1;SOFTFLOAT_FAST_INT64;SOFTFLOAT_ROUND_ODD")

find_package(SDL3 3.2 REQUIRED CONFIG HINTS ${kestrune_deps}/sdl3-3.2)
find_program(GLSLANG_VALIDATOR glslangValidator REQUIRED)

find_package(PkgConfig REQUIRED)
pkg_check_modules(FFmpeg REQUIRED IMPORTED_TARGET libavformat libavcodec>=59.24 libavutil libswscale)

if(BUILD_TESTING)
  include(GoogleTest)
  find_package(GTest REQUIRED)
  find_package(benchmark REQUIRED)
  find_package(Freetype REQUIRED)
  find_library(OSMESA_LIBRARY OSMesa REQUIRED)
endif()
