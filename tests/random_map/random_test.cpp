/*
 * Checks the random draws and trigonometry that maps are built from. Exact results matter here,
 * since one bit or one draw more or less would give another map for the same seed. Several tests
 * run a second engine from the same seed beside the first and compare the next Bits, which shows
 * how many draws were used.
 */
#include "random_map/generator/random.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

namespace qv::random_map {
namespace {

// Python's random.random() from the same engine state.
TEST(RandomTest, RealsHaveTheBitsOfTheSameEngineElsewhere) {
  Rng rng(4021);
  EXPECT_EQ(rng.Real(), 0x1.e8c8a1185a5ccp-2);
  EXPECT_EQ(rng.Real(), 0x1.ac0328004817ap-2);
  EXPECT_EQ(rng.Real(), 0x1.769c4d89efacep-2);
}

TEST(RandomTest, DrawsNothingWhereThereIsNoChoice) {
  Rng rng(7);
  Rng untouched(7);
  std::vector<int> one{5};
  EXPECT_EQ(rng.Below(0), 0);
  EXPECT_EQ(rng.Below(1), 0);
  EXPECT_EQ(rng.Choice(one), 5);
  rng.Shuffle(one);
  EXPECT_EQ(rng.Bits(), untouched.Bits());
}

TEST(RandomTest, ShufflesFromTheEndWithOneDrawForEachPlace) {
  Rng rng(1);
  std::vector<int> list(20);
  std::iota(list.begin(), list.end(), 0);
  std::vector<int> expected = list;
  Rng same(1);
  // Swaps each place with one at or before it. Twenty elements take 19 draws, as place 0 has
  // nothing left to swap with.
  for (int i = 19; i >= 1; --i) std::swap(expected[i], expected[same.Below(i + 1)]);
  rng.Shuffle(list);
  EXPECT_EQ(list, expected);
  EXPECT_EQ(rng.Bits(), same.Bits());
}

TEST(RandomTest, SineFollowsTheLibrarysWithoutDependingOnIt) {
  for (double x = -40; x < 40; x += 0.137) {
    EXPECT_NEAR(Sin(x), std::sin(x), 1e-14) << x;
    EXPECT_NEAR(Cos(x), std::cos(x), 1e-14) << x;
  }
  // Exactly zero, unlike std::sin, which gives about 1.2e-16 for the nearest double to pi.
  EXPECT_EQ(Sin(kPi), 0);
  EXPECT_TRUE(std::isnan(Sin(std::nan(""))));
}

}  // namespace
}  // namespace qv::random_map
