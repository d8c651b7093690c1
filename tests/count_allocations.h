// Counts what each thread allocates, by replacing operator new. So only one file of a program may
// include this, and the sanitizers see less in that program.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <new>

namespace recomp::test {

inline thread_local int64_t t_allocations = 0;

}  // namespace recomp::test

[[gnu::noinline]] void* operator new(size_t size) {
  ++recomp::test::t_allocations;
  if (void* block = std::malloc(size)) return block;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* block) noexcept {
  std::free(block);
}
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept {
  std::free(block);
}
