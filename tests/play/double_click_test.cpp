// People double-click buttons. On ours that does what one click does.
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>

#include "file_contents.h"
#include "play/title.h"
#include "wait_until.h"

namespace recomp::test {
namespace {

using namespace title;

// Our screens are not among the title's windows, so their places are told here.
class DoubleClick : public testing::Test {
 protected:
  // The points in the tests are written for this layout, so it is fixed before the game starts.
  DoubleClick() { game.variables["QV_LAYOUT"] = "800"; }

  // One run of xdotool sends both clicks, 120 ms apart, so the second can land on whatever the
  // first has opened under the pointer.
  void On(Point at) {
    game.MoveTo(at);
    game.Xdotool("click --repeat 2 --delay 120 1");
  }

  Session game{800, 600};
};

TEST_F(DoubleClick, MakesARandomMapAndAsksBeforeItRemovesOne) {
  constexpr Point kNew = {30, 575}, kPanelBorder = {400, 91};
  constexpr Point kSmall = {105, 150}, kCreate = {180, 483}, kRemove = {520, 575};
  // Gives the log a second to show the removal, so that a false answer means more than that it was
  // asked too early.
  const auto removed = [&] {
    return static_cast<bool>(game.Logs("random map: removed", std::chrono::seconds(1)));
  };
  game.Start();
  game.SkipIntro();
  game.Key("n");
  ASSERT_TRUE(game.Logs("the scenario list (data: read)"));
  ASSERT_TRUE(game.Shows(kNew, kButton));
  On(kNew);
  ASSERT_TRUE(game.Shows(kPanelBorder, kBorder));
  game.Keep("double-new");
  game.Click(kSmall);
  game.Key("7");
  On(kCreate);
  ASSERT_TRUE(game.Logs("players: made"));
  ASSERT_TRUE(game.Logs("selected: rm_"));
  game.Keep("double-made");
  game.Key("Return");
  ASSERT_TRUE(game.Shows(kRemove, kButton));
  On(kRemove);
  // Both clicks together may bring up the question, but must not answer it too.
  EXPECT_FALSE(removed());
  game.Keep("double-remove");
  // A single click on the same spot does answer it. It is repeated in case the first comes too
  // early.
  EXPECT_TRUE(WaitUntil([&] { return game.Click(kRemove), removed(); }));
}

TEST_F(DoubleClick, OpensTheSettingsAndPicksFromAList) {
  constexpr Point kGear = {766, 34}, kCornerOfGear = {753, 21}, kCornerOfPanel = {182, 160};
  constexpr Point kScaling = {577, 303}, kSharp = {577, 369}, kFsr = {577, 457};
  constexpr uint32_t kParchment = 0xEEDFBE;
  game.Start();
  game.SkipIntro();
  ASSERT_TRUE(game.Shows(kCornerOfGear, kParchment));
  On(kGear);
  ASSERT_TRUE(game.Shows(kCornerOfPanel, kParchment));
  On(kScaling);
  ASSERT_TRUE(game.Shows(kFsr, kGold));
  game.Keep("double-list");
  On(kSharp);  // over the box that skips the intro
  EXPECT_TRUE(WaitUntil([&] { return Contents(game.player_folder() + "/filter") == "sharp"; }));
  game.Keep("double-picked");
  game.Key("Escape");
  // The panel's corner has to lose its colour before the folder is looked at, so that a stray
  // second click has had time to take effect.
  ASSERT_TRUE(WaitUntil(
      [&] { return !Near(game.display().Rgb(kCornerOfPanel.x, kCornerOfPanel.y), kParchment); }));
  // The second click on the list's entry must not reach the box that lies beneath it.
  EXPECT_FALSE(std::filesystem::exists(game.player_folder() + "/skip_intro"));
}

}  // namespace
}  // namespace recomp::test
