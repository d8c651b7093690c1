/*
 * Drives a DigitalReverb as a caller would: settings first, then samples in chunks, or just a
 * clock in milliseconds where a test asks how long it stays on. The results are held against a
 * plain reverb, measured decay times, the position of the first sound and limits on energy.
 */
#include "audio/digital_reverb.h"

#include <gtest/gtest.h>

#include "base/format.h"
#include "measures.h"

namespace recomp::audio {
namespace {

class MasterReverb : public testing::Test {
 protected:
  static constexpr int kRate = 48000;

  MasterReverb() { reverb_.Open(kRate, kChunk, 500); }

  // Mono in, stereo out, in chunks that do not divide the ring.
  Signal Render(const Signal& signal) {
    constexpr size_t kFrames = 1000;
    std::vector<int32_t> in, out(2 * signal.size());
    // Full scale is 1 << 26: 0.5 goes in as 33554432, and the output is divided by the same
    // number.
    for (const float x : signal) in.push_back(static_cast<int32_t>(x * (1 << 26)));
    for (size_t done = 0; done < in.size(); done += kFrames) {
      reverb_.Render(&in[done], std::min(kFrames, in.size() - done), &out[2 * done], true);
    }
    Signal result;
    for (const int32_t x : out) result.push_back(static_cast<float>(x) / (1 << 26));
    return result;
  }

  DigitalReverb reverb_;
};

TEST_F(MasterReverb, SoundsLikeThePlainOne) {
  const Signal input = Noise(3000, 30000);
  for (const int room : {2, 17, 23}) {
    reverb_.Open(kRate, kChunk, 500);
    reverb_.SetRoomType(room, 0);
    // Nine significant digits bring a float back exactly, so both reverbs work with the same
    // settings.
    EXPECT_TRUE(PlainReverbAgrees(FormatText("digital %d %.9g %.9g %.9g", kRate, reverb_.time(),
                                             reverb_.predelay(), reverb_.damping()),
                                  input, Render(input)));
  }
}

TEST_F(MasterReverb, DecaysInItsTime) {
  for (const float time : {0.5f, 3.0f}) {
    reverb_.Open(kRate, kChunk, 500);
    reverb_.SetReverb(time, 0.02f, 1, 0);
    const Signal response = Render(Noise(1, static_cast<size_t>(1.5 * time * kRate)));
    // The response is interleaved stereo, hence 2 * kRate samples to a second.
    EXPECT_NEAR(DecaySeconds(response, 2 * kRate), time, 0.05 * time);
  }
}

TEST_F(MasterReverb, LongestPredelayLeavesRoomForAChunk) {
  reverb_.SetReverb(1, 60, 1, 0);
  const Signal response = Render(Noise(1, 30000));
  const auto first = std::ranges::find_if(response, [](float x) { return x != 0; });
  constexpr int kRing = 24576, kShortestComb = 1426;
  // The 60 s asked for would be 2880000 frames, far beyond the ring. The delay is cut to the ring
  // less one chunk, and the shortest comb adds its 1426 frames before the first sound.
  EXPECT_EQ((first - response.begin()) / 2, kRing - kChunk + kShortestComb);
}

// The last room damps by 4, where the low-pass's formula makes any error grow without end.
TEST_F(MasterReverb, StaysCalmWhenSettingsChangeUnderASound) {
  const Signal input = Noise(10000, 10000);
  const auto level = [&] { return Energy(Render(input)) / Energy(input); };
  for (const float odd : {0.0f, 1e-5f, 3.99999f, 4.0f, 7.0f, -1.0f, NAN, INFINITY}) {
    reverb_.SetReverb(0.2f, odd, odd, 0);
    EXPECT_LT(level(), 2) << odd;
    reverb_.SetReverb(odd, 0, 1, 0);
    EXPECT_LT(level(), 2) << odd;
    reverb_.SetReverb(0.2f, 0, 1, 0);
    // With ordinary settings the reverb must be heard again; silence or a NaN left behind by the
    // odd value fails here.
    EXPECT_GT(level(), 0.01) << odd;
  }
}

TEST_F(MasterReverb, IsOnForItsTailAndAMargin) {
  reverb_.Wake(1, 0);
  EXPECT_FALSE(reverb_.Begin(0)) << "no time is set";
  reverb_.SetRoomType(17, 1000);  // 0.8 s after 0.3 s
  EXPECT_EQ(reverb_.wet(), 0.2f);
  EXPECT_TRUE(reverb_.Begin(2200));
  reverb_.KeepAlive(2200);
  reverb_.SetLevels(1, 0, 2200);
  reverb_.SetReverb(0.1f, 0, 1, 2200);
  reverb_.KeepAlive(2300);
  // From 2200, the room's 800 + 300 ms and a margin of 100 reach 3400. The KeepAlive() at 2300,
  // with the shorter 0.1 s, does not pull that end back.
  EXPECT_TRUE(reverb_.Begin(3400));
  EXPECT_FALSE(reverb_.Begin(3401));

  reverb_.Wake(1, 4000);
  EXPECT_FALSE(reverb_.Begin(4000)) << "the driver's wet level is 0";
  reverb_.SetLevels(1, 0.5f, 4000);
  EXPECT_TRUE(reverb_.Begin(4200));
  reverb_.Wake(0, 4200);
  EXPECT_FALSE(reverb_.Begin(4201));
  reverb_.Wake(0.1f, 5000);
  EXPECT_TRUE(reverb_.Begin(5200));
}

}  // namespace
}  // namespace recomp::audio
