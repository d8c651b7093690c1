// The guest's view of its address space, next to an array that says of each page what it should be.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>
#include <span>
#include <vector>

#include "runtime/guest_process.h"
#include "runtime/process/process.h"

namespace recomp {
namespace {

constexpr uint32_t kCommit = 0x1000, kReserve = 0x2000, kDecommit = 0x4000, kRelease = 0x8000;
constexpr uint32_t kFree = 0x10000, kPrivate = 0x20000, kTopDown = 0x100000;
constexpr uint32_t kNoAccess = 1, kReadWrite = 4;
constexpr uint32_t kPageSize = 0x1000, kGranule = 0x10000;

// MEMORY_BASIC_INFORMATION: base, allocation's base and protection, size, state, protection, type.
using Information = std::array<uint32_t, 7>;

// Calls go through Call and region descriptions through Query. Both use one block of guest memory,
// information_, which also receives the old protection in some tests, so a result must be copied
// before the next call.
class VirtualMemory : public testing::Test {
 protected:
  template <class... Args>
  uint32_t Call(const char* name, const Args&... args) {
    // Cleared first, so that an error seen afterwards comes from this call and not from an earlier
    // one.
    hle::SetLastError(0);
    return guest_.Kernel(name, args...);
  }
  Information Query(uint32_t address) {
    // 28 bytes are the seven 32-bit fields of Information.
    EXPECT_EQ(Call("VirtualQuery", address, information_, 28), 28u);
    return Rd<Information>(information_);
  }

  GuestProcess guest_;
  const uint32_t information_ = guest_.Alloc(28);
};

struct Page {
  uint32_t reservation = 0;  // its base; 0 when the page is free
  uint32_t protection = 0;   // 0 when it is not committed
  // Equality of both fields decides how far a region reaches in Describe and whether a page is
  // free in Reserve.
  bool operator==(const Page&) const = default;
};

// A stretch of address space that nothing else uses, and behind it something that is never free.
class Model {
 public:
  static constexpr uint32_t kBase = 0x40000000;
  static constexpr uint32_t kPages = 256;
  static constexpr uint32_t kEnd = kBase + kPages * kPageSize;

  // The pages that hold a byte of the range; none when it leaves the stretch.
  std::span<Page> Range(uint32_t address, uint32_t size) {
    const uint32_t first = (address - kBase) / kPageSize;
    // The last byte counts, not the one behind it: 2 bytes from kBase + 0xFFF touch pages 0 and 1,
    // while 1 byte touches page 0 alone. The address itself must not lie below kBase.
    const uint32_t last = (address + size - 1 - kBase) / kPageSize;
    if (last >= kPages) return {};
    return std::span(pages_).subspan(first, last - first + 1);
  }
  // Ends at the first page of another reservation or at the end of the stretch. It is empty when
  // no reservation starts at base.
  std::span<Page> Reservation(uint32_t base) {
    const auto first = pages_.begin() + (base - kBase) / kPageSize;
    return {first, std::find_if(first, pages_.end(),
                                [&](const Page& page) { return page.reservation != base; })};
  }

  // The start is rounded down to a granule, but the end only up to a page. For 0x100 bytes at
  // 0x40012345 the base is 0x40010000 and the length 0x2445, so three pages are taken. The other
  // 13 pages of the granule stay free, yet no reservation can start there meanwhile, since its
  // address would be rounded down to a page that is taken.
  bool Reserve(uint32_t address, uint32_t size) {
    const uint32_t base = address / kGranule * kGranule;
    const auto range = Range(base, address + size - base);
    // All pages are checked before one is changed, so a refusal leaves the model as it was. The
    // other operations keep to this too.
    if (range.empty() || !std::ranges::all_of(range, [](Page p) { return p == Page{}; })) {
      return false;
    }
    std::ranges::fill(range, Page{base});
    return true;
  }
  // Pages that are already committed may be committed again and then take the new protection.
  bool Commit(uint32_t address, uint32_t size, uint32_t protection) {
    const auto range = Range(address, size);
    if (!InOneReservation(range)) return false;
    for (Page& page : range) page.protection = protection;
    return true;
  }
  bool Protect(uint32_t address, uint32_t size, uint32_t protection) {
    const auto range = Range(address, size);
    // Only commitment matters here: the range may cross from one reservation into the next, which
    // Commit and Decommit refuse. The protection serves as the condition, as it is 0 just for
    // pages that are not committed.
    if (range.empty() || !std::ranges::all_of(range, &Page::protection)) return false;
    for (Page& page : range) page.protection = protection;
    return true;
  }
  bool Decommit(uint32_t address, uint32_t size) {
    const Page first = Range(address, 1)[0];
    // A size of 0 stands for the whole reservation, and is accepted only with its base address.
    // Pages that are reserved but not committed do no harm in either form.
    const bool whole = size == 0 && first.reservation == address;
    const auto range = whole ? Reservation(address) : Range(address, size);
    if ((size == 0 && !whole) || !InOneReservation(range)) return false;
    for (Page& page : range) page.protection = 0;
    return true;
  }
  bool Release(uint32_t address) {
    // An address inside a reservation is not enough; it must be its base. A free page has 0 here
    // and fails as well.
    if (Range(address, 1)[0].reservation != address) return false;
    std::ranges::fill(Reservation(address), Page{});
    return true;
  }

  // The region starts at the page asked for, not at the first of its kind: if pages 3 to 5 are
  // alike, a query in page 4 gives page 4 and a size of two pages.
  Information Describe(uint32_t address) const {
    const uint32_t first = (address - kBase) / kPageSize;
    const Page page = pages_[first];
    uint32_t end = first;
    while (end < kPages && pages_[end] == page) ++end;
    const uint32_t start = kBase + first * kPageSize;
    const uint32_t size = (end - first) * kPageSize;
    if (page.reservation == 0) return {start, 0, 0, size, kFree, kNoAccess, 0};
    const uint32_t state = page.protection ? kCommit : kReserve;
    // The allocation's protection is reported as kReadWrite whatever protection was asked for when
    // reserving. The page's own is 0 until it is committed.
    return {start, page.reservation, kReadWrite, size, state, page.protection, kPrivate};
  }

 private:
  static bool InOneReservation(std::span<const Page> range) {
    return !range.empty() && range[0].reservation != 0 &&
           std::ranges::all_of(
               range, [&](const Page& page) { return page.reservation == range[0].reservation; });
  }

  std::vector<Page> pages_ = std::vector<Page>(kPages);
};

TEST_F(VirtualMemory, IsWhatTheGuestMadeIt) {
  constexpr uint32_t kProtections[] = {1, 2, 4, 0x10, 0x20, 0x40};
  // The reservation behind the stretch. Without it a free region at the end of the model could go
  // on past kEnd, and its size would differ from what Describe says.
  ASSERT_EQ(Call("VirtualAlloc", Model::kEnd, kGranule, kReserve, kReadWrite), Model::kEnd);
  Model model;
  std::mt19937 random(1);
  for (int step = 0; step < 10000; ++step) {
    // Single bytes, pages or granules: the coarse units make it likely that an address hits the
    // base of a reservation, which release and decommitting with size 0 need.
    const uint32_t unit = std::array{1u, kPageSize, kGranule}[random() % 3];
    const uint32_t address = Model::kBase + random() % (Model::kPages * kPageSize) / unit * unit;
    const uint32_t size = 1 + random() % (random() % 2 ? 3 * kPageSize : 3 * kGranule);
    const uint32_t protection = kProtections[random() % 6];
    // The returned address is rounded to a page even where the reservation starts lower:
    // 0x40012345 gives 0x40012000, though its base is 0x40010000.
    const uint32_t page = address / kPageSize * kPageSize;
    SCOPED_TRACE(testing::Message() << "step " << step << ": " << address << ", " << size);
    switch (random() % 8) {
      case 0:
        ASSERT_EQ(Call("VirtualAlloc", address, size, kReserve, protection),
                  model.Reserve(address, size) ? page : 0);
        break;
      case 1:
        ASSERT_EQ(
            Call("VirtualAlloc", address, size, kReserve | kCommit, protection),
            model.Reserve(address, size) && model.Commit(address, size, protection) ? page : 0);
        break;
      case 2:
      case 3:
        ASSERT_EQ(Call("VirtualAlloc", address, size, kCommit, protection),
                  model.Commit(address, size, protection) ? page : 0);
        break;
      case 4: {
        // Read before Protect changes it. The old protection of the first page is expected even
        // when the call fails because a later page is not committed; for a first page that is not
        // committed it is kNoAccess.
        const uint32_t before = model.Range(address, 1)[0].protection;
        ASSERT_EQ(Call("VirtualProtect", address, size, protection, information_),
                  model.Protect(address, size, protection));
        ASSERT_EQ(Rd32(information_), before ? before : kNoAccess);
        break;
      }
      case 5:
        ASSERT_EQ(Call("VirtualFree", address, size, kDecommit), model.Decommit(address, size));
        break;
      case 6:
        ASSERT_EQ(Call("VirtualFree", address, 0, kDecommit), model.Decommit(address, 0));
        break;
      default:
        ASSERT_EQ(Call("VirtualFree", address, 0, kRelease), model.Release(address));
    }
    const uint32_t asked = Model::kBase + random() % (Model::kPages * kPageSize);
    ASSERT_EQ(Query(asked), model.Describe(asked));
    const bool committed = model.Range(asked, 1)[0].protection != 0;
    // Every committed page counts as readable, also one whose protection is kNoAccess.
    ASSERT_EQ(Call("IsBadReadPtr", asked, 1), !committed);
    // No bytes are asked for, so the answer is 0 whatever the state of the page.
    ASSERT_EQ(Call("IsBadWritePtr", asked, 0), 0u);
  }
}

TEST_F(VirtualMemory, IsFoundWhereTheGuestNamesNoAddress) {
  // Without an address, kCommit alone reserves too; at an address that is not reserved it fails,
  // as RefusesWhatCannotBe shows.
  const uint32_t low = Call("VirtualAlloc", 0, 1, kCommit, kReadWrite);
  EXPECT_EQ(low % kGranule, 0u);
  EXPECT_EQ(Query(low), (Information{low, low, kReadWrite, kPageSize, kCommit, 4, kPrivate}));
  const uint32_t high = Call("VirtualAlloc", 0, 1, kReserve | kTopDown, kReadWrite);
  EXPECT_EQ(Query(high), (Information{high, high, kReadWrite, kPageSize, kReserve, 0, kPrivate}));
  EXPECT_GT(high, low);
  // Neither the process handle nor the length of 0 is held against the call, and low + 5 is
  // rounded down to its page.
  EXPECT_EQ(Call("VirtualQueryEx", 0xBAD, low + 5, information_, 0), 28u);
  // Copied first, because Query writes to the same block.
  const auto of_any_process = Rd<Information>(information_);
  EXPECT_EQ(of_any_process, Query(low));

  // Fresh pages hold zeros, also where others have been.
  Wr32(low, 77);
  EXPECT_EQ(Call("VirtualFree", low, 0, kDecommit), 1u);
  EXPECT_EQ(Call("VirtualAlloc", low, 1, kCommit, kReadWrite), low);
  EXPECT_EQ(Rd32(low), 0u);

  const auto image = static_cast<uint32_t>(g_proc->img.image_base);
  // The type of memory that belongs to an image. IsBadCodePtr accepts its address, but not that of
  // ordinary committed memory.
  EXPECT_EQ(Query(image)[6], 0x1000000u);
  EXPECT_EQ(Call("IsBadCodePtr", image), 0u);
  EXPECT_EQ(Call("IsBadCodePtr", low), 1u);
}

TEST_F(VirtualMemory, RefusesWhatCannotBe) {
  EXPECT_EQ(Call("VirtualAlloc", 0, 0x80000000, kCommit, kReadWrite), 0u);
  EXPECT_EQ(hle::GetLastError(), 8u);
  EXPECT_EQ(Call("VirtualAlloc", 0x50000000, 1, kCommit, kReadWrite), 0u);
  // Committing needs a reservation at the named address, and there is none.
  EXPECT_EQ(hle::GetLastError(), 487u);
  EXPECT_EQ(Call("VirtualAlloc", 0x50000000, 1, kTopDown, kReadWrite), 0u);
  EXPECT_EQ(hle::GetLastError(), 87u);
  // One byte less than the structure needs.
  EXPECT_EQ(Call("VirtualQuery", 0x50000000, information_, 27), 0u);
  EXPECT_EQ(hle::GetLastError(), 24u);
  // Cache and guard bits do not count, and strange protections allow everything.
  const uint32_t page = Call("VirtualAlloc", 0, 1, kCommit, 0x204);
  EXPECT_EQ(Call("VirtualProtect", page, 1, 0x80, information_), 1u);
  EXPECT_EQ(Rd32(information_), kReadWrite);
  EXPECT_EQ(Query(page)[5], 0x40u);
}

}  // namespace
}  // namespace recomp
