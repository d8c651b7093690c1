/*
 * Hands out guest address space in two layers. The allocator keeps its reservations in a map
 * sorted by base, searches the gaps between them, and passes commits and decommits on to the guest
 * memory object. The heap takes committed segments from it and splits them into blocks, which
 * stand in a map by address, in neighbour links and, while free, in an index by size; these three
 * must change together. The heap may call the allocator with its own mutex held, and the allocator
 * never calls back. Init must come before any other call.
 */
#include "runtime/memory/guest_alloc.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "runtime/process/log.h"

namespace recomp {
namespace {

constexpr uint64_t kMiB = uint64_t{1} << 20;
constexpr uint64_t kReservationAlign = 0x10000;
constexpr uint64_t kReportStep = 64 * kMiB;

constexpr uint64_t kBlockAlign = 16;
constexpr uint64_t kSegmentMinimum = 16 * kMiB;

// What a request takes from the heap. A size near the end of the number range must not wrap: it
// becomes one that no heap can serve.
constexpr uint64_t BlockSize(uint64_t requested) {
  // A request of 0 takes 16 bytes and one of 17 takes 32. The upper bound leaves room for the 15
  // that RoundUp adds.
  return RoundUp(std::clamp<uint64_t>(requested, 1, ~uint64_t{0} - kBlockAlign), kBlockAlign);
}

}  // namespace

void GuestAllocator::Init(GuestMemory& memory, gaddr lo, gaddr hi) {
  memory_ = &memory;
  lo_ = lo;
  hi_ = hi;
}

void GuestAllocator::MarkReserved(gaddr va, uint64_t size) {
  const std::lock_guard lock(mu_);
  Record(va, size);
}

gaddr GuestAllocator::Reserve(gaddr va, uint64_t size, bool top_down) {
  const std::lock_guard lock(mu_);
  // Compared before the rounding, so that a huge size is refused instead of wrapping to a small
  // one.
  if (size == 0 || size > hi_ - lo_) return 0;
  size = RoundUp(size, kGuestPage);
  const gaddr base = va != 0    ? FitAt(RoundDown(va, kReservationAlign), size)
                     : top_down ? FitHighest(size)
                                : FitLowest(size);
  if (base != 0) Record(base, size);
  return base;
}

// Two regions decide: the first that begins at or above va must leave room for the size, and the
// one before it must end by va. This suffices as long as recorded regions do not overlap.
gaddr GuestAllocator::FitAt(gaddr va, uint64_t size) const {
  if (va < lo_ || va > hi_ || size > hi_ - va) return 0;
  const auto above = regions_.lower_bound(va);
  if (above != regions_.end() && above->first < va + size) return 0;
  if (above != regions_.begin()) {
    const auto& [base, length] = *std::prev(above);
    if (base + length > va) return 0;
  }
  return va;
}

gaddr GuestAllocator::FitLowest(uint64_t size) const {
  gaddr candidate = lo_;
  for (const auto& [base, length] : regions_) {
    // A region that ends below the candidate, such as one marked below lo_, must not pull it back.
    if (base + length <= candidate) continue;
    if (base >= candidate && base - candidate >= size) break;
    // After a region at 0x10000 of 0x3000 bytes the next try is 0x20000, the first aligned address
    // behind it.
    candidate = RoundUp(base + length, kReservationAlign);
  }
  return candidate <= hi_ && size <= hi_ - candidate ? candidate : 0;
}

gaddr GuestAllocator::FitHighest(uint64_t size) const {
  // The size is compared before it is taken off the top, which may lie lower than that.
  const auto fit = [&](gaddr bottom, gaddr top) -> gaddr {
    if (size > top) return 0;
    const gaddr candidate = RoundDown(top - size, kReservationAlign);
    return candidate >= std::max(bottom, lo_) ? candidate : 0;
  };
  gaddr top = hi_;
  for (auto region = regions_.rbegin(); region != regions_.rend(); ++region) {
    const auto& [base, length] = *region;
    if (const gaddr candidate = fit(base + length, top)) return candidate;
    top = std::min(top, base);
  }
  return fit(lo_, top);
}

void GuestAllocator::Record(gaddr base, uint64_t size) {
  regions_[base] = size;
  reserved_ += size;
  // Reports the first record, and then again once the total is 64 MiB beyond the last report: told
  // at 16 MiB, it waits for 80 MiB.
  if (reserved_ < reserved_peak_ + kReportStep && reserved_peak_ != 0) return;
  reserved_peak_ = reserved_;
  std::fprintf(stderr, "guest memory: %llu MiB reserved (of %llu)\n", Printable(reserved_ / kMiB),
               Printable((hi_ - lo_) / kMiB));
}

bool GuestAllocator::Commit(gaddr va, uint64_t size, Prot prot) {
  const std::lock_guard lock(mu_);
  if (!HoldsRange(va, size)) return false;

  const gaddr end = RoundUp(va + size, kGuestPage);
  const gaddr start = RoundDown(va, kGuestPage);
  // Runs of pages not yet committed; with only page 2 of 0 to 4 committed, they are 0 to 1 and 3
  // to 4. A failure undoes these alone, so pages committed earlier keep their contents.
  std::vector<Region> fresh;
  for (gaddr page = start; page < end; page += kGuestPage) {
    if (memory_->IsCommitted(page)) continue;
    if (fresh.empty() || fresh.back().base + fresh.back().size != page) fresh.push_back({page, 0});
    fresh.back().size += kGuestPage;
  }
  for (auto run = fresh.begin(); run != fresh.end(); ++run) {
    if (memory_->Commit(run->base, run->size, prot)) continue;
    while (run != fresh.begin()) {
      --run;
      memory_->Decommit(run->base, run->size, true);
    }
    return false;
  }
  return memory_->Protect(start, end - start, prot);
}

bool GuestAllocator::Decommit(gaddr va, uint64_t size) {
  const std::lock_guard lock(mu_);
  if (!HoldsRange(va, size)) return false;
  memory_->Decommit(va, size, true);
  return true;
}

bool GuestAllocator::Release(gaddr va, bool zero) {
  const std::lock_guard lock(mu_);
  const auto region = regions_.find(va);
  if (region == regions_.end()) return false;
  memory_->Decommit(va, region->second, zero);
  reserved_ -= region->second;
  regions_.erase(region);
  return true;
}

bool GuestAllocator::Find(gaddr va, Region& region) const {
  const std::lock_guard lock(mu_);
  return FindLocked(va, region);
}

bool GuestAllocator::FindLocked(gaddr va, Region& region) const {
  const auto above = regions_.upper_bound(va);
  if (above == regions_.begin()) return false;
  // The last region that begins at or below va. One at 0x10000 of 0x3000 bytes holds 0x12FFF but
  // not 0x13000.
  const auto& [base, size] = *std::prev(above);
  if (va - base >= size) return false;
  region = {base, size};
  return true;
}

bool GuestAllocator::HoldsRange(gaddr va, uint64_t size) const {
  Region region;
  return FindLocked(va, region) && size <= region.base + region.size - va;
}

void GuestAllocator::FreeGap(gaddr va, gaddr& base, uint64_t& size) const {
  const std::lock_guard lock(mu_);
  base = RoundDown(va, kGuestPage);
  const auto above = regions_.upper_bound(base);
  const gaddr end = above == regions_.end() ? hi_ : above->first;
  size = base < end ? end - base : 0;
}

GuestHeap::GuestHeap(GuestAllocator& allocator, uint64_t initial_size, uint64_t maximum_size)
    : allocator_(allocator), maximum_size_(maximum_size) {
  // A maximum is reserved and committed at once, as such a heap cannot grow later. On failure
  // handle_ stays 0.
  if (Grow(maximum_size != 0 ? maximum_size : initial_size)) handle_ = segments_.front();
}

GuestHeap::~GuestHeap() {
  for (const gaddr segment : segments_) allocator_.Release(segment, true);
}

bool GuestHeap::Grow(uint64_t need) {
  // A need of 20 MiB and 16 bytes becomes 20 MiB and 64 KiB. One so near 2^64 that the rounding
  // wraps becomes 0, which Reserve refuses.
  const uint64_t size = RoundUp(std::max(need, kSegmentMinimum), kReservationAlign);
  const gaddr base = allocator_.Reserve(0, size, false);
  if (base == 0) return false;
  if (!allocator_.Commit(base, size, Prot::RW)) {
    allocator_.Release(base, true);
    return false;
  }
  segments_.push_back(base);
  Block& block = blocks_[base];
  block.address = base;
  block.size = size;
  EnterFree(block);
  return true;
}

// The first segment stays, because its address is the heap's handle.
bool GuestHeap::HasOwnSegment(const Block& block) const {
  return !block.previous && !block.next && block.size > kSegmentMinimum && block.address != handle_;
}

void GuestHeap::EnterFree(Block& block) {
  block.free = true;
  // The size is the key here, so a block must leave the index before its size changes and enter
  // again after.
  block.place = free_.emplace(block.size, &block);
}

void GuestHeap::LeaveFree(Block& block) {
  block.free = false;
  free_.erase(block.place);
}

// The block takes the place of its next neighbour, too.
void GuestHeap::AppendNext(Block& block) {
  Block& next = *block.next;
  if (next.free) LeaveFree(next);
  block.size += next.size;
  block.next = next.next;
  if (block.next) block.next->previous = &block;
  blocks_.erase(next.address);
}

// What the block has beyond `size` becomes a free block. Its next neighbour is in use.
void GuestHeap::CutTo(Block& block, uint64_t size) {
  if (block.size == size) return;
  // The insertion may rehash the map but does not move its elements, so `block` and the neighbour
  // links stay valid.
  Block& rest = blocks_[block.address + size];
  rest.address = block.address + size;
  rest.size = block.size - size;
  rest.previous = &block;
  rest.next = block.next;
  if (rest.next) rest.next->previous = &rest;
  block.next = &rest;
  block.size = size;
  EnterFree(rest);
}

GuestHeap::Block* GuestHeap::FindUsed(gaddr address) {
  const auto found = blocks_.find(address);
  return found == blocks_.end() || found->second.free ? nullptr : &found->second;
}

gaddr GuestHeap::Alloc(uint64_t size, bool zero) {
  const std::lock_guard lock(mu_);
  return AllocLocked(size, zero);
}

gaddr GuestHeap::AllocLocked(uint64_t requested, bool zero) {
  const uint64_t need = BlockSize(requested);
  auto fit = free_.lower_bound(need);
  if (fit == free_.end()) {
    if (maximum_size_ != 0 || !Grow(need)) return 0;
    fit = free_.lower_bound(need);
  }
  Block& block = *fit->second;
  LeaveFree(block);
  // A small block in its segment would keep that when the large one has grown elsewhere.
  if (!HasOwnSegment(block)) CutTo(block, need);
  block.requested = requested;
  // Clears the padding up to the block's end too.
  if (zero) std::memset(GPtr(block.address), 0, block.size);
  return block.address;
}

bool GuestHeap::Free(gaddr address) {
  const std::lock_guard lock(mu_);
  Block* block = FindUsed(address);
  if (!block) return false;
  FreeLocked(*block);
  return true;
}

void GuestHeap::FreeLocked(Block& block) {
  if (HasOwnSegment(block)) {
    // Copied first, because the erase destroys what `block` refers to.
    const gaddr segment = block.address;
    blocks_.erase(segment);
    std::erase(segments_, segment);
    allocator_.Release(segment, true);
    return;
  }
  // The next neighbour joins first, then the previous one takes in the result: 32 free, 16 freed
  // and 64 free become one block of 112.
  if (block.next && block.next->free) AppendNext(block);
  Block* whole = &block;
  if (block.previous && block.previous->free) {
    whole = block.previous;
    LeaveFree(*whole);
    AppendNext(*whole);
  }
  EnterFree(*whole);
}

gaddr GuestHeap::ReAlloc(gaddr address, uint64_t size, bool zero, bool in_place_only) {
  const std::lock_guard lock(mu_);
  Block* block = FindUsed(address);
  if (!block) return 0;

  const uint64_t need = BlockSize(size);
  const Block* next = block->next;
  // Growth in place: 32 bytes beside 64 free ones, with 48 needed, become 96 and are cut to 48,
  // which leaves 48 free.
  if (block->size < need && next && next->free && block->size + next->size >= need) {
    AppendNext(*block);
    CutTo(*block, need);
  }
  if (block->size >= need) {
    if (zero && size > block->requested) {
      // From the old requested size to the block's end: 20 bytes in a block of 32, grown to 30,
      // clear bytes 20 to 31.
      std::memset(GPtr(address + block->requested), 0, block->size - block->requested);
    }
    block->requested = size;
    return address;
  }

  if (in_place_only) return 0;
  // mu_ is already held and not recursive, hence the locked variant. If it fails, the old block
  // stays as it was.
  const gaddr moved = AllocLocked(size, zero);
  if (moved == 0) return 0;
  std::memcpy(GPtr(moved), GPtr(address), std::min(block->requested, size));
  FreeLocked(*block);
  return moved;
}

uint64_t GuestHeap::Size(gaddr address) const {
  const std::lock_guard lock(mu_);
  const auto found = blocks_.find(address);
  return found == blocks_.end() || found->second.free ? kNoBlock : found->second.requested;
}

}  // namespace recomp
