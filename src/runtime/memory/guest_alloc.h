// The guest's address-space reservations, and the heaps that take their segments from them.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "runtime/memory/guest_memory.h"

namespace recomp {

// Reservations start on 64 KiB boundaries and have whole 4 KiB pages, which are committed and
// decommitted one by one. Every operation is atomic.
class GuestAllocator {
 public:
  struct Region {
    gaddr base = 0;
    uint64_t size = 0;
  };

  // Hands out addresses in [lo, hi).
  void Init(GuestMemory& memory, gaddr lo, gaddr hi);
  // Records a range that something else occupies.
  void MarkReserved(gaddr va, uint64_t size);

  // At `va`, or with va 0 the lowest (top_down: the highest) gap that fits. 0 when there is none.
  gaddr Reserve(gaddr va, uint64_t size, bool top_down);
  // False, with nothing changed, when the range leaves its reservation or the host has no memory.
  bool Commit(gaddr va, uint64_t size, Prot prot);
  bool Decommit(gaddr va, uint64_t size);
  // Only the exact base of a reservation can be released.
  bool Release(gaddr va, bool zero);

  bool Find(gaddr va, Region& region) const;
  // How much is free from the page of `va` up; the caller knows that `va` itself is free.
  void FreeGap(gaddr va, gaddr& base, uint64_t& size) const;

 private:
  // Where a reservation can begin; 0 when it fits nowhere.
  gaddr FitAt(gaddr va, uint64_t size) const;
  gaddr FitLowest(uint64_t size) const;
  gaddr FitHighest(uint64_t size) const;
  void Record(gaddr base, uint64_t size);
  bool FindLocked(gaddr va, Region& region) const;
  bool HoldsRange(gaddr va, uint64_t size) const;

  GuestMemory* memory_ = nullptr;
  gaddr lo_ = 0;
  gaddr hi_ = 0;
  std::map<gaddr, uint64_t> regions_;  // size by base
  uint64_t reserved_ = 0;
  uint64_t reserved_peak_ = 0;  // when the log last told it
  mutable std::mutex mu_;
};

// Best-fit blocks in segments of 16 MiB. A larger block gets a segment of its own, which goes when
// the block is freed. Block headers live on the host only.
class GuestHeap {
 public:
  static constexpr uint64_t kNoBlock = ~uint64_t{0};

  // A heap with a maximum never grows beyond its first segment.
  GuestHeap(GuestAllocator& allocator, uint64_t initial_size, uint64_t maximum_size);
  ~GuestHeap();
  GuestHeap(const GuestHeap&) = delete;
  GuestHeap& operator=(const GuestHeap&) = delete;

  // The guest's handle of this heap; 0 when it got no memory.
  gaddr handle() const { return handle_; }

  gaddr Alloc(uint64_t size, bool zero);
  bool Free(gaddr address);
  gaddr ReAlloc(gaddr address, uint64_t size, bool zero, bool in_place_only);
  // The size that was asked for, or kNoBlock when no block starts there.
  uint64_t Size(gaddr address) const;

 private:
  struct Block;
  // Equal sizes stand in the order in which they became free.
  using FreeBlocks = std::multimap<uint64_t, Block*>;
  struct Block {
    gaddr address = 0;
    uint64_t size = 0;  // a multiple of 16
    uint64_t requested = 0;
    // The neighbours in the same segment. Two free blocks are never neighbours.
    Block* previous = nullptr;
    Block* next = nullptr;
    bool free = false;
    FreeBlocks::iterator place;  // of a free block
  };

  bool Grow(uint64_t need);
  bool HasOwnSegment(const Block& block) const;
  Block* FindUsed(gaddr address);
  gaddr AllocLocked(uint64_t requested, bool zero);
  void FreeLocked(Block& block);

  void EnterFree(Block& block);
  void LeaveFree(Block& block);
  void AppendNext(Block& block);
  void CutTo(Block& block, uint64_t size);

  GuestAllocator& allocator_;
  const uint64_t maximum_size_;
  gaddr handle_ = 0;
  std::vector<gaddr> segments_;
  std::unordered_map<gaddr, Block> blocks_;  // every byte of every segment lies in exactly one
  FreeBlocks free_;                          // by size
  mutable std::mutex mu_;
};

}  // namespace recomp
