// What a player does to the window, while the title stands in its menu and draws nothing.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <utility>

#include "play/title.h"
#include "run_command.h"
#include "wait_until.h"

namespace recomp::test {
namespace {

using namespace title;

constexpr Point kFrame{1024, 768}, kDisplay{1200, 900};

// Where that is on the display, without its frame.
Box InsideOf(const std::string& window) {
  const std::string numbers =
      RunCommand("xwininfo -id " + window + " | grep -E 'Absolute|Width|Height' | cut -d: -f2")
          .output;
  int x = 0, y = 0, w = 0, h = 0;
  std::sscanf(numbers.c_str(), "%d %d %d %d", &x, &y, &w, &h);
  return {x, y, x + w, y + h};
}

class StillTitle : public testing::TestWithParam<const char*> {
 protected:
  StillTitle() { game.variables["QV_GFX"] = GetParam(); }

  void FindMenu() {
    marks = {{{500, 2}, kMenuSky},
             {Face(game.Window("New game")), kButton},
             {Face(game.Window("Quit")), kButton}};
    window = RunCommand("xdotool getactivewindow | tr -d '\\n'").output;
    ASSERT_TRUE(WaitUntil([&] { return MenuFillsWindow(); }));
  }

  Box Place() const { return InsideOf(window); }

  int Width() const {
    const Box place = Place();
    return place.r - place.l;
  }

  bool MenuFillsWindow() {
    const Box place = Place();
    const Screenshot screen = game.display().Capture();
    return std::ranges::all_of(marks, [&](const auto& mark) {
      const int x = place.l + mark.first.x * (place.r - place.l) / kFrame.x;
      const int y = place.t + mark.first.y * (place.b - place.t) / kFrame.y;
      return x >= 0 && y >= 0 && x < screen.w && y < screen.h &&
             Near(screen.Rgb(x, y), mark.second);
    });
  }

  Session game{kDisplay.x, kDisplay.y};
  std::string window;                             // its number
  std::vector<std::pair<Point, uint32_t>> marks;  // the menu is known by these colours
};
INSTANTIATE_TEST_SUITE_P(On, StillTitle, testing::Values("soft", "gpu"),
                         [](const auto& info) { return info.param; });

TEST_P(StillTitle, IsShownAnewWhenSizedUncoveredOrBroughtBack) {
  game.variables["QV_FULLSCREEN"] = "window";
  game.Xdotool("mousemove 1199 899");  // a pointer that moved over the title would be drawn
  game.Start(Session::Kind::kBare);
  game.SkipIntro();
  game.Xdotool("getactivewindow windowsize 800 600 windowmove 20 20");
  ASSERT_NO_FATAL_FAILURE(FindMenu());

  for (const int width : {400, 880, 640}) {
    game.Xdotool("windowsize " + window + " " + std::to_string(width) + " " +
                 std::to_string(width * 3 / 4));
    ASSERT_TRUE(WaitUntil([&] { return Width() == width && MenuFillsWindow(); })) << width;
  }
  {
    const Child cover("xev -geometry 900x700+0+0 >/dev/null");
    ASSERT_TRUE(WaitUntil([&] { return !MenuFillsWindow(); }));
  }
  ASSERT_TRUE(WaitUntil([&] { return MenuFillsWindow(); }));

  game.Xdotool("windowminimize " + window);
  ASSERT_TRUE(WaitUntil([&] { return !MenuFillsWindow(); }));
  game.Xdotool("windowactivate " + window);
  EXPECT_TRUE(WaitUntil([&] { return MenuFillsWindow(); }));
}

TEST_P(StillTitle, OutlastsFiftySwitchesWithOnePointer) {
  game.Start(Session::Kind::kBare);
  game.SkipIntro();
  ASSERT_NO_FATAL_FAILURE(FindMenu());
  for (int i = 1; i <= 50; ++i) {
    const bool full = i % 2 == 0;
    game.Key("o f");
    ASSERT_TRUE(game.Logs(full ? "qv: fullscreen now" : "qv: in a window now")) << i;
    if (i % 10 > 1) continue;  // an impatient player
    ASSERT_TRUE(WaitUntil([&] {
      return Width() == (full ? kDisplay : kFrame).x && MenuFillsWindow();
    })) << i;
  }

  // The title's pointer is white inside, and the X server would draw its own, a black one, over
  // that. The title's rim may be black too: it has taken in some of what lay under it when the
  // program took its picture.
  const Point tip{500, 50}, inside = game.OnDisplay({tip.x + 3, tip.y + 6});
  game.MoveTo(tip);
  int white = 0;  // for so many looks: while a frame is drawn, the server takes its pointer away
  EXPECT_TRUE(WaitUntil([&] {
    white = Near(game.display().Rgb(inside.x, inside.y), 0xFFFFFF) ? white + 1 : 0;
    return white == 100;
  }));
}

TEST(WindowOnASmallDisplay, FitsItAlsoWhenTheGameSetsItsMode) {
  Session game{1366, 768};
  for (const bool first : {true, false}) {
    game.Start();
    game.NewGame();
    if (first) {
      game.Key("o f");
      ASSERT_TRUE(game.Logs("display mode 1366 x 768, full screen 0"));
    }
    const std::string window = RunCommand("xdotool getactivewindow | tr -d '\n'").output;
    const auto fits = [&] {
      const Box place = InsideOf(window);
      return place.r - place.l == 1160 && place.b - place.t == 652 && place.l > 0 &&
             place.r < 1366 && place.b < 768;
    };
    EXPECT_TRUE(WaitUntil(fits)) << InsideOf(window);
    game.Window("land");  // it has gone round its loop
    EXPECT_TRUE(fits()) << InsideOf(window);
    game.Keep(first ? "small-display" : "small-display-restarted");
    EXPECT_EQ(game.Quit(), 0);
  }
}

TEST(FilterKey, WorksWhileThePictureStandsStill) {
  Session game;
  game.variables["QV_GFX"] = "gpu";
  game.Start();
  game.SkipIntro();
  ASSERT_TRUE(game.Shows(Face(game.Window("Quit")), kButton));
  game.Xdotool("keydown F10");
  EXPECT_TRUE(game.Logs("gfx: filter nearest"));
  game.Xdotool("keyup F10");
}

TEST(NoDisplay, IsToldInOneSentenceWithoutAReport) {
  const TempFolder home;
  const Outcome outcome =
      RunCommand("env -i XDG_RUNTIME_DIR=/nowhere HOME='" + home.path().string() +
                 "' '" KESTRUNE "' --game-dir '" SAMPLE_TITLE "' 2>&1");
  EXPECT_EQ(outcome.exit_code, 3);
  EXPECT_TRUE(outcome.output.starts_with("SDL_Init: ")) << outcome.output;
  EXPECT_NE(outcome.output.find("set DISPLAY"), std::string::npos) << outcome.output;
  EXPECT_EQ(std::ranges::count(outcome.output, '\n'), 1) << outcome.output;
  for (const auto& file : std::filesystem::recursive_directory_iterator(home.path())) {
    EXPECT_FALSE(file.path().filename().string().starts_with("crash")) << file;
  }
}

}  // namespace
}  // namespace recomp::test
