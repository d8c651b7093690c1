/*
 * Checks that things which the game moves in steps are shown part of the way between two steps,
 * and are put back before the game's own code looks at them. The fixture replaces some of the
 * game's functions, puts an object into guest memory and hangs a mover for it into the list of
 * timers. Timers() sets the clock and makes the hooked call, after which a test reads the object's
 * offset or place. The calls in a test build on each other, as what one has moved ahead the next
 * takes back. Scrolling, tested last, needs no mover.
 */
#include <gtest/gtest.h>

#include "hooks/fake_game.h"
#include "hooks/smooth/ahead.h"

namespace recomp::gen {
namespace {

using hle::Arg32;

// Every mover has made a step at the time 1000, and makes the next at 1100.
class Smooth : public testing::Test {
 protected:
  using Fields = std::initializer_list<std::pair<uint32_t, int64_t>>;

  Smooth() {
    Wr32(kTimers, game.guest.Alloc(16));
    game.functions[kTime].body = [this](Ctx&) { return now; };
    game.functions[kSetOffset].body = [](Ctx& c) {
      return Wr64(c.ecx + 100, Rd64(Arg32(c, 0))), 0;
    };
    game.functions[kPlace].body = [](Ctx& c) {
      return Wr(Arg32(c, 0) + 12, Rd<Point>(Arg32(c, 1))), 0;
    };
    game.functions[kDirection].body = [this](Ctx&) { return game.guest.Words({1, ~0u}); };
    // The ground is x + 5 here, so a z of 113 at x = 108 shows that the height was asked for the
    // moved place and not for the true one.
    game.functions[kGroundZ].body = [](Ctx& c) { return Rd32(Arg32(c, 1)) + 5; };
  }

  uint32_t Object(Fields fields) {
    const uint32_t object = game.guest.Alloc(1024);
    for (const auto& [offset, value] : fields) Wr32(object + offset, static_cast<uint32_t>(value));
    return object;
  }
  uint32_t Mover(uint32_t vtable, Fields fields) {
    const uint32_t mover = Object(fields);
    Wr32(mover, vtable);
    Wr32(mover + 4, 100);
    Wr32(mover + 20, 1100);
    Wr32(mover + 36, 0xF1E1D);
    game.Append(Rd32(kTimers) + 12, mover);
    return mover;
  }
  uint32_t ArmyMover() {
    // The byte at 95 is the top one of the word at 92, so 1 << 24 sets it to 1. Once a test clears
    // it, the army is no longer moved ahead.
    return Mover(kArmyMoverVtable,
                 {{52, thing + 12}, {64, 64}, {68, -7}, {80, 2}, {88, 3}, {92, 1 << 24}});
  }
  uint32_t Timers(uint32_t time) {
    now = time;
    return game.Call(0x00748970);
  }
  Point Offset() { return {RdInt(thing + 100), RdInt(thing + 104)}; }
  Point At(uint32_t object) { return Rd<Point>(object + 12); }

  static constexpr Point kTrue = {100, 200, 30};
  FakeGame game;
  uint32_t now = 0;
  const uint32_t thing = Object({{12, 100}, {16, 200}, {20, 30}, {108, -3}});
};

TEST_F(Smooth, AnArmyIsAheadOnlyBetweenTheGamesLooks) {
  const uint32_t mover = ArmyMover();
  Point seen;
  game.functions[0x00748970].body = [&](Ctx&) { return seen = Offset(), 50; };
  // The way of 64 and -7 takes two steps of 100, and 50 have passed: 64 * 50 / 200 = 16, and -7 *
  // 50 / 200 = -1.75, cut to -1. The caller gets 1 in place of the game's 50 while something is
  // ahead.
  EXPECT_EQ(Timers(1050), 1u);
  EXPECT_EQ(Offset(), (Point{16, -1}));
  Timers(1060);  // too soon
  EXPECT_EQ(Offset(), (Point{16, -1}));
  Timers(1095);
  Timers(1100);  // as soon, but its step is due
  EXPECT_EQ(seen, Point{});
  // However late it is, the army stops just short of the end: 199 of 200 give 63.68 and -6.97, cut
  // to 63 and -6. With a 1 at 88 it is 99 of 200, which gives 31 and -3.
  Timers(1900);
  EXPECT_EQ(Offset(), (Point{63, -6}));
  Wr32(mover + 88, 1);
  Timers(2000);
  EXPECT_EQ(Offset(), (Point{31, -3}));
  game.Call(0x005438F0, mover);
  EXPECT_EQ(Offset(), Point{});
  Wr8(mover + 95, 0);
  EXPECT_EQ(Timers(2100), 50u);
}

TEST_F(Smooth, AnArmyKeepsItsTruePlaceWhenTimersRunWithinATimer) {
  const uint32_t mover = ArmyMover();
  int depth = 0;
  // The first run calls the timers again, so the army is moved ahead inside the outer call. When
  // that one goes on, it must not take the place it finds for the true one.
  game.functions[0x00748970].body = [&](Ctx&) { return depth++ ? 0 : Timers(1060); };
  Timers(1050);
  game.Call(0x005438F0, mover);
  EXPECT_EQ(Offset(), Point{});
}

TEST_F(Smooth, WhatTheGameHasFreedIsNotPutBack) {
  const uint32_t mover = ArmyMover();
  // First the mover's vtable is gone, then its pointer to the thing. The unchanged count shows
  // that nothing is written through the old address.
  for (const uint32_t reused : {mover, mover + 52}) {
    Timers(now + 1050);
    const int calls = game.functions[kSetOffset].calls;
    const ScopedField<uint32_t> changed(reused, 0);
    EXPECT_EQ(Timers(now + 20), FakeGame::kResult);
    EXPECT_EQ(game.functions[kSetOffset].calls, calls);
  }
}

TEST_F(Smooth, AWalkerGoesOnStraightAndNoFurtherThanItsReach) {
  constexpr uint32_t kStraight = 29 << 13;  // the facing -3
  const uint32_t path = Object({{8, kStraight}, {44, kStraight}, {80, kStraight | 0x20}});
  const uint32_t mover =
      Mover(kCombatWalkVtable, {{72, thing}, {84, 12}, {92, 50}, {120, 31}, {124, 2}, {100, path}});
  Timers(1020);
  EXPECT_EQ(At(thing), (Point{108, 192, 113}));
  // At an even speed the 8 of the time 1020 would have grown to 36; the walker stops at 12, the
  // word at 84.
  Timers(1090);
  EXPECT_EQ(At(thing), (Point{112, 188, 117}));
  game.Call(0x007DEB60, mover - 8);
  EXPECT_EQ(At(thing), kTrue);
  Wr32(mover + 116, 1);
  Timers(1110);
  EXPECT_EQ(At(thing), (Point{128, 172, 133}));
  Wr32(mover + 116, 2);
  Timers(1130);
  EXPECT_EQ(At(thing), kTrue);
}

TEST_F(Smooth, AFlyerStopsAtItsTargetAndTakesItsShadowAlong) {
  const uint32_t shadow = Object({{12, 1}, {16, 2}, {20, 3}});
  const auto size = static_cast<uint32_t>(game.guest.Function(0, [](Ctx&) { return 3; }));
  Wr32(thing + 8, game.guest.Words({0, 0, size}));
  const uint32_t mover = Mover(kFlightVtable, {{72, thing},
                                               {80, 10},
                                               {84, -10},
                                               {88, 1},
                                               {92, 9},
                                               {96, 9},
                                               {100, 20},
                                               {104, 500},
                                               {108, 190},
                                               {112, 99},
                                               {116, 1},
                                               {140, shadow},
                                               {156, 2}});
  Timers(1020);
  Timers(1050);
  EXPECT_EQ(At(thing), (Point{122, 190, 35}));
  EXPECT_EQ(At(shadow), (Point{148, 216, 35}));
  game.Call(0x007DD690, mover - 8);
  EXPECT_EQ(std::pair(At(thing), At(shadow)), std::pair(kTrue, Point{1, 2, 3}));
  Timers(1070);
  Wr32(thing + 104, 13);
  Timers(1090);
  EXPECT_EQ(std::pair(At(thing), At(shadow)), std::pair(kTrue, Point{1, 2, 3}));
}

TEST_F(Smooth, AMissileFollowsItsArcToTheEndOfItsWay) {
  const uint32_t mover = Mover(kMissileVtable, {{80, 30},
                                                {84, -40},
                                                {88, 5},
                                                {92, 50},
                                                {96, 35},
                                                {104, 1},
                                                {112, thing},
                                                {116, 50},
                                                {132, 12}});
  Timers(1050);
  EXPECT_EQ(At(thing), (Point{115, 180, 37}));
  // Only 35 of a step's 50 are left, so the way ends at 0.7 of the step: 30 * 0.7 = 21 and -40 *
  // 0.7 = -28, where 0.9 would give 27 and -36.
  Timers(1090);
  EXPECT_EQ(At(thing), (Point{121, 172, 42}));
  game.Call(0x007A3A40, mover - 8);
  EXPECT_EQ(At(thing), kTrue);
}

TEST_F(Smooth, ScrollingTakesThreeStepsForOne) {
  const uint32_t scroller = Object({{544, 10}});
  game.functions[0x004BE240].body = [](Ctx& c) { return Rd32(c.ecx + 544); };
  // Three calls share a distance of 10 and a time of 50, as 3 + 3 + 4 and 17 + 17 + 16, so
  // rounding loses nothing. The fourth begins the next round.
  for (const auto& step : {std::pair(3u, 17u), {3, 17}, {4, 16}, {3, 17}}) {
    const uint32_t distance = game.Call(0x004BE240, scroller);
    EXPECT_EQ(std::pair(distance, Rd32(scroller + 4)), step);
  }
}

}  // namespace
}  // namespace recomp::gen
