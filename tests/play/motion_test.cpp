// Smooth motion shows, and neither it nor a wide screen changes anything in the game.
#include <gtest/gtest.h>

#include <map>
#include <utility>

#include "play/title.h"
#include "wait_until.h"

namespace recomp::test {
namespace {

using namespace title;

// The frame is as large as the display.
constexpr Box kScreen = {0, 0, 1066, 600};

// Does `move` again and again, until the thing of that colour has been seen at two places that are
// no whole number of the game's steps apart. The screen changes while it is searched, so only
// sightings of one size are compared, and none of two places at once.
template <class Move>
bool SeenBetweenSteps(Session& game, uint32_t colour, const Box& within, int step,
                      const std::string& end, Move move) {
  std::map<std::pair<int, int>, int> first_left;  // by size
  size_t moved_at = 0;
  return WaitUntil([&] {
    if (!moved_at || game.Log().find(end, moved_at) != std::string::npos) {
      moved_at = game.Log().size();
      move();
    }
    const std::optional<Box> seen = game.Find(colour, within);
    if (!seen || seen->r - seen->l >= kTile) return false;
    const std::pair size(seen->r - seen->l, seen->b - seen->t);
    return (seen->l - first_left.try_emplace(size, seen->l).first->second) % step != 0;
  });
}

TEST(Motion, ShowsArmiesCreaturesAndMissilesBetweenTheirSteps) {
  Session game(kScreen.r, kScreen.b);
  game.variables["QV_LAYOUT"] = "800";
  game.Start();
  game.NewGame();
  ASSERT_TRUE(game.Logs("side wings off"));
  int cell = 0;
  const Box land = game.Window("land");
  ASSERT_TRUE(game.Shows(CellAt(game, 0, 0), kOwnArmy));
  const auto walk = [&] {
    game.Click(CellAt(game, cell = 3 - cell, 0));
    game.MoveTo({land.middle().x, land.t + kTile});  // it would cover the army's edge
  };
  EXPECT_TRUE(SeenBetweenSteps(game, kOwnArmy, land, kTile / 2, "the army stands", walk));
  game.Key("b");
  ASSERT_TRUE(game.Logs("battle against"));
  const auto attack = [&] { game.Key("a"); };
  constexpr Box kWalkersWay = {200, 400, 700, 535};  // the enemy and the sides may have its colour
  EXPECT_TRUE(SeenBetweenSteps(game, kWalker, kWalkersWay, 32, "the round is over", attack));
  EXPECT_TRUE(SeenBetweenSteps(game, kFlyer, kScreen, 30, "the round is over", attack));
  EXPECT_TRUE(SeenBetweenSteps(game, kMissile, kScreen, 21, "the round is over", attack));
}

// A saved game holds a sum over every place at which anything has stood.
std::string SavedAfterPlay(const char* program, int display_w) {
  Session game(display_w, kScreen.b);
  game.executable = program;
  game.variables["QV_LAYOUT"] = "800";
  game.Start();
  game.NewGame();
  EXPECT_TRUE(WaitUntil([&] { return game.Window("frame").r == display_w; }));
  game.Click(CellAt(game, 3, 1));
  EXPECT_TRUE(game.Logs("the army stands at"));
  game.Key("b a");
  EXPECT_TRUE(game.Logs("the round is over"));
  game.Key("Escape");
  return game.Save("same");
}

TEST(Motion, AndAWideScreenLeaveTheSavedGameAsItIs) {
  const std::string plain = SavedAfterPlay(KESTRUNE_IN_STEPS, 800);
  ASSERT_FALSE(plain.empty());
  EXPECT_EQ(SavedAfterPlay(KESTRUNE, kScreen.r), plain);
}

}  // namespace
}  // namespace recomp::test
