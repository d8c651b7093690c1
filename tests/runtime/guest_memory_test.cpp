/*
 * Checks the guest's address space against independent witnesses: HostAccess reads what the kernel
 * lists for the host mapping, and a plain array of page records predicts what the arena's own
 * queries should say. Reserve comes first in each test, because Commit, Protect and Decommit work
 * on the space it takes. Other cases lie at the edges: the last page, the guard behind it, sizes
 * that wrap around and a host without enough room.
 */
#include "runtime/memory/guest_memory.h"

#include <gtest/gtest.h>
#include <inttypes.h>

#include <cstdio>
#include <fstream>
#include <random>
#include <string>
#include <vector>

#include "platform/virtual_memory.h"

namespace recomp {
namespace {

constexpr uint64_t kPage = kGuestPage;
constexpr uint64_t kGiB = uint64_t{1} << 30;

// How the kernel itself tells the access to a range: "rw-p", "---p", "" for unmapped space, and
// "mixed" when it changes inside.
std::string HostAccess(const uint8_t* start, uint64_t size) {
  const auto wanted_start = reinterpret_cast<uintptr_t>(start);
  const uintptr_t wanted_end = wanted_start + size;
  std::string access;
  uintptr_t covered = wanted_start;
  std::ifstream maps("/proc/self/maps");
  for (std::string line; std::getline(maps, line);) {
    uintptr_t from, to;
    // Four flag characters and the terminator; the %4s below keeps to that size.
    char flags[5];
    if (std::sscanf(line.c_str(), "%" SCNxPTR "-%" SCNxPTR " %4s", &from, &to, flags) != 3) {
      continue;
    }
    // The kernel lists mappings by rising address, so `covered` only moves up, and mappings that
    // lie outside the range are passed over.
    if (to <= covered || from >= wanted_end) continue;
    // A start above `covered` means a hole, also one at the very front of the range. Neighbouring
    // mappings with equal flags count as one.
    if (from > covered || (!access.empty() && access != flags)) return "mixed";
    access = flags;
    covered = to;
  }
  // If the last mapping found stops short of the end, the rest is a hole, hence "mixed". Without a
  // single overlapping mapping the answer stays empty.
  return access.empty() || covered >= wanted_end ? access : "mixed";
}

TEST(GuestMemory, ReservesTheWholeSpaceAndAClosedGuardBehindIt) {
  GuestMemory memory;
  ASSERT_TRUE(memory.Reserve(32));
  EXPECT_EQ(memory.size(), 4 * kGiB);
  EXPECT_EQ(HostAccess(memory.base(), 4 * kGiB + 0x10000), "---p");

  // Opening the last page leaves the guard closed.
  ASSERT_TRUE(memory.Commit(4 * kGiB - 1, 1, Prot::RW));
  EXPECT_EQ(HostAccess(memory.base() + 4 * kGiB - kPage, kPage), "rw-p");
  EXPECT_EQ(HostAccess(memory.base() + 4 * kGiB, 0x10000), "---p");
}

TEST(GuestMemory, FailsRatherThanTakeASmallerArena) {
  // Fills the host's address space up to gaps of less than 4 GiB.
  struct Taken {
    ~Taken() {
      for (const auto& [memory, size] : blocks) platform::ReleaseMemory(memory, size);
    }
    std::vector<std::pair<void*, size_t>> blocks;
  } taken;
  // Takes the list's own memory while there still is some, so that adding a block needs no new
  // allocation once the address space is full.
  taken.blocks.reserve(1000);
  // Each size is taken until the host refuses it, then halved. The last round ends when 4 GiB are
  // refused, so no gap of that size is left for Reserve.
  for (uint64_t size = uint64_t{1} << 46; size >= 4 * kGiB; size /= 2) {
    while (void* memory = platform::ReserveMemory(size, nullptr)) {
      taken.blocks.emplace_back(memory, size);
    }
  }

  GuestMemory memory;
  testing::internal::CaptureStderr();
  EXPECT_FALSE(memory.Reserve(32));
  const std::string log = testing::internal::GetCapturedStderr();
  EXPECT_NE(log.find("GuestMemory::Reserve mmap: "), std::string::npos) << log;
  EXPECT_NE(log.find("GuestMemory: 4096 MiB asked; the host gives about "), std::string::npos);
}

// What each page should be, next to what the arena says and what the kernel says.
TEST(GuestMemory, AgreesWithAPlainModelAndWithTheKernel) {
  struct Page {
    bool committed = false;
    Prot prot = Prot::None;
    // The value last written to the page's final word, 0 for a page without one.
    uint32_t stamp = 0;
  };
  constexpr uint64_t kPages = 48;
  constexpr gaddr kStart = 4 * kGiB - kPages * kPage;  // ends with the arena
  constexpr Prot kProts[] = {Prot::None, Prot::R, Prot::RW, Prot::RX, Prot::RWX};

  GuestMemory memory;
  ASSERT_TRUE(memory.Reserve(32));
  std::vector<Page> model(kPages);
  // The fixed seed makes a failing step come back in the next run.
  std::mt19937 random(1);
  const auto below = [&](uint64_t limit) { return random() % limit; };

  for (uint32_t step = 1; step <= 3000; ++step) {
    const gaddr va = kStart + below(kPages * kPage);
    const uint64_t size = below(8 * kPage);
    const Prot prot = kProts[below(std::size(kProts))];
    // The start is always inside, but up to 8 pages of size can run past the arena's end.
    const bool inside = size <= 4 * kGiB - va;
    const uint64_t first = (va - kStart) / kPage;
    // One past the last page touched. Two bytes from the final byte of page 0 give first 0 and
    // last 2. For an empty or overlong range last equals first, so the loops below change nothing.
    const uint64_t last = size == 0 || !inside ? first : (va + size - 1 - kStart) / kPage + 1;

    switch (below(3)) {
      case 0:
        ASSERT_EQ(memory.Commit(va, size, prot), size == 0 || inside);
        // Committing a page again changes its protection but must keep its contents, so the stamp
        // stays.
        for (uint64_t i = first; i < last; ++i) model[i] = {true, prot, model[i].stamp};
        break;
      case 1: {
        // Protect is all or nothing: one uncommitted page in the range makes it fail and leaves
        // the others as they were.
        bool all = inside;
        for (uint64_t i = first; i < last; ++i) all &= model[i].committed;
        ASSERT_EQ(memory.Protect(va, size, prot), size == 0 || all);
        for (uint64_t i = first; all && i < last; ++i) model[i].prot = prot;
        break;
      }
      case 2:
        memory.Decommit(va, size, below(2) != 0);
        // The stamp goes too: whichever flag Decommit was given, a page committed again must read
        // as zero.
        for (uint64_t i = first; i < last; ++i) model[i] = {};
        break;
    }

    for (uint64_t i = 0; i < kPages; ++i) {
      const gaddr page = kStart + i * kPage;
      ASSERT_EQ(memory.IsCommitted(page + below(kPage)), model[i].committed) << step;
      ASSERT_EQ(memory.QueryProt(page), model[i].prot) << step;
      if (!model[i].committed) continue;
      auto* word = reinterpret_cast<uint32_t*>(memory.base() + page + kPage - 4);
      ASSERT_EQ(*word, model[i].stamp) << "page " << i << " in step " << step;
      if (below(4) == 0) *word = model[i].stamp = step;
    }
    if (step % 100 != 0) continue;
    for (uint64_t i = 0; i < kPages; ++i) {
      // The host mapping is "rw-p" for every committed page, even one with Prot::None; the guest's
      // protection shows only in QueryProt.
      ASSERT_EQ(HostAccess(memory.base() + kStart + i * kPage, kPage),
                model[i].committed ? "rw-p" : "---p");
    }
  }
}

TEST(GuestMemory, KnowsNoPagesBehindItsEnd) {
  GuestMemory memory;
  ASSERT_TRUE(memory.Reserve(32));
  EXPECT_FALSE(memory.Commit(4 * kGiB, 1, Prot::RW));
  // Start plus size wraps around to 4 GiB - 2, which a check of the sum alone would take for a
  // valid end.
  EXPECT_FALSE(memory.Commit(4 * kGiB - 1, ~uint64_t{0}, Prot::RW));
  EXPECT_FALSE(memory.Protect(~uint64_t{0}, 2, Prot::RW));
  EXPECT_FALSE(memory.IsCommitted(4 * kGiB));
  EXPECT_EQ(memory.QueryProt(~uint64_t{0}), Prot::None);
}

}  // namespace
}  // namespace recomp
