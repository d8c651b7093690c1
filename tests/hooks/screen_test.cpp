// The screen and its layouts, the game's options, and what every hook owes its caller.
#include "hooks/screen.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <array>
#include <optional>
#include <tuple>

#include "hle/binkw32/intro_skip.h"
#include "hle/ddraw/stage.h"
#include "hle/user32/display.h"
#include "hooks/fake_game.h"
#include "hooks/frame.h"
#include "hooks/frame_rate.h"
#include "hooks/screen_keyboard.h"
#include "hooks/wide/wide.h"
#include "hooks/windows.h"
#include "log_of.h"
#include "port/game/wake.h"
#include "port/options/window_mode.h"

namespace {
// Empty means the real clock. The fallback asks for nanoseconds, because SDL_GetTicks itself is
// the function replaced here.
std::optional<Uint64> g_ticks;
bool g_has_screen_keyboard = false;
}  // namespace

// In place of SDL's, for the whole test program.
extern "C" Uint64 SDL_GetTicks() {
  return g_ticks.value_or(SDL_NS_TO_MS(SDL_GetTicksNS()));
}
extern "C" bool SDL_HasScreenKeyboardSupport() {
  return g_has_screen_keyboard;
}

namespace recomp::gen {
namespace {

using hle::Arg32;

void SetDesktop(int w, int h) {
  ::setenv("SDL_VIDEO_DRIVER", "dummy", 1);
  int ignored = 0;
  // Called before the two sizes are set, so that they hold whatever the dummy driver reports.
  DesktopSize(&ignored, &ignored);
  g_desktop_w = w;
  g_desktop_h = h;
}

struct ScreenCase {
  const char *layout, *resolution;
  int desktop_w, desktop_h;
  int w, h;
  bool wide;
  Rect centred;
};
// With "wide" the height is the layout's and the width follows the desktop, rounded down to an
// even number: 1024 * 2560 / 1080 = 2427 gives 2426, and the layout then begins at (2426 - 1280) /
// 2 = 573. The width never falls below the layout's: 768 lines at 5:4 would give 960, but 1024
// stays. An unknown layout counts as 1280. A screen lower than its layout is not wide and the
// layout hangs over, by 12 rows on each side for 1000 lines. A resolution that cannot be used
// gives a screen of 0 x 0.
class Screens : public testing::TestWithParam<ScreenCase> {};
INSTANTIATE_TEST_SUITE_P(
    Each, Screens,
    testing::Values(ScreenCase{"1280", "wide", 2560, 1440, 1820, 1024, true, {270, 0, 1550, 1024}},
                    ScreenCase{"odd", "wide", 2560, 1080, 2426, 1024, true, {573, 0, 1853, 1024}},
                    ScreenCase{"1280", "wide", 1280, 1024, 1280, 1024, false, {0, 0, 1280, 1024}},
                    ScreenCase{"1024x768", "wide", 1280, 1024, 1024, 768, false, {0, 0, 1024, 768}},
                    ScreenCase{"800", "wide", 1920, 1080, 1066, 600, true, {133, 0, 933, 600}},
                    ScreenCase{"1280", "1920x1080", 1, 1, 1920, 1080, true, {320, 28, 1600, 1052}},
                    ScreenCase{
                        "1280", "1920x1000", 1, 1, 1920, 1000, false, {320, -12, 1600, 1012}},
                    ScreenCase{"1280", "1920", 1, 1, 0, 0, false},
                    ScreenCase{"1280", "-5x-5", 1, 1, 0, 0, false}));

TEST_P(Screens, FollowTheSettingsAndTheDesktop) {
  const ScreenCase& want = GetParam();
  ::setenv("QV_LAYOUT", want.layout, 1);
  ::setenv("QV_RESOLUTION", want.resolution, 1);
  FakeGame game;
  SetDesktop(want.desktop_w, want.desktop_h);
  const Screen& screen = TheScreen();
  EXPECT_EQ(std::tie(screen.w, screen.h, screen.wide), std::tie(want.w, want.h, want.wide));
  EXPECT_EQ(screen.w ? Layout() : Rect{}, want.centred);
  // The game's own width has to match the screen; with any other mode set, nothing is wide.
  Wr32(kScreenW, 1024);
  EXPECT_FALSE(Wide());
}

TEST(DisplayMode, IsOurScreenAndTakesOnlyThePlayersChoices) {
  ::setenv("QV_RESOLUTION", "wide", 1);
  FakeGame game;
  SetDesktop(2560, 1440);
  using Mode = std::array<uint32_t, 3>;
  Mode mode;
  game.functions[0x008D3750].body = [&](Ctx& c) {
    mode = {Arg32(c, 0), Arg32(c, 1), Arg32(c, 3)};
    return 7;
  };
  ASSERT_TRUE(qv::Fullscreen());
  // The flags count by their low byte, so 0x100 is false. The third one is not set here, and so
  // neither the size nor the windowed mode in the fourth is taken as a choice.
  EXPECT_EQ(game.Call(0x008D3750, 0, {800, 600, 0x100, 0}), 7u);
  EXPECT_EQ(mode, (Mode{1820, 1024, 1}));
  // Calls that return to these addresses change nothing, even with the third flag set.
  for (const uint32_t own : {0x008D16CE, 0x008D1705, 0x008D170F}) {
    const ScopedValue from(game.return_address, own);
    game.Call(0x008D3750, 0, {1280, 1024, 1, 0});
    EXPECT_EQ(mode, (Mode{1820, 1024, 1}));
  }
  game.Call(0x008D3750, 0, {1024, 768, 1, 0x100});
  // The height of 768 selects the layout, widened to 768 * 2560 / 1440 = 1365 and made even. The
  // fourth argument has a low byte of 0, which means a window.
  EXPECT_EQ(mode, (Mode{1364, 768, 0}));
  EXPECT_FALSE(qv::Fullscreen());
  game.Call(0x008D3750, 0, {640, 480, 1, 0});
  // There is no layout of 640 x 480, so the last choice stays.
  EXPECT_EQ(mode, (Mode{1364, 768, 0}));
}

TEST(Options, OfferNoResolutionsOnAFixedScreen) {
  FakeGame game;
  const uint32_t value = game.guest.Alloc(4), dialog = game.guest.Alloc(512);
  const auto look_up = [&](const char* name) {
    // Set afresh before each call, so that a 5 afterwards shows that neither the hook nor the game
    // has written a value.
    Wr32(value, 5);
    const uint32_t result = game.Call(0x0063B840, 0, {game.guest.Text(name), value});
    return std::pair(result, Rd32(value));
  };
  EXPECT_EQ(look_up("resolution"), std::pair(FakeGame::kResult, 1024u));
  EXPECT_EQ(look_up("volume"), std::pair(FakeGame::kResult, 5u));

  const uint32_t button = game.Window(0, {}), other = game.Window(0, {});
  // Inside the dialog's function the answer is 1280 instead of 1024. Of the two buttons only the
  // one stored at 260 is marked and updated.
  game.functions[0x007CA0D0].body = [&](Ctx&) {
    EXPECT_EQ(look_up("resolution").second, 1280u);
    game.Call(0x005A29A0, dialog + 260, {button});
    game.Call(0x005A29A0, dialog + 264, {other});
    return 9;
  };
  EXPECT_EQ(game.Call(0x007CA0D0, dialog), 9u);
  EXPECT_EQ(Rd8(button + 228), 1);
  EXPECT_EQ(Rd8(other + 228), 0);
  EXPECT_EQ(game.functions[kButtonUpdate].calls, 1);

  // The low byte of the result tells whether the option was found. For "resolution" the hook
  // leaves a failure alone, but "full_screen" it answers itself, setting only that byte: 0xAB00
  // becomes 0xAB01.
  game.functions[0x0063B840].body = [](Ctx&) { return 0xAB00; };
  EXPECT_EQ(look_up("resolution"), std::pair(0xAB00u, 5u));
  EXPECT_EQ(look_up("full_screen"), std::pair(0xAB01u, 1u));
}

TEST(Intro, IsSkippedUntilTheMainMenuShows) {
  FakeGame game;
  qv::SkipIntroMovies(true);
  const uint32_t player = game.guest.Alloc(128);
  Wr32(player + 4, 1);
  Wr8(player + 84, 1);
  game.Call(0x0058D970, player);
  EXPECT_EQ(game.functions[0x0058D970].calls, 0);
  // The hook does not call the game's function but changes these two bytes of the player instead.
  EXPECT_EQ(std::pair(Rd8(player + 68), Rd8(player + 84)), (std::pair<uint8_t, uint8_t>(1, 0)));
  game.Window(game.top, Layout(), kMainMenuVtable);
  // The pass is what notices the main menu; from then on the call goes through to the game.
  game.Pass();
  game.Call(0x0058D970, player);
  EXPECT_EQ(game.functions[0x0058D970].calls, 1);
}

// A screen on which the hooks have work to do.
class EveryHook : public testing::Test {
 protected:
  EveryHook() {
    game.Surface(kBackSurface, 1820, 1024, 0);
    frame = game.Window(game.top, Layout(), kAdventureFrameVtable);
    strip = game.Window(frame, {270, 0, 1150, 16});
    pointer = game.Window(game.top, {500, 500, 532, 532}, kCursorWindowVtable);
    // Values that the last two checks in the guest jump test expect back.
    Wr32(object + 36, 1000);
    Wr32(object + 544, 10);
    game.Pass();
  }

  uint32_t Call(uint32_t hook) {
    if (hook == 0x0071E6D0) return game.Call(hook, object, {0, game.top});
    if (hook == 0x008D2E20 || hook == 0x00720530) return game.Call(hook, object, {changed});
    if (hook == 0x004ACBB0) game.Pass();
    // The object is passed to every hook as an argument, too; Call pushes only as many as the
    // function takes.
    return game.Call(hook,
                     hook == 0x00598170   ? strip
                     : hook == 0x004ACBB0 ? frame
                                          : object,
                     {object});
  }

  FakeGame game;
  const uint32_t object = game.guest.Alloc(2048), changed = game.guest.Alloc(16);
  uint32_t frame, strip, pointer;
};

TEST_F(EveryHook, KeepsTheRegistersAndHandsOnTheGamesResult) {
  for (const uint32_t hook : FakeGame::Replaced()) {
    // A reference, through which the flag is changed below. The list in the next line has copied
    // both of its values by then.
    bool& caller_removes = game.functions[hook].caller_removes;
    for (const bool form : {caller_removes, !caller_removes}) {
      // It also returns in the function's stead, and so has to know who removes the arguments.
      if (hook == 0x00598170 && form) continue;
      const ScopedValue other(caller_removes, form);
      game.Pass();
      EXPECT_EQ(Call(hook), FakeGame::kResult) << std::hex << hook;
    }
  }
}

TEST_F(EveryHook, UndoesItsChangesWhenAGuestJumpPasses) {
  Ctx& c = game.guest.ctx();
  for (const uint32_t hook : FakeGame::Replaced()) {
    if (hook == 0x004ACBB0) continue;  // it narrows for good
    SCOPED_TRACE(testing::Message() << std::hex << hook);
    // Below the current stack pointer, as a jump would set it. The hook must let this value and
    // eax pass while it undoes its own changes. The stack stays there, so each hook starts 64
    // bytes lower.
    const uint32_t landing = c.esp - 64;
    game.functions[hook].body = [&](Ctx&) -> uint32_t {
      c.esp = landing;
      c.eax = 42;
      throw GuestResume{};
    };
    EXPECT_THROW(Call(hook), GuestResume);
    // Removed before the next hook, which may reach this function as well and would jump too
    // early.
    game.functions[hook].body = nullptr;
    EXPECT_EQ(std::pair(c.esp, c.eax), std::pair(landing, 42u));
    EXPECT_EQ(g_narrowed, 0);
    EXPECT_EQ(g_building_town, 0u);
    EXPECT_EQ(RectOf(game.top).width(), 1820);
    EXPECT_EQ(RectOf(frame).width(), 1820);
    EXPECT_EQ(Rd32(object + 36), 1000u);
    EXPECT_EQ(Rd32(object + 544), 10u);
  }

  const uint32_t town = game.Window(frame, Layout(), kTownWindowVtable);
  game.Pass();
  game.functions[0x00720530].body = [&](Ctx&) -> uint32_t {
    // Proves that the strip was hidden during the call, so that the check after the jump tests a
    // real restoration.
    EXPECT_FALSE(IsVisible(strip));
    throw GuestResume{};
  };
  EXPECT_THROW(Call(0x00720530), GuestResume);
  EXPECT_TRUE(IsVisible(strip) && IsVisible(town));
  EXPECT_EQ(RectOf(frame).width(), 1820);
}

TEST_F(EveryHook, GetsThroughDamagedListsAndObjectsWithoutTypeData) {
  constexpr uint32_t kWild = 0x6F000000;
  const uint32_t wild_name = game.Vtable("lost");
  // Breaks the chain from vtable to class name at its last link, behind a valid locator.
  Wr32(Rd32(wild_name - 4) + 12, kWild);
  for (const uint32_t vtable : {0u, kWild, FakeGame::kPlainWindow, wild_name}) {
    EXPECT_EQ(ClassOf(game.Window(game.top, {}, vtable)), "?");
  }
  // Besides null and wild items, this makes the top window and the frame children of each other
  // and of themselves, so a walk down the tree meets rings.
  for (const uint32_t item : {0u, kWild, game.top, frame}) {
    game.Append(game.top + kChildren, item);
    game.Append(frame + kChildren, item);
  }
  game.Append(game.top + kChildren, game.top);

  // Found once while the ring is whole. Its link is then made null, wild, or a link to itself,
  // which never leads back to the head.
  uint32_t last = Rd32(game.top + kChildren);
  while (Rd32(last) != Rd32(game.top + kChildren)) last = Rd32(last);
  for (const uint32_t next : {0u, kWild, last}) {
    Wr32(last, next);
    for (const uint32_t hook : FakeGame::Replaced()) EXPECT_EQ(Call(hook), FakeGame::kResult);
    EXPECT_EQ(FocusedTextEdit(game.top), 0u);
  }
}

TEST(ScreenKeyboard, IsForAVisibleFocusedFieldUpToTwelveDeep) {
  FakeGame game;
  const auto focused = [&](uint32_t parent, uint32_t vtable) {
    const uint32_t field = game.Window(parent, {}, vtable);
    Wr16(field + 311, 0x0101);
    return field;
  };
  uint32_t parent = game.top;
  for (int depth = 1; depth <= 11; ++depth) parent = focused(parent, FakeGame::kPlainWindow);
  // This field is 13 deep, below a window at depth 12, and is not found; the next one, at depth
  // 12, is.
  focused(game.Window(parent, {}), kTextEditVtable);
  EXPECT_EQ(FocusedTextEdit(game.top), 0u);
  const uint32_t field = focused(parent, game.Vtable(".?AVt_name_edit_window@@"));
  EXPECT_EQ(FocusedTextEdit(game.top), field);
  // Both bytes of the field's mark must be set, and a hidden parent hides the field as well.
  for (const uint32_t byte : {field + 311, field + 312, parent + kVisible}) {
    const ScopedField<uint8_t> cleared(byte, 0);
    EXPECT_EQ(FocusedTextEdit(game.top), 0u);
  }
}

class Typing : public testing::Test {
 protected:
  static constexpr char kUp[] = "warning: qv: text field focused: keyboard up\n";
  static constexpr char kDown[] = "warning: qv: text field left: keyboard down\n";

  Typing() { SetDesktop(1280, 1024); }
  void Focus(uint32_t field) {
    for (const uint32_t each : {first, second}) Wr16(each + 311, each == field ? 0x0101 : 0);
  }
  static std::string LogAt(Uint64 ms) {
    g_ticks = ms;
    return test::LogOf(KeepScreenKeyboard);
  }

  FakeGame game;
  const uint32_t first = game.Window(game.top, {}, 0x009959AC);
  const uint32_t second = game.Window(game.top, {}, 0x009959AC);
};

TEST_F(Typing, HasTheKeyboardUpWhileAFieldHasTheFocus) {
  g_has_screen_keyboard = true;
  Focus(first);
  EXPECT_EQ(LogAt(0), "") << "there is no window yet";
  SDL_Window* const window = SDL_CreateWindow("", 64, 64, SDL_WINDOW_HIDDEN);
  // The focus is looked at 100 ms after the last look, not on a fixed beat. The look at 0 counts
  // even without a window, so 99 is too early. The one at 250 finds the second field and leaves
  // the keyboard up; the next is due at 350, so the loss at 349 shows only then.
  const std::tuple<Uint64, uint32_t, std::string, bool> steps[] = {
      {99, first, "", false}, {100, first, kUp, true}, {250, second, "", true},
      {349, 0, "", true},     {350, 0, kDown, false},  {450, 0, "", false}};
  for (const auto& [ms, field, log, up] : steps) {
    Focus(field);
    EXPECT_EQ(LogAt(ms), log) << ms;
    EXPECT_EQ(SDL_TextInputActive(window), up) << ms;
  }
}

TEST_F(Typing, HasItOnRequestInTheWindowWithTheKeysAndFromBothFrameHooks) {
  ::setenv("QV_SCREEN_KEYBOARD", "0", 1);
  SDL_Window* const window = SDL_CreateWindow("", 64, 64, 0);
  // The hidden window comes first in SDL's list, so taking the first one would start the input in
  // the wrong place.
  SDL_CreateWindow("", 64, 64, SDL_WINDOW_HIDDEN);  // SDL lists the newest first
  ASSERT_EQ(SDL_GetKeyboardFocus(), window);
  Focus(first);
  g_ticks = 0;
  game.Call(0x008D1360);
  EXPECT_TRUE(SDL_TextInputActive(window));
  // Without a top window no field has the focus. The other frame hook has to notice this, 100 ms
  // after the first look.
  Wr32(kTopWindow, 0);
  g_ticks = 100;
  game.Call(0x008D0C70);
  EXPECT_FALSE(SDL_TextInputActive(window));
}

TEST_F(Typing, NeedsNoneOnADesktop) {
  SDL_CreateWindow("", 64, 64, 0);
  Focus(first);
  EXPECT_EQ(LogAt(0), "");
}

TEST(Redraw, ThatThePassHasTakenIsShownEvenWithoutAFrameOfTheGame) {
  const FakeGame game;  // for its variables
  ddraw::Stage stage;
  stage.Open("soft");
  stage.CreateScreen();
  stage.Fill(stage.primary, {}, 0x001F);
  ASSERT_TRUE(stage.Shows(5, 5, 0x0000FF));
  // KeepWide takes this request before the badge exists, so the badge can reach the screen only if
  // the refresh after it still shows a frame.
  qv::RequestRedraw();
  KeepWide(stage.guest.ctx());
  const std::vector<uint32_t> green(100, 0xFF00FF00);
  gfx::SetPresentBadge(green.data(), 10, 10);
  gfx::SetPresentBadgePos(0, 0, true);
  RefreshRandomMapOverlay(stage.guest.ctx());
  EXPECT_TRUE(stage.Shows(5, 5, 0x00FF00));
}

TEST(FrameRateReport, TellsEachPeriodByItself) {
  FrameRate rate(2);
  FrameRate::Time now;
  std::string log = rate.Frame(now);
  // The intervals from 63 down to 6 ms add up to 2001 and end the first period: 58 frames, 29.0 a
  // second. The remaining 5 to 1 ms and the 1985 after them make exactly 2000, so the second has 6
  // frames, 3.0 a second, and its median is 4, the upper of the middle two.
  for (int ms = 63; ms > 0; --ms) log += rate.Frame(now += std::chrono::milliseconds(ms));
  log += rate.Frame(now += std::chrono::milliseconds(1985));
  EXPECT_EQ(log,
            "fps: 29.0 (frame ms: median 35.0 p90 57.0 p99 62.0 max 63.0)\n"
            "fps: 3.0 (frame ms: median 4.0 p90 1985.0 p99 1985.0 max 1985.0)\n");
}

}  // namespace
}  // namespace recomp::gen
