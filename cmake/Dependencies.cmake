# Everything the build takes from outside. scripts/setup installs it.

find_package(Threads REQUIRED)
find_package(ZLIB REQUIRED)
if(BUILD_TESTING)
  include(GoogleTest)
  find_package(GTest REQUIRED)
  find_package(benchmark REQUIRED)
endif()
