// The guest's heaps by handle, and the process heap for everything that host code hands to the
// guest.
#pragma once

#include <cstdint>
#include <memory>

#include "runtime/guest.h"

namespace recomp {

class GuestHeap;

// The live heap with that handle, or null. A heap that the guest destroys meanwhile stays usable
// until its last user lets go.
std::shared_ptr<GuestHeap> FindHeap(gaddr handle);

// Makes the process heap; its handle, or 0 when there is no memory for it.
gaddr CreateProcessHeap();

gaddr HeapAllocProcess(uint64_t size, bool zero);  // 0 when nothing can be had
gaddr MustAllocProcess(uint64_t size, bool zero);  // ends the program instead
bool HeapFreeProcess(gaddr address);               // false when no block starts there
gaddr HeapReAllocProcess(gaddr address, uint64_t size);
uint64_t HeapSizeProcess(gaddr address);

}  // namespace recomp
