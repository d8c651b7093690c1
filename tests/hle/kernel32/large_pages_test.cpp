// A host with pages of 16 KiB, as some ARM machines have. The linker sends this program's calls of
// sysconf here.
#include <gtest/gtest.h>
#include <unistd.h>

#include <vector>

#include "log_of.h"
#include "runtime/guarded_call.h"
#include "runtime/guest_process.h"
#include "runtime/process/process.h"

extern "C" long __real_sysconf(int name);
// Only the page size is changed: 0x4000 bytes, which are four guest pages of 0x1000. Other
// questions go on to the C library.
extern "C" long __wrap_sysconf(int name) {
  return name == _SC_PAGESIZE ? 0x4000 : __real_sysconf(name);
}

namespace recomp::test {
namespace {

constexpr uint32_t kBase = 0x60000000;

class LargePages : public testing::Test {
 protected:
  GuestProcess guest{{kGuardedCallFunctions.begin(), kGuardedCallFunctions.end()}};
};

TEST_F(LargePages, AreFilledWholeByAGuestThatPagesOnDemand) {
  // Seven guest pages: one full host page and three quarters of a second.
  ASSERT_EQ(g_proc->vm.Reserve(kBase, 0x7000, false), kBase);
  std::vector<uint32_t> asked;
  const gaddr supplies = guest.Function(0, [&](Ctx& c) {
    constexpr uint32_t kFaultAddress = 24, kContinueExecution = 0, kContinueSearch = 1;
    // The argument points to the exception record, where the address that could not be read stands
    // at offset 24.
    const uint32_t offset = Rd32(hle::Arg32(c, 0) + kFaultAddress) - kBase;
    asked.push_back(offset);
    if (offset == 0x6000) return kContinueSearch;
    // Commits just the one guest page that holds the address, then writes offset + 1 there: a read
    // at 0x2004 gives 0x2005.
    guest.Kernel("VirtualAlloc", kBase + offset, 4, 0x1000, 4);
    Wr32(kBase + offset, offset + 1);
    return kContinueExecution;
  });
  const auto read = [&](uint32_t offset) {
    return guest.Call(kGuarded, kRead, kBase + offset, supplies);
  };
  EXPECT_EQ(read(0x2004), 0x2005u);
  EXPECT_EQ(read(0x3000), 0x3001u);
  EXPECT_EQ(LogOf([&] { read(0x5000); }),
            "warning: guest page 60006000 shares a host page with demand-paged 60005000 but was "
            "not paged in; it reads as zeros\n");
  // The faulting address comes first, then the other guest pages of its host page in rising order.
  // That is why reading 0x3000 asks nothing more, and why 0x7000, which is not reserved, is not
  // asked for.
  EXPECT_EQ(asked, (std::vector<uint32_t>{0x2004, 0, 0x1000, 0x3000, 0x5000, 0x4000, 0x6000}));
}

TEST_F(LargePages, GiveZerosAgainAndKeepTheNeighbours) {
  const uint32_t block = guest.Kernel("VirtualAlloc", 0, 0x8000, 0x3000, 4);
  for (uint32_t page = 0; page < 8; ++page) Wr32(block + 0x1000 * page, 7);
  // Decommits all but the first guest page. That one shares its host page with three of the
  // others, so the host page cannot simply be dropped: page 0 must keep its 7 while the rest read
  // as zeros once committed again.
  EXPECT_EQ(guest.Kernel("VirtualFree", block + 0x1000, 0x7000, 0x4000), 1u);
  EXPECT_EQ(guest.Kernel("VirtualAlloc", block, 0x8000, 0x1000, 4), block);
  for (uint32_t page = 0; page < 8; ++page) {
    EXPECT_EQ(Rd32(block + 0x1000 * page), page == 0 ? 7u : 0u) << page;
  }
}

}  // namespace
}  // namespace recomp::test
