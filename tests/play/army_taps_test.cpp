#include <gtest/gtest.h>

#include "play/title.h"

namespace recomp::test {
namespace {

TEST(TwoTaps, MoveAStack) {
  // A finger stays down for a while, and is lifted in the middle of the drag. A hand goes on.
  for (const char* second_tap :
       {"click --delay 0 1", "click --repeat 2 --delay 120 1", "mousedown 1 sleep 0.1 mouseup 1",
        "click --delay 0 1 sleep 0.1 mousemove_relative 0 -200 sleep 0.1 mousemove_relative 9 0 "
        "sleep 0.1 mousemove_relative 9 0 sleep 0.05 mousemove_relative 9 0"}) {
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
    game.Windows();  // after all that has come before
    EXPECT_EQ(game.Log().find("army tap: slot 5"), std::string::npos) << "it is picked again";
  }
}

}  // namespace
}  // namespace recomp::test
