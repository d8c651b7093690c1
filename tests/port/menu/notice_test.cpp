// The choice of filter, and the notice that announces it.
#include "port/options/notice.h"

#include <atomic>
#include <mutex>

#include "menu_fixture.h"

namespace qv::menu {
namespace {

class FilterTest : public MenuFixture {
 protected:
  static gfx::present_state::PresentPicture Notice() {
    // The lock lasts until the returned copy is made, so a test does not read a picture that is
    // halfway through a change under the same mutex.
    const std::lock_guard lock(gfx::present_state::PictureMutex());
    return gfx::present_state::Pictures()[gfx::present_state::kNotice];
  }
  static bool AwaitNotice(uint64_t after_gen) {
    return WaitUntil([=] { return Notice().gen > after_gen; });
  }
  static constexpr int kForEver = 3600;
};

TEST_F(FilterTest, SavedChoiceHoldsUnlessTheEnvironmentHasOne) {
  // Each row is file, variable, expected filter. Trailing spaces, CR and LF are cut, but a tab, a
  // leading space or capitals make the name unknown. A variable that is set wins even when its
  // name is unknown: "blurry" gives bilinear, not the file's fsr.
  const char* const cases[][3] = {{"fsr \r\n", "", "fsr"},   {"FSR", "", "bilinear"},
                                  {" fsr", "", "bilinear"},  {"fsr\t", "", "bilinear"},
                                  {"fsr", "sharp", "sharp"}, {"fsr", "blurry", "bilinear"}};
  for (const auto& [file, variable, filter] : cases) {
    recomp::test::PutContents(home / "filter", file);
    SetVariable("QV_FILTER", variable);
    LoadFilter(home / "filter");
    SetFilter("unknown");
    EXPECT_EQ(CurrentFilter(), filter) << file;
  }
  EXPECT_EQ(gfx::TakePresentFilterRequest(), "");
}

TEST_F(FilterTest, ChangeByTheDeviceIsSavedAndAnnounced) {
  InstallGame("de");
  LoadFilter(home / "filter");
  // LoadFilter has to come first, because it names the file in which the hook saves the choice.
  gfx::GetPresentFilterHook()("sharp");
  EXPECT_EQ(Contents(home / "filter"), "sharp");
  EXPECT_EQ(CurrentFilter(), "sharp");
  ASSERT_TRUE(AwaitNotice(0));
  // 28 is the margin of 14 pixels on both sides at density 1.
  EXPECT_EQ(Notice().iw, GameFont(16)->Width({"Skalierung 3/7: Bilinear, scharf"}) + 28);
  EXPECT_TRUE(WaitUntil([] { return !Notice().shown; }));
}

TEST_F(FilterTest, NoticeIsAsSharpAsTheOutputAndCentred) {
  InstallGame("en");
  // Pairs of output width and expected font size for a picture 800 wide. 1200 / 800 * 16 is 24,
  // but 900 would give 18 and gets 16, and 1750 would give 35 and gets 36. With width 0 the size
  // stays 16.
  for (const auto& [output_w, size] :
       {std::pair(0, 16), {900, 16}, {1200, 24}, {1600, 32}, {1750, 36}}) {
    gfx::NotePresentation({output_w ? 800 : 0, 600, output_w, 1, {0, 0, output_w, 1}});
    // Read before the notice is shown, so that the wait below cannot be satisfied by the one from
    // the previous round.
    const uint64_t gen = Notice().gen;
    ShowNotice("Hello|a note", kForEver);
    ASSERT_TRUE(AwaitNotice(gen) && WaitUntil([] { return Notice().shown; }));
    const float density = size / 16.f;
    const int w = GameFont(size)->Width({"Hello"}) + 2 * static_cast<int>(14 * density + 0.5f);
    EXPECT_EQ(std::pair(Notice().iw, Notice().density), std::pair(w, density));
    // The notice's width is in output pixels, so it is divided by the density before it is centred
    // in the picture, which counts as 1024 wide when none was noted.
    const int x = ((output_w ? 800 : 1024) - static_cast<int>(w / density)) / 2;
    EXPECT_TRUE(WaitUntil([=] { return Notice().x == x && Notice().y == 12; }));
  }
}

TEST_F(FilterTest, OlderNoticeLeavesANewerOneAlone) {
  InstallGame("en");
  const auto go_on = std::make_shared<std::atomic<bool>>(false);
  // The text of the older notice is held back until go_on is set, so the newer one overtakes it.
  ShowNotice(
      [go_on](const random_map::Locale&) {
        WaitUntil([&] { return go_on->load(); });
        return random_map::FontText{"old"};
      },
      0);
  ShowNotice("new", kForEver);
  ASSERT_TRUE(AwaitNotice(0));
  *go_on = true;
  ASSERT_TRUE(WaitUntil([&] { return go_on.use_count() == 1; }));  // its thread has ended
  EXPECT_TRUE(WaitUntil([] { return Notice().shown; }));
  // The late notice has put up no picture of its own, nor has its time of 0 hidden the newer one.
  EXPECT_EQ(Notice().gen, 1u);
}

}  // namespace
}  // namespace qv::menu
