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

# kestrune_fuzz(NAME SOURCE [LIBS ...]): a libFuzzer program, built by the preset "fuzz" alone and
# run by hand.
function(kestrune_fuzz name)
  cmake_parse_arguments(arg "" "" "LIBS" ${ARGN})
  if(NOT KESTRUNE_SANITIZE MATCHES fuzzer)
    return()
  endif()
  add_executable(${name} ${arg_UNPARSED_ARGUMENTS})
  target_link_libraries(${name} PRIVATE ${arg_LIBS})
  target_link_options(${name} PRIVATE -fsanitize=fuzzer)
endfunction()
