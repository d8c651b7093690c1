// Threads as the guest makes and ends them.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <set>
#include <vector>

#include "hle/kernel32/sync.h"
#include "runtime/guest_process.h"

namespace recomp {
namespace {

constexpr uint32_t kForever = 0xFFFFFFFF;
// With this creation flag a thread stays suspended until ResumeThread is called on it.
constexpr uint32_t kSuspended = 4;

class GuestThreads : public testing::Test {
 protected:
  // The odd start value makes a join that leaves `code` unwritten fail the caller's comparison as
  // well.
  uint32_t ExitCodeOf(uint32_t thread) {
    uint32_t code = 0xABCD;
    EXPECT_TRUE(hle::JoinThread(thread, code));
    return code;
  }

  GuestProcess guest_;
};

TEST_F(GuestThreads, EndWithACode) {
  const gaddr returns = guest_.Function(1, [](Ctx& c) { return hle::Arg32(c, 0) + 1; });
  // The thread ends below a host function's frame.
  const gaddr leaves = guest_.Function(0, [&](Ctx&) { return guest_.Kernel("ExitThread", 3); });
  const gaddr exits = guest_.Function(1, [&](Ctx& c) {
    // ExitThread(3) runs two guest calls deep and does not come back, so the 4 below must not
    // become the exit code.
    CallGuest(c, leaves, {});
    return 4u;
  });
  const uint32_t first = guest_.Kernel("CreateThread", 0, 0, returns, 6, 0, 0);
  const uint32_t second = guest_.Kernel("CreateThread", 0, 0, exits, 0, 0, 0);
  const uint32_t both = guest_.Words({first, second});
  // The third argument asks for both threads to end; 0 is the answer when they have.
  EXPECT_EQ(guest_.Kernel("WaitForMultipleObjects", 2, both, 1, kForever), 0u);
  EXPECT_EQ(ExitCodeOf(first), 7u);
  EXPECT_EQ(ExitCodeOf(second), 3u);
  // Asking for the code does not use it up, so a second join gives the same answer.
  EXPECT_EQ(ExitCodeOf(second), 3u);

  uint32_t code = 0;
  // The event is created signalled, so the join is refused for the kind of object and not because
  // something is still running.
  EXPECT_FALSE(hle::JoinThread(guest_.Kernel("CreateEventA", 0, 1, 1, 0), code));
}

TEST_F(GuestThreads, WaitToBeResumed) {
  // The thread returns its own id, so its exit code can be held against the id that CreateThread
  // stored.
  const gaddr entry = guest_.Function(1, [&](Ctx&) { return guest_.Kernel("GetCurrentThreadId"); });
  const uint32_t tid = guest_.Alloc(4);
  const uint32_t thread = guest_.Kernel("CreateThread", 0, 0x300000, entry, 0, kSuspended, tid);
  // 258 is the timeout: the suspended thread has not ended after 5 ms.
  EXPECT_EQ(guest_.Kernel("WaitForSingleObject", thread, 5), 258u);
  // ResumeThread returns the suspend count from before the call: 1 here, 0 for the ended thread
  // below, and 0xFFFFFFFF for a handle that is no thread.
  EXPECT_EQ(guest_.Kernel("ResumeThread", thread), 1u);
  EXPECT_EQ(ExitCodeOf(thread), Rd32(tid));
  EXPECT_NE(Rd32(tid), guest_.thread().tid);
  EXPECT_EQ(guest_.Kernel("ResumeThread", thread), 0u);
  EXPECT_EQ(guest_.Kernel("ResumeThread", 0), 0xFFFFFFFF);
  EXPECT_EQ(guest_.Kernel("ResumeThread", guest_.Kernel("CreateEventA", 0, 0, 0, 0)), 0xFFFFFFFF);
}

// The creator's variable holds the id before the thread can look at it.
TEST_F(GuestThreads, FindTheirIdWhereTheCreatorWantsIt) {
  const uint32_t tid = guest_.Alloc(4);
  const gaddr entry = guest_.Function(1, [&](Ctx&) { return Rd32(tid) == CurrentThread()->tid; });
  // A thread that starts before its id is stored would fail only now and then, hence the
  // repetition.
  for (int i = 0; i < 50; ++i) {
    EXPECT_EQ(ExitCodeOf(guest_.Kernel("CreateThread", 0, 0, entry, 0, 0, tid)), 1u);
  }
}

TEST_F(GuestThreads, KeepTheirLastErrorToThemselves) {
  guest_.Kernel("SetLastError", 5);
  // A new thread starts with error 0, so the result is 0 * 100 + 7 = 7. Had it inherited the
  // creator's 5, it would be 507.
  const gaddr entry = guest_.Function(1, [&](Ctx&) {
    const uint32_t at_first = guest_.Kernel("GetLastError");
    guest_.Kernel("SetLastError", 7);
    return at_first * 100 + guest_.Kernel("GetLastError");
  });
  EXPECT_EQ(ExitCodeOf(guest_.Kernel("CreateThread", 0, 0, entry, 0, 0, 0)), 7u);
  EXPECT_EQ(guest_.Kernel("GetLastError"), 5u);
}

TEST_F(GuestThreads, AnswerQuestionsOnProcessors) {
  const uint32_t processors = GuestProcessorCount();
  // One bit for each processor: four of them give (1 << 4) - 1 = 15.
  const uint32_t all = (1u << processors) - 1;
  const uint32_t masks = guest_.Words({0, 0});
  // Each call also checks that the system's mask, the second word, still names all processors
  // whatever was set for the process. The handle -1 means the process itself.
  const auto process_mask = [&] {
    EXPECT_EQ(guest_.Kernel("GetProcessAffinityMask", -1, masks, masks + 4), 1u);
    EXPECT_EQ(Rd32(masks + 4), all);
    return Rd32(masks);
  };
  EXPECT_EQ(process_mask(), all);
  // No processor at all, the first one that does not exist, and an existing one together with a
  // missing one. Each is refused as a whole with error 87, and the error is cleared first so that
  // every turn has to set it anew.
  for (const uint32_t mask : {0u, all + 1, 0x80000001}) {
    guest_.Kernel("SetLastError", 0);
    EXPECT_EQ(guest_.Kernel("SetProcessAffinityMask", -1, mask), 0u);
    EXPECT_EQ(guest_.Kernel("GetLastError"), 87u);
  }
  EXPECT_EQ(process_mask(), all);
  EXPECT_EQ(guest_.Kernel("SetProcessAffinityMask", -1, 1), 1u);
  EXPECT_EQ(process_mask(), 1u);
  // The handle -2 is the calling thread. The old mask it returns is 1, so the thread has followed
  // the narrower process mask; processor bit 2 lies outside that mask and is refused.
  EXPECT_EQ(guest_.Kernel("SetThreadAffinityMask", -2, 1), 1u);
  EXPECT_EQ(guest_.Kernel("SetThreadAffinityMask", -2, 2), 0u);
}

// A game may start one in each turn of a long evening.
TEST_F(GuestThreads, FindAllAsCleanAsNewHoweverManyHaveEnded) {
  constexpr uint32_t kSlot = 5, kTidField = 0x24, kTlsArrayField = 0x2C, kSpoiled = 0x8000;
  constexpr uint32_t kLargeStack = 64 << 20;  // so that few are enough
  // The first thread's block as it was at its start, with the two fields below cleared; later
  // threads are compared with it.
  std::vector<uint8_t> first_block;
  const gaddr entry = guest_.Function(1, [&](Ctx& c) {
    const Thread& self = *CurrentThread();
    // Taken before the field is cleared, because the checks and writes below still need the
    // address.
    const uint32_t variables = Rd32(self.teb + kTlsArrayField);
    // The two fields that may differ.
    Wr32(self.teb + kTidField, 0);
    Wr32(self.teb + kTlsArrayField, 0);
    EXPECT_EQ(Rd32(variables), 0u);
    const uint8_t* const block = GPtr(self.teb);
    // The first thread records its block and so compares it with itself; the comparison counts
    // from the second thread on.
    if (first_block.empty()) first_block.assign(block, block + 0x1000);
    EXPECT_TRUE(std::equal(first_block.begin(), first_block.end(), block));
    const uint8_t* const stack = GPtr(c.esp);
    // The part of the stack below the current frame must be zero, although an earlier thread may
    // have filled the same memory.
    EXPECT_EQ(std::count(stack - kSpoiled, stack, 0), kSpoiled);
    EXPECT_EQ(x87::ControlWord(c.fpu), 0x27F);

    // From here on the thread spoils everything it has just checked, for the next one to find if
    // anything is not reset. The checks have to come first.
    std::memset(GPtr(c.esp - kSpoiled), 0xEE, kSpoiled);
    Wr32(variables, 0xEEEEEEEE);
    Wr32(self.teb, c.esp - 0x100);
    guest_.Kernel("SetLastError", 77);
    guest_.Kernel("TlsSetValue", kSlot, 88);
    x87::SetControlWord(c.fpu, 0);
    // The thread leaves through ExitThread, so the cleaning is tested on that path and the return
    // is not reached.
    guest_.Kernel("ExitThread", 9);
    return 0;
  });
  // This handle stays open during the whole loop, so the last line can check that the code of an
  // ended thread survives the reuse of its memory.
  const uint32_t first = guest_.Kernel("CreateThread", 0, kLargeStack, entry, 0, 0, 0);
  EXPECT_EQ(ExitCodeOf(first), 9u);
  std::set<uint32_t> ids;
  const uint32_t id = guest_.Alloc(4);
  // A hundred stacks of 64 MiB are 6400 MiB, more than 32-bit addresses can reach, so the loop
  // succeeds only if ended threads give their stacks back.
  for (int i = 0; i < 100; ++i) {
    const uint32_t thread = guest_.Kernel("CreateThread", 0, kLargeStack, entry, 0, 0, id);
    EXPECT_EQ(ExitCodeOf(thread), 9u);
    // The insertion fails on a repeated id: memory may be used again, but ids in this loop may
    // not.
    EXPECT_TRUE(ids.insert(Rd32(id)).second);
    guest_.Kernel("CloseHandle", thread);
  }
  EXPECT_EQ(ExitCodeOf(first), 9u);
}

// A slot's new owner must not find what the old one left, in whatever thread.
TEST_F(GuestThreads, HaveSlotsOfTheirOwn) {
  // The slots come in rising order and end after 64. The rest of the test relies on all of them
  // being taken, so a failure stops it here.
  for (uint32_t slot = 0; slot < 64; ++slot) ASSERT_EQ(guest_.Kernel("TlsAlloc"), slot);
  EXPECT_EQ(guest_.Kernel("TlsAlloc"), 0xFFFFFFFF);
  for (uint32_t slot = 0; slot < 64; ++slot) {
    EXPECT_EQ(guest_.Kernel("TlsSetValue", slot, slot + 1), 1u);
  }
  // Slots lie in the thread's block from 0xE10, four bytes each; slot 63 was given 63 + 1 = 64.
  EXPECT_EQ(Rd32(guest_.thread().teb + 0xE10 + 4 * 63), 64u);

  // Two events fix the order: the slot is freed only after the thread has filled it, and the
  // thread looks again only after the slot has its new owner.
  const uint32_t filled = guest_.Kernel("CreateEventA", 0, 0, 0, 0);
  const uint32_t reused = guest_.Kernel("CreateEventA", 0, 0, 0, 0);
  const gaddr entry = guest_.Function(1, [&](Ctx&) {
    const uint32_t at_first = guest_.Kernel("TlsGetValue", 5);
    guest_.Kernel("TlsSetValue", 5, 77);
    guest_.Kernel("TlsSetValue", 6, 88);
    guest_.Kernel("SetEvent", filled);
    guest_.Kernel("WaitForSingleObject", reused, kForever);
    // Three values in one exit code: slot 5 at first, slot 5 after its reuse, and slot 6. Expected
    // are 0, 0 and 88, thus 88; a leftover 77 in slot 5 would give 7788.
    return at_first * 10000 + guest_.Kernel("TlsGetValue", 5) * 100 +
           guest_.Kernel("TlsGetValue", 6);
  });
  const uint32_t thread = guest_.Kernel("CreateThread", 0, 0, entry, 0, 0, 0);
  guest_.Kernel("WaitForSingleObject", filled, kForever);
  // The thread's 77 has not touched the creator's own value, 5 + 1.
  EXPECT_EQ(guest_.Kernel("TlsGetValue", 5), 6u);
  EXPECT_EQ(guest_.Kernel("TlsFree", 5), 1u);
  EXPECT_EQ(guest_.Kernel("TlsFree", 1000), 1u);
  // With the other slots still taken, the freed one must come back, and empty for this thread too.
  EXPECT_EQ(guest_.Kernel("TlsAlloc"), 5u);
  EXPECT_EQ(guest_.Kernel("TlsGetValue", 5), 0u);
  guest_.Kernel("SetEvent", reused);
  EXPECT_EQ(ExitCodeOf(thread), 88u);

  guest_.Kernel("SetLastError", 9);
  // Index 64 is the first beyond the end: both calls fail and leave the last error at 9. A
  // successful TlsGetValue clears it, which lets a caller tell a stored 0 from a failure.
  EXPECT_EQ(guest_.Kernel("TlsGetValue", 64), 0u);
  EXPECT_EQ(guest_.Kernel("TlsSetValue", 64, 1), 0u);
  EXPECT_EQ(guest_.Kernel("GetLastError"), 9u);
  guest_.Kernel("TlsGetValue", 63);
  EXPECT_EQ(guest_.Kernel("GetLastError"), 0u);
}

}  // namespace
}  // namespace recomp
