// A guest's address space without a guest process.
#pragma once

#include <stdexcept>

#include "runtime/memory/guest_alloc.h"
#include "runtime/memory/guest_memory.h"

namespace recomp::test {

struct Arena {
  Arena() {
    if (!memory.Reserve(32)) throw std::runtime_error("no guest arena");
    g_guest_base = memory.base();
    allocator.Init(memory, 0x10000, 0x7F000000);
  }
  ~Arena() { g_guest_base = nullptr; }

  GuestMemory memory;
  GuestAllocator allocator;
};

}  // namespace recomp::test
