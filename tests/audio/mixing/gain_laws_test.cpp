/*
 * Checks the left and right gains that Mixer::TargetGains works out for a voice; no sound is
 * mixed. A table of voices covers the three families of laws, then one test turns the listener,
 * one sweeps a source through the half circle in front, and one takes volume and pan through the
 * miles65 functions and back. Expected values are mostly in 128ths or 2048ths, so a wrong rounding
 * step shows as a wrong number.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "audio/mixer.h"

namespace recomp::audio {
namespace {

constexpr auto k65 = Voice::Miles::k65;
// What a positional voice under the default law gets at its fullest, one step of 2048 short of 1;
// the same voice placed by pan alone does reach 1.
constexpr double kFull = 2047.0 / 2048;

// DirectSound pans count in hundredths of a decibel: 2000 takes 20 dB off the left, 0.1, and the
// master of 0.5 makes that 0.05 against 0.5. Past max_dist the Miles rows fall to 0, while the
// ds3d voice at distance 9 with max_dist 2 stays at 0.353553, half of 0.707107.
TEST(GainLaws, GiveTheirInterfacesNumbers) {
  const struct {
    Voice voice;
    double left, right;
    float master = 1, rolloff = 1;
  } cases[] = {
      // Miles 6.1
      {{.volume = 0.5f}, 0.25, 0.25, 0.5f},
      {{.pan = 0}, 1, 0},
      {{.pan = 62.f / 127}, 1, 124.0 / 128},
      {{.pan = 63.f / 127}, 1, 1},
      {{.pan = 65.f / 127}, 124.0 / 128, 1},
      {{.pan = 7}, 0, 1},
      {{.positional = true}, kFull, kFull},
      {{.volume = 0.5f, .positional = true}, 32.0 / 128, 32.0 / 128, 0.5f},
      {{.positional = true, .pos = {0, 0, 2}}, 64.0 / 128, 64.0 / 128},
      {{.positional = true, .pos = {0, 0, -1}}, 90.0 / 128, 90.0 / 128},
      {{.positional = true, .pos = {-2, 0, 0}}, 64.0 / 128, 16.0 / 2048},
      {{.positional = true, .pos = {0, 0, 6}, .max_dist = 5}, 0, 0},
      // Miles 6.5
      {{.miles = k65}, 1663.0 / 2048, 1663.0 / 2048},
      {{.miles = k65, .volume = 0.125f, .pan = 1, .dry = 0.5f}, 0, 16.0 / 2048, 0.5f},
      {{.miles = k65, .volume = 9, .pan = 0}, 1, 0},
      {{.miles = k65, .volume = -1}, 0, 0},
      {{.miles = k65, .positional = true}, 0.5, 0.5},
      {{.miles = k65, .positional = true, .pos = {4, 0, 0}}, 0, 0.25},
      {{.miles = k65, .positional = true, .pos = {-1, 0, 1}, .min_dist = 2}, 0.75, 0.25},
      {{.miles = k65, .positional = true, .pos = {0, 0, -1}}, 0.375, 0.375},
      {{.miles = k65, .positional = true, .pos = {0, 0, 6}, .max_dist = 5}, 0, 0},
      // DirectSound
      {{.pan = 0, .dsound = true}, 1, 1},
      {{.pan = -10000, .dsound = true}, 1, 1e-5},
      {{.pan = 2000, .dsound = true}, 0.05, 0.5, 0.5f},
      {{.positional = true, .ds3d = true}, 0.707107, 0.707107},
      {{.positional = true, .ds3d = true, .pos = {0, 0, -2}}, 0.176777, 0.176777, 1, 2},
      {{.positional = true, .ds3d = true, .pos = {0, 0, 9}, .max_dist = 2}, 0.353553, 0.353553},
      {{.positional = true, .ds3d = true, .pos = {1, 0, 2}, .min_dist = 9}, 0.353553, 1.06066},
      {{.positional = true, .ds3d = true, .pos = {-1, 0, 1}, .min_dist = 9}, 1.414214, 0},
      {{.positional = true, .ds3d = true, .pos = {1, 0, 0}}, 0, 1},
  };
  // By reference, since &c - cases gives the row's index only for the array's own element.
  for (const auto& c : cases) {
    Mixer mixer;
    mixer.set_master(c.master);
    mixer.set_rolloff(c.rolloff);
    const Mixer::Gains gains = mixer.TargetGains(c.voice);
    // The tolerance allows for six written decimals, yet still tells the expected 1e-5 from 0.
    EXPECT_NEAR(gains.left, c.left, 2e-6) << &c - cases;
    EXPECT_NEAR(gains.right, c.right, 2e-6) << &c - cases;
  }
}

TEST(GainLaws, FollowTheListener) {
  Mixer mixer;
  // Facing along x with y up, the listener has z on the left, so {10, 0, 1} is one unit to that
  // side. The head-relative voice gives its place from the head and must not be moved or turned
  // again.
  mixer.SetListener({10, 0, 0}, {1, 0, 0}, {0, 1, 0});
  const Voice on_the_left[] = {
      {.positional = true, .pos = {10, 0, 1}},
      {.miles = k65, .positional = true, .pos = {10, 0, 1}},
      {.positional = true, .ds3d = true, .pos = {10, 0, 1}},
      {.positional = true, .ds3d = true, .head_relative = true, .pos = {-1, 0, 0}},
  };
  for (const Voice& voice : on_the_left) {
    EXPECT_GT(mixer.TargetGains(voice).left, 0.99) << &voice - on_the_left;
    // Not 0, because the 6.1 law leaves 31/2048, about 0.015, on the far side.
    EXPECT_LT(mixer.TargetGains(voice).right, 0.02) << &voice - on_the_left;
  }
}

TEST(GainLaws, Miles61PansByItsTable) {
  // The index at which each of the pans from 1 to 127 begins.
  constexpr int kStarts[] = {
      0,    1,    2,    3,    6,    8,    12,   16,   20,   26,   32,   38,   45,   53,   61,
      70,   80,   90,   100,  112,  123,  136,  148,  162,  176,  190,  205,  221,  236,  253,
      270,  287,  305,  323,  342,  361,  380,  400,  421,  441,  462,  484,  505,  527,  549,
      572,  595,  618,  641,  665,  689,  713,  737,  762,  786,  811,  836,  861,  886,  911,
      936,  961,  987,  1012, 1037, 1062, 1088, 1113, 1138, 1163, 1188, 1213, 1238, 1263, 1287,
      1312, 1336, 1360, 1384, 1408, 1431, 1454, 1477, 1500, 1522, 1544, 1565, 1587, 1608, 1628,
      1649, 1669, 1688, 1707, 1726, 1744, 1762, 1779, 1796, 1813, 1828, 1844, 1859, 1873, 1887,
      1901, 1913, 1926, 1937, 1949, 1959, 1969, 1979, 1988, 1996, 2004, 2011, 2017, 2023, 2029,
      2033, 2037, 2041, 2043, 2046, 2047, 2048};
  const Mixer mixer;
  for (int index = 0; index <= 2048; ++index) {
    // Counts the starts up to the index: 3, 4 and 5 all give pan 4, and 6 gives pan 5.
    const int pan = std::ranges::upper_bound(kStarts, index) - kStarts;
    // Each x is exact in a float. The point stays at distance 1, within min_dist, so only the
    // direction changes the gains.
    const float x = index / 1024.0f - 1;
    const Mixer::Gains gains =
        mixer.TargetGains({.positional = true, .pos = {x, 0, std::sqrt(1 - x * x)}, .min_dist = 2});
    // The division drops the fraction: pan 65 gives 62 * 127 / 4 = 1968. Pans 63 and 64 leave both
    // sides at 2047.
    ASSERT_EQ(gains.left * 2048, pan > 64 ? (127 - pan) * 127 / 4 : 2047) << index;
    ASSERT_EQ(gains.right * 2048, pan < 63 ? pan * 127 / 4 : 2047) << index;
  }
}

// Volume and pan must survive the way to a pair of levels and back.
TEST(GainLaws, Miles65TellsBackWhatWasSet) {
  for (const float pan : {0.0f, 0.2f, 0.5f, 0.9f}) {
    const miles65::Levels set = miles65::FromVolumePan(0.4f, pan);
    const miles65::Levels found = miles65::FromLevels(set.left, set.right);
    EXPECT_NEAR(miles65::ReportedVolume(found), 0.4, 1e-6);
    EXPECT_NEAR(found.pan, pan, 1e-6);
  }
  // Halves go to the even neighbour: 2.5 becomes 2, and 3.5 becomes 4.
  EXPECT_EQ(miles65::WetGain(2.5f / 2048, 1, 1, 1), 2);
  EXPECT_EQ(miles65::WetGain(3.5f / 2048, 1, 1, 1), 4);
  EXPECT_EQ(miles65::WetGain(1e10f, 1, 1, 1), 2048);
  // 1e10 * 2048 still fits in 64 bits and is capped at 2048; 1e20 * 2048 does not, and the
  // expected gain is 0.
  EXPECT_EQ(miles65::WetGain(1e20f, 1, 1, 1), 0);
}

}  // namespace
}  // namespace recomp::audio
