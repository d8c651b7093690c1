/*
 * Checks critical sections both by what the calls return and by the six words they leave in guest
 * memory, which a game's own code may read. The fixture supplies one section, and the tests begin
 * by initializing it. They go from counting on one thread, through handing over to a waiter and
 * contention among four threads, to the rule that an uncontended section makes no host system
 * call.
 */
#include <gtest/gtest.h>

#include <sys/syscall.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <vector>

#include "refuse_call.h"
#include "runtime/guest_process.h"

namespace recomp {
namespace {

constexpr uint32_t kForever = 0xFFFFFFFF;
// The lock count of a free section is -1, the same bits as kForever.
constexpr uint32_t kFree = 0xFFFFFFFF;

class CriticalSections : public testing::Test {
 protected:
  // As the guest sees it: debug information, lock count, recursion count, owner, semaphore, spins.
  std::array<uint32_t, 6> Words() const { return Rd<std::array<uint32_t, 6>>(section_); }
  // The words expected of a section without debug information, semaphore or spin count.
  std::array<uint32_t, 6> Held(uint32_t lock_count, uint32_t recursion, uint32_t tid) const {
    return {0, lock_count, recursion, tid, 0, 0};
  }

  // Runs body as a guest thread and returns its handle. Bodies that capture locals by reference
  // need the test to wait for the thread before it returns.
  uint32_t Start(std::function<uint32_t(Ctx&)> body) {
    return guest_.Kernel("CreateThread", 0, 0, guest_.Function(1, std::move(body)), 0, 0, 0);
  }

  GuestProcess guest_;
  const uint32_t section_ = guest_.Alloc(24);
  const uint32_t tid_ = guest_.thread().tid;
};

TEST_F(CriticalSections, CountAsTheGuestsOwnCodeExpects) {
  // Fills the section with rubbish, so that a word which initialization forgets would show.
  std::memset(GPtr(section_), 0xCC, 24);
  EXPECT_EQ(guest_.Kernel("InitializeCriticalSectionAndSpinCount", section_, 4000), 1u);
  EXPECT_EQ(Words(), (std::array<uint32_t, 6>{0, kFree, 0, 0, 0, 4000}));
  // Initializing again also resets the spin count, from 4000 to 0.
  guest_.Kernel("InitializeCriticalSection", section_);
  EXPECT_EQ(Words(), Held(kFree, 0, 0));

  guest_.Kernel("EnterCriticalSection", section_);
  // The lock count goes from -1 to 0 with the first entry and to 1 with the second, always one
  // below the recursion count here.
  EXPECT_EQ(Words(), Held(0, 1, tid_));
  EXPECT_EQ(guest_.Kernel("TryEnterCriticalSection", section_), 1u);
  EXPECT_EQ(Words(), Held(1, 2, tid_));

  // A stranger can neither enter nor leave.
  const uint32_t stranger = Start([&](Ctx&) {
    // Must change nothing: the owner is checked, not just the count.
    guest_.Kernel("LeaveCriticalSection", section_);
    EXPECT_EQ(guest_.Kernel("TryEnterCriticalSection", section_), 0u);
    EXPECT_EQ(Words(), Held(1, 2, tid_));
    return 0;
  });
  guest_.Kernel("WaitForSingleObject", stranger, kForever);

  guest_.Kernel("LeaveCriticalSection", section_);
  EXPECT_EQ(Words(), Held(0, 1, tid_));
  guest_.Kernel("LeaveCriticalSection", section_);
  EXPECT_EQ(Words(), Held(kFree, 0, 0));
  // One Leave too many must not push the counts below those of a free section.
  guest_.Kernel("LeaveCriticalSection", section_);
  EXPECT_EQ(Words(), Held(kFree, 0, 0));
}

TEST_F(CriticalSections, ArePassedOnToWhoeverWaits) {
  guest_.Kernel("InitializeCriticalSection", section_);
  // Taken before the thread starts, so that its Enter has to wait.
  guest_.Kernel("EnterCriticalSection", section_);
  const uint32_t next = Start([&](Ctx&) {
    guest_.Kernel("EnterCriticalSection", section_);
    EXPECT_EQ(Words(), Held(0, 1, CurrentThread()->tid));
    guest_.Kernel("LeaveCriticalSection", section_);
    return 0;
  });
  while (GAtomic32(section_ + 4) == 0) guest_.Kernel("Sleep", 1);  // until it waits
  // The waiter raises the lock count to 1, but the recursion count stays at the owner's 1.
  EXPECT_EQ(Words(), Held(1, 1, tid_));
  guest_.Kernel("LeaveCriticalSection", section_);
  EXPECT_EQ(guest_.Kernel("WaitForSingleObject", next, kForever), 0u);
  EXPECT_EQ(Words(), Held(kFree, 0, 0));
  guest_.Kernel("DeleteCriticalSection", section_);
}

TEST_F(CriticalSections, LetOneThreadInAtATime) {
  constexpr uint32_t kThreads = 4, kRounds = 5000;
  const uint32_t counter = guest_.Alloc(4);
  guest_.Kernel("InitializeCriticalSection", section_);
  // One function serves all threads; the argument sets each one's pattern apart.
  const gaddr entry = guest_.Function(1, [&](Ctx& c) {
    const uint32_t number = hle::Arg32(c, 0);
    for (uint32_t round = 0; round < kRounds; ++round) {
      // Some only look in, some wait, and some enter twice.
      const bool tries = (round + number) % 3 == 0;
      // In a third of the rounds a thread polls instead of waiting, which mixes newcomers with
      // queued waiters.
      while (tries && !guest_.Kernel("TryEnterCriticalSection", section_)) {
        guest_.Kernel("Sleep", 0);
      }
      if (!tries) guest_.Kernel("EnterCriticalSection", section_);
      const bool twice = round % 5 == 0;
      if (twice) guest_.Kernel("EnterCriticalSection", section_);
      // Read and write are separate steps, so two threads inside at once could lose a count and
      // miss the 20000 expected at the end.
      Wr32(counter, Rd32(counter) + 1);
      if (twice) guest_.Kernel("LeaveCriticalSection", section_);
      guest_.Kernel("LeaveCriticalSection", section_);
    }
    return 0;
  });
  std::vector<uint32_t> threads;
  for (uint32_t i = 0; i < kThreads; ++i) {
    threads.push_back(guest_.Kernel("CreateThread", 0, 0, entry, i, 0, 0));
  }
  for (const uint32_t thread : threads) guest_.Kernel("WaitForSingleObject", thread, kForever);
  EXPECT_EQ(Rd32(counter), kThreads * kRounds);
  EXPECT_EQ(Words(), Held(kFree, 0, 0));
}

TEST_F(CriticalSections, AskNothingOfTheHostWhileTheyAreFree) {
  guest_.Kernel("InitializeCriticalSection", section_);
  // Runs in the child process of EXPECT_EXIT, as it ends the process. The thunks are looked up
  // before the ban, so that only the calls themselves are under test.
  const auto use = [&](const char* also) {
    const auto function = [](const char* name) { return hle::ThunkFor("kernel32.dll", name); };
    const gaddr enter = function("EnterCriticalSection");
    const gaddr leave = function("LeaveCriticalSection");
    const gaddr last = function(also);
    test::ForbidSystemCalls();
    for (int i = 0; i < 1000; ++i) {
      // Entering twice covers the recursive path as well as the first entry.
      for (const gaddr step : {enter, enter, leave, leave}) guest_.Call(step, section_);
    }
    guest_.Call(last, 1);
    ::syscall(SYS_exit_group, 42);
  };
  // TlsGetValue gets by without the host, so the child reaches its exit with 42.
  EXPECT_EXIT(use("TlsGetValue"), testing::ExitedWithCode(42), "");
  // Sleep has to ask the host and is killed, which proves that the ban is in force.
  EXPECT_EXIT(use("Sleep"), testing::KilledBySignal(SIGSYS), "");
}

}  // namespace
}  // namespace recomp
