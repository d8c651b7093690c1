// Threads as the guest makes and ends them.
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "runtime/guest_process.h"
#include "runtime/hle/kernel32/sync.h"
#include "runtime/process.h"

namespace recomp {
namespace {

constexpr uint32_t kForever = 0xFFFFFFFF;
constexpr uint32_t kSuspended = 4;

class GuestThreads : public testing::Test {
 protected:
  template <class... Args>
  uint32_t Call(const char* name, const Args&... args) {
    return guest_.Call("kernel32.dll", name, args...);
  }

  uint32_t ExitCodeOf(uint32_t thread) {
    // If the join fails, this value stays and the caller's comparison most likely fails as well.
    uint32_t code = 0xABCD;
    EXPECT_TRUE(hle::JoinThread(thread, code));
    return code;
  }

  GuestProcess guest_;
};

TEST_F(GuestThreads, EndWithACode) {
  const gaddr returns = guest_.Function(1, [](Ctx& c) { return hle::Arg32(c, 0) + 1; });
  // The thread ends below a host function's frame.
  const gaddr leaves = guest_.Function(0, [&](Ctx&) { return Call("ExitThread", 3); });
  // ExitThread must not return through the two frames above it: a code of 4 would mean that this
  // body went on after the call.
  const gaddr exits = guest_.Function(1, [&](Ctx& c) {
    CallGuest(c, leaves, {});
    return 4u;
  });
  const uint32_t first = Call("CreateThread", 0, 0, returns, 6, 0, 0);
  const uint32_t second = Call("CreateThread", 0, 0, exits, 0, 0, 0);
  const uint32_t both = guest_.Words({first, second});
  // The third argument asks for both threads to end, and 0 is the result when they have.
  EXPECT_EQ(Call("WaitForMultipleObjects", 2, both, 1, kForever), 0u);
  EXPECT_EQ(ExitCodeOf(first), 7u);
  EXPECT_EQ(ExitCodeOf(second), 3u);
  // Joining a second time gives the same code, so the first join does not use it up.
  EXPECT_EQ(ExitCodeOf(second), 3u);

  uint32_t code = 0;
  // An event is a valid handle but no thread, so the join has to refuse it, although the event is
  // already signalled.
  EXPECT_FALSE(hle::JoinThread(Call("CreateEventA", 0, 1, 1, 0), code));
}

TEST_F(GuestThreads, WaitToBeResumed) {
  const gaddr entry = guest_.Function(1, [&](Ctx&) { return Call("GetCurrentThreadId"); });
  const uint32_t tid = guest_.Alloc(4);
  const uint32_t thread = Call("CreateThread", 0, 0x300000, entry, 0, kSuspended, tid);
  // 258 is the timeout result, which shows that the suspended thread has not run and ended.
  EXPECT_EQ(Call("WaitForSingleObject", thread, 5), 258u);
  // The result is the suspend count before the call: 1 here, and 0 further down, when the thread
  // has ended.
  EXPECT_EQ(Call("ResumeThread", thread), 1u);
  EXPECT_EQ(ExitCodeOf(thread), Rd32(tid));
  EXPECT_NE(Rd32(tid), guest_.thread().tid);
  EXPECT_EQ(Call("ResumeThread", thread), 0u);
  EXPECT_EQ(Call("ResumeThread", 0), 0xFFFFFFFF);
  EXPECT_EQ(Call("ResumeThread", Call("CreateEventA", 0, 0, 0, 0)), 0xFFFFFFFF);
}

// The creator's variable holds the id before the thread can look at it.
TEST_F(GuestThreads, FindTheirIdWhereTheCreatorWantsIt) {
  const uint32_t tid = guest_.Alloc(4);
  const gaddr entry = guest_.Function(1, [&](Ctx&) { return Rd32(tid) == CurrentThread()->tid; });
  // The order of storing the id and starting the thread is a race if it is wrong, so one lucky run
  // would prove little.
  for (int i = 0; i < 50; ++i) {
    EXPECT_EQ(ExitCodeOf(Call("CreateThread", 0, 0, entry, 0, 0, tid)), 1u);
  }
}

TEST_F(GuestThreads, KeepTheirLastErrorToThemselves) {
  Call("SetLastError", 5);
  const gaddr entry = guest_.Function(1, [&](Ctx&) {
    const uint32_t at_first = Call("GetLastError");
    Call("SetLastError", 7);
    // Both values fit in one exit code: 0 at first and 7 later give 7, while an inherited 5 would
    // give 507.
    return at_first * 100 + Call("GetLastError");
  });
  EXPECT_EQ(ExitCodeOf(Call("CreateThread", 0, 0, entry, 0, 0, 0)), 7u);
  EXPECT_EQ(Call("GetLastError"), 5u);
}

TEST_F(GuestThreads, AnswerQuestionsOnProcessors) {
  const uint32_t processors = GuestProcessorCount();
  // One bit for each processor: four of them give 15.
  const uint32_t all = (1u << processors) - 1;
  const uint32_t masks = guest_.Words({0, 0});
  const auto process_mask = [&] {
    EXPECT_EQ(Call("GetProcessAffinityMask", -1, masks, masks + 4), 1u);
    EXPECT_EQ(Rd32(masks + 4), all);
    return Rd32(masks);
  };
  EXPECT_EQ(process_mask(), all);
  // No processor at all, one just past the last, and a valid one together with bit 31. Each is
  // refused with error 87, invalid parameter, and the mask stays as it was.
  for (const uint32_t mask : {0u, all + 1, 0x80000001}) {
    Call("SetLastError", 0);
    EXPECT_EQ(Call("SetProcessAffinityMask", -1, mask), 0u);
    EXPECT_EQ(Call("GetLastError"), 87u);
  }
  EXPECT_EQ(process_mask(), all);
  EXPECT_EQ(Call("SetProcessAffinityMask", -1, 1), 1u);
  EXPECT_EQ(process_mask(), 1u);
  // The result is the thread's previous mask, already 1 because the process was narrowed above.
  // Processor 2 is then outside the process mask and is refused.
  EXPECT_EQ(Call("SetThreadAffinityMask", -2, 1), 1u);
  EXPECT_EQ(Call("SetThreadAffinityMask", -2, 2), 0u);
}

// A slot's new owner must not find what the old one left, in whatever thread.
TEST_F(GuestThreads, HaveSlotsOfTheirOwn) {
  // Expects the numbers in order from 0, so nothing may have taken a slot before the test.
  for (uint32_t slot = 0; slot < 64; ++slot) ASSERT_EQ(Call("TlsAlloc"), slot);
  EXPECT_EQ(Call("TlsAlloc"), 0xFFFFFFFF);
  for (uint32_t slot = 0; slot < 64; ++slot) EXPECT_EQ(Call("TlsSetValue", slot, slot + 1), 1u);
  // The 32-bit thread block keeps the slots at 0xE10, four bytes each, so slot 63 lies at 0xF0C.
  EXPECT_EQ(Rd32(guest_.thread().teb + 0xE10 + 4 * 63), 64u);

  // The two events fix the order: the thread fills its slots, this thread frees slot 5 and takes
  // it again, and only then does the thread read.
  const uint32_t filled = Call("CreateEventA", 0, 0, 0, 0);
  const uint32_t reused = Call("CreateEventA", 0, 0, 0, 0);
  const gaddr entry = guest_.Function(1, [&](Ctx&) {
    const uint32_t at_first = Call("TlsGetValue", 5);
    Call("TlsSetValue", 5, 77);
    Call("TlsSetValue", 6, 88);
    Call("SetEvent", filled);
    Call("WaitForSingleObject", reused, kForever);
    // Gives 88 when slot 5 was empty at first and is empty again after its reuse. A value left
    // behind would give 7788.
    return at_first * 10000 + Call("TlsGetValue", 5) * 100 + Call("TlsGetValue", 6);
  });
  const uint32_t thread = Call("CreateThread", 0, 0, entry, 0, 0, 0);
  Call("WaitForSingleObject", filled, kForever);
  // The thread has written 77 to its own slot 5 by now; this thread still sees its 5 + 1.
  EXPECT_EQ(Call("TlsGetValue", 5), 6u);
  EXPECT_EQ(Call("TlsFree", 5), 1u);
  EXPECT_EQ(Call("TlsFree", 1000), 1u);
  EXPECT_EQ(Call("TlsAlloc"), 5u);
  EXPECT_EQ(Call("TlsGetValue", 5), 0u);
  Call("SetEvent", reused);
  EXPECT_EQ(ExitCodeOf(thread), 88u);

  Call("SetLastError", 9);
  // Slot numbers past the end fail without touching the last error, whereas a successful
  // TlsGetValue resets it to 0.
  EXPECT_EQ(Call("TlsGetValue", 64), 0u);
  EXPECT_EQ(Call("TlsSetValue", 64, 1), 0u);
  EXPECT_EQ(Call("GetLastError"), 9u);
  Call("TlsGetValue", 63);
  EXPECT_EQ(Call("GetLastError"), 0u);
}

}  // namespace
}  // namespace recomp
