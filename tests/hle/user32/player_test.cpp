// As a player would try it: on an X server with a window manager, with real keys and clicks.
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <thread>

#include "base/format.h"
#include "display.h"
#include "gfx/device.h"
#include "gfx/present_state.h"
#include "hle/ddraw/present.h"
#include "hle/user32/fixture.h"

namespace recomp::hle::user32 {
namespace {

// Each pixel of the game's picture tells its place: red is x, green is y.
constexpr Size kFrame{256, 192};
// Shown() finds the picture by this value, which leaves red and green free for the place. Both
// sides of the frame fit into a byte.
constexpr uint32_t kBlue = 0xC0;

// A window with a picture on a display of its own. The tests act through xdotool, let the game's
// loop run with PlayUntil, and then compare the messages in `sent` with what a screenshot shows.
class Player : public Windows {
 protected:
  virtual const char* DeviceName() const { return "soft"; }

  void SetUp() override {
    display.StartWindowManager();
    ::setenv("SDL_VIDEO_DRIVER", "x11", 1);
    // The hints and variables have to be set before the window and its device are made.
    SDL_SetHint(SDL_HINT_RENDER_DRIVER, "software");
    SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
    // Or SDL drops a click in the first 10 ms of the focus, and xdotool can be that quick.
    SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");
    ::setenv("QV_GFX", DeviceName(), 1);
    SetWindowed(true);
    hwnd = Create(kPopup | kWsVisible, {}, kFrame);
    SetExclusiveMode(hwnd, kFrame.w, kFrame.h);
    device = gfx::CreateDevice(GfxBackend(), SdlWindowFor(hwnd));
    ASSERT_TRUE(device);
    // This lends out a plain pointer, which DropDevice has to take back before it deletes the
    // device.
    SetPendingShow(device.get());
    device->ResetSwapChain(kFrame.w, kFrame.h, false);
    std::vector<uint32_t> pixels;
    for (int i = 0; i < kFrame.w * kFrame.h; ++i) {
      // Pixel 259, for example, is column 3 of row 1 and gets 0x0301C0.
      pixels.push_back(i % kFrame.w << 16 | i / kFrame.w << 8 | kBlue);
    }
    const Rect all = RectAt({}, kFrame);
    device->BlitFront(pixels.data(), 4 * kFrame.w, gfx::Format::X8R8G8B8, all, all);
    device->PresentFront();  // once: the game draws nothing for WM_PAINT
    // The device draws into the window, so it goes when the window is destroyed. An empty answer
    // leaves a message to its usual handling.
    answer = [this](uint32_t, const Seen& m) -> std::optional<uint32_t> {
      if (m.msg == kWmDestroy) DropDevice();
      if (m.msg == kWmDestroy) User("PostQuitMessage", 0);
      return std::nullopt;
    };
    // A test starts once the window is active and the whole picture is on the screen, which also
    // fills `screen` and `picture` for the first click.
    ASSERT_TRUE(PlayUntil([&] { return User("GetActiveWindow") == hwnd && ShowsAllAt(kFrame); }));
  }

  void TearDown() override {
    // The device goes before its window, and SDL quits while the X server still runs, as `display`
    // is destroyed after this. If the window was destroyed earlier, DropDevice finds nothing left
    // to delete.
    DropDevice();
    User("DestroyWindow", hwnd);
    SDL_Quit();
  }

  void DropDevice() {
    SetPendingShow(nullptr);
    device.reset();
  }

  // The game's loop.
  template <class Condition>
  bool PlayUntil(Condition condition) {
    return WaitUntil([&] {
      // The queue is emptied before the condition is looked at, so it sees the effects of all that
      // has arrived. Peek leaves the message in `out`, where the two calls find it.
      while (const auto m = Peek()) {
        // Kept for good, as the quit message is read just once, perhaps long before a test asks.
        quit |= m->msg == kWmQuit;
        User("TranslateMessage", out);
        User("DispatchMessageA", out);
      }
      return condition();
    });
  }

  // Does it, and plays until the game has got this message.
  Seen Do(const std::string& xdotool, uint32_t msg) {
    // Messages from before the command must not satisfy the search. Whatever a test wants from
    // `sent` it has to read before the next Do.
    sent.clear();
    EXPECT_EQ(test::RunCommand("xdotool " + xdotool).exit_code, 0);
    const auto find = [&] { return std::ranges::find(sent, msg, &Seen::msg); };
    if (PlayUntil([&] { return find() != sent.end(); })) return *find();
    ADD_FAILURE() << "no message " << std::hex << msg << " after " << xdotool;
    // The test goes on after this failure, with an empty message.
    return {};
  }

  // The size of the picture on the screen; `picture` is where it is.
  Size Shown() {
    constexpr int kShortestRow = 32;  // the window's title may have a few pixels of the same blue
    screen = display.Capture();
    picture = {};
    for (int y = 0; y < screen.h; ++y) {
      for (int x = 0, run = 0; x < screen.w; ++x) {
        run = (screen.Rgb(x, y) & 0xFF) == kBlue ? run + 1 : 0;
        // A run that starts at x = 100 first counts at x = 131, when it is 32 long, and adds the
        // columns 100 to 131. Each further pixel widens it. If no row has such a run, the size
        // stays 0 by 0, which is how a closed window is recognised.
        if (run >= kShortestRow) picture = gfx::Union(picture, {x + 1 - run, y, x + 1, y + 1});
      }
    }
    return {picture.width(), picture.height()};
  }

  // The game's pixel on this one of the screen.
  Point SeenAt(int x, int y) const {
    return {static_cast<int>(screen.Rgb(x, y) >> 16),
            static_cast<int>(screen.Rgb(x, y) >> 8 & 0xFF)};
  }

  // The size alone does not tell: a window that has just shrunk is full of a part of the old
  // picture.
  bool ShowsAllAt(Size size) {
    if (Shown() != size) return false;
    for (int y = 0; y < size.h; ++y) {
      // Walks down the diagonal, so both directions are checked at once. In a picture of 800 by
      // 600, row 300 is looked at in column 400 and must show the game's pixel 128,96. A
      // difference of 1 is allowed for scaling.
      const int x = y * size.w / size.h;
      const Point seen = SeenAt(picture.left + x, picture.top + y);
      if (std::abs(seen.x - x * kFrame.w / size.w) > 1) return false;
      if (std::abs(seen.y - y * kFrame.h / size.h) > 1) return false;
    }
    return true;
  }

  // The window manager takes requests in their order. Twice, as its answers may lead to new ones.
  void LetTheWindowManagerCatchUp() {
    // When the window manager reports the new number of desktops, it has dealt with the requests
    // made before it. The loop ends at one desktop.
    for (const int desktops : {2, 1}) {
      test::RunCommand(FormatText("xdotool set_num_desktops %d", desktops));
      const std::string done = FormatText("test $(xdotool get_num_desktops) = %d", desktops);
      ASSERT_TRUE(WaitUntil([&] { return test::RunCommand(done).exit_code == 0; }));
      // Takes in what has arrived so far, so that SDL can respond before the second round.
      PlayUntil([] { return true; });
    }
  }

  // Clicks near the lower left, in the middle and near the upper right. The colour under the
  // pointer tells which of the game's pixels the message should name. It relies on the last
  // screenshot, so Shown or ShowsAllAt has to be called after the picture has changed.
  void ExpectClicksToLand() {
    for (const int tenth : {1, 5, 9}) {
      const int x = picture.left + picture.width() * tenth / 10;
      const int y = picture.bottom - picture.height() * tenth / 10;
      const Seen click = Do(FormatText("mousemove %d %d click 1", x, y), kWmLButtonUp);
      // Scaling blends neighbours.
      EXPECT_NEAR(click.lparam & 0xFFFF, SeenAt(x, y).x, 1);
      EXPECT_NEAR(click.lparam >> 16, SeenAt(x, y).y, 1);
    }
  }

  // Declared first and so destroyed last. The game's 4:3 picture fills the height of this wide
  // screen: 600 * 256 / 192 = 800 columns, hence the 800 by 600 in the tests of the full screen.
  test::Display display{1000, 600};
  std::unique_ptr<gfx::Device> device;
  uint32_t hwnd = 0;
  bool quit = false;
  test::Screenshot screen;
  // In pixels of the screen, as of the last Shown().
  Rect picture;
};

class PlayerWithDevice : public Player, public testing::WithParamInterface<const char*> {
  const char* DeviceName() const override { return GetParam(); }
};
INSTANTIATE_TEST_SUITE_P(On, PlayerWithDevice, testing::Values("soft", "gpu"),
                         [](const auto& info) { return info.param; });

TEST_P(PlayerWithDevice, AClickLandsOnThePixelThatIsSeen) {
  const auto at_each_zoom = [&](Size size) {
    for (const gfx::View view : {gfx::View{}, gfx::View{0.5, 0.25, 0.4f, 0.4f}}) {
      gfx::SetView(view);
      if (view.Zoomed()) PresentAgain();
      // The screen may be caught with half of a new frame.
      const auto has_view = [&](int y) {
        // The zoomed view begins at half the width, so its left column shows x = 128; the whole
        // picture shows 0 there. Looking at the top and the bottom row catches a frame that is
        // half old.
        return (SeenAt(picture.left, y).x > 100) == view.Zoomed();
      };
      ASSERT_TRUE(PlayUntil([&] {
        return Shown() == size && has_view(picture.top) && has_view(picture.bottom - 1);
      })) << picture.width()
          << "x" << picture.height();
      ExpectClicksToLand();
    }
  };
  at_each_zoom(kFrame);
  test::RunCommand("xdotool getactivewindow windowmove 50 50 windowsize 600 450");
  at_each_zoom({600, 450});
  SetWindowed(false);
  at_each_zoom({800, 600});
}

TEST_F(Player, NothingStaysDownAfterAltTab) {
  SDL_Window* const other = SDL_CreateWindow("Another program", 100, 100, 0);
  SDL_SetWindowPosition(other, 10, 30);
  // The new window has taken the focus, and the click that follows brings it back to the game.
  ASSERT_TRUE(PlayUntil([&] { return User("GetActiveWindow") == 0; }));
  Do(FormatText("mousemove %d %d click 1", picture.left + 50, picture.top + 50), kWmSetFocus);
  Do("keydown Right", kWmKeyDown);
  Do("key alt+Tab", kWmKillFocus);
  // Right is still held on the keyboard, yet the game has to be told about 0x27, the code of that
  // key, as it will not hear the real release.
  EXPECT_THAT(sent, testing::Contains(testing::Field(&Seen::wparam, 0x27)));
  EXPECT_FALSE(Down(0x27) || Down(kVkMenu));

  // A button is held while the other window comes to the front, and let go over that one.
  Do("keyup Right key alt+Tab", kWmSetFocus);
  Do("mousedown 3", kWmRButtonDown);
  // The release reaches the game although the button is still pressed; the focus alone brings it.
  Do("search --name Another windowactivate", kWmRButtonUp);
  EXPECT_FALSE(Down(kVkRButton));
  // The real release happens over the other window, which covers 10,30 to 110,130. The press after
  // it must count as a new one.
  Do("mousemove 50 80 mouseup 3 key alt+Tab", kWmSetFocus);
  Do(FormatText("mousemove %d %d mousedown 3", picture.left + 90, picture.top + 90),
     kWmRButtonDown);
  Do("mouseup 3", kWmRButtonUp);
}

TEST_P(PlayerWithDevice, FiftySwitchesLoseNeitherThePictureNorThePointer) {
  ExpectClicksToLand();
  for (int i = 1; i <= 50; ++i) {
    const bool windowed = i % 2 == 0;
    SetWindowed(windowed);
    // The switches 6 to 9 of every ten are not waited for, so the next one may come before the
    // window manager has finished. The fiftieth is even and ends in a window.
    if (i % 10 > 5) continue;  // an impatient player
    ASSERT_TRUE(PlayUntil([&] {
      return ShowsAllAt(windowed ? kFrame : Size{800, 600});
    })) << i
        << ": " << picture.width() << "x" << picture.height();
    EXPECT_EQ(Windowed(), windowed);
    EXPECT_FALSE(SDL_CursorVisible());
  }
  // Late answers to the hurried switches could still change the window, so they are let in before
  // the last look.
  LetTheWindowManagerCatchUp();
  ASSERT_TRUE(PlayUntil([&] { return ShowsAllAt(kFrame); }));
  ExpectClicksToLand();
}

TEST_F(Player, ASwitchTakenBackBeforeTheWindowManagerAnswersEndsInAWindow) {
  // While it is stopped, the window manager answers neither request. Both wait for it, and the
  // later one has to win.
  display.SignalWindowManager(SIGSTOP);
  SetWindowed(false);
  SetWindowed(true);
  display.SignalWindowManager(SIGCONT);
  LetTheWindowManagerCatchUp();
  EXPECT_TRUE(PlayUntil([&] {
    return !(SDL_GetWindowFlags(SdlWindowFor(hwnd)) & SDL_WINDOW_FULLSCREEN) && ShowsAllAt(kFrame);
  }));
}

class Pushing : public Player {
 protected:
  static constexpr Point kMiddle{kFrame.w / 2, kFrame.h / 2}, kLast{kFrame.w - 1, kFrame.h - 1};

  void SetUp() override {
    Player::SetUp();
    // Leaves room on all sides, so that the pointer can really get out of the window.
    test::RunCommand("xdotool getactivewindow windowmove 300 200");
    LetTheWindowManagerCatchUp();
    ASSERT_TRUE(PlayUntil([&] { return ShowsAllAt(kFrame); }));
  }

  // A hand does not stop at an edge.
  void Push(Point step, const char* hold = "") {
    std::string moves;
    for (int i = 0; i < 12; ++i) {
      moves += FormatText(" mousemove_relative -- %d %d", step.x, step.y);
      if (i % 2) moves += " sleep 0.01";
    }
    const int x = (picture.left + picture.right) / 2, y = (picture.top + picture.bottom) / 2;
    test::RunCommand(FormatText("xdotool mousemove %d %d %s %s", x, y, hold, moves.c_str()));
  }

  // A test for what does not happen has to wait: it may happen late.
  testing::AssertionResult StaysAt(Point wanted) {
    Point at;
    const auto reached = [&] { return User("GetCursorPos", out), (at = Rd<Point>(out)) == wanted; };
    if (PlayUntil(reached)) {
      // The end of the wait is fixed once, when the lambda is made. The place is then read again,
      // and a pointer that has drifted off by that time fails.
      PlayUntil([&, until = Milliseconds() + 150] { return Milliseconds() > until; });
      if (reached()) return testing::AssertionSuccess();
    }
    return testing::AssertionFailure() << "at " << at.x << ", " << at.y;
  }
};

TEST_F(Pushing, OverAnEdgeTouchesItInAWindowAndInAFullScreen) {
  for (const bool windowed : {true, false}) {
    SetWindowed(windowed);
    ASSERT_TRUE(PlayUntil([&] { return ShowsAllAt(windowed ? kFrame : Size{800, 600}); }));
    // From the middle of the window to its side are 128 pixels. Steps of 45 leave with the third,
    // after places close to the edge; a step of 140 leaves at once, with no place near the edge in
    // between. The edge must be touched either way.
    for (const int step : {45, 140}) {
      Push({-step, 0});
      EXPECT_TRUE(StaysAt({0, kMiddle.y})) << windowed << step;
      Push({step, 0});
      EXPECT_TRUE(StaysAt({kLast.x, kMiddle.y})) << windowed << step;
      Push({0, -step});
      EXPECT_TRUE(StaysAt({kMiddle.x, 0})) << windowed << step;
      Push({0, step});
      EXPECT_TRUE(StaysAt({kMiddle.x, kLast.y})) << windowed << step;
    }
  }
}

TEST_F(Pushing, ADragThatEndsOutsideEndsAtTheEdge) {
  for (int i = 0; i < 2; ++i) {
    Push({40, 0}, "mousedown 1");
    EXPECT_TRUE(StaysAt({kLast.x, kMiddle.y}));
    // The button is let go outside the window, but the game has to hear of it, and at the last
    // pixel on that side.
    EXPECT_EQ(Do("mouseup 1", kWmLButtonUp).lparam, Halves(kLast.x, kMiddle.y));
    test::RunCommand("xdotool mousemove_relative 9 9");
    EXPECT_FALSE(Down(kVkLButton));
  }
}

TEST_F(Pushing, ScrollsNothingOnceAnotherWindowHasTheFocus) {
  Push({40, 0});
  ASSERT_TRUE(StaysAt({kLast.x, kMiddle.y}));
  SDL_Window* const other = SDL_CreateWindow("Another program", 100, 100, 0);
  SDL_SetWindowPosition(other, 10, 30);
  // Without the focus the pointer is drawn back from the edge by the margin, since a game that
  // sees it there would go on scrolling.
  const Point inside{kLast.x - kScrollMargin, kMiddle.y};
  EXPECT_TRUE(StaysAt(inside));
  Push({40, 0});
  EXPECT_TRUE(StaysAt(inside)) << "on the way to the other window";

  // This is within the margin, too, but the player has put the pointer there and the window has
  // the focus, so it stays.
  const Point resting{kLast.x - 2, kMiddle.y};
  Do(FormatText("mousemove %d %d click 1", picture.left + resting.x, picture.top + resting.y),
     kWmSetFocus);
  EXPECT_TRUE(StaysAt(resting));
  // The first Alt+Tab leaves the game and draws the pointer inwards; the second returns and gives
  // it its real place back.
  for (const Point at : {inside, resting}) {
    test::RunCommand("xdotool key alt+Tab");
    EXPECT_TRUE(StaysAt(at)) << "in the window, beside its edge";
  }
}

TEST_F(Pushing, AClickLandsUnderThePointerAfterAnotherWindowHasComeAndGone) {
  const Point resting{5, 90};
  const std::string there =
      FormatText("mousemove %d %d", picture.left + resting.x, picture.top + resting.y);
  test::RunCommand("xdotool " + there);
  ASSERT_TRUE(StaysAt(resting));
  SDL_Window* const other = SDL_CreateWindow("Another program", 100, 100, 0);
  SDL_SetWindowPosition(other, 10, 30);
  ASSERT_TRUE(StaysAt({kScrollMargin, resting.y}));
  SDL_DestroyWindow(other);
  ASSERT_TRUE(PlayUntil([&] { return User("GetActiveWindow") == hwnd; }));
  // The real pointer has not moved since, so no motion corrects the place that was drawn inwards.
  // The click itself must land at 5,90 again.
  EXPECT_EQ(Do("click 1", kWmLButtonDown).lparam, Halves(resting.x, resting.y));
}

// The press has closed a panel of ours.
TEST_F(Player, TheRestOfAKeyPressThatWasTakenIsNotTheGames) {
  // Static, so that the hook can count without capturing anything.
  static int repeats = 0;
  SetAppInputHook([](const SDL_Event& event) {
    if (event.type != SDL_EVENT_KEY_DOWN || event.key.scancode != SDL_SCANCODE_ESCAPE) return false;
    repeats += event.key.repeat;
    // Takes the first press and lets the repeats pass. The game must not hear these either, nor
    // the release, as it never got the press.
    return !event.key.repeat;
  });
  sent.clear();
  test::RunCommand("xdotool keydown Escape");
  ASSERT_TRUE(PlayUntil([] { return repeats > 2; }));
  test::RunCommand("xdotool keyup Escape key a");
  const auto heard = [&](uint32_t vk) { return std::ranges::count(sent, vk, &Seen::wparam); };
  // The press and the release of A carry 'A', while the character is a small 'a'. Once both are
  // there, anything from Escape, which was typed earlier, would have arrived.
  ASSERT_TRUE(PlayUntil([&] { return heard('A') == 2; }));
  EXPECT_EQ(heard(kVkEscape), 0);
}

TEST_F(Player, ClosingTheWindowEndsTheGame) {
  Do("key alt+F4", kWmClose);
  // The usual handling of the close message destroys the window, and `answer` then posts the quit
  // message. No picture may be left on the screen.
  EXPECT_TRUE(PlayUntil([&] { return quit && Shown() == Size{}; }));
}

TEST_F(Player, AGameThatAsksBeforeItClosesAsksOnce) {
  // Answering 0 keeps the close message from its usual handling, so the window stays open, as when
  // a game asks first.
  answer = [](uint32_t, const Seen&) { return 0; };
  Do("key alt+F4", kWmClose);
  // Gives a second close message a little time to turn up.
  PlayUntil([&, until = Milliseconds() + 5] { return Milliseconds() > until; });
  EXPECT_EQ(std::ranges::count(sent, kWmClose, &Seen::msg), 1);
}

TEST_F(Player, AMessageBoxThatIsClosedAnswersCancelOrTheLastButton) {
  // Type and expected answer. Where there is a Cancel button, the answer is 2; the other two give
  // their last button, 5 for Ignore and 7 for No.
  const std::pair<uint32_t, uint32_t> answers[] = {{0x21, 2}, {0x22, 5}, {0x24, 7}, {0x26, 2}};
  // MessageBoxA does not return before the box is closed, so the keys come from another process.
  // They are repeated, as the first may come before the box is open.
  const test::Child player("sh -c 'while xdotool key alt+F4; do sleep 0.1; done'");
  for (const auto& [type, answer] : answers) {
    EXPECT_EQ(User("MessageBoxA", hwnd, "Delete it?", "Question", type), answer) << type;
  }
}

TEST_F(Player, AMessageBoxOpensOverTheLastPicture) {
  constexpr uint32_t kLast = 0x00FF00;
  // Three frames in different colours, so that an older one behind the box would be noticed.
  for (const uint32_t color : {0xFF0000u, 0x0000FFu, kLast}) {
    const std::vector<uint32_t> pixels(kFrame.w * kFrame.h, color);
    const Rect all = RectAt({}, kFrame);
    device->BlitFront(pixels.data(), 4 * kFrame.w, gfx::Format::X8R8G8B8, all, all);
    device->PresentFront();
  }
  bool seen = false;
  std::atomic<bool> answered = false;
  std::jthread player([&] {
    // Looks for the last colour while the box is open, before any key is sent. If it is not found
    // within ten seconds, the keys are sent all the same, so the test fails and does not hang.
    seen = test::WaitUntil([&] { return display.Rgb(picture.left, picture.top) == kLast; },
                           std::chrono::seconds(10));
    // RunCommand's pipe would stay open in the box, which is a process forked from this one.
    const test::Child keys("sh -c 'while xdotool key Escape; do sleep 0.1; done'");
    // Keeps `keys` alive until the box has been answered.
    answered.wait(false);
  });
  EXPECT_EQ(User("MessageBoxA", hwnd, "Save first?", "Question", 0x23), 2u);
  answered = true;
  answered.notify_one();
  // `seen` is a plain bool that the other thread writes, so it may be read only after the join.
  player.join();
  EXPECT_TRUE(seen);
}

class Typist : public Player {
 protected:
  void UseLayout(const char* layout) {
    ASSERT_EQ(test::RunCommand(FormatText("setxkbmap %s", layout)).exit_code, 0);
  }

  static void PlayRussianGame() {
    // A one-byte encoding for Cyrillic: U+0439 becomes 0x439 - 0x410 + 0xC0 = 0xE9. Anything below
    // U+0400 keeps its low byte.
    SetGameEncoding([](char32_t c) -> uint8_t { return c < 0x400 ? c : c - 0x410 + 0xC0; });
  }

  // Keys by their places, as the X server numbers them. Gives what the game hears but for Shift:
  // the virtual keys of the presses, and the characters.
  std::pair<std::vector<uint32_t>, std::string> Type(const std::string& keys) {
    constexpr uint32_t kReturn = '\r';
    Do("key " + keys + " Return", kWmKeyUp);
    // Return marks the end. It shows up three times, as press, character and release, and by then
    // the keys before it have been heard.
    PlayUntil([&] { return std::ranges::count(sent, kReturn, &Seen::wparam) == 3; });
    std::vector<uint32_t> pressed;
    std::string typed;
    for (const Seen& m : sent) {
      if (m.wparam == kReturn || m.wparam == kVkShift) continue;
      if (m.msg == kWmKeyDown) pressed.push_back(m.wparam);
      if (m.msg == kWmChar) typed += static_cast<char>(m.wparam);
    }
    return {pressed, typed};
  }
};

TEST_F(Typist, FindsTheKeysThatAreLabelledSoAndTypesWhatTheLayoutSays) {
  struct Case {
    const char *layout, *keys, *typed;
    std::vector<uint32_t> pressed;
  };
  // 10 to 19 are the digits; the letters begin at 24, 38 and 52. 108 is AltGr, but Alt on a US
  // keyboard, and Alt+Q types nothing.
  const Case cases[] = {{"us", "24 shift+24 11 shift+11 61", "qQ2@/", {'Q', 'Q', '2', '2', 0xBF}},
                        {"fr",
                         "24 25 shift+10 10 11 59 shift+59 47 94",
                         "az1&\xE9;.m<",
                         {'A', 'Z', '1', '1', '2', 0xBA, 0xBA, 'M', 0xE2}},
                        {"de",
                         "29 52 61 34 shift+34 20 35 108+24 108+26",
                         "zy-\xFC\xDC\xDF+@\x80",
                         {'Z', 'Y', 0xBD, 0xDB, 0xDB, 0xBD, 0xBB, 'Q', 'E'}},
                        {"us", "108+24", "", {}},
                        {"jp", "97 shift+97", "\\_", {0xDC, 0xDC}},
                        {"ua", "108+18 108+19", "[]", {'9', '0'}},
                        {"ru", "24 shift+24 59 10", "qQ1", {'Q', 'Q', 0xBC, '1'}}};
  for (const auto& [layout, keys, typed, pressed] : cases) {
    UseLayout(layout);
    // The virtual key follows the label, not the place: key 24 is Q on a US keyboard and A on a
    // French one. The Russian layout has no Latin labels, so there the keys count as on a US
    // keyboard.
    EXPECT_EQ(Type(keys), std::pair(pressed, std::string(typed))) << layout;
  }
  PlayRussianGame();
  // The same keys give Cyrillic once the game's encoding has it. The string is split because
  // "\xE11" would be read as a single escape.
  EXPECT_EQ(Type("24 shift+24 59 10").second,
            "\xE9\xC9\xE1"
            "1");
}

TEST_F(Typist, NoticesThatKeysHaveSwitchedTheLayout) {
  PlayRussianGame();
  UseLayout("us,ru -option grp:alt_shift_toggle");
  // Not xdotool, which chooses a layout for each key that it presses.
  for (const uint32_t letter : {0x61, 0xF4, 0x61}) {
    sent.clear();
    test::RunCommand("xte 'key a'");
    const auto typed = [&] { return std::ranges::find(sent, kWmChar, &Seen::msg); };
    ASSERT_TRUE(PlayUntil([&] { return typed() != sent.end(); }));
    EXPECT_EQ(typed()->wparam, letter);
    test::RunCommand("xte 'keydown Alt_L' 'keydown Shift_L' 'keyup Shift_L' 'keyup Alt_L'");
  }
}

TEST_F(Typist, LetsTheKeyGoThatWasPressedUnderAnotherLayout) {
  Do("keydown 24", kWmKeyDown);
  UseLayout("fr");
  // The release has to name the same key as the press, or the game would think that Q is still
  // held. The next press goes by the new layout and is A.
  EXPECT_EQ(Do("keyup 24", kWmKeyUp).wparam, 'Q');
  EXPECT_EQ(Do("key 24", kWmKeyUp).wparam, 'A');
}

TEST_F(Typist, HasTheLocksAsTheKeyboardHasThem) {
  constexpr uint32_t kHome = 0x24, kDelete = 0x2E;
  const auto locked = [&](uint32_t vk) { return (User("GetKeyState", vk) & 1) != 0; };
  // Without Num Lock these two keys of the number pad are Home and Delete, and type nothing.
  EXPECT_EQ(Type("79 91"), std::pair(std::vector{kHome, kDelete}, std::string()));

  SDL_Window* const other = SDL_CreateWindow("Another program", 100, 100, 0);
  SDL_SetWindowPosition(other, 10, 30);
  ASSERT_TRUE(PlayUntil([&] { return User("GetActiveWindow") == 0; }));
  // The locks change while the other window has the focus, so the game gets no key messages for
  // them. GetKeyState, whose lowest bit is the lock, must be right as soon as the focus returns.
  test::RunCommand("xdotool key Num_Lock Caps_Lock");
  Do(FormatText("mousemove %d %d click 1", picture.left + 50, picture.top + 50), kWmSetFocus);
  EXPECT_TRUE(locked(kVkNumLock) && locked(kVkCapital));
  EXPECT_EQ(Type("79 91 38").second, "7.A");
  // Now the locks are switched off under the game's eyes: 79 is Home again and types nothing, and
  // the letter is small.
  EXPECT_EQ(Type("Caps_Lock Num_Lock 79 38").second, "a");
  EXPECT_FALSE(locked(kVkNumLock) || locked(kVkCapital));
}

// Else a click beside it would put it behind the game.
TEST_F(Player, AMessageBoxWithoutAnOwnerStaysInFrontOfTheGame) {
  static SDL_Window* in_front_of = nullptr;
  SetMessageBoxHook([](const SDL_MessageBoxData* box, int*) {
    in_front_of = box->window;
    // Says that the box has been dealt with, so none opens that would wait for a player.
    return true;
  });
  User("MessageBoxA", 0, "Save first?", "Question", 0x23);
  // The game named no owner, but the box must still be given the game's window.
  EXPECT_EQ(in_front_of, SdlWindowFor(hwnd));
}

TEST_F(Player, AMessageBoxTakesEscapeForCancel) {
  const test::Child player("sh -c 'while xdotool key Escape; do sleep 0.1; done'");
  EXPECT_EQ(User("MessageBoxA", hwnd, "Save first?", "Question", 0x23), 2u);
}

}  // namespace
}  // namespace recomp::hle::user32
