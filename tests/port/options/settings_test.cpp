// The settings that are one word in a file.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <utility>

#include "file_contents.h"
#include "full_disk.h"
#include "hle/binkw32/intro_skip.h"
#include "hle/user32/display.h"
#include "hle/user32/host.h"
#include "log_of.h"
#include "platform/host_process.h"
#include "port/options/intro.h"
#include "port/options/layout.h"
#include "port/options/renderer.h"
#include "port/options/side_panels.h"
#include "port/options/window_mode.h"
#include "runtime/guest_process.h"
#include "temp_folder.h"

namespace qv {
namespace {

using namespace recomp::test;
using namespace std::chrono_literals;
using recomp::platform::SetVariable;
using recomp::platform::Variable;

class Settings : public testing::Test {
 protected:
  // Null for no file.
  std::string File(const std::string& name, const char* contents) const {
    // Removed first, so that a null leaves no file from an earlier case. The path is returned
    // either way.
    std::filesystem::remove(player / name);
    if (contents) PutContents(player / name, contents);
    return player / name;
  }

  const TempFolder player;
};

TEST_F(Settings, TheIntrosVariableOnlySeedsAMissingFile) {
  // Only a leading "1" means yes, so "1x" skips and " 1" does not. A file that exists wins over
  // the variable and is left as it is, even when empty. With neither, nothing is written.
  const struct {
    const char *file, *variable;
    bool skipped;
    const char* saved;
  } cases[] = {{nullptr, "", false, ""},  {nullptr, "1x", true, "1"}, {nullptr, "yes", false, "0"},
               {"1\n", "0", true, "1\n"}, {"", "1", false, ""},       {" 1", "", false, " 1"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    SetVariable("QV_SKIP_INTRO", c.variable);
    LoadSkipIntro(File("skip_intro", c.file));
    EXPECT_EQ(SkipIntro(), c.skipped);
    EXPECT_EQ(SkipIntroMoviesNow(), c.skipped);
    EXPECT_EQ(Contents(SkipIntroPath()), c.saved);
  }
  SetSkipIntro(true);
  EXPECT_EQ(Contents(SkipIntroPath()), "1");
  // The last case loaded "do not skip", and that stays in force for this run. The new choice is
  // only saved.
  EXPECT_FALSE(SkipIntroMoviesNow());
}

TEST_F(Settings, TheWindowModeHoldsAtOnceEvenWhereItCannotBeSaved) {
  // Anything but "1" means fullscreen, a missing file included.
  for (const char* full : {static_cast<const char*>(nullptr), "", "0", "yes"}) {
    LoadWindowMode(File("windowed", full));
    EXPECT_TRUE(Fullscreen() && !recomp::Windowed());
  }
  SetFullscreen(false);
  EXPECT_EQ(Contents(player / "windowed"), "1");
  LoadWindowMode(player / "windowed");
  EXPECT_TRUE(!Fullscreen() && recomp::Windowed());
  {
    // Writing fails as long as this object lives. The mode changes all the same, and the file
    // keeps its old "1" instead of being left empty.
    const FullDisk full(0);
    SetFullscreen(true);
  }
  EXPECT_TRUE(Fullscreen() && !recomp::Windowed());
  EXPECT_EQ(Contents(player / "windowed"), "1");
}

TEST_F(Settings, TheWindowModesDiagnosticSwitchesFourTimesAndLeavesTheChoice) {
  const recomp::GuestProcess guest;
  // SDL's dummy driver needs no display. Its screen is 1024x768, which is the size expected for
  // fullscreen below.
  SetVariable("SDL_VIDEO_DRIVER", "dummy");
  LoadWindowMode(File("windowed", "0"));
  SDL_Window* host = nullptr;
  recomp::SetExclusiveMode(recomp::CreateSdl2Window("", 640, 480, 0, &host), 640, 480);

  const char* const to_window = "qv: test: to a window\n";
  const char* const to_full = "user32: [^\n]*\nqv: test: to fullscreen\n";
  const char* const in_window =
      "qv: test: window 0: a window, 640x480 at [0-9]+,[0-9]+, Windowed\\(\\) 1\n";
  const char* const in_full = "qv: test: window 0: fullscreen, 1024x768 at 0,0, Windowed\\(\\) 0\n";
  // Switches come at 2, 4, 6 and 8, and a report on the window 1.5 after a switch. The one due at
  // 7.5 does not appear, because the next call is at 8 and makes the next switch. From 10 on
  // nothing happens.
  const std::pair<double, const char*> steps[] = {
      {1.9, ""},      {2, to_window}, {3.4, ""},    {3.5, in_window}, {3.9, ""}, {4, to_full},
      {5.5, in_full}, {6, to_window}, {8, to_full}, {9.5, in_full},   {10, ""},  {12, ""}};
  WindowModeSwitches switches(2);
  for (const auto& step : steps) {
    // The pattern has to match the whole log, so an empty one demands silence.
    EXPECT_THAT(LogOf([&] { switches.At(step.first); }), testing::MatchesRegex(step.second))
        << step.first;
    EXPECT_TRUE(Fullscreen());
  }
  EXPECT_EQ(Contents(player / "windowed"), "0");
}

TEST_F(Settings, TheLayoutBecomesAVariableUnlessThatIsSet) {
  // Spaces and line ends after the number are cut. 1366 and "800 x" are no layouts, so the default
  // "desktop" holds, which is 1280 wide. A variable that is set is kept as it is, and "1024x768"
  // counts as 1024.
  const struct {
    const char *file, *variable;
    std::string value, origin;
    int width;
  } cases[] = {{"1024 \r\n", "", "1024", "chosen", 1024},
               {"1366", "", "desktop", "this device's default", 1280},
               {"800 x", "", "desktop", "this device's default", 1280},
               {nullptr, "1024x768", "1024x768", "this device's default", 1024},
               {"1280", "800", "800", "chosen", 800}};
  for (const auto& c : cases) {
    File("layout", c.file);
    SetVariable("QV_LAYOUT", c.variable);
    testing::internal::CaptureStderr();
    LoadLayout(player.path(), "desktop", "layout");
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "qv: layout " + c.value + " (" + c.origin + ", layout)\n");
    EXPECT_EQ(Variable("QV_LAYOUT"), c.value);
    EXPECT_EQ(CurrentLayout(), c.width);
  }
  SaveLayout(1024);
  // There is no such file yet, so the fallback 7 comes back. From here on SaveLayout writes to
  // "other", where 1600 is stored as 1280, and "layout" keeps its 1024.
  EXPECT_EQ(UseLayoutFile("other", 7), 7);
  SaveLayout(1600);
  EXPECT_EQ(Contents(player / "other"), "1280");
  EXPECT_EQ(UseLayoutFile("layout", 7), 1024);
}

TEST_F(Settings, ARendererHoldsFromTheNextStart) {
  // Stands for a new start. The variable is emptied because the previous load may have left its
  // result in it.
  const auto start = [&] {
    SetVariable("QV_GFX", "");
    LoadRenderer(player.path());
    return Variable("QV_GFX");
  };
  // Names are matched with their case, so "GPU" is no choice and the saved verdict "soft" decides.
  File("renderer", "GPU");
  File("renderer_auto", "soft");
  EXPECT_EQ(start(), "soft");
  EXPECT_EQ(RendererChoiceName(RendererChoice(), "en"), "Auto (CPU)");
  SetRenderer("gpu");
  // An unknown name is refused and the choice stays "gpu". Its label speaks of the next start
  // because this run still uses "soft".
  SetRenderer("vulkan");
  EXPECT_EQ(RendererChoiceName("gpu", "de"), "GPU (ab dem nächsten Start)");
  EXPECT_EQ(RendererChoiceName("soft", "en"), "CPU");
  EXPECT_EQ(start(), "");
  EXPECT_EQ(RendererChoiceName("gpu", "en"), "GPU");
  SetRenderer("auto");  // forgets the verdict
  EXPECT_EQ(start(), "");
}

TEST_F(Settings, TheThirtiethSlowFrameAfterLoadingGivesTheGpuUp) {
  const recomp::GuestProcess guest;  // the notice looks for the game's font, in the background
  SetVariable("QV_GFX", "");
  const auto frames = [](int count, double ms, std::chrono::seconds at) {
    while (count-- > 0) NotePresent(ms, std::chrono::steady_clock::time_point(at));
  };
  LoadRenderer(player.path());
  frames(1, 1, 0s);
  // A frame after 80 s ends the watch, and an earlier time afterwards does not open it again.
  frames(1, 1, 81s);
  frames(99, 500, 50s);  // the watch is over

  LoadRenderer(player.path());
  // Frames count from 20 s up to and including 80 s, and are slow from 50 ms. So the 99 at 19 s
  // and the 99 of 49.9 ms do not count, the 29 at 20 s do, and the one at 80 s is the thirtieth.
  frames(99, 500, 19s);
  frames(99, 49.9, 20s);
  frames(29, 50, 20s);
  EXPECT_EQ(Contents(player / "renderer_auto"), "");
  frames(1, 50, 80s);
  EXPECT_EQ(Contents(player / "renderer_auto"), "soft");
}

// It is decided once in a process.
using SettingsDeathTest = Settings;
TEST_F(SettingsDeathTest, BlackSidesComeFromTheVariablesOrTheFileUntilThePlayerChooses) {
  // QV_SIDE_PANELS goes before QV_BLACK_SIDE_PANELS, and that before the file. The second must be
  // exactly "1", so "1 " does not count. In the file "black" must be a whole word: a tab and a
  // remark may follow, but "blackish" is something else.
  const struct {
    const char *sides, *black_sides, *file;
    bool black;
  } cases[] = {{"wings", "1", "black", false}, {"black", "", "wings", true},
               {"", "1", "wings", true},       {"", "1 ", nullptr, false},
               {"", "", "black\t# x", true},   {"", "", "blackish", false}};
  for (const auto& c : cases) {
    SetVariable("QV_SIDE_PANELS", c.sides);
    SetVariable("QV_BLACK_SIDE_PANELS", c.black_sides);
    SetVariable("QV_SIDE_PANELS_FILE", File("side-panels.txt", c.file));
    const auto as_expected = [&] {
      if (BlackSidePanels() != c.black || TakeSidePanelsChange()) return false;
      ApplySidePanels(!c.black);
      // The change is handed out once: the first call takes it and the second finds none.
      return BlackSidePanels() != c.black && TakeSidePanelsChange() && !TakeSidePanelsChange();
    };
    // Each case runs in a child process, which inherits the variables set above and decides
    // afresh. The exit code is the result, so success is 1 here.
    EXPECT_EXIT(std::_Exit(as_expected()), testing::ExitedWithCode(true), "") << &c - cases;
  }
}

}  // namespace
}  // namespace qv
