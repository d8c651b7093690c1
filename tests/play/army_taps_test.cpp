#include <gtest/gtest.h>

#include "play/title.h"

namespace recomp::test {
namespace {

TEST(TwoTaps, MoveAStack) {
  // A finger stays down for a while, and is lifted in the middle of the drag.
  for (const char* second_tap : {"click --delay 0 1", "mousedown 1 sleep 0.1 mouseup 1"}) {
    SCOPED_TRACE(second_tap);
    Session game;
    game.Start();
    game.NewGame();
    const Point empty = game.Window("slot 5").middle();
    game.Click("slot 0");
    game.MoveTo(empty);
    game.Xdotool(second_tap);
    ASSERT_TRUE(game.Logs("a stack moves from slot 0 to slot 5"));
    EXPECT_TRUE(game.Shows(empty, title::kOwnArmy));
  }
}

}  // namespace
}  // namespace recomp::test
