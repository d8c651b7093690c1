// Without any of the game's art: lines of text are 18 pixels high.
#include <gtest/gtest.h>

#include "port/ui/icon_row.h"
#include "port/ui/panel.h"
#include "runtime/guest_process.h"

namespace qv::app_ui {
namespace {

class WidgetsTest : public testing::Test {
 protected:
  // Draws before it reads the layout, and returns the clickable areas in the layout's order, which
  // the tests rely on when they pick one by index.
  std::vector<Rect> Hits(int width, Panel::Build build) {
    panel.Set(width, "en", std::move(build));
    panel.Draw();
    std::vector<Rect> rects;
    for (const Ui::Hit& hit : panel.layout().hits) rects.push_back(hit.rect);
    return rects;
  }
  Action Does(const char* deed) {
    return [=, this] { done += deed; };
  }
  bool Click(int x, int y, bool right = false) {
    panel.Draw();
    return panel.Click(x, y, right);
  }

  recomp::GuestProcess guest;
  Panel panel;
  std::string done;
};

TEST_F(WidgetsTest, RowsStandWhereTheyShould) {
  const std::string wide(40, 'w');
  const std::vector<Rect> hits = Hits(480, [&](Ui& ui) {
    ui.Close({});
    ui.Title("t");
    ui.Slider("s", 1, 0, 1, {});
    ui.Dropdown("a", "d", {"n"}, 0, {});
    // The chosen index 7 is past the end of a list of one, which has to be harmless. The long
    // entry widens the box from 160 to 249 pixels.
    ui.Dropdown("b", "d", {wide}, 7, {});
    ui.LabelButton("l", "b", {});
    ui.InfoButtons("", {{"a", {}}, {"b", {}}});
    ui.InfoButtons("i", {{"a", {}}});
    ui.Paragraph("one\ntwo", false);
    ui.Check("a\nb\nc", true, {});
    ui.Buttons({{"a", {}}, {"b", {}}, {"c", {}}, {"d", {}}});
  });
  // Rows are 28 high and 34 apart, between margins of 32. Title and paragraph add no area, but the
  // paragraph's two lines take 36 pixels, so the check box starts at 266 + 36 + 8 = 310. Its three
  // lines make it 3 * 18 + 10 = 64 high. Three buttons fit side by side, and the fourth is centred
  // below them.
  const std::vector<Rect> expected = {
      {432, 18, 462, 48},   {240, 62, 402, 90},   {288, 96, 448, 124},  {199, 130, 448, 158},
      {358, 164, 448, 192}, {146, 198, 236, 226}, {244, 198, 334, 226}, {358, 232, 448, 260},
      {32, 310, 448, 374},  {65, 378, 175, 414},  {185, 378, 295, 414}, {305, 378, 415, 414},
      {185, 420, 295, 456}};
  EXPECT_EQ(hits, expected);
  EXPECT_EQ(panel.Draw().h, 456 + 8 + 22);
}

TEST_F(WidgetsTest, LongLabelGoesOnBelowItself) {
  const std::vector<Rect> hits = Hits(300, [](Ui& ui) {
    ui.LabelButton("a label that is wider than its room", "b", {});
    ui.LabelButton("short", "b", {});
  });
  // One row of 34 plus one more line of text.
  EXPECT_EQ(hits[1].top - hits[0].top, 34 + 18);
}

TEST_F(WidgetsTest, BoxDropsWholeCharacters) {
  Hits(480, [](Ui& ui) {
    ui.Box({0, 0, 60, 26}, "яяяяяяяяяя", true, {});
    ui.Box({0, 0, 1, 26}, "яя", false, {});
    ui.Buttons({{std::string(200, 'w'), {}}});  // wider than the picture
  });
  // Each of these letters is two bytes in UTF-8, so a cut by bytes could split one. The second box
  // has room for none and still keeps one.
  EXPECT_EQ(panel.layout().labels[0].text, "яяя");
  EXPECT_EQ(panel.layout().labels[1].text, "я");
}

TEST_F(WidgetsTest, SliderFollowsOnlyAHeldLeftButton) {
  std::vector<float> values;
  const Rect slider = Hits(600, [&](Ui& ui) {
    ui.Slider("s", 0.25f, 1, 3, [&](float value) { values.push_back(value); });
  })[0];
  // The middle of the track is (292 + 522) / 2 = 407, which stands for 2 in the range 1 to 3.
  EXPECT_EQ(slider, (Rect{292, 28, 522, 56}));
  EXPECT_EQ(panel.layout().labels[0].text, "25%");
  Click(400, 40, /*right=*/true);
  // One pixel left of the track, so nothing is held and the drag after it changes nothing.
  panel.Press(291, 40);
  panel.Drag(400);
  panel.Press(407, 40);
  // While the slider is held, positions beyond its ends give the end values 1 and 3.
  panel.Drag(-50);
  panel.Drag(900);
  panel.Release();
  panel.Drag(400);
  EXPECT_EQ(values, (std::vector<float>{2, 1, 3}));
}

TEST_F(WidgetsTest, OpenListTakesTheNextClick) {
  Hits(480, [&](Ui& ui) {
    ui.Dropdown("d", "", {"a", "b", "c", "d"}, 0, [&](int i) { done += std::to_string(i); });
    ui.Check("c", false, Does("toggle"));
  });
  const int closed = panel.Draw().h;
  Click(300, 30);
  EXPECT_EQ(panel.Draw().h, 56 + 4 * 24 + 6 + 22);
  EXPECT_EQ(panel.base_height(), closed);
  // The entries are 24 high and start at 59, so this is the top of the second one, index 1. The
  // click must not reach the check box underneath.
  Click(300, 59 + 24);  // over the check box
  // With the list open, a click beside it is taken and only closes it, be it inside the panel or
  // outside at -1. Once it is closed, a click outside is refused.
  for (const int x : {40, -1}) {
    Click(300, 30, /*right=*/true);
    EXPECT_TRUE(Click(x, 70));
    EXPECT_EQ(panel.Draw().h, closed);
  }
  EXPECT_EQ(done, "1");
  EXPECT_FALSE(Click(-1, 70));
  EXPECT_TRUE(Click(1, 1));
}

TEST_F(WidgetsTest, HelpWinsOverItsRowAndAnywhereLosesToAll) {
  const Rect help = Hits(480, [&](Ui& ui) {
    ui.Check("c", false, Does("toggle "), Does("help "));
    ui.Anywhere(Does("anywhere"));
  })[2];
  Click(help.left, help.top);
  // The right edge is no longer part of the help mark, so this click toggles the row. The right
  // click at the same place does nothing, not even the action for anywhere.
  Click(help.right, help.top);
  Click(help.right, help.top, /*right=*/true);
  Click(1, 1);
  EXPECT_EQ(done, "help toggle anywhere");
}

TEST_F(WidgetsTest, ActionMayReplaceItsPanel) {
  Hits(480, [&](Ui& ui) {
    // Hits gives the panel a new build while this action still runs. The captured text is read
    // afterwards and is too long to be stored inside the string object, so an action destroyed too
    // early would show up here.
    ui.Anywhere([&, text = std::string(100, 'x')] {
      Hits(200, [](Ui&) {});
      done = text;
    });
  });
  Click(1, 1);
  EXPECT_EQ(done.size(), 100u);
  EXPECT_EQ(panel.Draw().w, 200);
}

TEST_F(WidgetsTest, TooltipWidensTheIconRowToTheLeft) {
  const std::vector<std::string> glyphs(6, "⚙");
  const std::string tip = "Support the project";
  const int box = Writer(16, "en", false, nullptr).Width(tip) + 12;
  int row_x = -1;
  const auto size = [&](int under) {
    const Picture row = IconRow(glyphs, 40, 8, tip, under, "en", &row_x);
    return std::tuple(row.w, row.h, row_x);
  };
  // Six icons of 40 with five gaps of 8 make 280. The tooltip's right edge is that of its icon:
  // under the first it sticks out by box - 40 to the left, and the row moves right by as much.
  // Under the last it fits.
  EXPECT_EQ(size(-1), std::tuple(280, 40, 0));
  EXPECT_EQ(size(0), std::tuple(240 + box, 74, box - 40));
  EXPECT_EQ(size(5), std::tuple(280, 74, 0));
  const Picture row = IconRow(glyphs, 40, 8, tip, 5, "en", nullptr);
  EXPECT_EQ(row.At(280 - box, 44), random_map::kEdge);
  // Left of the tooltip and in the gap after the first icon the picture stays transparent.
  EXPECT_EQ(row.At(279 - box, 44) | row.At(40, 0), 0u);
  EXPECT_EQ(IconRow({}, 40, 8, tip, 0, "en", nullptr).w, 0);
}

}  // namespace
}  // namespace qv::app_ui
