// Slim reader/writer locks and condition variables.
#include <gtest/gtest.h>

#include <atomic>
#include <vector>

#include "runtime/guest_process.h"
#include "runtime/hle/kernel32/sync.h"

namespace recomp {
namespace {

constexpr uint32_t kForever = 0xFFFFFFFF;

class SrwLocks : public testing::Test {
 protected:
  template <class... Args>
  uint32_t Call(const char* name, const Args&... args) {
    return guest_.Call("kernel32.dll", name, args...);
  }

  // All threads share one guest function and tell themselves apart by their argument, 0 to count -
  // 1. What the body returns becomes the exit code. Bodies refer to a test's local variables, so
  // the test must join its threads before it returns.
  std::vector<uint32_t> Start(uint32_t count, std::function<uint32_t(uint32_t)> body) {
    const gaddr entry =
        guest_.Function(1, [body = std::move(body)](Ctx& c) { return body(hle::Arg32(c, 0)); });
    std::vector<uint32_t> threads;
    for (uint32_t i = 0; i < count; ++i) {
      threads.push_back(Call("CreateThread", 0, 0, entry, i, 0, 0));
    }
    return threads;
  }
  // The sum of the threads' exit codes.
  uint32_t Join(const std::vector<uint32_t>& threads) {
    uint32_t sum = 0;
    for (const uint32_t thread : threads) {
      uint32_t code = 0;
      EXPECT_TRUE(hle::JoinThread(thread, code));
      sum += code;
    }
    return sum;
  }

  // Comes first because the members below allocate from it while they are initialized.
  GuestProcess guest_;
  const uint32_t lock_ = guest_.Alloc(4);
  const uint32_t variable_ = guest_.Alloc(4);
  const uint32_t section_ = guest_.Alloc(24);
};

TEST_F(SrwLocks, KeepWritersToThemselves) {
  constexpr uint32_t kThreads = 4, kRounds = 4000;
  const uint32_t pair = guest_.Words({0, 0});
  const auto threads = Start(kThreads, [&](uint32_t number) {
    uint32_t written = 0;
    // Each thread starts at another remainder, so that at any time some tend to write while others
    // read.
    for (uint32_t round = number; round < number + kRounds; ++round) {
      if (round % 4 == 0) {
        Call("AcquireSRWLockExclusive", lock_);
      } else if (round % 4 != 1 || !Call("TryAcquireSRWLockExclusive", lock_)) {
        Call("AcquireSRWLockShared", lock_);
        // A writer changes the two words one after the other, so a reader let in between would see
        // them differ.
        EXPECT_EQ(Rd32(pair), Rd32(pair + 4));
        Call("ReleaseSRWLockShared", lock_);
        continue;
      }
      Wr32(pair, Rd32(pair) + 1);
      Wr32(pair + 4, Rd32(pair + 4) + 1);
      ++written;
      Call("ReleaseSRWLockExclusive", lock_);
    }
    return written;
  });
  const uint32_t written = Join(threads);
  // 4000 successive rounds contain 1000 multiples of four, so the four threads write at least 4000
  // times; successful tries come on top.
  EXPECT_GE(written, kThreads * kRounds / 4);
  // The increments are not atomic. Two writers at once would lose some, and the pair would fall
  // behind the count.
  EXPECT_EQ(Rd32(pair), written);
}

TEST_F(SrwLocks, LetAWriterInAfterTheLastReader) {
  // Tries from a thread of its own and does not release on success, so after a result of 1 the
  // lock remains taken.
  const auto try_exclusive = [&] {
    return Join(Start(1, [&](uint32_t) { return Call("TryAcquireSRWLockExclusive", lock_); }));
  };
  Call("AcquireSRWLockShared", lock_);
  Call("AcquireSRWLockShared", lock_);
  EXPECT_EQ(try_exclusive(), 0u);
  Call("ReleaseSRWLockShared", lock_);
  EXPECT_EQ(try_exclusive(), 0u);

  std::atomic<bool> released = false;
  const auto writer = Start(1, [&](uint32_t) {
    Call("AcquireSRWLockExclusive", lock_);
    // The flag is set before the last reader leaves, so a writer that finds it false came in too
    // early.
    return released ? 1u : 0u;
  });
  // Gives the writer time to start waiting. If it comes later, the test still passes but shows
  // less.
  Call("Sleep", 5);
  released = true;
  Call("ReleaseSRWLockShared", lock_);
  EXPECT_EQ(Join(writer), 1u);
  // The writer ended without a release, so the lock is still taken.
  EXPECT_EQ(try_exclusive(), 0u);

  // Memory that held a lock in use may get a new one.
  Call("InitializeSRWLock", lock_);
  EXPECT_EQ(try_exclusive(), 1u);
  // The lock was taken by a thread that has ended, and another one may release it.
  Call("ReleaseSRWLockExclusive", lock_);
  // One release too many does no harm.
  Call("ReleaseSRWLockShared", lock_);
  EXPECT_EQ(try_exclusive(), 1u);
}

// Even threads put goods in and odd ones take them out, with room for four. A lost wake-up would
// leave threads asleep for good, since their sleep has no time limit.
TEST_F(SrwLocks, PassGoodsBetweenThreads) {
  constexpr uint32_t kPairs = 3, kGoods = 2000, kRoom = 4;
  const uint32_t stock = guest_.Alloc(4);
  const uint32_t not_full = guest_.Alloc(4);
  Call("InitializeCriticalSection", section_);
  const auto threads = Start(2 * kPairs, [&](uint32_t number) {
    const bool produces = number % 2 == 0;
    for (uint32_t i = 0; i < kGoods; ++i) {
      Call("EnterCriticalSection", section_);
      // A loop, because another thread may change the stock between the wake-up and the sleeper's
      // return into the section.
      while (Rd32(stock) == (produces ? kRoom : 0)) {
        const uint32_t wanted = produces ? not_full : variable_;
        EXPECT_EQ(Call("SleepConditionVariableCS", wanted, section_, kForever), 1u);
      }
      // For consumers -1 becomes the largest unsigned value, and the sum wraps around to one less.
      Wr32(stock, Rd32(stock) + (produces ? 1 : -1));
      Call("LeaveCriticalSection", section_);
      Call("WakeConditionVariable", produces ? variable_ : not_full);
    }
    return 1u;
  });
  EXPECT_EQ(Join(threads), 2 * kPairs);
  // Three producers and three consumers move 2000 goods each, so nothing may be left.
  EXPECT_EQ(Rd32(stock), 0u);
}

TEST_F(SrwLocks, WakeThoseWhoSleep) {
  constexpr uint32_t kSleepers = 3;
  Call("InitializeConditionVariable", variable_);
  Call("InitializeCriticalSection", section_);
  uint32_t asleep = 0;
  const auto sleeper = [&](uint32_t) {
    Call("EnterCriticalSection", section_);
    // Counted inside the section, which is left only by going to sleep. Who sees the full count
    // from within the section knows that all are waiting.
    ++asleep;
    const uint32_t woken = Call("SleepConditionVariableCS", variable_, section_, 3'600'000);
    Call("LeaveCriticalSection", section_);
    return woken;
  };
  // Whoever sleeps has left the section, and nobody else does.
  const auto await_sleepers = [&] {
    for (bool all = false; !all; Call("Sleep", 1)) {
      Call("EnterCriticalSection", section_);
      all = asleep == kSleepers;
      Call("LeaveCriticalSection", section_);
    }
    // Reset for the next group. Sleepers count themselves only before they sleep, so none touches
    // it now.
    asleep = 0;
  };
  // A sleep with no time to wait shows that no earlier wake-up was kept for later.
  const auto times_out = [&] {
    Call("EnterCriticalSection", section_);
    hle::SetLastError(0);
    EXPECT_EQ(Call("SleepConditionVariableCS", variable_, section_, 0), 0u);
    EXPECT_EQ(hle::GetLastError(), 1460u);
    // The word at 12 is the section's owner: a sleeper gets the section back even when its time
    // runs out.
    EXPECT_EQ(Rd32(section_ + 12), guest_.thread().tid);
    Call("LeaveCriticalSection", section_);
  };

  // Nobody sleeps yet, so these two must have no effect.
  Call("WakeConditionVariable", variable_);
  Call("WakeAllConditionVariable", variable_);
  times_out();

  const auto all = Start(kSleepers, sleeper);
  await_sleepers();
  Call("WakeAllConditionVariable", variable_);
  EXPECT_EQ(Join(all), kSleepers);
  times_out();

  const auto each = Start(kSleepers, sleeper);
  await_sleepers();
  // Two more than there are sleepers; the surplus must be lost, which the last call checks.
  for (uint32_t i = 0; i < kSleepers + 2; ++i) Call("WakeConditionVariable", variable_);
  EXPECT_EQ(Join(each), kSleepers);
  times_out();
}

}  // namespace
}  // namespace recomp
