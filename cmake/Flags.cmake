# The build's contracts. Each flag here is relied on by code; none is a matter of taste.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)

set(KESTRUNE_SANITIZE "" CACHE STRING "Sanitizers to build with, as -fsanitize takes them")

# Generated maps and the x87 unit promise the same bits from every build: no fused
# multiply-add that the source does not ask for, and none of -ffast-math's liberties.
add_compile_options(-fno-fast-math -ffp-contract=off)
add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-Wall> $<$<COMPILE_LANGUAGE:CXX>:-Wextra>
                    $<$<COMPILE_LANGUAGE:CXX>:-Werror>)
# Designated initialisers leave fields out on purpose.
add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-Wno-missing-field-initializers>)

if(KESTRUNE_SANITIZE)
  add_compile_options(-fsanitize=${KESTRUNE_SANITIZE} -fno-sanitize-recover=all
                      -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${KESTRUNE_SANITIZE})
  # Part of every program.
  add_library(foreign_reports OBJECT ${CMAKE_SOURCE_DIR}/tests/foreign_reports.cpp)
  link_libraries($<TARGET_OBJECTS:foreign_reports>)
endif()

# For every unit that touches guest memory the way translated functions do.
# -fnon-call-exceptions: a guest exception raised by a faulting load or store unwinds from that
#   very instruction; without it the handler of the same function is skipped.
# -fno-strict-aliasing: guest memory holds whatever the guest last wrote there.
# -O2 in every preset: jumps between guest functions are host tail calls only when optimised,
#   and a guest loop made of jumps would otherwise use up the host stack.
add_library(kestrune_translated_form INTERFACE)
target_compile_options(kestrune_translated_form INTERFACE -O2 -fnon-call-exceptions
                                                          -fno-strict-aliasing)
