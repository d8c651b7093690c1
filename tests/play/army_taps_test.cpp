/*
 * Plays a running game to check that a tap on a stack and another on an empty slot move the stack
 * there. Each test clicks slot 0, moves to slot 5 and taps, the first with a mouse and the second
 * with a gamepad. Then the log tells whether the stack has moved and whether slot 5 was tapped
 * afterwards.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <limits>
#include <thread>

#include "file_contents.h"
#include "play/pad/state.h"
#include "play/title.h"
#include "temp_folder.h"
#include "wait_until.h"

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

TEST(TwoTaps, LeaveAGamepadsPointerOnTheStack) {
  for (const bool twice : {false, true}) {
    SCOPED_TRACE(twice ? "a double press" : "a press");
    const TempFolder folder;
    // Writes the whole state into the file that the preloaded library reads, then waits 60 ms so
    // that the program can poll it before the next change. A button held down is bit 0, so the
    // mask is 1 or 0.
    const auto hold_a = [&](bool down) {
      constexpr int16_t kAtRest = std::numeric_limits<int16_t>::min();  // for a trigger
      const PadState state{
          .plugged_in = true, .buttons = down, .axes = {0, 0, 0, 0, kAtRest, kAtRest}};
      PutContents(folder / "pad", {reinterpret_cast<const char*>(&state), sizeof state});
      std::this_thread::sleep_for(std::chrono::milliseconds(60));
    };
    const auto press_a = [&] { hold_a(true), hold_a(false); };
    // The file has to be there before the program starts, because the library opens it only once.
    hold_a(false);
    Session game;
    game.variables["LD_PRELOAD"] = VIRTUAL_PAD;
    game.variables[kPadFileVariable] = folder / "pad";
    game.variables["ASAN_OPTIONS"] += ":verify_asan_link_order=0";
    game.Start();
    game.NewGame();
    const Point empty = game.Window("slot 5").middle();
    game.Click("slot 0");
    game.MoveTo(empty);
    hold_a(true);
    ASSERT_TRUE(game.Logs("army tap: a stack moved"));
    hold_a(false);  // in the middle of the drag
    // The second press falls into the drag as well, and must not change where the stack ends up.
    if (twice) press_a();
    ASSERT_TRUE(game.Logs("a stack moves from slot 0 to slot 5"));
    std::this_thread::sleep_for(std::chrono::milliseconds(200));  // its last motion is yet to come
    const auto picked = [&] {
      return static_cast<bool>(game.Logs("army tap: slot 5", std::chrono::seconds(1)));
    };
    // A press reaches slot 5 only if the pointer has stayed on it. One press may come too early,
    // so it is repeated, with a second for each to show in the log.
    EXPECT_TRUE(WaitUntil([&] { return press_a(), picked(); }));
  }
}

}  // namespace
}  // namespace recomp::test
