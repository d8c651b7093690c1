/*
 * Checks the guest's page allocator and the heap built on it, mostly against simple models.
 * PageMap and HeapModel apply thousands of random operations both to the real thing and to a plain
 * table, and compare the two as they go; their seeds are fixed, so a failing step comes back in
 * the next run. Smaller tests cover what the models leave out: log lines, a host without memory,
 * the choice among equal blocks and the limits of heap segments.
 */
#include "runtime/memory/guest_alloc.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "log_of.h"
#include "runtime/arena.h"

namespace recomp {
namespace {

using test::Arena;

constexpr uint64_t kPage = kGuestPage;
constexpr uint64_t kStep = 0x10000;
constexpr uint64_t kMiB = 0x100000;

// While it lives, the host opens hardly any further memory to this process.
class HostMemoryLimit {
 public:
  HostMemoryLimit() {
    getrlimit(RLIMIT_DATA, &before_);
    uint64_t data_kib = 0;
    std::ifstream status("/proc/self/status");
    for (std::string word; status >> word;) {
      if (word == "VmData:") status >> data_kib;
    }
    // Only the soft limit changes, so the destructor may raise it again without privileges.
    rlimit limit = before_;
    // On Linux this limit covers private writable mappings too, not just the classic heap. It is
    // set 4 MiB above what the process uses now: with VmData at 10000 KiB, to 10240000 + 4194304
    // bytes.
    limit.rlim_cur = data_kib * 1024 + 4 * kMiB;
    setrlimit(RLIMIT_DATA, &limit);
  }
  ~HostMemoryLimit() { setrlimit(RLIMIT_DATA, &before_); }

 private:
  rlimit before_{};
};

TEST(GuestAllocator, PlacesReservationsOnTheirBoundaries) {
  Arena arena;
  GuestAllocator& vm = arena.allocator;
  EXPECT_EQ(vm.Reserve(0, kPage, true), 0x7F000000 - kStep);
  EXPECT_EQ(vm.Reserve(0, 1, false), 0x10000u);
  EXPECT_EQ(vm.Reserve(0x3FFFF, kStep, false), 0x30000u) << "at the boundary below";
  EXPECT_EQ(vm.Reserve(0x30000, kPage, false), 0u) << "taken";
  // The hole at 20000 is only one step wide, as 30000 is taken; the next request fits into it.
  EXPECT_EQ(vm.Reserve(0, 2 * kStep, false), 0x40000u);
  EXPECT_EQ(vm.Reserve(0, kStep, false), 0x20000u);
  EXPECT_EQ(vm.Reserve(0x7EFF8000, 2 * kStep, false), 0u) << "ends behind the range";
  EXPECT_EQ(vm.Reserve(0, 0x80000000, true), 0u) << "larger than the range";
  // Rounding this size up to whole pages would wrap round to 0.
  EXPECT_EQ(vm.Reserve(0, ~uint64_t{0}, false), 0u);
}

TEST(GuestAllocator, TellsEverySixtyFourMegabytes) {
  Arena arena;
  const auto log_of = [&](uint64_t size) {
    return test::LogOf([&] { arena.allocator.Reserve(0, size, false); });
  };
  EXPECT_EQ(log_of(kMiB), "guest memory: 1 MiB reserved (of 2031)\n");
  EXPECT_EQ(log_of(63 * kMiB), "");
  // 64 MiB have been added since the last line, which came at 1 MiB; the request before this one
  // had added only 63.
  EXPECT_EQ(log_of(kMiB), "guest memory: 65 MiB reserved (of 2031)\n");
}

// The allocator beside a plain map of pages, which tells who owns each and whether it is committed.
class PageMap : public testing::Test {
 protected:
  // A range of 24 steps is small enough that random requests often collide or find no room.
  PageMap() { vm_.Init(arena_.memory, kLo, kHi); }

  uint64_t Below(uint64_t limit) { return random_() % limit; }

  // A random place and size for the next operation.
  void Aim() {
    va_ = kLo + Below(kHi - kLo);
    size_ = 1 + Below(3 * kStep);
    first_ = (va_ - kLo) / kPage;
    owner_ = model_[first_].owner;
    owner_end_ = owner_ ? owner_ + regions_[owner_] * kPage : 0;
  }

  // Works out where the request must land before asking: way 0 is the lowest fit, way 1 the
  // highest, way 2 the wanted address rounded down to a step, such as 2ABCD to 20000, or nothing
  // when that place does not fit.
  void Reserve() {
    const size_t count = (size_ + kPage - 1) / kPage;
    std::vector<gaddr> fits;
    for (size_t i = 0; i + count <= kPages; i += kStep / kPage) {
      const auto is_free = [](const Page& page) { return page.owner == 0; };
      if (std::all_of(&model_[i], &model_[i] + count, is_free)) fits.push_back(kLo + i * kPage);
    }
    gaddr expected = fits.empty() ? 0 : fits.front();
    const uint64_t way = Below(3);
    if (way == 1) expected = fits.empty() ? 0 : fits.back();
    if (way == 2) {
      const gaddr wanted = va_ / kStep * kStep;
      expected = std::ranges::count(fits, wanted) ? wanted : 0;
    }
    ASSERT_EQ(vm_.Reserve(way == 2 ? va_ : 0, size_, way == 1), expected);
    if (expected == 0) return;
    regions_[expected] = count;
    for (size_t i = 0; i < count; ++i) model_[(expected - kLo) / kPage + i].owner = expected;
  }

  void Commit() {
    const Prot prot = Below(2) ? Prot::RW : Prot::R;
    // The whole span must lie in one reservation; pages that are already committed just take the
    // new protection.
    ASSERT_EQ(vm_.Commit(va_, size_, prot), FitsOwner());
    if (FitsOwner()) Change({owner_, prot, true});
  }

  void Decommit() {
    ASSERT_EQ(vm_.Decommit(va_, size_), FitsOwner());
    if (FitsOwner()) Change({owner_, Prot::None, false});
  }

  void Release() {
    // An address inside a reservation but not at its base must be refused; a release takes the
    // whole reservation.
    const gaddr base = Below(2) ? owner_ : va_;
    const bool known = regions_.contains(base);
    ASSERT_EQ(vm_.Release(base, true), known);
    if (!known) return;
    std::fill_n(&model_[(base - kLo) / kPage], regions_[base], Page{});
    regions_.erase(base);
  }

  void Ask() {
    GuestAllocator::Region region;
    ASSERT_EQ(vm_.Find(va_, region), owner_ != 0);
    if (owner_) {
      ASSERT_EQ(region.base, owner_);
      ASSERT_EQ(region.base + region.size, owner_end_);
      return;
    }
    // In free space the answer is the page of va_ and the distance from there to the next
    // reservation or the end of the range.
    size_t end = first_;
    while (end < kPages && !model_[end].owner) ++end;
    gaddr base;
    uint64_t gap;
    vm_.FreeGap(va_, base, gap);
    ASSERT_EQ(base, va_ / kPage * kPage);
    ASSERT_EQ(gap, (end - first_) * kPage);
  }

  void Compare() {
    for (size_t i = 0; i < kPages; ++i) {
      ASSERT_EQ(arena_.memory.IsCommitted(kLo + i * kPage), model_[i].committed);
      ASSERT_EQ(arena_.memory.QueryProt(kLo + i * kPage), model_[i].prot);
    }
  }

 private:
  static constexpr gaddr kLo = 0x10000;
  static constexpr gaddr kHi = kLo + 24 * kStep;
  static constexpr size_t kPages = (kHi - kLo) / kPage;
  struct Page {
    gaddr owner = 0;
    Prot prot = Prot::None;
    bool committed = false;
  };

  bool FitsOwner() const { return owner_ != 0 && va_ + size_ <= owner_end_; }
  void Change(const Page& page) {
    // The page of the last byte: two bytes that straddle a page boundary change both pages.
    const size_t last = (va_ + size_ - 1 - kLo) / kPage;
    std::fill(&model_[first_], &model_[last] + 1, page);
  }

  Arena arena_;
  GuestAllocator vm_;
  std::mt19937 random_{2};
  std::vector<Page> model_ = std::vector<Page>(kPages);
  std::map<gaddr, size_t> regions_;  // pages by base

  gaddr va_ = 0;
  uint64_t size_ = 0;
  size_t first_ = 0;     // the page of va_
  gaddr owner_ = 0;      // the reservation that holds it, or 0
  gaddr owner_end_ = 0;  // and where that ends
};

TEST_F(PageMap, AgreesWithTheAllocator) {
  // An ASSERT leaves only the method it stands in, so the loop has to look for the failure itself.
  for (int step = 0; step < 20000 && !HasFatalFailure(); ++step) {
    SCOPED_TRACE(step);
    Aim();
    switch (Below(6)) {
      case 0:
        Reserve();
        break;
      case 1:
      case 2:
        Commit();
        break;
      case 3:
        Decommit();
        break;
      case 4:
        Release();
        break;
      case 5:
        Ask();
        break;
    }
    Compare();
  }
}

TEST(GuestAllocator, TellsWhenTheHostHasNoMemory) {
  Arena arena;
  const gaddr base = arena.allocator.Reserve(0, 64 * kMiB, false);
  ASSERT_TRUE(arena.allocator.Commit(base + kMiB, kPage, Prot::R));
  Wr32(base + kMiB, 7);

  const HostMemoryLimit limit;
  EXPECT_FALSE(arena.allocator.Commit(base, 64 * kMiB, Prot::RW));
  EXPECT_FALSE(arena.memory.IsCommitted(base)) << "what fitted is given back";
  // The page committed earlier keeps its protection and its contents; undoing must not take it
  // along.
  EXPECT_EQ(arena.memory.QueryProt(base + kMiB), Prot::R);
  EXPECT_EQ(Rd32(base + kMiB), 7u);

  const GuestHeap heap(arena.allocator, 0, 0);
  EXPECT_EQ(heap.handle(), 0u);
  EXPECT_EQ(arena.allocator.Reserve(0, kPage, false), base + 64 * kMiB)
      << "the heap keeps no reservation";
}

// A heap whose only segment is full but for 64 KiB, and beside it a plain map of that rest, one
// entry for each 16 bytes.
class HeapModel : public testing::Test {
 protected:
  static constexpr uint64_t kUnit = 16;
  static constexpr size_t kUnits = 0x10000 / kUnit;
  static constexpr uint64_t kSegment = 16 * kMiB;
  static constexpr size_t kNowhere = ~size_t{0};

  struct Block {
    size_t units;
    uint64_t requested;
    uint8_t fill;
  };

  // Size 0 still takes a unit: 0 and 16 bytes need one, 17 need two.
  static size_t Units(uint64_t size) { return (std::max<uint64_t>(size, 1) + kUnit - 1) / kUnit; }
  gaddr At(size_t unit) const { return start + unit * kUnit; }
  size_t FreeUnitsFrom(size_t unit) const {
    size_t end = unit;
    while (end < kUnits && !taken[end]) ++end;
    return end - unit;
  }
  // The size of the smallest free run that holds the units.
  size_t BestRun(size_t units) const {
    size_t best = kNowhere;
    for (size_t unit = 0; unit < kUnits;) {
      const size_t run = FreeUnitsFrom(unit);
      if (run >= units) best = std::min(best, run);
      unit += std::max<size_t>(run, 1);
    }
    return best;
  }
  void Take(size_t unit, size_t units) { std::fill_n(taken.begin() + unit, units, true); }
  void GiveBack(size_t unit, size_t units) { std::fill_n(taken.begin() + unit, units, false); }

  // Checks a block that the heap has just made against the rules of best fit, and enters it.
  void Enter(gaddr address, uint64_t size) {
    const size_t units = Units(size);
    const size_t best = BestRun(units);
    if (best == kNowhere) {
      ASSERT_EQ(address, 0u);
      return;
    }
    ASSERT_GE(address, start);
    ASSERT_EQ((address - start) % kUnit, 0u);
    const size_t unit = (address - start) / kUnit;
    ASSERT_LT(unit, kUnits);
    // With a taken unit or the start of the rest before it and the best length behind it, the
    // block sits at the front of a smallest run. Which of several equal runs it is stays open
    // here.
    ASSERT_TRUE(unit == 0 || taken[unit - 1]) << "begins inside a free run";
    ASSERT_EQ(FreeUnitsFrom(unit), best);
    Take(unit, units);
    blocks[unit] = {units, size, 0};
  }

  void ExpectBytes(gaddr from, uint64_t size, uint8_t value) {
    ASSERT_TRUE(std::all_of(GPtr(from), GPtr(from) + size, [&](uint8_t b) { return b == value; }));
  }
  void Fill(size_t unit, uint8_t value) {
    Block& block = blocks.at(unit);
    block.fill = value;
    std::fill_n(GPtr(At(unit)), block.requested, value);
  }

  Arena arena;
  // With 0x10000 as its last argument the heap gets no second segment: when no run fits, Enter
  // expects 0.
  GuestHeap heap{arena.allocator, 0, 0x10000};
  // The order of these members matters: the ballast is allocated first and takes 16 MiB less 64
  // KiB, which leaves start and the 4096 units behind it for the model.
  const gaddr ballast = heap.Alloc(kSegment - kUnits * kUnit, false);
  const gaddr start = ballast + kSegment - kUnits * kUnit;
  std::vector<bool> taken = std::vector<bool>(kUnits);
  std::map<size_t, Block> blocks;
};

TEST_F(HeapModel, AgreesOverRandomOperations) {
  std::mt19937 random(3);
  const auto below = [&](uint64_t limit) { return random() % limit; };
  const auto any_size = [&] { return below(8) == 0 ? below(20000) : below(600); };

  for (int step = 0; step < 40000 && !HasFatalFailure(); ++step) {
    SCOPED_TRACE(step);
    const uint64_t size = any_size();
    const bool zero = below(2) != 0;
    // Never 0, so that old contents cannot pass for cleared memory.
    const auto fill = static_cast<uint8_t>(1 + below(255));
    auto any = blocks.lower_bound(below(kUnits));
    if (any == blocks.end()) any = blocks.begin();

    if (any == blocks.end() || below(5) < 2) {
      const gaddr address = heap.Alloc(size, zero);
      ASSERT_NO_FATAL_FAILURE(Enter(address, size));
      if (address == 0) continue;
      if (zero) ExpectBytes(address, Units(size) * kUnit, 0);
      Fill((address - start) / kUnit, fill);
      continue;
    }

    const size_t unit = any->first;
    const Block old = any->second;
    ASSERT_EQ(heap.Size(At(unit)), old.requested);
    ExpectBytes(At(unit), old.requested, old.fill);
    if (below(2) == 0) {
      ASSERT_TRUE(heap.Free(At(unit)));
      ASSERT_FALSE(heap.Free(At(unit)));
      GiveBack(unit, old.units);
      blocks.erase(any);
      continue;
    }

    const bool in_place_only = below(3) == 0;
    const gaddr address = heap.ReAlloc(At(unit), size, zero, in_place_only);
    const size_t need = Units(size);
    // The heap must stay in place whenever the block and the free units right behind it are
    // enough. A block that shrinks keeps its units: one of 4 units cut down to 20 bytes needs 2
    // but still holds 4.
    if (old.units + FreeUnitsFrom(unit + old.units) >= need) {
      ASSERT_EQ(address, At(unit));
      any->second.units = std::max(old.units, need);
      any->second.requested = size;
      Take(unit, any->second.units);
    } else if (in_place_only) {
      // A refusal leaves the block as it was, so the model does not change either.
      ASSERT_EQ(address, 0u);
      continue;
    } else {
      ASSERT_NO_FATAL_FAILURE(Enter(address, size));
      if (address == 0) continue;
      // Only now: the new block had to find its place while the old one was still taken, since its
      // contents are carried over.
      GiveBack(unit, old.units);
      blocks.erase(any);
    }
    const uint64_t kept = std::min(old.requested, size);
    ExpectBytes(address, kept, old.fill);
    if (zero) ExpectBytes(address + kept, size - kept, 0);
    Fill((address - start) / kUnit, fill);
  }

  for (const auto& [unit, block] : blocks) ASSERT_TRUE(heap.Free(At(unit)));
  ASSERT_TRUE(heap.Free(ballast));
  EXPECT_EQ(heap.Alloc(kSegment, false), ballast) << "everything has grown together again";
}

TEST(GuestHeap, TakesTheOldestOfEqualBlocks) {
  Arena arena;
  GuestHeap heap(arena.allocator, 0, 0);
  gaddr blocks[6];
  for (gaddr& block : blocks) block = heap.Alloc(64, false);
  // Blocks 3 and 1 lie between blocks that stay taken, so they remain free blocks of 64 bytes. 3
  // was freed first and is used first; 50 bytes round up to 64 and get 1.
  for (const int i : {3, 1, 5}) heap.Free(blocks[i]);
  EXPECT_EQ(heap.Alloc(64, false), blocks[3]);
  EXPECT_EQ(heap.Alloc(50, false), blocks[1]);
}

// Like a buffer that a long game fills, while small blocks come and stay.
TEST(GuestHeap, HasRoomForALargeBlockThatGrows) {
  Arena arena;
  arena.allocator.Init(arena.memory, 0x10000, 128 * kMiB);  // so that few steps are enough
  GuestHeap heap(arena.allocator, 0, 0);
  const gaddr filler = heap.Alloc(16 * kMiB - 64, false);
  gaddr block = heap.Alloc(17 * kMiB, false);
  Wr32(block, 7);
  // Seventeen rounds. If each size took fresh space they would add up to about 354 MiB, far more
  // than the 128 MiB there are, so what the block leaves behind must be used again.
  for (uint64_t size = 17 * kMiB; size < 25 * kMiB; size += 500'000) {
    block = heap.ReAlloc(block, size, false, false);
    ASSERT_NE(block, 0u) << size;
    ASSERT_NE(heap.Alloc(1000, false), 0u);
  }
  EXPECT_EQ(Rd32(block), 7u);
  EXPECT_TRUE(heap.Free(block));
  EXPECT_EQ(heap.Size(block), GuestHeap::kNoBlock);
  EXPECT_TRUE(heap.Free(filler));
}

TEST(GuestHeap, KeepsBlocksInsideTheirSegments) {
  constexpr uint64_t kSegment = 16 * kMiB;
  Arena arena;
  {
    GuestHeap heap(arena.allocator, 0, 0);
    const gaddr first = heap.Alloc(kSegment, false);
    const gaddr second = heap.Alloc(kSegment, false);
    ASSERT_EQ(second, first + kSegment) << "the segments touch";
    Wr32(first, 7);
    EXPECT_TRUE(heap.Free(second));
    // The free space behind belongs to another segment, so the block cannot grow into it although
    // the addresses touch.
    EXPECT_EQ(heap.ReAlloc(first, kSegment + 1, false, true), 0u);
    EXPECT_TRUE(heap.Free(first));
    // Two free segments side by side do not make one block of 32 MiB; a new segment follows them.
    EXPECT_EQ(heap.Alloc(2 * kSegment, false), second + kSegment);
    EXPECT_EQ(heap.Alloc(~uint64_t{0}, false), 0u);
    EXPECT_EQ(heap.Size(first), GuestHeap::kNoBlock);
  }
  // The heap is gone: its space can be had again, and is clean.
  const gaddr base = arena.allocator.Reserve(0, 4 * kSegment, false);
  // These 64 MiB at the bottom are free only if the heap has returned its reservations there.
  EXPECT_EQ(base, 0x10000u);
  ASSERT_TRUE(arena.allocator.Commit(base, kPage, Prot::RW));
  EXPECT_EQ(Rd32(base), 0u);
}

}  // namespace
}  // namespace recomp
