// The guest's heaps: the process heap, on which lies everything that host code hands to the guest,
// and those that the guest makes.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "runtime/memory/guest.h"

namespace recomp {

class GuestHeap;

// Makes the process heap; its handle, or 0 when there is no memory for it.
gaddr CreateProcessHeap();

gaddr HeapAllocProcess(uint64_t size, bool zero);  // 0 when nothing can be had
gaddr MustAllocProcess(uint64_t size, bool zero);  // ends the program instead
bool HeapFreeProcess(gaddr address);               // false when no block starts there
gaddr HeapReAllocProcess(gaddr address, uint64_t size);
uint64_t HeapSizeProcess(gaddr address);

// Owns a block of the process heap until the end of the scope; 0 is none.
class ScopedHeapBlock {
 public:
  explicit ScopedHeapBlock(gaddr address) : address_(address) {}
  ~ScopedHeapBlock() { HeapFreeProcess(address_); }
  ScopedHeapBlock(const ScopedHeapBlock&) = delete;
  ScopedHeapBlock& operator=(const ScopedHeapBlock&) = delete;

  gaddr address() const { return address_; }

 private:
  const gaddr address_;
};

// Such a block with a text in it, for a guest callback.
class ScopedGuestText : public ScopedHeapBlock {
 public:
  explicit ScopedGuestText(std::string_view text);
};

// A further heap; null when there is no memory for it.
std::shared_ptr<GuestHeap> NewHeap(uint32_t initial_size, uint32_t maximum_size);
bool DestroyHeap(gaddr handle);  // false when there is no such heap

// The live heap with that handle, or null. A heap that the guest destroys meanwhile stays usable
// until its last user lets go.
std::shared_ptr<GuestHeap> FindHeap(gaddr handle);

}  // namespace recomp
