// The guest's heaps by handle, and the process heap for everything that host code hands to the
// guest.
#pragma once

#include <cstdint>

#include "runtime/guest.h"

namespace recomp {

class GuestHeap;

// The live heap with that handle, or null.
GuestHeap* FindHeap(gaddr handle);

// Makes a heap and enters it in the table; null when there is no memory for it.
GuestHeap* NewHeap(uint32_t initial_size, uint32_t maximum_size);

gaddr HeapAllocProcess(uint64_t size, bool zero);  // 0 when nothing can be had
bool HeapFreeProcess(gaddr address);               // false when no block starts there
gaddr HeapReAllocProcess(gaddr address, uint64_t size);
uint64_t HeapSizeProcess(gaddr address);

}  // namespace recomp
