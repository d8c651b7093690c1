// What the tests know of the sample title's looks.
#pragma once

#include <chrono>
#include <cstdint>
#include <cstdio>
#include <filesystem>

#include "play/session.h"
#include "wait_until.h"

namespace recomp::test::title {

inline constexpr int kTile = 32;

inline constexpr uint32_t kMenuSky = 0x27477A;  // at the top
inline constexpr uint32_t kButton = 0xF4E8C4, kPaper = 0xEADAB4, kBorder = 0x34465C,
                          kGold = 0xD9A84A;
inline constexpr uint32_t kFog = 0x203850, kInk = 0x3C2410;

// Colours that only one thing has.
inline constexpr uint32_t kOwnArmy = 0xF82020, kOtherArmy = 0x2020F8;
inline constexpr uint32_t kFlyer = 0x20F8F8, kMissile = 0xF820F8, kFlagPointer = 0xF8F800;
inline constexpr uint32_t kWalker = 0xE8D060;

// The next "x, y" of the log.
inline Point LoggedPoint(Session& game, const std::string& before) {
  Point point;
  EXPECT_TRUE(game.Logs(before));
  EXPECT_EQ(std::sscanf(game.RestOfLine().c_str(), "%d, %d", &point.x, &point.y), 2);
  return point;
}

// Where a cell is shown while the view has not moved: so many cells from the army's first.
inline Point CellAt(Session& game, int right, int down) {
  constexpr int kToBody = 7;  // an army's figure is widest below the middle
  const Point middle = game.Window("land").middle();
  return {middle.x + right * kTile, middle.y + down * kTile + kToBody};
}

// A pixel of a button's face that its text leaves free.
inline Point Face(const Box& button) {
  return {button.l + 10, button.middle().y};
}

// Closes the window. The time allows for a busy machine, but not for a server's being given up.
inline void ExpectCleanEnd(Session& game) {
  constexpr std::chrono::seconds kAtOnce(15);
  game.Key("alt+F4");
  ASSERT_TRUE(WaitUntil([&] { return !game.program().Running(); }, kAtOnce)) << "it goes on";
  EXPECT_EQ(game.program().Wait(), 0);
  EXPECT_FALSE(std::filesystem::exists(game.player_folder() + "/data/qv/crashes"));
}

}  // namespace recomp::test::title
