/*
 * Plays short signals through a whole Mixer and compares what comes out. Most tests put voices on
 * a Stage, change their fields between calls to Mix or Left, and expect exact samples; filters and
 * sends are judged by the level of a tone instead. Since the Stage has no device, time passes only
 * when a test asks for frames. The last test opens a device, whose thread then mixes by itself, so
 * it reads the clock under the mixer's lock.
 */
#include "audio/mixer.h"

#include <gtest/gtest.h>

#include <thread>

#include "measures.h"
#include "platform/host_process.h"
#include "wait_until.h"

namespace recomp::audio {
namespace {

using State = Voice::State;

// At 24000 into 48000 the source moves half a frame at a time: {2, 4, 8} gives 2, 3, 4, 6, 8, then
// 8 again as the last value is held. A rate of 0 or -1 means the source's own. An empty source
// ends even with loops at 0.
TEST(Mixer, ResamplesAndLoops) {
  const struct {
    int source_rate;
    float rate;
    int loops;
    Signal source, heard;  // in sixteenths
  } cases[] = {
      {48000, 0, 1, {5}, {5, 0}},
      {24000, 0, 1, {2, 4, 8}, {2, 3, 4, 6, 8, 8, 0}},
      {24000, 96000, 1, {1, 2, 3, 4, 5}, {1, 3, 5, 0}},
      {36000, -1, 1, {0, 4, 8}, {0, 3, 6, 8, 0}},
      {48000, 0, 3, {1, 2}, {1, 2, 1, 2, 1, 2, 0}},
      {24000, 0, 2, {2, 4}, {2, 3, 4, 4, 2, 3, 4, 4, 0}},
      {48000, 0, 0, {}, {0}},
      {-5, 0, 0, {1}, {0}},
  };
  Stage stage;
  for (const auto& c : cases) {
    Voice& voice = stage.Play(c.source, 1, c.source_rate);
    // Set before the first mix, so the voice starts at this gain instead of ramping to it. Scaling
    // by 16 is exact in floats, which allows the comparison by equality.
    voice.volume = 1.0f / 16;
    voice.rate = c.rate;
    voice.loops = c.loops;
    Signal heard = stage.Left(c.heard.size());
    for (float& x : heard) x *= 16;
    EXPECT_EQ(heard, c.heard) << &c - cases;
    EXPECT_TRUE(voice.eos && voice.state == State::Done) << &c - cases;
  }
}

TEST(Mixer, PausesAndSeeks) {
  Stage stage;
  const Signal noise = Noise(3000, 3000);
  Voice& voice = stage.Play(noise);
  // Play has added the voice already; a second Add must not make it sound twice.
  stage.mixer.Add(&voice);
  EXPECT_EQ(stage.Left(2400), Signal(noise.begin(), noise.begin() + 2400));
  voice.state = State::Paused;
  EXPECT_EQ(stage.Left(2400), Signal(2400));
  EXPECT_EQ(voice.Position(), 2400);
  // Both halves of 2400 frames count, 4800 / 48000 s, though the voice stood still in the second.
  EXPECT_EQ(stage.mixer.now_ms(), 100u);
  voice.state = State::Playing;
  voice.Seek(100);
  EXPECT_EQ(stage.Left(2), (Signal{noise[100], noise[101]}));
  EXPECT_EQ(voice.Position(), 102);
  stage.mixer.Remove(&voice);
  EXPECT_EQ(stage.Left(1), Signal{0});
}

TEST(Mixer, RampsAChangeOverOneChunkButNotAStart) {
  Stage stage;
  Voice& voice = stage.Play(Signal(100, 1));
  EXPECT_EQ(stage.Left(2), (Signal{1, 1}));
  voice.volume = 0.5f;
  // The step is spread over the frames asked for: from 1 to 0.5 in four frames is 0.125 each. The
  // next change has two frames, so it moves by 0.125 as well, from 0.5 to 0.25.
  EXPECT_EQ(stage.Left(4), (Signal{0.875f, 0.75f, 0.625f, 0.5f}));
  voice.direct_lf = voice.direct_hf = 0.5f;
  EXPECT_EQ(stage.Left(2), (Signal{0.375f, 0.25f}));
  voice.direct_lf = voice.direct_hf = 1;
  EXPECT_EQ(stage.Left(2), (Signal{0.375f, 0.5f}));
  EXPECT_EQ(stage.Left(2), (Signal{0.5f, 0.5f}));
}

TEST(Mixer, KeepsStereoApartUnlessItHasAPlaceAndClampsTheSum) {
  Stage stage;
  stage.Play({0.5f, -0.25f, 0.75f, -0.75f}, 2);
  stage.Play({0, 0, 0.75f, -0.75f}, 2);
  // 0.75 + 0.75 is held to 1, and the negative side to -1.
  EXPECT_EQ(stage.Mix(2), (Signal{0.5f, -0.25f, 1, -1}));
  Voice& placed = stage.Play({1, 0}, 2);
  placed.positional = placed.dsound = true;
  placed.pan = 0;
  // The first two voices have run out. The placed one is brought to mono, (1 + 0) / 2, and goes to
  // both sides.
  EXPECT_EQ(stage.Mix(1), (Signal{0.5f, 0.5f}));
}

// Of the last half of what a tone gives.
double Decibels(double hz, auto set_up) {
  constexpr int kFrames = 9600;
  Stage stage;
  set_up(stage.mixer, stage.Play(Sine(hz / 48000, kFrames)));
  const Signal heard = stage.Left(kFrames);
  // A sine of level 0.5 has a mean square of 1/8, so 4800 frames hold 600, which is kFrames / 16:
  // an unchanged tone reads 0 dB. Even 10 Hz completes a whole cycle in that half.
  return 10 * std::log10(Energy(std::span(heard).last(kFrames / 2)) / (kFrames / 16));
}

TEST(Mixer, MufflesTheDirectPathByWhatIsAskedFor) {
  for (const double loss : {3.0, 12.34, 45.0}) {
    const auto muffle = [&](Mixer&, Voice& voice) {
      voice.direct_lf = 0.1f;
      voice.direct_hf = static_cast<float>(0.1 * std::pow(10, -loss / 20));
    };
    // The gain of 0.1 is the -20 dB. At 5000 Hz 0.94 of the asked loss arrives, so 12.34 dB gives
    // about -31.6 in all; at 10 Hz none of it does.
    EXPECT_NEAR(Decibels(5000, muffle), -20 - 0.94 * loss, 0.02);
    EXPECT_NEAR(Decibels(10, muffle), -20, 0.02);
  }
  const LowPassTable table = DirectLowPassTable(48000);
  EXPECT_EQ(LowPass(table, 1, 0), table.back());
  // With highs above the lows there is no loss to make, so no filter.
  EXPECT_EQ(LowPass(table, 0.5f, 0.6f), Poles{});
}

TEST(Mixer, SendsToTheRoomByVolumeAndSendFilter) {
  const auto sent = [](float volume, float lf, float hf) {
    return Decibels(5000, [&](Mixer& mixer, Voice& voice) {
      mixer.SetReverb(0, {.reflections_gain = 1, .late_reverb_gain = 0});
      // Silences the direct path, which leaves only the room's reflections to measure.
      voice.direct_lf = 0;
      voice.volume = volume;
      voice.send_lf = {lf};
      voice.send_hf = {hf};
    });
  };
  const double full = sent(1, 1, 1);
  // Volume and send gain multiply: -20 dB and -20 dB.
  EXPECT_NEAR(sent(0.1f, 0.1f, 0.1f) - full, -40, 0.01);
  EXPECT_NEAR(sent(1, 1, 0.5f) - full, -6.02, 0.01);
  EXPECT_NEAR(sent(1, 1, 0.01f) - full, -40, 0.01);
}

TEST(Mixer, KeepsTheMasterReverbOnWhileAVoiceSends) {
  Stage stage;
  // A second reverb with the same settings, fed by hand, gives the expected output. The voice must
  // reach the mixer's own reverb as a quarter of its level in fixed point with 26 fraction bits.
  DigitalReverb alone;
  alone.Open(48000, kChunk, 500);
  for (DigitalReverb* reverb : {&alone, &stage.mixer.digital_reverb()}) {
    reverb->SetReverb(0.1f, 0, 1, 0);
    reverb->SetLevels(0, 0.5f, 0);
  }
  const Signal noise = Noise(20 * kChunk, 20 * kChunk);
  Voice& voice = stage.Play(noise);
  voice.miles = Voice::Miles::k65;
  voice.wet = 0.5f;
  for (size_t at = 0; at < noise.size(); ++at) {
    const auto in = static_cast<int32_t>(noise[at] / 4 * (1 << 26));
    int32_t out[2] = {};
    alone.Render(&in, 1, out, true);
    ASSERT_EQ(stage.Mix(1), (Signal{out[0] * 0x1p-26f, out[1] * 0x1p-26f})) << at;
  }
  stage.Mix(10 * kChunk);
  // Ten chunks after the voice ran out, the reverb must have switched itself off.
  EXPECT_FALSE(stage.mixer.digital_reverb().Begin(stage.mixer.now_ms()));
}

TEST(Mixer, NoValueOfAVoiceSpoilsTheOutput) {
  Stage stage(8000);
  stage.mixer.digital_reverb().SetRoomType(2, 0);
  const auto finite = [&] { return std::isfinite(Energy(stage.Mix(300))); };
  for (const float odd : {NAN, INFINITY, -INFINITY, 3e38f}) {
    // Bit 0 makes the voice positional and bit 1 gives it the DirectSound laws, so 0 to 3 are
    // their combinations; 4 has neither bit and takes the 6.5 law.
    for (int law = 0; law < 5; ++law) {
      Signal values = Noise(500, 500);
      values[7] = odd;
      Voice& v = stage.Play(values, 1, 8000);
      v.miles = law == 4 ? Voice::Miles::k65 : Voice::Miles::k61;
      v.positional = law & 1;
      v.dsound = v.ds3d = law & 2;
      v.loops = 0;
      v.wet = v.send_lf[0] = 1;
      v.direct_hf = v.send_hf[0] = 0.5f;
      for (float* field : {&v.volume, &v.pan, &v.dry, &v.rate, &v.pos.x, &v.min_dist, &v.max_dist,
                           &v.direct_lf, &v.direct_hf, &v.send_lf[0], &v.send_hf[0], &v.wet}) {
        const float sound = std::exchange(*field, odd);
        ASSERT_TRUE(finite());
        *field = sound;
        // Mixes once more with the good value back, because a bad number may live on in a filter
        // or delay line after its cause has gone.
        ASSERT_TRUE(finite());
      }
      stage.mixer.Remove(&v);
    }
  }
}

TEST(Mixer, AVoiceWithoutAVolumeKeepsItsPaceAndLeavesTheOthersAlone) {
  Stage stage;
  Voice& broken = stage.Play({1, 1, 1});
  broken.volume = NAN;
  broken.send_lf = {1};
  stage.Play({0.5f, 0.5f, 0.5f});
  EXPECT_EQ(stage.Left(4), (Signal{0.5f, 0.5f, 0.5f, 0}));
  // The silent voice must still read its source to the end, or a game waiting for it would wait
  // forever.
  EXPECT_TRUE(broken.eos);
}

TEST(Mixer, FirstToOpenTheDeviceFixesTheRate) {
  // Must come before Open; SDL's dummy driver needs no sound hardware.
  platform::SetVariable("SDL_AUDIO_DRIVER", "dummy");
  Mixer mixer;
  const auto mixes = [&] {
    const std::lock_guard lock(mixer.mu());
    return mixer.now_ms() > 0;
  };
  for (const int rate : {22050, 48000}) {
    // Both threads ask for the same rate, so whichever wins, the expected rate is known. The later
    // Open(44100) succeeds but changes nothing, and after Close the next round can set a new rate.
    std::jthread rival([&] { EXPECT_TRUE(mixer.Open(rate)); });
    EXPECT_TRUE(mixer.Open(rate));
    rival.join();
    EXPECT_TRUE(mixer.Open(44100));
    EXPECT_TRUE(test::WaitUntil(mixes));
    mixer.Close();
    EXPECT_FALSE(mixer.is_open());
    EXPECT_EQ(mixer.rate(), rate);
  }
}

}  // namespace
}  // namespace recomp::audio
