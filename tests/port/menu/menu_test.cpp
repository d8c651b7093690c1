/*
 * Plays the menu as a player would: mouse, key and gamepad events go in, frames are drawn, and the
 * results are read from the badge picture, the panel's texts, the settings files and a local
 * server. The badge is the small row of icons while the panel is closed and the panel itself while
 * it is open, so its area tells which one is there. Clicks aim at texts of the last layout, and a
 * frame has to be drawn after a change before the next text can be found. Work in the background
 * is awaited by polling.
 */
#include "base/scope_exit.h"
#include "display.h"
#include "fake_program.h"
#include "hle/user32/events.h"
#include "hle/user32/gamepad.h"
#include "menu_fixture.h"
#include "port/game/wake.h"
#include "port/language/languages.h"
#include "port/map_screens/map_screens.h"
#include "virtual_pad.h"

namespace qv::menu {
namespace {

using recomp::hle::ShownFrames;
using recomp::test::FakeProgram;

class MenuTest : public MenuFixture {
 protected:
  // The window has twice the frame's size, so a mix-up of window and frame pixels shows in the
  // clicks.
  void SetUp() override {
    SetScreen(1024, 768, 2);
    InstallGame("en");
    Frame();
  }
  // In frame pixels at density 1. A panel shrunk to fit takes less room than this says.
  static gfx::Rect Area() {
    return {Badge().x, Badge().y, Badge().x + Badge().iw, Badge().y + Badge().ih};
  }
  // True if both press and release were kept from the game. The release stands on the left of &&
  // so that it is sent even when the press was not taken.
  static bool Escape() {
    const bool taken = Key(SDL_SCANCODE_ESCAPE, true);
    Frame();
    return Key(SDL_SCANCODE_ESCAPE, false) && taken;
  }
  // A failed list ends the wait as well. Settling it first keeps a late answer from changing a
  // panel during the test.
  static void AwaitReleases() {
    ASSERT_TRUE(WaitUntil([] { return CurrentReleases()->state != kWnLoading; }));
    Frame();
  }

  // 88 by 40 pixels, ending at 1024 - 14 = 1010: two icons of 40 with a gap of 8.
  static constexpr gfx::Rect kRow = {922, 14, 1010, 54};
};

TEST_F(MenuFixture, StaysAwayWithoutALanguage) {
  SetScreen(800, 600);
  InstallGame("");
  Frame();
  EXPECT_FALSE(Badge().shown);
}

// The first shown frame opens the panel. Hiding and showing the button again must not open it a
// second time.
TEST_F(MenuFixture, OpensThePanelThatAVariableNamesOnce) {
  SetVariable("QV_TEST_SETTINGS", "gamepad");
  SetScreen(800, 600);
  InstallGame("en");
  Frame(false);
  Frame();
  EXPECT_TRUE(Find("Gamepad — Xbox"));
  Frame(false);
  Frame();
  EXPECT_FALSE(TheHost().open());
}

// Around all that is not black.
gfx::Rect Painted(const recomp::test::Screenshot& shot) {
  gfx::Rect painted;
  for (int y = 0; y < shot.h; ++y) {
    for (int x = 0; x < shot.w; ++x) {
      if (shot.Rgb(x, y)) painted = Union(painted, {x, y, x + 1, y + 1});
    }
  }
  return painted;
}

// The test knows where things are only from the screen.
TEST_F(MenuFixture, RealMouseHitsWhatARealScreenShows) {
  // Comes before the switch of video drivers, as loading the game needs no window.
  InstallGame("en");
  const recomp::test::Display display(2048, 1536);
  // The fixture has started SDL with the dummy driver, and a new driver is taken only at the next
  // start.
  SDL_Quit();
  SDL_SetHint(SDL_HINT_VIDEO_DRIVER, "x11");
  SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");
  ASSERT_TRUE(SDL_Init(SDL_INIT_VIDEO));
  // The device has to go while SDL still runs, and the fixture would destroy it after that.
  // Declared after the display, this runs first, so SDL also leaves the display before it closes.
  const recomp::ScopeExit quit([this] { device.reset(), SDL_Quit(); });

  gfx::Rect seen;
  // One round of the game's loop per try, until the painted area has the wanted width within 2
  // pixels. `seen` is left with the last picture, from which the next click is worked out.
  const auto await_width = [&](int width) {
    return WaitUntil([&] {
      for (SDL_Event event; SDL_PollEvent(&event);) OnAppInput(event);
      Frame();
      device->PresentAtOnce();
      seen = Painted(display.Capture());
      return std::abs(seen.width() - width) <= 2;
    });
  };
  const auto click = [](int x, int y) {
    recomp::test::RunCommand("xdotool mousemove " + std::to_string(x) + " " + std::to_string(y) +
                             " click 1");
  };
  for (const auto& [w, h, scale] : {std::tuple(800, 600, 2), {1024, 768, 2}, {1280, 1024, 1}}) {
    SetScreen(w, h, scale);
    // A cursor must not count as something painted.
    SDL_HideCursor();
    recomp::test::RunCommand("xdotool mousemove 1000 700");  // into the window, where it is hidden
    // 88 is the row and 480 the open panel. At scale 2 they measure 176 and 960 on the display.
    ASSERT_TRUE(await_width(88 * scale));
    click(seen.right - 3, seen.top + 2);
    ASSERT_TRUE(await_width(480 * scale));
    click(seen.right - 33 * scale, seen.top + 33 * scale);
    ASSERT_TRUE(await_width(88 * scale));
  }
}

// The row is 40 high and its icons cover 0 to 39 and 48 to 87 across, so the points below are the
// outermost pixels on and off them.
TEST_F(MenuTest, RowTakesOnlyWhatIsPressedOnIt) {
  const FakeProgram browser("xdg-open", "");
  EXPECT_EQ(Area(), kRow);
  EXPECT_FALSE(Key(SDL_SCANCODE_A, true));

  // A press beside the row belongs to the game, and so does its release, even though the pointer
  // is over the gear by then.
  PointAt(-1, 0);
  EXPECT_FALSE(Button(true));
  PointAt(60, 0);
  EXPECT_FALSE(Button(false));
  Frame();
  // The reverse: once the press is taken the release is too, though at y = 40 it is just below the
  // row and opens nothing.
  EXPECT_TRUE(Button(true));
  PointAt(60, 40);
  EXPECT_TRUE(Button(false));
  Frame();
  // 40 and 47 are the first and last pixel of the gap between the icons.
  ClickAt(40, 0);
  ClickAt(47, 0);
  ClickAt(60, 0, SDL_BUTTON_RIGHT);
  EXPECT_FALSE(TheHost().open());

  ClickAt(39, 39);
  EXPECT_TRUE(WaitUntil([&] { return browser.Calls() == Build().support_url + "\n"; }));
  EXPECT_TRUE(server.Requests().empty());
  ClickAt(48, 39);
  EXPECT_TRUE(Find("Settings Kestrune v0.5.6"));
  EXPECT_FALSE(Key(SDL_SCANCODE_A, false));  // the game has seen its press
}

TEST_F(MenuTest, TooltipComesAfterARestAndLeavesTheIconsInPlace) {
  // Taken before the pointer moves, so the time measured cannot be shorter than the menu's own
  // wait.
  const uint64_t moved = SDL_GetTicks();
  PointAt(60, 20);
  // Higher than the row's 40 pixels means that the tooltip has joined the picture.
  ASSERT_TRUE(WaitUntil([] { return Frame(), Badge().ih > 40; }));
  EXPECT_GE(SDL_GetTicks() - moved, 400u);
  // The picture grows to the left while its right edge stays, which keeps the icons where they
  // were.
  EXPECT_LT(Area().left, kRow.left);
  EXPECT_EQ(Area().right, kRow.right);
  // y = 50 is below the icons, on the tooltip: the click takes it away and opens nothing.
  ClickAt(Badge().iw - 1, 50);
  EXPECT_EQ(Area(), kRow);
}

TEST_F(MenuTest, PanelKeepsTheInputUntilItIsClosed) {
  ClickGear();
  EXPECT_EQ(Badge().x, (1024 - 480) / 2);
  EXPECT_EQ(Badge().y, (768 - Badge().ih) / 2);
  EXPECT_TRUE(Key(SDL_SCANCODE_A, true) && Key(SDL_SCANCODE_A, false));
  EXPECT_TRUE(OnAppInput({.type = SDL_EVENT_MOUSE_WHEEL}));
  Click("Pictures");
  // Escape goes back one level at a time: first the list, then the panel. The third press finds
  // nothing open and goes to the game.
  EXPECT_TRUE(Escape() && TheHost().open() && !Find("Black"));
  EXPECT_TRUE(Escape() && Area() == kRow);
  EXPECT_FALSE(Escape());

  ClickGear();
  ClickAt(-1, 0);
  EXPECT_EQ(Area(), kRow);
  ClickGear();
  ClickCross();
  EXPECT_EQ(Area(), kRow);

  ClickGear();
  // A hidden button takes the open panel with it, and input goes to the game again at once.
  Frame(false);
  EXPECT_FALSE(Badge().shown || Button(true) || Key(SDL_SCANCODE_A, true));
  gfx::SetPresentBadge(nullptr, 0, 0);  // the random map screens have their turn
  Frame();
  EXPECT_EQ(Area(), kRow);
}

TEST_F(MenuTest, ScriptedPointerIsInFramePixels) {
  // In window pixels this point would be at 500, 10 of the frame, off the row. Read as frame
  // pixels it is on the gear.
  OnAppInput(recomp::hle::user32::MotionEvent(recomp::kTestPointer, {1000, 20}, {}));
  EXPECT_TRUE(Button(true) && Button(false));
  Frame();
  EXPECT_TRUE(TheHost().open());
}

class MenuPadTest : public MenuTest {
 protected:
  MenuPadTest() {
    constexpr uint32_t kPopup = 0x80000000;
    // Answers 1 to each message. Creating a window needs a nonzero answer to WM_NCCREATE, and
    // WM_CREATE refuses only with -1.
    const auto procedure = guest.Function(4, [](recomp::Ctx&) { return 1u; });
    guest.Call(
        "user32.dll", "RegisterClassA",
        guest.Words({0, static_cast<uint32_t>(procedure), 0, 0, 0, 0, 0, 0, 0, guest.Text("G")}));
    // A popup window has no border, so its client area is the whole 1024 by 768 of the frame.
    EXPECT_TRUE(guest.Call("user32.dll", "CreateWindowExA", 0, "G", "", kPopup, 0, 0, 1024, 768, 0,
                           0, 0, 0));
  }
  // Time is made up and moves only here, so how far the pointer goes does not depend on the speed
  // of the machine.
  void Tick(uint64_t ms) {
    SDL_UpdateJoysticks();
    recomp::hle::user32::PadTick(now_ns_ += SDL_MS_TO_NS(ms));
  }
  // Into the corner, and from there by so much of a second.
  void SteerFromCorner(int16_t right, int16_t down, int ms) {
    // A full second towards the top right brings the pointer to a known place from anywhere. The
    // second leg is measured from there: 40 ms are four ticks of 10. The stick stays deflected
    // afterwards.
    for (const auto& [x, y, time] : {std::tuple(INT16_MAX, -INT16_MAX, 1000), {right, down, ms}}) {
      SDL_SetJoystickVirtualAxis(pad, SDL_GAMEPAD_AXIS_LEFTX, static_cast<int16_t>(x));
      SDL_SetJoystickVirtualAxis(pad, SDL_GAMEPAD_AXIS_LEFTY, static_cast<int16_t>(y));
      for (int passed = 0; passed < time; passed += 10) Tick(10);
    }
  }
  void Press(SDL_GamepadButton button) {
    for (const bool down : {true, false}) {
      SDL_SetJoystickVirtualButton(pad, button, down);
      // No time passes, so the stick that is still held does not move the pointer off the button.
      Tick(0);
    }
  }

  SDL_Joystick* const pad = recomp::test::PlugInPad();

 private:
  uint64_t now_ns_ = 0;
};

TEST_F(MenuPadTest, OpensAndClosesThePanel) {
  recomp::SetAppInputHook(nullptr);  // the gamepad's own hook has to do it
  SteerFromCorner(-INT16_MAX, INT16_MAX, 40);
  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  Frame();
  EXPECT_TRUE(Find("Set up"));
  // Clears a request left from before, so the one found below comes from closing the panel.
  TakeRandomMapRedraw();
  Press(SDL_GAMEPAD_BUTTON_EAST);
  Frame();
  EXPECT_TRUE(TakeRandomMapRedraw());
  EXPECT_EQ(Area(), kRow);
}

// The same steering as on the game's own menu, but the button is now drawn by the pass of the map
// screens. A wider badge afterwards shows that the panel has opened.
TEST_F(MenuPadTest, PressesTheButtonBesideTheMaps) {
  const auto pass = [] { RandomMapPass(true, 900, 0, 1024, 20, "", "", nullptr); };
  Frame(false);
  pass();
  const int button_w = Badge().iw;
  SteerFromCorner(-INT16_MAX, INT16_MAX, 40);
  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  pass();
  EXPECT_GT(Badge().iw, button_w);
}

// Whatever may still change the panel has to be over before counting: the list of releases is
// awaited, and the empty answer lets the check for updates fail.
TEST_F(MenuTest, UntouchedPanelNeitherDrawsNorPresentsNorAsksAgain) {
  ClickGear();
  AwaitReleases();
  server.Serve(kLatest, "{}");
  Click("Check for updates");
  ShowSyncHelp();
  ASSERT_TRUE(WaitUntil([] { return CurrentUpdate()->state == Upd::kFailed; }));
  Frame();
  // Drawings of the badge, frames shown and requests to the server.
  const auto counts = [this] {
    return std::tuple(Badge().gen, ShownFrames(), server.Requests().size());
  };
  const auto before = counts();
  // For longer than the display takes for a frame: what comes sooner waits, and is not counted.
  for (int i = 0; i < 50; ++i) PointAt(i, i), Frame(), SDL_Delay(1);
  EXPECT_EQ(counts(), before);
  // One for the releases and one for the check. The panel has not repeated either after it failed.
  EXPECT_EQ(server.Requests().size(), 2u);

  // Motions left in the queue would hide the one that the resize has to add. That event wakes a
  // game that waits for input, and one more frame is then shown.
  SDL_FlushEvent(SDL_EVENT_MOUSE_MOTION);
  SDL_SetWindowSize(window, 900, 700);
  EXPECT_TRUE(SDL_HasEvent(SDL_EVENT_MOUSE_MOTION));
  Frame();
  EXPECT_TRUE(WaitUntil([&] {
    recomp::hle::ShowPending();
    return ShownFrames() == std::get<1>(before) + 1;
  }));
}

// Each file is read right after the click, with nothing else done to save it.
TEST_F(MenuTest, EverySettingIsKeptAtOnce) {
  LoadFilter(home / "filter");
  ClickGear();
  Click("Bilinear");
  Click("Sharp bicubic");
  EXPECT_EQ(gfx::TakePresentFilterRequest(), "bicubic-sharp");
  EXPECT_EQ(Contents(home / "filter"), "bicubic-sharp");
  Click("Pictures");
  Click("Black");
  EXPECT_EQ(Contents(home / "side-panels.txt"), "black\n");
  Click("Skip the intro movies (from the next start)");
  EXPECT_EQ(Contents(home / "skip_intro"), "1");
  Click("As the game (English)");
  Click("Deutsch");
  EXPECT_EQ(Contents(home / "ui_language"), "de");
  // The settings chosen above are kept and now read in the new language, without a reopening.
  EXPECT_TRUE(Find("Schwarz") && Find("Bikubisch, scharf"));
}

// The second click must not reach what the first one has brought under the pointer. Here the first
// opens the support page, and the count at the end shows that it was opened once.
TEST_F(MenuTest, DoubleClickDoesWhatOneClickDoes) {
  const FakeProgram browser("xdg-open", "");
  PointAt(0, 0);
  DoubleClick(false);
  LoadLanguages(home.path());
  // Both orders matter: the new picture may come between two clicks, or between a press and its
  // release.
  for (const bool within : {false, true}) {
    SCOPED_TRACE(within);
    PointAt(Badge().iw - 1, 0);
    DoubleClick(within);
    EXPECT_TRUE(Find("Set up"));

    // What lies below a list, and below the buttons of a message.
    DoubleClick("Pictures", within);
    DoubleClick("Black", within);
    EXPECT_TRUE(Find("Black"));
    DoubleClick("English", within);
    DoubleClick("Русский", within);
    EXPECT_TRUE(Find("Language pack"));
    DoubleClick("Cancel", within);
    EXPECT_TRUE(Find("English"));
    // The switch for the intro is among the things a second click could have hit below a list or a
    // message.
    EXPECT_FALSE(SkipIntro());
    Click("English");
    Click("Русский");
    DoubleClick("Download", within);
    EXPECT_TRUE(Find("Restart the game to apply the new language."));
    DoubleClick("OK", within);
    EXPECT_TRUE(Find("Русский"));
    DoubleClick("Set up", within);
    EXPECT_TRUE(Find("Reset to the defaults"));
    PointAt(Badge().iw - 33, 33);
    DoubleClick(within);
    EXPECT_TRUE(Find("Set up"));

    // Puts the language and the side panels back, so the second round starts with the same texts
    // as the first.
    for (const char* text : {"Русский", "English", "OK", "Black", "Pictures"}) Click(text);
    PointAt(-1, 0);  // closes it, and is no click on the game's own menu
    DoubleClick(within);
    EXPECT_EQ(Area(), kRow);
  }
  // The browser starts on its own time, so its first call is awaited before the calls are
  // compared.
  EXPECT_TRUE(WaitUntil([&] { return !browser.Calls().empty(); }));
  EXPECT_EQ(browser.Calls(), Build().support_url + "\n");
}

TEST_F(MenuTest, QuickClicksAllCount) {
  // Stamped with the present time, unlike the helpers that put clicks a second ahead. A click
  // right after a change is thus what is tried.
  const auto click_gear_at_once = [this] {
    PointAt(Badge().iw - 1, 0);
    for (const bool down : {true, false}) Button(down, SDL_BUTTON_LEFT, SDL_GetTicksNS());
    Frame();
  };
  click_gear_at_once();
  SDL_Delay(500);
  EXPECT_TRUE(Escape());
  click_gear_at_once();
  Click("Set up");
  // A copy of the place, because the text in the box changes with each click and could not be
  // found again.
  const gfx::Rect box = Find("Ctrl (held)")->rect;
  PointAt(box.left, box.top);
  constexpr int kMinus = static_cast<int>(recomp::PadButton::Minus);
  const int before = PadBinding(kMinus);
  for (int i = 0; i < 2; ++i) DoubleClick(false);
  // Two double clicks are four steps through the actions. The remainder covers a start near the
  // end of the list, where it begins again.
  EXPECT_EQ(PadBinding(kMinus), (before + 4) % PadActionCount());
}

// The tooltip widens the picture to the left between press and release. The pointer rests, but its
// place within the picture is another one, and the release must still count for the gear.
TEST_F(MenuTest, TheTooltipMayComeAmidAClick) {
  PointAt(60, 20);
  EXPECT_TRUE(Button(true));
  ASSERT_TRUE(WaitUntil([] { return Frame(), Badge().ih > 40; }));
  EXPECT_TRUE(Button(false));
  Frame();
  EXPECT_TRUE(Find("Set up"));
}

// The 26 extra languages make a list higher than the frame of 600.
TEST_F(MenuTest, TallPanelShrinksIntoTheFrameAndIsStillHit) {
  std::string list;
  for (char c = 'a'; c <= 'z'; ++c) {
    list += std::string(list.empty() ? "" : ",") + R"({"code":"x)" + c + R"(","name":"Language )" +
            c + R"(","url":"https://host/x","sha256":")" + std::string(64, c == 'z' ? 'a' : 'b') +
            R"(","size":5})";
  }
  recomp::test::PutContents(home / "languages.json", R"({"languages":[)" + list + "]}");
  LoadLanguages(home.path());
  SetScreen(800, 600, 2);
  Frame();
  ClickGear();
  const int whole = Badge().ih;
  Click("English");
  ASSERT_GT(Badge().ih, 600);
  // Density is the number of picture pixels for one of the frame, so this is the height as shown.
  // PointAt divides by it too, which lets the click on the last language land.
  EXPECT_LE(Badge().y + Badge().ih / Badge().density, 600);
  Click("Language z");
  EXPECT_TRUE(Find("Language pack"));
  Click("Cancel");
  // Once the list is gone the panel is back at its own height and unscaled.
  EXPECT_EQ(std::pair(Badge().ih, Badge().density), std::pair(whole, 1.f));
}

TEST_F(MenuTest, GameLanguageIsPickedForTheNextStart) {
  LoadLanguages(home.path());
  const auto pick = [this](const char* from, const char* to) { Click(from), Click(to); };
  // The file differs from the language in use. Picking the language already shown must therefore
  // still write it.
  recomp::test::PutContents(home / "language", "uk");  // whose pack start-up has refused
  ClickGear();
  pick("English", "English");
  EXPECT_EQ(Contents(home / "language"), "en");
  pick("English", "Русский");
  // Leaving the question about the pack keeps the earlier choice, both in the file and in the box.
  Click("Cancel");
  EXPECT_EQ(Contents(home / "language"), "en");
  pick("English", "Русский");
  Click("Download");
  EXPECT_TRUE(Find("Restart the game to apply the new language."));
  EXPECT_EQ(Contents(home / "language"), "ru");
  Click("OK");

  // The folder does not exist, so writing fails, and the box must go on showing the language that
  // is kept.
  SetLanguageChoice("en", home / "missing/language");
  pick("Русский", "English");
  EXPECT_TRUE(Find("Could not save the setting"));
  Click("OK");
  EXPECT_TRUE(Find("Русский"));
}

TEST_F(MenuTest, LanguageFromTheStoreIsOnlyShown) {
  SetLanguageChoice("en", "");
  ClickGear();
  EXPECT_FALSE(Find("Game language"));
  SetGogLanguage("fr");
  // Opening a list changes the panel, so it is drawn again with the language of the store.
  Click("Pictures");
  EXPECT_TRUE(Find("Français (GOG)"));
}

TEST_F(MenuTest, GamepadIsSetUp) {
  // The line is looked for with its line break, so a value that merely begins alike does not pass.
  const auto saved = [this](const char* line) {
    return Contents(home / "gamepad.conf").find(line) != std::string::npos;
  };
  ClickGear();
  Click("Set up");
  // A left click steps to the next action and a right click back to the one before: ctrl, none,
  // then ctrl again.
  Click("Ctrl (held)");
  EXPECT_TRUE(saved("Minus=none\n"));
  Click("Nothing", SDL_BUTTON_RIGHT);
  Click("Centre on the hero (Home)");
  EXPECT_TRUE(saved("Minus=ctrl\n") && saved("R3=shift\n"));

  // Drags that end beside the panel, and on another control.
  const int slider_y = Find("Pointer speed (left stick)")->rect.top;
  const gfx::Rect box = Find("Cancel, close (Esc)")->rect;
  // The slider stops at its ends: 3.00 on the far right and 0.25 on the left. The second drag is
  // let go on the box of button B, whose binding must stay "esc".
  for (const auto& [x, line] : {std::pair(790, "pointer=3.00\n"), {box.left, "pointer=0.25\n"}}) {
    PointAt(400, slider_y);
    Button(true);
    Frame();
    PointAt(x, box.top);
    Button(false);
    Frame();
    EXPECT_TRUE(saved(line) && saved("B=esc\n") && TheHost().open()) << line;
  }

  Click("Xbox");
  Click("PlayStation");
  // The other style brings its own bindings, which undoes the shift on R3, but the pointer speed
  // of the last drag stays.
  EXPECT_TRUE(saved("style=ps\n") && saved("R3=home\n") && Find("✕") && Find("25%"));
  Click("Reset to the defaults");
  EXPECT_TRUE(saved("pointer=1.00\n"));
  ClickCross();
  EXPECT_TRUE(Find("Set up"));
}

TEST_F(MenuTest, NewReleaseIsOfferedAndDownloaded) {
  const FakeProgram browser("xdg-open", "");
  ListReleases(1);
  Publish();
  ClickGear();
  // Opening the settings starts the check, as nothing was clicked for it.
  ASSERT_TRUE(Await("Update available"));
  Click("Update available");
  ASSERT_TRUE(Await("Kestrune v0.6 (you have 0.5.6)"));
  Click("What's new");
  EXPECT_TRUE(WaitUntil([&] { return browser.Calls() == "https://kestrune.invalid/v0.6\n"; }));
  Click("Download");
  ASSERT_TRUE(Await("OK"));
  EXPECT_EQ(Contents(home.path() / "Downloads" / kFile), "abc");

  Publish("");
  CheckForUpdates();
  ShowUpdate();
  ASSERT_TRUE(Await("Later"));
  EXPECT_FALSE(Find("Download"));
}

TEST_F(MenuTest, UpdatePanelShowsWhereADownloadStands) {
  const std::string slow = server.Serve("/slow.tar.gz", "abc", {.stall_at = 1});
  // Leaves as many levels as are open, then comes in from the gear. The panel thus has to show the
  // state of the update itself and not what was left on it.
  const auto reopen = [this] {
    while (TheHost().open()) EXPECT_TRUE(Escape());
    ClickGear();
    Click("Check for updates");
  };
  const auto check_ends = [](Upd state) {
    return WaitUntil([=] { return CurrentUpdate()->state == state; });
  };
  // The download stalls, so it is still on its way when the panel is opened again.
  Publish(slow);
  server.Serve(kList, "[]");
  reopen();
  AwaitReleases();
  ASSERT_TRUE(Await("Download"));
  Click("Download");
  reopen();
  EXPECT_TRUE(Find("Downloading the new version…"));

  // One that ends while nobody looks.
  Publish();
  CheckForUpdates();
  ASSERT_TRUE(check_ends(Upd::kNewer));
  // Kept as a copy, since the states of the download replace the current update.
  const Update newer = *CurrentUpdate();
  for (const bool room : {false, true}) {
    std::filesystem::remove_all(home / "Downloads");
    // A file in place of the folder leaves no room for the download.
    if (!room) recomp::test::PutContents(home / "Downloads", "no folder");
    Escape();
    DownloadUpdate(newer);
    ASSERT_TRUE(check_ends(room ? Upd::kDone : Upd::kNotSaved));
    reopen();
    // The outcome is shown once, whichever it was. On the next opening a success is still there,
    // while a failure gives way to the offer.
    EXPECT_TRUE(Find("OK"));
    reopen();
    EXPECT_TRUE(Await(room ? "OK" : "Download"));  // a failure may be tried again
  }
}

TEST_F(MenuTest, ReleaseNotesArePaged) {
  ClickGear();
  // No list is served yet, so this waits for the failure that the click below has to get over.
  AwaitReleases();
  ListReleases(20);
  Click("What's new?");  // asks again after the failure
  ASSERT_TRUE(Await("Kestrune v0.6  (2027-01-02)"));
  const int height = Badge().ih;
  // On the first page there is nothing to the left, and the page number is no button. The second
  // step to the right likewise stays on page 2.
  Click("←");
  Click("1 / 2");
  Click("→");
  Click("→");
  EXPECT_TRUE(Find("2 / 2") && Find("Kestrune 0.5.6.0  (your version)"));
  // The panel keeps its height on a shorter page, so the arrows do not move away under the
  // pointer.
  EXPECT_EQ(Badge().ih, height);
  Click("Close");
  Click("What's new?");
  EXPECT_TRUE(Find("1 / 2"));
}

TEST_F(MenuTest, SyncHelpNamesTheRealPlaces) {
  SetVariable("QV_SYNC_FOLDER", "/shared/saves");
  ClickGear();
  Click("?");
  std::string text;
  // The lines are joined without a separator, so a path that was broken over two lines is found
  // whole.
  for (const auto& label : TheHost().panel().layout().labels) text += label.text;
  EXPECT_NE(text.find("/shared/saves"), text.npos);
  EXPECT_NE(text.find("/Kestrune/player/sync.conf"), text.npos);
  EXPECT_NE(text.find("/install/games."), text.npos);
  EXPECT_EQ(text.find("~/KESTRUNE"), text.npos);
  // A click anywhere on the help closes it, and the settings are there again.
  ClickAt(100, 100);
  EXPECT_TRUE(Find("Set up"));
}

}  // namespace
}  // namespace qv::menu
