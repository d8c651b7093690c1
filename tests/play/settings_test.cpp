// The settings panel over the title's main menu. It is not among the title's windows, so its places
// are told here, for a frame as large as the display.
#include <gtest/gtest.h>

#include "file_contents.h"
#include "play/title.h"
#include "wait_until.h"

namespace recomp::test {
namespace {

using namespace title;

constexpr Point kGear = {899, 34}, kCornerOfGear = {886, 21}, kCornerOfPanel = {315, 160};
constexpr Point kScaling = {710, 303}, kSidePanels = {710, 335}, kSkipIntro = {332, 364};
constexpr Point kLeftSide = {20, 20}, kInNotice = {533, 15};
constexpr uint32_t kParchment = 0xEEDFBE, kNoticeBack = 0x1A1209;

class SettingsPanel : public testing::Test {
 protected:
  SettingsPanel() { game.variables["QV_LAYOUT"] = "800"; }

  void Open() {
    ASSERT_TRUE(game.Shows(kCornerOfGear, kParchment));
    game.Click(kGear);
    ASSERT_TRUE(game.Shows(kCornerOfPanel, kParchment));
  }

  // The row of the present choice is lit while the list is open.
  void Pick(Point dropdown, int present, int wanted) {
    constexpr int kRowHeight = 22;
    const auto row = [=](int i) { return Point{dropdown.x, dropdown.y + kRowHeight * (i + 1)}; };
    game.Click(dropdown);
    ASSERT_TRUE(game.Shows(row(present), kGold));
    game.Click(row(wanted));
    ASSERT_TRUE(WaitUntil([&] { return !Is(row(present), kGold); }));
  }

  bool Is(Point at, uint32_t rgb) { return Near(game.display().Rgb(at.x, at.y), rgb); }
  bool Saved(const std::string& file, const std::string& contents) const {
    return WaitUntil([&] { return Contents(game.player_folder() + "/" + file) == contents; });
  }

  Session game{1066, 600};
};

TEST_F(SettingsPanel, ChoicesHoldAtOnceAndOverARestart) {
  game.Start();
  game.SkipIntro();
  Open();
  ASSERT_TRUE(WaitUntil([&] { return !Is(kLeftSide, 0); }));
  Pick(kSidePanels, 0, 1);
  EXPECT_TRUE(game.Shows(kLeftSide, 0));
  game.Click(kSkipIntro);
  EXPECT_TRUE(Saved("skip_intro", "1"));
  game.Keep("settings-changed");
  EXPECT_EQ(game.Quit(), 0);

  game.Start();
  EXPECT_TRUE(game.Logs("qv: intro movie skipped"));
  Open();
  EXPECT_TRUE(Is(kLeftSide, 0));
  game.Keep("settings-kept");
  Pick(kSidePanels, 1, 0);
  EXPECT_TRUE(WaitUntil([&] { return !Is(kLeftSide, 0); }));
}

TEST_F(SettingsPanel, AnotherFilterIsAnnouncedOnTheGpuAndKept) {
  constexpr int kLanczos = 4, kFsr = 6;
  game.variables["QV_GFX"] = "gpu";
  game.Start();
  game.SkipIntro();
  Open();
  Pick(kScaling, kFsr, kLanczos);
  ASSERT_TRUE(game.Logs("gfx: filter lanczos"));
  // On a busy machine its two seconds may pass unseen.
  for (int tries = 0; !game.Shows(kInNotice, kNoticeBack); ++tries) {
    ASSERT_LT(tries, 2);
    Pick(kScaling, kLanczos, kLanczos);
  }
  game.Keep("filter-notice");
  EXPECT_TRUE(WaitUntil([&] { return !Is(kInNotice, kNoticeBack); }));
  EXPECT_EQ(game.Quit(), 0);

  game.Start();
  game.SkipIntro();
  Open();
  Pick(kScaling, kLanczos, kFsr);
  EXPECT_TRUE(Saved("filter", "fsr"));
}

}  // namespace
}  // namespace recomp::test
