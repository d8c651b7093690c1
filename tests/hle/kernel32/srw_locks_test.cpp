// Slim reader/writer locks and condition variables.
#include <gtest/gtest.h>

#include <atomic>
#include <vector>

#include "hle/kernel32/sync.h"
#include "runtime/guest_process.h"

namespace recomp {
namespace {

// As a timeout, it lets a sleeper wait without limit.
constexpr uint32_t kForever = 0xFFFFFFFF;

class SrwLocks : public testing::Test {
 protected:
  // Wraps the body in one guest function that all the threads share; each gets its number from 0
  // to count - 1, and its result becomes the exit code. Bodies that capture locals by reference
  // need a Join before those locals end.
  std::vector<uint32_t> Start(uint32_t count, std::function<uint32_t(uint32_t)> body) {
    const gaddr entry =
        guest_.Function(1, [body = std::move(body)](Ctx& c) { return body(hle::Arg32(c, 0)); });
    std::vector<uint32_t> threads;
    for (uint32_t i = 0; i < count; ++i) {
      threads.push_back(guest_.Kernel("CreateThread", 0, 0, entry, i, 0, 0));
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

  GuestProcess guest_;
  // Used as a free lock without being initialized first; most tests here rely on that. It must
  // stay declared after guest_, whose memory it takes.
  const uint32_t lock_ = guest_.Alloc(4);
  const uint32_t variable_ = guest_.Alloc(4);
  // A critical section of a 32-bit program takes 24 bytes.
  const uint32_t section_ = guest_.Alloc(24);
};

TEST_F(SrwLocks, KeepWritersToThemselves) {
  constexpr uint32_t kThreads = 4, kRounds = 4000;
  const uint32_t pair = guest_.Words({0, 0});
  const auto threads = Start(kThreads, [&](uint32_t number) {
    uint32_t written = 0;
    // Starting at its own number puts each thread at a different step of the cycle of four, so
    // that readers and writers meet.
    for (uint32_t round = number; round < number + kRounds; ++round) {
      if (round % 4 == 0) {
        guest_.Kernel("AcquireSRWLockExclusive", lock_);
      } else if (round % 4 != 1 || !guest_.Kernel("TryAcquireSRWLockExclusive", lock_)) {
        guest_.Kernel("AcquireSRWLockShared", lock_);
        EXPECT_EQ(Rd32(pair), Rd32(pair + 4));
        guest_.Kernel("ReleaseSRWLockShared", lock_);
        continue;
      }
      // The two words are changed one after the other and without atomics. A second writer would
      // lose counts, and a reader let in too early would see them differ.
      Wr32(pair, Rd32(pair) + 1);
      Wr32(pair + 4, Rd32(pair + 4) + 1);
      ++written;
      guest_.Kernel("ReleaseSRWLockExclusive", lock_);
    }
    return written;
  });
  const uint32_t written = Join(threads);
  // The certain writers alone make 4 * 4000 / 4 = 4000; successful tries come on top.
  EXPECT_GE(written, kThreads * kRounds / 4);
  EXPECT_EQ(Rd32(pair), written);
}

TEST_F(SrwLocks, LetAWriterInAfterTheLastReader) {
  // Tries from a thread of its own. If it succeeds, the lock stays held after that thread has
  // ended.
  const auto try_exclusive = [&] {
    return Join(
        Start(1, [&](uint32_t) { return guest_.Kernel("TryAcquireSRWLockExclusive", lock_); }));
  };
  guest_.Kernel("AcquireSRWLockShared", lock_);
  guest_.Kernel("AcquireSRWLockShared", lock_);
  EXPECT_EQ(try_exclusive(), 0u);
  guest_.Kernel("ReleaseSRWLockShared", lock_);
  EXPECT_EQ(try_exclusive(), 0u);

  // Set before the last reader releases, so a writer that gets in too early finds it false and
  // returns 0.
  std::atomic<bool> released = false;
  const auto writer = Start(1, [&](uint32_t) {
    guest_.Kernel("AcquireSRWLockExclusive", lock_);
    return released ? 1u : 0u;
  });
  // Gives the writer time to start waiting. If it is slower than that, the result is the same.
  guest_.Kernel("Sleep", 5);
  released = true;
  guest_.Kernel("ReleaseSRWLockShared", lock_);
  EXPECT_EQ(Join(writer), 1u);
  // The writer ended without a release, so the lock is still taken.
  EXPECT_EQ(try_exclusive(), 0u);

  // Memory that held a lock in use may get a new one.
  guest_.Kernel("InitializeSRWLock", lock_);
  EXPECT_EQ(try_exclusive(), 1u);
  // Releases what the thread inside try_exclusive acquired; the lock is not tied to its owner.
  guest_.Kernel("ReleaseSRWLockExclusive", lock_);
  // One release too many does no harm.
  guest_.Kernel("ReleaseSRWLockShared", lock_);
  EXPECT_EQ(try_exclusive(), 1u);
}

TEST_F(SrwLocks, PassGoodsBetweenThreads) {
  constexpr uint32_t kPairs = 3, kGoods = 2000, kRoom = 4;
  const uint32_t stock = guest_.Alloc(4);
  const uint32_t not_full = guest_.Alloc(4);
  guest_.Kernel("InitializeCriticalSection", section_);
  const auto threads = Start(2 * kPairs, [&](uint32_t number) {
    const bool produces = number % 2 == 0;
    for (uint32_t i = 0; i < kGoods; ++i) {
      guest_.Kernel("EnterCriticalSection", section_);
      // Checked again after each wake, since another thread may have taken the item or the room
      // before this one has the section back.
      while (Rd32(stock) == (produces ? kRoom : 0)) {
        const uint32_t wanted = produces ? not_full : variable_;
        EXPECT_EQ(guest_.Kernel("SleepConditionVariableCS", wanted, section_, kForever), 1u);
      }
      // Adding -1 to an unsigned word wraps around and so takes one away.
      Wr32(stock, Rd32(stock) + (produces ? 1 : -1));
      guest_.Kernel("LeaveCriticalSection", section_);
      guest_.Kernel("WakeConditionVariable", produces ? variable_ : not_full);
    }
    return 1u;
  });
  EXPECT_EQ(Join(threads), 2 * kPairs);
  // Three producers and three consumers move 2000 goods each, so nothing may be left.
  EXPECT_EQ(Rd32(stock), 0u);
}

// Whoever wakes another thread and then sleeps itself must not take its own wake.
TEST_F(SrwLocks, WakeTheOtherThread) {
  constexpr uint32_t kRounds = 2000;
  guest_.Kernel("InitializeCriticalSection", section_);
  const uint32_t turn = guest_.Alloc(4);
  const auto threads = Start(2, [&](uint32_t number) {
    guest_.Kernel("EnterCriticalSection", section_);
    for (uint32_t round = 0; round < kRounds; ++round) {
      while (Rd32(turn) != number) {
        guest_.Kernel("SleepConditionVariableCS", variable_, section_, kForever);
      }
      Wr32(turn, 1 - number);
      // Wakes while it still holds the section and then sleeps on the same variable in the next
      // round. If it used up this wake itself, both threads would sleep forever.
      guest_.Kernel("WakeConditionVariable", variable_);
    }
    guest_.Kernel("LeaveCriticalSection", section_);
    return 1u;
  });
  EXPECT_EQ(Join(threads), 2u);
}

TEST_F(SrwLocks, WakeThoseWhoSleep) {
  constexpr uint32_t kSleepers = 3;
  guest_.Kernel("InitializeConditionVariable", variable_);
  guest_.Kernel("InitializeCriticalSection", section_);
  uint32_t asleep = 0;
  const auto sleeper = [&](uint32_t) {
    guest_.Kernel("EnterCriticalSection", section_);
    // A plain integer is enough, because it is counted while the section is held.
    ++asleep;
    const uint32_t woken =
        guest_.Kernel("SleepConditionVariableCS", variable_, section_, 3'600'000);
    guest_.Kernel("LeaveCriticalSection", section_);
    return woken;
  };
  // Whoever sleeps has left the section, and nobody else does.
  const auto await_sleepers = [&] {
    for (bool all = false; !all; guest_.Kernel("Sleep", 1)) {
      guest_.Kernel("EnterCriticalSection", section_);
      all = asleep == kSleepers;
      guest_.Kernel("LeaveCriticalSection", section_);
    }
    asleep = 0;
  };
  // A timeout of 0 shows whether an earlier wake was stored: a stored one would make the call
  // succeed. Even after a timeout the section must belong to the caller again, which the owner's
  // thread id at offset 12 shows.
  const auto times_out = [&] {
    guest_.Kernel("EnterCriticalSection", section_);
    hle::SetLastError(0);
    EXPECT_EQ(guest_.Kernel("SleepConditionVariableCS", variable_, section_, 0), 0u);
    EXPECT_EQ(hle::GetLastError(), 1460u);
    EXPECT_EQ(Rd32(section_ + 12), guest_.thread().tid);
    guest_.Kernel("LeaveCriticalSection", section_);
  };

  // Nobody sleeps yet, so both wakes must be lost.
  guest_.Kernel("WakeConditionVariable", variable_);
  guest_.Kernel("WakeAllConditionVariable", variable_);
  times_out();

  const auto all = Start(kSleepers, sleeper);
  await_sleepers();
  guest_.Kernel("WakeAllConditionVariable", variable_);
  EXPECT_EQ(Join(all), kSleepers);
  times_out();

  const auto each = Start(kSleepers, sleeper);
  await_sleepers();
  // Five single wakes for three sleepers. Each sleeper needs one, and the two left over must not
  // be kept for the sleep that follows.
  for (uint32_t i = 0; i < kSleepers + 2; ++i) guest_.Kernel("WakeConditionVariable", variable_);
  EXPECT_EQ(Join(each), kSleepers);
  times_out();
}

}  // namespace
}  // namespace recomp
