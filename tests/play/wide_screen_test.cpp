// The sample title on wide displays, of which it knows nothing.
#include <gtest/gtest.h>

#include <array>
#include <filesystem>
#include <tuple>

#include "file_contents.h"
#include "play/title.h"
#include "run_command.h"
#include "wait_until.h"

namespace recomp::test {
namespace {

using namespace title;
using std::to_string;

// Runs the sample title on displays wider than its layouts and checks what fills the extra width.
// The adventure screen is stretched to the whole frame, while menu, town and battle keep their 800
// columns in the middle, between side pictures or black. WideDisplay goes through the layouts on
// two display shapes, and WideScreen fixes one frame of 1066 x 600 whose sides are compared with
// the picture files. Going from a centred screen to the adventure screen turns the sides off, so
// tests wait for that log line before they go on.
struct Layout {
  int w, h, panel;
};
// The third number is the right edge of the land in the layout's own width; a wider frame moves it
// right by the columns gained. The restart at the end of the test below expects the last entry to
// be 800 x 600.
constexpr Layout kLayouts[] = {{1280, 1024, 880}, {1024, 768, 631}, {800, 600, 480}};

// 16:9 and 21:9.
class WideDisplay : public testing::TestWithParam<std::tuple<int, const char*>> {};
INSTANTIATE_TEST_SUITE_P(Of, WideDisplay,
                         testing::Values(std::tuple(1280, "soft"), std::tuple(1680, "gpu")),
                         [](const auto& info) {
                           return to_string(std::get<int>(info.param)) + std::get<1>(info.param);
                         });

TEST_P(WideDisplay, IsFilledByTheAdventureScreenInEachLayoutThatThePlayerPicks) {
  const Point display = {std::get<int>(GetParam()), 720};
  Session game(display.x, display.y);
  game.variables["QV_GFX"] = std::get<1>(GetParam());
  game.variables["QV_FILTER"] = "nearest";  // the quickest
  game.Start();
  game.NewGame();
  for (const Layout& layout : kLayouts) {
    const int w = layout.w, h = layout.h;
    // The frame keeps the layout's height and takes the display's proportions, rounded down to an
    // even width, since & binds last. A 1280 x 720 display gives 1820 for a height of 1024, 1364
    // (from 1365) for 768 and 1066 for 600.
    const int screen_w = display.x * h / display.y & ~1;
    const std::string mode = to_string(w) + " x " + to_string(h);
    SCOPED_TRACE(mode);
    game.Key("o");
    EXPECT_EQ(game.Window("Settings").middle().x, game.Window("frame").middle().x);
    game.Click(mode);
    ASSERT_TRUE(game.Logs("display mode " + to_string(screen_w) + " x " + to_string(h)));
    ASSERT_TRUE(game.Logs("adventure screen of " + mode));
    EXPECT_EQ(Contents(game.player_folder() + "/layout"), to_string(w));
    EXPECT_TRUE(WaitUntil([&] { return game.Window("frame") == Box{0, 0, screen_w, h}; }));
    const Box land = game.Window("land");
    // All the columns gained go to the land, and the panel keeps its width at the right: 1364 -
    // 1024 + 631 = 971 for the middle layout on the 1280 display.
    EXPECT_EQ(land.r, screen_w - w + layout.panel);
    EXPECT_TRUE(game.Shows(Face(game.Window("Main menu")), kButton));
    EXPECT_TRUE(game.Shows(CellAt(game, 0, 0), kOwnArmy));

    // Where nothing is painted the screen is black, and neither border has any black.
    for (const Box& border : {Box{4, 1, screen_w - 4, 24}, Box{4, h - 24, screen_w - 4, h - 1}}) {
      EXPECT_TRUE(WaitUntil([&] { return !game.Find(0, border); })) << *game.Find(0, border);
    }
    game.Keep("wide-" + to_string(display.x) + "-" + to_string(w));
  }
  EXPECT_EQ(game.Quit(), 0);
  game.Start();
  game.SkipIntro();
  EXPECT_EQ(game.RestOfLine(), " of 800 x 600");
}

// The frame is as large as the display, with the layout from 133 to 933.
class WideScreen : public testing::Test {
 protected:
  static constexpr int kSide = 133, kWidth = 1066, kHeight = 600;

  WideScreen() { game.variables["QV_LAYOUT"] = "800"; }

  // At a place in the sky and one on the ground.
  void ExpectSides(const std::string& left, const std::string& right, bool mirrored = true) {
    for (const Point at : {Point{20, 30}, Point{100, 590}}) {
      EXPECT_TRUE(game.Shows(at, ColourOf(left, at))) << left;
      // A mirrored right picture is counted from the frame's right edge, so x 20 is found at 1045.
      // An unmirrored one starts at column 933, which puts x 20 at 953.
      const Point opposite = {mirrored ? kWidth - 1 - at.x : kWidth - kSide + at.x, at.y};
      EXPECT_TRUE(game.Shows(opposite, ColourOf(right, at))) << right;
    }
  }
  // ImageMagick squeezes the picture to the size of one side, whatever its proportions, and prints
  // a single pixel in hex. The first six digits are its red, green and blue. Output that is not
  // hex, as when the picture cannot be read, makes stoul throw and so fails the test.
  static uint32_t ColourOf(const std::string& picture, Point at) {
    const Outcome pixel = RunCommand("convert '" WINGS "/" + picture +
                                     ".jpg' -scale 133x600! -depth 8 -format '%[hex:p{" +
                                     to_string(at.x) + "," + to_string(at.y) + "}]' info:");
    return static_cast<uint32_t>(std::stoul(pixel.output.substr(0, 6), nullptr, 16));
  }

  Session game{kWidth, kHeight};
};

class WideScreenOn : public WideScreen, public testing::WithParamInterface<const char*> {};
INSTANTIATE_TEST_SUITE_P(Device, WideScreenOn, testing::Values("soft", "gpu"),
                         [](const auto& info) { return info.param; });

TEST_P(WideScreenOn, CentresMenuTownAndBattleBetweenTheirSidePictures) {
  const std::string device = game.variables["QV_GFX"] = GetParam();
  game.Start();
  game.SkipIntro();
  EXPECT_EQ(game.Window("main menu"), (Box{kSide, 0, kWidth - kSide, kHeight}));
  ExpectSides("paradise", "hell", false);
  game.Keep("sides-menu-" + device);

  game.Key("n Return");
  ASSERT_TRUE(game.Logs("side wings off"));
  // The order of the rows matters: the same button leads to other pictures on its next visit, as
  // Town does in the first row and the last.
  const std::array<std::string, 3> visits[] = {{"Town", "life_dark", "life_dark"},
                                               {"Battle", "life_light", "order_light"},
                                               {"Battle", "life_dark", "death_dark"},
                                               {"Town", "chaos_light", "chaos_light"}};
  for (const auto& [button, left, right] : visits) {
    game.Click(button);
    ExpectSides(left, right);
    EXPECT_TRUE(game.Shows(Face(game.Window("Back")), kButton));
    game.Keep("sides-" + right + "-" + device);
    game.Click("Back");
    ASSERT_TRUE(game.Logs("side wings off"));
    EXPECT_TRUE(game.Shows(Face(game.Window("Main menu")), kButton));
  }
}

TEST_F(WideScreen, HasBlackSidesOnRequest) {
  game.variables["QV_SIDE_PANELS"] = "black";
  game.Start();
  game.NewGame();
  EXPECT_TRUE(game.Shows(Face(game.Window("Main menu")), kButton));
  game.Click("Town");
  EXPECT_TRUE(game.Shows({kSide + 5, 2}, 0x78B4E8));
  // These are columns 5 and 131 on the left, 934 and 1061 on the right. The inner two lie just
  // outside the layout, so a side that is black only in part is caught.
  for (const int x : {5, kSide - 2, kWidth - kSide + 1, kWidth - 5}) {
    EXPECT_TRUE(game.Shows({x, 250}, 0));
  }
}

TEST_F(WideScreen, IsFilledAgainByEachNewGame) {
  game.Start();
  game.SkipIntro();
  // One round would not show whether the sides come back with the menu and go again with the next
  // game.
  for (int round = 0; round < 3; ++round) {
    game.Key("n Return");
    ASSERT_TRUE(game.Logs("side wings off"));
    EXPECT_EQ(game.Window("frame"), (Box{0, 0, kWidth, kHeight}));
    game.Click("Main menu");
    ExpectSides("paradise", "hell", false);
  }
}

TEST_F(WideScreen, ShowsThePointerWhereverItGoesWithoutAFrameOfTheGame) {
  game.variables["QV_FPS_REPORT"] = "0.000001";  // a line for each frame
  game.Start();
  game.NewGame();
  const auto flag_at = [&](Point at) {
    game.MoveTo(at);
    return WaitUntil([&] {
      const auto flag = game.Find(kFlagPointer, {0, 0, kWidth, kHeight});
      // The flag must begin at the pointer and reach at most 24 pixels to its right, so for 100,
      // 100 it lies between 100 and 124. A flag left at the previous place does not pass.
      return flag && flag->l >= at.x && flag->r <= at.x + 24 && flag->t >= at.y;
    });
  };
  ASSERT_TRUE(flag_at({100, 100}));
  game.Window("land");  // the game has come to rest
  const size_t before = game.Log().size();
  for (const Point at : {Point{300, 400}, Point{650, 150}}) EXPECT_TRUE(flag_at(at));
  EXPECT_EQ(game.Log().find("fps: ", before), std::string::npos);
  // The report must have worked earlier in the run, or the lack of new lines above would say
  // nothing.
  EXPECT_NE(game.Log().find("fps: "), std::string::npos);
  game.Keep("pointer");
}

TEST_F(WideScreen, LeavesTheIntroOutOnRequest) {
  game.variables["QV_SKIP_INTRO"] = "1";
  game.Start();
  EXPECT_TRUE(game.Logs("qv: intro movie skipped"));
  EXPECT_TRUE(game.Logs("title: main menu"));
  // The main menu is already in the log, so an intro that had been played would have left its line
  // by now.
  EXPECT_EQ(game.Log().find("at frame 30 of 30"), std::string::npos);
}

TEST_F(WideScreen, CentresADialogAndAsksForTheKeyboardInItsTextField) {
  game.variables["QV_SCREEN_KEYBOARD"] = "0";
  game.Start();
  game.NewGame();
  game.Key("F2");
  EXPECT_TRUE(WaitUntil([&] {
    game.Key("shift");  // the game looks only when it has something to do
    return game.Log().find("text field focused: keyboard up") != std::string::npos;
  }));
  EXPECT_EQ(game.Window("Save the game").middle().x, kWidth / 2);
  game.Click("Back");
  EXPECT_TRUE(WaitUntil([&] {
    game.Key("shift");
    return game.Log().find("text field left: keyboard down") != std::string::npos;
  }));
}

// Our screens are not among the title's windows, so their places are told here.

TEST_F(WideScreen, HasTheIconRowOnTheMainMenuAlone) {
  constexpr Point kGear = {kWidth - kSide - 34, 34}, kBesideButtons = {kWidth / 2 - 150, 300};
  const auto is_light = [&](Point at) {
    // Only the green byte is looked at: the shift comes before the mask, and above 0xC0 counts as
    // light.
    return (game.display().Capture().Rgb(at.x, at.y) >> 8 & 255) > 0xC0;
  };
  const auto row_shows = [&] { return is_light({kGear.x - 13, kGear.y - 13}); };
  game.Start();
  game.SkipIntro();
  ASSERT_TRUE(WaitUntil(row_shows));
  // The place must be dark before the click, so that its turning light can be put down to the
  // panel.
  EXPECT_FALSE(is_light(kBesideButtons));
  game.Click(kGear);
  EXPECT_TRUE(WaitUntil([&] { return is_light(kBesideButtons); }));
  game.Keep("settings");
  game.Key("Escape");
  EXPECT_TRUE(WaitUntil([&] { return !is_light(kBesideButtons); }));
  game.Key("o");
  EXPECT_TRUE(WaitUntil([&] { return !row_shows(); }));
}

TEST_P(WideScreenOn, MakesARandomMapListsItFirstAndPlaysIt) {
  const std::string device = game.variables["QV_GFX"] = GetParam();
  game.variables["QV_LAYOUT"] = "1280";
  game.Start();
  game.SkipIntro();
  std::filesystem::create_directories(game.overlay() + "/maps/RandomMaps");
  for (const char* older : {"A.qvc", "B.qvc"}) {
    // The files are empty and are there just to be listed; the newly made map has to be selected
    // ahead of both.
    PutContents(game.overlay() + "/maps/RandomMaps/" + older, "");
  }
  game.Key("n");
  // An open panel takes all keys, also the one that asks the title for its windows.
  const Box dialog = game.Window("maps"), start_button = game.Window("Start");
  ASSERT_TRUE(game.Logs("the scenario list (data: read)"));
  game.Click(Point{dialog.l + 60, dialog.b + 25});
  const Point small = {dialog.middle().x - 426, dialog.middle().y - 222};
  // This small box is read twice: paper in it shows that the panel is open, and no paper later on
  // shows that it has closed.
  const Box beside = {small.x - 30, small.y - 8, small.x + 30, small.y + 8};
  EXPECT_TRUE(WaitUntil([&] { return game.Find(kPaper, beside).has_value(); }));
  game.Click(small);
  game.Keep("random-map-panel-" + device);
  game.Key("7 Return");
  ASSERT_TRUE(game.Logs("seed 7, size 76"));
  ASSERT_TRUE(game.Logs("the list read again"));
  ASSERT_TRUE(game.Logs("RandomMaps\\ has 5 entries, selected: rm_"));
  game.Key("Return");
  ASSERT_TRUE(WaitUntil([&] { return !game.Find(kPaper, beside); }));
  game.Keep("random-map-listed-" + device);

  game.Click(start_button.middle());
  const Point start = LoggedPoint(game, "the army at ");
  ASSERT_TRUE(game.Logs("side wings off"));
  game.Click(CellAt(game, 0, 1));
  EXPECT_EQ(LoggedPoint(game, "the army stands at "), (Point{start.x, start.y + 1}));
  game.Keep("random-map-played-" + device);
}

TEST_F(WideScreen, MovesAStackByTwoTaps) {
  game.Start();
  game.NewGame();
  ASSERT_TRUE(game.Logs("side wings off"));
  // The button is up between the two clicks, yet the title must log the same move as for a drag.
  game.Click("slot 0");
  game.Click("slot 5");
  EXPECT_TRUE(game.Logs("a stack moves from slot 0 to slot 5"));
}

// The frame has 600 rows, too few for stripes on each of the display's 720.
TEST(SidePictures, AreSharperThanTheFrame) {
  const TempFolder wings;
  for (const char* name : {"paradise.jpg", "hell.jpg"}) {
    // Stripes one row high fill a picture of 160 x 720. That is exactly one side here: 800 x 600
    // grows to 960 x 720, which leaves 320 of the 1280 columns for both.
    RunCommand("convert -size 1x720 pattern:horizontal2 -scale 160x720! -quality 100 " +
               wings / name);
  }
  Session game(1280, 720);
  game.variables["QV_GFX"] = "gpu";
  game.variables["QV_LAYOUT"] = "800";
  game.variables["QV_WINGS_DIR"] = wings.path();
  game.Start();
  EXPECT_TRUE(WaitUntil([&] {
    const Screenshot shot = game.display().Capture();
    for (const int x : {80, 1200}) {
      for (int y = 100; y < 200; ++y) {
        // Each row must be the inverse of the next within 24, at the middle of either side.
        // Scaling through 600 rows would break this rhythm.
        if (!Near(shot.Rgb(x, y), shot.Rgb(x, y + 1) ^ 0xFFFFFF, 24)) return false;
      }
    }
    // An even grey is nearly its own inverse and would pass the loop above, so two neighbouring
    // rows must also differ strongly.
    return !Near(shot.Rgb(80, 100), shot.Rgb(80, 101), 128);
  }));
}

// There the panel's border is translucent, and what the title has blended it with has moved away.
TEST(WideCorner, LooksAsOnAPlainScreen) {
  // This plays the title once at the given width and returns 54 x 16 pixels from the top of the
  // panel's left edge. The height of 1024 leaves the layout unscaled, so both widths can be
  // compared pixel by pixel.
  const auto corner = [](int width) {
    Session game(width, 1024);
    game.variables["QV_LAYOUT"] = "1280";
    game.Start();
    game.SkipIntro();
    EXPECT_TRUE(WaitUntil([&] { return game.Log().find("data read") != std::string::npos; }));
    game.Key("n Return");
    EXPECT_TRUE(game.Logs("adventure screen"));
    EXPECT_TRUE(game.Shows(CellAt(game, 0, 0), kOwnArmy));
    // The far corner of the frame must be painted before the picture is taken, or the pixels might
    // come from a screen half drawn.
    EXPECT_TRUE(game.Shows({width - 2, 1022}, kBorder));
    const Screenshot shot = game.display().Capture();
    std::vector<uint32_t> pixels;
    // Counting from the right edge makes up for the extra width: the strip starts at column 880 on
    // the plain display and at 1000 on the wide one. Index 60 is column 6 of row 1.
    for (int i = 0; i < 54 * 16; ++i) pixels.push_back(shot.Rgb(width - 400 + i % 54, i / 54));
    return pixels;
  };
  const std::vector<uint32_t> plain = corner(1280), wide = corner(1400);
  for (size_t i = 0; i < plain.size(); ++i) ASSERT_TRUE(Near(plain[i], wide[i], 9)) << i;
}

}  // namespace
}  // namespace recomp::test
