// The guest's heaps and shared memory through its own functions. How a heap works inside is tested
// with GuestHeap.
#include <gtest/gtest.h>

#include <string>

#include "hle/guest_files.h"

namespace recomp {
namespace {

constexpr uint32_t kZero = 0x8, kInPlace = 0x10;

class Heaps : public testing::Test {
 protected:
  // Returns the block's guest address, or 0 when the heap has no room left.
  uint32_t New(uint32_t size, uint32_t flags = 0) {
    return guest.Kernel("HeapAlloc", heap, flags, size);
  }
  uint32_t Size(uint32_t block) { return guest.Kernel("HeapSize", heap, 0, block); }

  GuestFiles guest;
  // Declared after `guest`, since its initializer already calls through it. Each test gets a heap
  // of its own with a maximum of 64 KiB.
  const uint32_t heap = guest.Kernel("HeapCreate", 0, 0, 0x10000);
};

TEST_F(Heaps, HandOutBlocks) {
  // A block of no bytes is still a block, with a size of 0.
  EXPECT_EQ(Size(New(0)), 0u);
  const uint32_t block = New(100);
  EXPECT_EQ(Size(block), 100u);
  std::memset(GPtr(block), 0xCC, 100);
  EXPECT_EQ(guest.Kernel("HeapFree", heap, 0, block), 1u);
  // A second free of the same block is refused, while freeing null counts as success.
  EXPECT_EQ(guest.Kernel("HeapFree", heap, 0, block), 0u);
  EXPECT_EQ(guest.Kernel("HeapFree", heap, 0, 0), 1u);
  const uint32_t zeroed = New(100, kZero);
  // Getting the same address again matters: the 0xCC bytes were there, so the zeros below come
  // from the flag and not from fresh memory.
  EXPECT_EQ(zeroed, block);
  EXPECT_EQ(std::string(reinterpret_cast<char*>(GPtr(zeroed)), 100), std::string(100, '\0'));

  New(16);  // behind it
  // The block of 16 bytes stands in the way, so growing in place fails and must leave the old
  // block as it was.
  EXPECT_EQ(guest.Kernel("HeapReAlloc", heap, kInPlace, zeroed, 500), 0u);
  EXPECT_EQ(Size(zeroed), 100u);
  Wr32(zeroed, 77);
  // Without the flag the block may move, and its contents go with it.
  const uint32_t moved = guest.Kernel("HeapReAlloc", heap, 0, zeroed, 500);
  EXPECT_NE(moved, zeroed);
  EXPECT_EQ(Rd32(moved), 77u);
}

TEST_F(Heaps, EndWithTheirMaximum) {
  uint32_t blocks = 0;
  while (New(0x1000) != 0) ++blocks;
  // Sixteen blocks of 4 KiB would fill the 64 KiB. The bounds are loose to leave room for
  // bookkeeping and rounding, yet 0x2000 blocks, or 32 MiB, would mean that the maximum is
  // ignored.
  EXPECT_GT(blocks, 10u);
  EXPECT_LT(blocks, 0x2000u);
  EXPECT_EQ(guest.Kernel("HeapDestroy", heap), 1u);
  EXPECT_EQ(guest.Kernel("HeapDestroy", heap), 0u);
  // On a destroyed heap, asking for a size merely fails, but allocating ends the program.
  // EXPECT_EXIT runs that in a child process, so this one goes on.
  EXPECT_EQ(Size(1), 0xFFFFFFFF);
  EXPECT_EXIT(New(1), testing::ExitedWithCode(3), "HeapAlloc on unknown heap");
}

TEST_F(Heaps, KeepTheProcessHeap) {
  // The process heap refuses to be destroyed, and the allocations below go on working.
  EXPECT_EQ(guest.Kernel("HeapDestroy", guest.Kernel("GetProcessHeap")), 0u);
  const uint32_t memory = guest.Kernel("GlobalAlloc", 0x40, 30);
  // Memory allocated as fixed has its own address as its handle, so locking it gives the same
  // number.
  EXPECT_EQ(guest.Kernel("GlobalLock", memory), memory);
  EXPECT_EQ(guest.Kernel("GlobalSize", memory), 30u);
  // GlobalFree answers 0 for success, unlike HeapFree.
  EXPECT_EQ(guest.Kernel("GlobalFree", memory), 0u);
  EXPECT_EQ(guest.Kernel("GlobalSize", memory), 0u);
}

class SharedMemory : public testing::Test {
 protected:
  // Makes a mapping that can be read and written; the file 0xFFFFFFFF stands for plain memory. A
  // null `name` needs a call of its own that passes 0 where the text would go.
  uint32_t Create(uint32_t file, uint32_t size, const char* name) {
    return name ? guest.Kernel("CreateFileMappingA", file, 0, 4, 0, size, name)
                : guest.Kernel("CreateFileMappingA", file, 0, 4, 0, size, 0);
  }
  // A size of 0 asks for everything from `offset` to the end of the block. Returns 0 if the view
  // is refused.
  uint32_t View(uint32_t mapping, uint32_t offset, uint32_t size) {
    return guest.Kernel("MapViewOfFile", mapping, 0xF001F, 0, offset, size);
  }

  GuestFiles guest;
};

TEST_F(SharedMemory, IsOneBlockForAllViews) {
  const uint32_t mapping = Create(0xFFFFFFFF, 0x3000, "shared");
  const uint32_t view = View(mapping, 0, 0);
  // A view is a window on the one block: 0x1000 + 0x2000 ends exactly at 0x3000, and the address
  // lies inside the first view.
  EXPECT_EQ(View(mapping, 0x1000, 0x2000), view + 0x1000);
  const uint32_t opened = guest.Kernel("OpenFileMappingA", 4, 0, "shared");
  EXPECT_NE(opened, mapping);
  Wr32(view, 1234);
  EXPECT_EQ(guest.Kernel("UnmapViewOfFile", view), 1u);
  // The block stayed alive meanwhile, so it appears at its old address with its contents.
  EXPECT_EQ(View(opened, 0, 4), view);
  EXPECT_EQ(Rd32(view), 1234u);

  // The first starts at the end, where nothing is left; the second ends at 0x3001, one byte too
  // far; in the third, 4 + 0xFFFFFFFC wraps round to 0 in 32 bits and would pass a careless check.
  for (const auto& [offset, size] :
       {std::pair{0x3000u, 0u}, {0x1000u, 0x2001u}, {4u, 0xFFFFFFFCu}}) {
    EXPECT_EQ(View(mapping, offset, size), 0u) << "memory behind the block belongs to others";
    EXPECT_EQ(guest.error(), 5u);
  }
  // The high half of the offset is 1 here; dropping it would wrongly show the start of the block.
  EXPECT_EQ(guest.Kernel("MapViewOfFile", mapping, 4, 1, 0, 0), 0u) << "at 4 GiB";
  EXPECT_EQ(guest.Kernel("MapViewOfFileEx", mapping, 4, 0, 0x1000, 4, 0), view + 0x1000);
  EXPECT_EQ(guest.Kernel("MapViewOfFileEx", mapping, 4, 0, 0, 4, 0x50000000), 0u)
      << "the block cannot be shown in a second place";
  // An existing name yields the existing block with error 183, and the size asked for does not
  // count: the view at 0x2000 works because the block still has its 0x3000 bytes.
  const uint32_t again = Create(0xFFFFFFFF, 0x1000, "shared");
  EXPECT_EQ(guest.error(), 183u);
  EXPECT_EQ(View(again, 0x2000, 0), view + 0x2000);
  EXPECT_EQ(guest.Kernel("OpenFileMappingA", 4, 0, "unknown"), 0u);
  EXPECT_EQ(guest.error(), 2u);
  EXPECT_EQ(View(4, 0, 0), 0u);
  EXPECT_EQ(guest.error(), 6u);
}

TEST_F(SharedMemory, GoesWithItsLastHandleOrView) {
  const uint32_t mapping = Create(0xFFFFFFFF, 0x1000, "turn");
  const uint32_t view = View(mapping, 0, 0), second_view = View(mapping, 0x800, 0);
  Wr32(second_view, 1234);
  EXPECT_TRUE(guest.Close(mapping));
  // With the handle closed and this view gone, the second view alone holds the block.
  guest.Kernel("UnmapViewOfFile", view);
  EXPECT_EQ(Rd32(second_view), 1234u) << "a view outlives the handle";
  // The name can still be found while a view remains. The handle opened here is closed at once, so
  // that the next call really removes the last holder.
  EXPECT_TRUE(guest.Close(guest.Kernel("OpenFileMappingA", 4, 0, "turn")));
  guest.Kernel("UnmapViewOfFile", second_view);
  EXPECT_EQ(guest.Kernel("OpenFileMappingA", 4, 0, "turn"), 0u);

  const uint32_t larger = Create(0xFFFFFFFF, 0x3000, "turn");
  // No error 183 this time: the name was free again and this is a new block.
  EXPECT_EQ(guest.error(), 0u);
  const uint32_t all = View(larger, 0, 0x3000);
  ASSERT_NE(all, 0u);
  // The old block held 1234 at this offset. A new one must read as zero there even if it gets the
  // same memory.
  EXPECT_EQ(Rd32(all + 0x800), 0u);
}

TEST_F(SharedMemory, GivesItsAddressesBack) {
  // A hundred times 64 MiB is more than 32-bit addresses can hold. The handle is closed first, so
  // it is the unmapping that has to give the addresses back.
  for (int i = 0; i < 100; ++i) {
    const uint32_t mapping = Create(0xFFFFFFFF, 64 << 20, nullptr);
    const uint32_t view = View(mapping, 0, 0);
    ASSERT_NE(view, 0u) << i;
    EXPECT_TRUE(guest.Close(mapping));
    EXPECT_EQ(guest.Kernel("UnmapViewOfFile", view), 1u);
  }
}

TEST_F(SharedMemory, HasNoViewsOfFiles) {
  PutContents(guest.game_dir() / "a", "12345");
  const uint32_t file = guest.Open("a", kRead, kOpenExisting);
  // A size of 0 means the size of the file. The mapping itself succeeds, and only viewing it is
  // refused.
  const uint32_t mapping = Create(file, 0, nullptr);
  EXPECT_NE(mapping, 0u);
  EXPECT_EQ(View(mapping, 0, 0), 0u);
  EXPECT_EQ(guest.error(), 5u);
  EXPECT_EQ(Create(4, 0, nullptr), 0u);
  EXPECT_EQ(guest.error(), 6u);
  // Nearly 4 GiB cannot be found in the guest's memory, which gives error 8, out of memory.
  EXPECT_EQ(Create(0xFFFFFFFF, 0xFFFFF000, nullptr), 0u);
  EXPECT_EQ(guest.error(), 8u);
}

}  // namespace
}  // namespace recomp
