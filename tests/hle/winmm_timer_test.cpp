// Multimedia timers. Nothing here needs them to be on time, only not to be early.
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <chrono>
#include <future>
#include <thread>

#include "runtime/guest_process.h"

namespace recomp {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

// How often a timer fires, and what it does then: by default it calls a function, otherwise it
// sets or pulses the event whose handle takes the callback's place.
constexpr uint32_t kOneShot = 0, kPeriodic = 1, kSetEvent = 16, kPulseEvent = 32;
constexpr uint32_t kSynchronous = 256;
constexpr uint32_t kAnHour = 3'600'000;
constexpr uint32_t kForever = 0xFFFFFFFF;

class Timers : public testing::Test {
 protected:
  uint32_t Set(uint32_t delay, gaddr callback, uint32_t user, uint32_t flags) {
    return guest_.Call("winmm.dll", "timeSetEvent", delay, 0, callback, user, flags);
  }
  uint32_t Kill(uint32_t timer) { return guest_.Call("winmm.dll", "timeKillEvent", timer); }

  GuestProcess guest_;
};

TEST_F(Timers, CallOnce) {
  std::promise<std::array<uint32_t, 5>> called;
  std::promise<void> killed;
  // Keeps the callback running until the test lets it go, so that Kill meets a timer that is
  // firing.
  const gaddr callback = guest_.Function(5, [&](Ctx& c) {
    // The arguments start above the return address: the timer's ID, a reserved 0, the user's value
    // and two more zeros.
    called.set_value(Rd<std::array<uint32_t, 5>>(c.esp + 4));
    killed.get_future().wait();
    return 0;
  });
  const auto start = steady_clock::now();
  const uint32_t timer = Set(20, callback, 77, kOneShot);
  EXPECT_EQ(timer, 1u);
  EXPECT_EQ(called.get_future().get(), (std::array{timer, 0u, 77u, 0u, 0u}));
  EXPECT_GE(steady_clock::now() - start, milliseconds(20));
  EXPECT_EQ(Kill(timer), 0u);  // its callback still runs
  killed.set_value();
  while (Kill(timer) != 11) std::this_thread::yield();

  // An hour is never reached within the test. A second call of this callback would fulfil its
  // promise twice, which throws.
  EXPECT_EQ(Set(kAnHour, callback, 0, kOneShot), 2u);
  EXPECT_EQ(Kill(2), 0u);
  // Just killed, not yet given out, and never valid: all get 11, invalid parameter.
  for (const uint32_t unknown : {2u, 3u, 0u}) EXPECT_EQ(Kill(unknown), 11u) << unknown;
  EXPECT_EQ(Set(0, callback, 0, kOneShot), 0u);
  EXPECT_EQ(Set(5, 0, 0, kOneShot), 0u);
  // The two refused timers above have used up no ID.
  EXPECT_EQ(Set(kAnHour, callback, 0, kOneShot), 3u);
}

// Periods that a slow callback misses are not made up for.
TEST_F(Timers, DropMissedPeriods) {
  constexpr milliseconds kPeriod(10);
  std::promise<steady_clock::time_point> fifth;
  int calls = 0;
  const gaddr callback = guest_.Function(5, [&](Ctx& c) {
    // The first call comes after 1 period and lasts 10. The second may follow at once, the other
    // three a period apart each: 1 + 10 + 3 = 14. Were missed periods made up for, the fifth would
    // come soon after 11.
    if (++calls == 1) std::this_thread::sleep_for(10 * kPeriod);
    if (calls < 5) return 0;
    // Killing comes before the promise is fulfilled, so no sixth call can touch the locals of a
    // test that has ended.
    EXPECT_EQ(Kill(hle::Arg32(c, 0)), 0u);  // does not wait for its own callback
    fifth.set_value(steady_clock::now());
    return 0;
  });
  const auto start = steady_clock::now();
  Set(kPeriod.count(), callback, 0, kPeriodic | kSynchronous);
  EXPECT_GE(fifth.get_future().get() - start, 14 * kPeriod);
}

TEST_F(Timers, SetAndPulseEvents) {
  const auto wait = [&](uint32_t event, uint32_t timeout) {
    return guest_.Kernel("WaitForSingleObject", event, timeout);
  };
  // Resets itself with each wait, so three waits need three firings.
  const uint32_t event = guest_.Kernel("CreateEventA", 0, 0, 0, 0);
  const uint32_t set = Set(1, event, 0, kPeriodic | kSetEvent);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(wait(event, kForever), 0u);
  EXPECT_EQ(Kill(set), 0u);

  // This event stays set until reset by hand. A pulse leaves it unset, so the last wait times out
  // with 258. The synchronous kill makes sure that no pulse is still to come.
  const uint32_t pulsed = guest_.Kernel("CreateEventA", 0, 1, 0, 0);
  const uint32_t pulse = Set(1, pulsed, 0, kPeriodic | kPulseEvent | kSynchronous);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(wait(pulsed, kForever), 0u);
  EXPECT_EQ(Kill(pulse), 0u);
  EXPECT_EQ(wait(pulsed, 0), 258u);
}

// The caller may free what the callback uses.
TEST_F(Timers, EndTheirCallbackBeforeASynchronousKillReturns) {
  for (const uint32_t kind : {kOneShot, kPeriodic}) {
    std::atomic<int> entered = 0, left = 0;
    const gaddr callback = guest_.Function(5, [&](Ctx&) {
      ++entered;
      std::this_thread::sleep_for(milliseconds(20));
      ++left;
      return 0;
    });
    const uint32_t timer = Set(1, callback, 0, kind | kSynchronous);
    while (entered == 0) std::this_thread::yield();
    Kill(timer);
    // Differs if Kill has returned during the sleep, between the two increments.
    EXPECT_EQ(entered, left) << kind;
  }
}

// A callback that ends its thread ends only itself: all timers share that thread.
TEST_F(Timers, OutliveACallbackThatEndsItsThread) {
  const gaddr leaves = guest_.Function(5, [&](Ctx& c) {
    // Overwrites the head of the thread's handler chain, which has to be put back along with the
    // stack pointer before the next callback.
    Wr32(c.fs_base, c.esp);  // as if it had exception handlers
    return guest_.Kernel("ExitThread", 1);
  });
  // What a callback finds as stack pointer and handler chain, before and after the thread was
  // left. The user's value picks the slot.
  std::array<std::promise<std::array<uint32_t, 2>>, 2> called;
  const gaddr callback = guest_.Function(5, [&](Ctx& c) {
    called.at(hle::Arg32(c, 2)).set_value({c.esp, Rd32(c.fs_base)});
    return 0;
  });
  Set(1, callback, 0, kOneShot);
  const auto before = called[0].get_future().get();
  const uint32_t timer = Set(1, leaves, 0, kPeriodic | kSynchronous);
  // Ten times the delay of the leaving timer, which gives that one time to run first.
  Set(10, callback, 1, kOneShot);
  EXPECT_EQ(called[1].get_future().get(), before);
  // The periodic timer still exists although its callback has ended the thread.
  EXPECT_EQ(Kill(timer), 0u);
}

}  // namespace
}  // namespace recomp
