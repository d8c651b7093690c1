/*
 * Checks which guest callbacks run when sounds end and timers fall due, and that outdated ones are
 * dropped. The test mixes by hand, which makes sounds end, while a service thread delivers ends
 * and timers in rounds. Results are therefore read only after the fixture has waited for further
 * rounds, which it counts with timers of its own. The last test drops this order and lets several
 * threads, callbacks and the mixer run against each other.
 */
#include <atomic>
#include <chrono>
#include <functional>
#include <random>
#include <thread>

#include "hle/mss32/guest_miles.h"
#include "wait_until.h"

namespace recomp::test {
namespace {

class MilesCallbacks : public testing::Test {
 protected:
  // No callback outlives what it uses.
  void TearDown() override { Settle(); }

  gaddr Callback(std::function<void(uint32_t)> body) {
    // The body is copied into the guest function, so it may outlive the caller's object, but what
    // it captures by reference must live until the callbacks have settled.
    return game.Function(1, [body](Ctx& c) {
      body(hle::Arg32(c, 0));
      return 0;
    });
  }

  uint32_t StartTimer(gaddr callback, uint32_t period_us = 1) {
    const uint32_t timer = game.Ail("register_timer", callback);
    // The user value is what the callback receives. Making it the timer's own handle lets a
    // callback release its timer.
    game.Ail("set_timer_user", timer, timer);
    game.Ail("set_timer_period", timer, period_us);
    game.Ail("start_timer", timer);
    return timer;
  }

  // Runs the action on the service thread, in its next round.
  gaddr Once(std::function<void()> action) {
    return Callback([this, action](uint32_t timer) {
      // Releasing comes first, so the timer is gone even if the action throws.
      game.Ail("release_timer_handle", timer);
      action();
    });
  }

  // Until all that is due now has been delivered.
  void Settle() {
    // One round is not enough, as the first timer may fire in a round that still has other
    // callbacks to deliver. The second starts only after the first was counted: from 3 rounds, the
    // loop waits for 4 and then for 5.
    const int enough = rounds_ + 2;
    for (int round = rounds_; round < enough; ++round) {
      StartTimer(count_round_);
      ASSERT_TRUE(WaitUntil([&] { return rounds_ > round; }));
    }
  }

  GuestMiles game;
  std::atomic<int> calls = 0;
  // This initialiser already calls into the game, so the member must stay below it.
  const gaddr count = Callback([this](uint32_t) { ++calls; });

 private:
  // Raised on the service thread and read on the test's thread.
  std::atomic<int> rounds_ = 0;
  const gaddr count_round_ = Once([this] { ++rounds_; });
};

TEST_F(MilesCallbacks, TellOfEachEndOnce) {
  std::vector<uint32_t> ended;
  const gaddr note = Callback([&](uint32_t handle) { ended.push_back(handle); });
  const uint32_t stream = game.Stream(game.Steady(10));
  const uint32_t sample = game.Sample(game.Steady(10));
  const uint32_t cut_short = game.Sample(game.Steady(100));
  const uint32_t unwatched = game.Sample(game.Steady(10));
  game.Ail("register_stream_callback", stream, note);
  game.Ail("register_EOS_callback", sample, note);
  game.Ail("register_EOS_callback", cut_short, note);
  game.Ail("start_stream", stream);
  for (const uint32_t each : {sample, cut_short, unwatched}) game.Ail("start_sample", each);
  game.Mix(20);
  // The 20 mixed frames finish the sounds of 10 frames but not this one of 100. Ending it by hand
  // calls nothing back.
  game.Ail("end_sample", cut_short);
  Settle();
  // Registering after the end must not bring that end back.
  game.Ail("register_EOS_callback", unwatched, note);
  Settle();
  // The sample comes first although the stream was started before it.
  EXPECT_EQ(ended, (std::vector{sample, stream}));
}

// The first sample's callback comes between the collection of the others' ends and their delivery.
TEST_F(MilesCallbacks, DropAnEndThatIsOutOfDate) {
  const File wave = game.Steady(10);
  std::vector<uint32_t> samples(5);
  for (uint32_t& sample : samples) sample = game.Sample(wave);
  // The test needs the end of samples[0] to be delivered first, and handles need not be allocated
  // in ascending order.
  std::ranges::sort(samples);
  const uint32_t stream = game.Stream(wave);
  game.Ail("register_stream_callback", stream, count);
  game.Ail("pause_stream", stream, 0);
  for (const uint32_t sample : samples) {
    game.Ail("register_EOS_callback", sample, count);
    game.Ail("start_sample", sample);
  }
  game.Ail("register_EOS_callback", samples[0], Callback([&](uint32_t) {
             game.Ail("start_sample", samples[1]);
             game.Ail("end_sample", samples[2]);
             game.Ail("release_sample_handle", samples[3]);
             // The new sample has the old handle, so the handle alone cannot tell that the pending
             // end is out of date.
             EXPECT_EQ(game.Sample(wave), samples[3]);
             game.Ail("close_stream", stream);
             EXPECT_EQ(game.Stream(wave), stream);
           }));
  game.Mix(20);
  Settle();
  // Only samples[4] is left to count: the first has its own callback, and the other ends were
  // overtaken by a restart, an end, a release or a closing.
  EXPECT_EQ(calls, 1);
}

TEST_F(MilesCallbacks, DropATimerThatWasReleasedInTheSameRound) {
  uint32_t second = 0;
  const gaddr release_second = Once([&] { game.Ail("release_timer_handle", second); });
  StartTimer(Once([&] {
    // Both timers start inside one callback, so they fall due together and `second` is set before
    // the releasing timer reads it.
    StartTimer(release_second);
    second = StartTimer(count);
  }));
  Settle();
  EXPECT_EQ(calls, 0);
}

TEST_F(MilesCallbacks, TimersFireNoFasterThanTheirPeriod) {
  const gaddr never = Callback([](uint32_t) { ADD_FAILURE(); });
  // None of these may fire or do harm: a timer never started, one with period 0, one without a
  // callback, and one whose callback exits its guest thread.
  game.Ail("set_timer_period", game.Ail("register_timer", never), 1);
  StartTimer(never, 0);
  StartTimer(0);
  StartTimer(Once([] { throw GuestThreadExit{}; }));

  const auto start = std::chrono::steady_clock::now();
  const uint32_t timer = StartTimer(count, 16667);
  EXPECT_TRUE(WaitUntil([&] { return calls >= 10; }));
  // Ten periods of 16667 us make 166670 us, so even the first call has to wait a full period.
  EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::microseconds(166670));
  EXPECT_EQ(game.Ail("set_timer_user", timer, 0), timer);
  game.Ail("release_timer_handle", timer);
}

// For ThreadSanitizer above all.
TEST_F(MilesCallbacks, HoldWhileThreadsAndCallbacksStartStopAndRelease) {
  const uint32_t wave = game.Bytes(game.Steady(30));
  const gaddr again = Callback([&](uint32_t sample) {
    // The first two of every three ends restart the sample and the third releases it.
    game.Ail(++calls % 3 ? "start_sample" : "release_sample_handle", sample);
  });
  const auto play = [&](uint32_t seed) {
    // A host thread must enter a guest thread of its own before it can call the game's functions.
    EnterThread(CreateGuestThread(0));
    std::minstd_rand random(seed);
    const char* const actions[] = {"stop_sample",  "resume_sample", "end_sample",
                                   "start_sample", "init_sample",   "release_sample_handle"};
    // At least 100 rounds for each thread, and more until 300 callbacks have come in all.
    for (int round = 0; round < 100 || calls < 300; ++round) {
      const uint32_t sample = game.Ail("allocate_sample_handle", game.driver);
      game.Ail("set_sample_file", sample, wave, 0);
      game.Ail("register_EOS_callback", sample, again);
      game.Ail("start_sample", sample);
      std::this_thread::sleep_for(std::chrono::microseconds(200));
      // The callback may have released this sample already, so actions on stale handles are part
      // of the test.
      game.Ail(actions[random() % std::size(actions)], sample);
    }
  };
  const std::jthread sound_card([](std::stop_token stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(std::chrono::microseconds(100))) {
      // The waves hold only positive values, so a negative one would be garbage.
      for (const float value : GuestMiles::Mix(64)) ASSERT_GE(value, 0);
    }
  });
  std::vector<std::jthread> players;
  for (uint32_t seed = 1; seed <= 3; ++seed) players.emplace_back(play, seed);
  // Joins the players. The mixing thread runs on through the shutdown and the reopening.
  players.clear();
  game.Ail("shutdown");
  audio::GetMixer().OpenOffline(game.kRate);
  game.Ail("open_digital_driver", 0, 0, 0, 0);
  Settle();
  EXPECT_EQ(game.Heard()[0], 0);
}

}  // namespace
}  // namespace recomp::test
