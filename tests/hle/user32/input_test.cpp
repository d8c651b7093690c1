// From SDL's key and mouse events, and from scripts, to messages.
#include <fstream>
#include <sstream>

#include "gfx/present_state.h"
#include "hle/user32/fixture.h"
#include "hle/user32/input_script.h"

namespace recomp::hle::user32 {
namespace {

using testing::HasSubstr;

// Gives host events straight to one window, so that a test reads as a list of gestures followed by
// the messages expected from them. Buttons carry no position of their own here; Move has to come
// first where the place matters.
class Input : public Windows {
 protected:
  void Key(SDL_Scancode key, bool down) { Give(hwnd, KeyEvent(key, down)); }
  void Move(float x, float y) { Give(hwnd, MotionEvent(0, {x, y}, {})); }
  void Left(bool down, uint8_t clicks = 1) {
    Give(hwnd, ButtonEvent(SDL_BUTTON_LEFT, down, clicks));
  }

  // Returns the character that a press of the key leads to, or "" if there is none. The queue is
  // emptied first, so that the key-down found is this key's and not an older one. The key-up stays
  // in the queue until the next call, or the test itself, takes it.
  std::string Type(SDL_Scancode key) {
    Taken();
    Key(key, true);
    Peek({0, kWmKeyDown, kWmSysKeyDown});
    User("TranslateMessage", out);
    Key(key, false);
    const auto typed = Peek({0, kWmChar, kWmChar});
    return typed ? std::string(1, static_cast<char>(typed->wparam)) : "";
  }

  // The popup has no frame, so its client area starts at screen point (100, 50). A pointer still
  // at the screen's origin is therefore told as (-100, -50) in several tests below.
  const uint32_t hwnd = Create(kPopup, {100, 50});
};

TEST_F(Input, ALetterIsNotOvertakenByTheKeysThatWait) {
  Taken();
  Key(SDL_SCANCODE_A, true);
  Key(SDL_SCANCODE_RETURN, true);
  Peek({0, kWmKeyDown, kWmKeyDown});
  User("TranslateMessage", out);
  // Both key-downs were waiting before the translation. The range covers Return's key-down as well
  // as the character, so 'a' comes out only if it was put ahead of Return.
  EXPECT_EQ(Peek({0, kWmKeyDown, kWmChar}).value().wparam, 'a');
}

TEST_F(Input, KeyMessagesCarryScanCodeAndState) {
  // In the last number the low half is the repeat count and bits 16 to 23 the scan code. Bit 24
  // marks an extended key, bit 29 a held Alt, bit 30 a key that was down before, and bit 31 a
  // release. So 0xC01E0001 is the release of scan code 0x1E. The steps build on each other: F4 is
  // a system key only because Alt went down before it.
  const std::tuple<SDL_Scancode, bool, Seen> steps[] = {
      {SDL_SCANCODE_A, true, {kWmKeyDown, 'A', 0x001E0001}},
      {SDL_SCANCODE_A, true, {kWmKeyDown, 'A', 0x401E0001}},
      {SDL_SCANCODE_A, false, {kWmKeyUp, 'A', 0xC01E0001}},
      {SDL_SCANCODE_RCTRL, true, {kWmKeyDown, 0x11, 0x011D0001}},
      {SDL_SCANCODE_KP_ENTER, true, {kWmKeyDown, 0x0D, 0x011C0001}},
      {SDL_SCANCODE_LEFT, true, {kWmKeyDown, 0x25, 0x014B0001}},
      {SDL_SCANCODE_KP_4, true, {kWmKeyDown, 0x64, 0x004B0001}},
      {SDL_SCANCODE_F10, true, {kWmSysKeyDown, 0x79, 0x00440001}},
      {SDL_SCANCODE_F10, false, {kWmSysKeyUp, 0x79, 0xC0440001}},
      {SDL_SCANCODE_LALT, true, {kWmSysKeyDown, 0x12, 0x20380001}},
      {SDL_SCANCODE_F4, true, {kWmSysKeyDown, 0x73, 0x203E0001}},
      {SDL_SCANCODE_F4, false, {kWmSysKeyUp, 0x73, 0xE03E0001}},
      {SDL_SCANCODE_LALT, false, {kWmSysKeyUp, 0x12, 0xC0380001}}};
  for (const auto& [key, down, message] : steps) {
    Key(key, down);
    // This key has no message of its own, so the list taken below must hold the other key's
    // message alone.
    Key(SDL_SCANCODE_NONUSHASH, down);
    EXPECT_EQ(Taken(), Messages{message});
  }
  // Right Ctrl is still held from the steps above: the high bits say down, and the lowest bit has
  // been toggled by its single press.
  EXPECT_EQ(User("GetKeyState", kVkRControl), 0xFF81u);
  EXPECT_FALSE(Down(kVkLControl));
  // A is up again, so only the bit for "pressed since the last question" is set, and asking clears
  // it.
  EXPECT_EQ(User("GetAsyncKeyState", 'A'), 1u);
  EXPECT_EQ(User("GetAsyncKeyState", 'A'), 0u);
}

// SDL has a US layout of its own.
TEST_F(Input, TypesWhatAUsKeyboardDoes) {
  for (const bool shift : {false, true}) {
    Key(SDL_SCANCODE_RSHIFT, shift);
    for (int code = SDL_SCANCODE_A; code <= SDL_SCANCODE_SLASH; ++code) {
      const auto key = static_cast<SDL_Scancode>(code);
      // The key gives no message, as the test above shows, so there is no character to compare.
      if (key == SDL_SCANCODE_NONUSHASH) continue;
      const auto character =
          static_cast<char>(SDL_GetKeyFromScancode(key, shift ? SDL_KMOD_SHIFT : 0, false));
      EXPECT_EQ(Type(key), std::string(1, character)) << code;
    }
  }
  // Right Shift is still held from the last round of the loop. With Caps Lock it gives a small
  // "a". It turns keypad 8 into an arrow while Num Lock is on, and gives "7" once Num Lock is off.
  // The two lock keys type nothing themselves.
  std::string typed;
  for (const SDL_Scancode key : {SDL_SCANCODE_CAPSLOCK, SDL_SCANCODE_A, SDL_SCANCODE_KP_8,
                                 SDL_SCANCODE_NUMLOCKCLEAR, SDL_SCANCODE_KP_7}) {
    typed += Type(key);
  }
  EXPECT_EQ(typed, "a7");
  Key(SDL_SCANCODE_LCTRL, true);
  EXPECT_EQ(Type(SDL_SCANCODE_C), "\3");
}

TEST_F(Input, AnswersQuestionsAboutKeys) {
  // Type 0 leads from virtual key to scan code, 1 back again, 2 to a character, and 3 back while
  // telling left from right: scan code 0x2A is 0x10 by type 1 but 0xA0, left Shift, by type 3.
  // 0x141 must not be cut down to 0x41, and the unknown type 4 gives 0.
  const uint32_t mapped[][3] = {{0x2A, 3, 0xA0}, {0x2A, 1, 0x10}, {0x1D, 3, 0xA2}, {0x47, 1, 0x24},
                                {0x2C, 0, 0x37}, {0x67, 0, 0x47}, {'Q', 2, 'Q'},   {0x6E, 2, '.'},
                                {0x6F, 2, '/'},  {0x141, 0, 0},   {'Q', 4, 0}};
  for (const auto& [code, type, result] : mapped) {
    EXPECT_EQ(User("MapVirtualKeyA", code, type), result) << code << " " << type;
  }
  // The high byte asks for Shift: 0x100 + 0x41. A character that the US layout lacks gives -1 in
  // 16 bits.
  EXPECT_EQ(User("VkKeyScanA", 'A'), 0x141u);
  EXPECT_EQ(User("VkKeyScanA", 0xE9), 0xFFFFu);
  // Bit 24 makes scan code 0x35 the keypad's slash rather than the main one. The result is the
  // length of the name, and 0 where an extended code has no name.
  EXPECT_EQ(User("GetKeyNameTextA", 0x01350000, out, 50), 5u);
  EXPECT_EQ(GStr(out), "Num /");
  EXPECT_EQ(User("GetKeyNameTextA", 0x01020000, out, 50), 0u);
}

TEST_F(Input, AHotKeyTakesThePlaceOfItsPress) {
  EXPECT_EQ(User("RegisterHotKey", hwnd, 9, kModControl, 'S'), 1u);
  // Neither another id, nor no window, nor the extra bit 8 makes this a different combination, so
  // it is refused as already registered.
  EXPECT_EQ(User("RegisterHotKey", 0, 8, kModControl | 8, 'S'), 0u);
  EXPECT_EQ(GetLastError(), 1409u);
  Key(SDL_SCANCODE_LCTRL, true);
  Taken();
  Key(SDL_SCANCODE_S, true);
  // The key, 0x53, is in the high half and the modifiers, 2 for Ctrl, in the low one. No key-down
  // for S comes with it.
  EXPECT_EQ(Taken(), (Messages{{kWmHotKey, 9, 0x530002}}));
  // With Shift added the modifiers no longer match, and S has not been released since its first
  // press.
  Key(SDL_SCANCODE_LSHIFT, true);
  Key(SDL_SCANCODE_S, true);
  EXPECT_EQ(Taken(kWmHotKey, kWmHotKey), Messages{});
  EXPECT_EQ(User("UnregisterHotKey", hwnd, 9), 1u);
  EXPECT_EQ(User("UnregisterHotKey", hwnd, 9), 0u);
  EXPECT_EQ(GetLastError(), 1419u);
}

TEST_F(Input, ButtonsActWhereTheLastMotionWas) {
  // The 800 by 600 picture is doubled and lies at x 200 to 1800. So (600, 300) is told as ((600 -
  // 200) / 2, 150), and x 10, left of the picture, is held at 0.
  SDL_SetWindowSize(SdlWindowFor(hwnd), 2000, 1200);
  Move(10, 300);
  Left(true);
  Left(false);
  Move(600, 300);
  Left(true);
  // The window hears nothing of this button: no message for it is in the list below.
  Give(hwnd, ButtonEvent(SDL_BUTTON_X1, true));
  // Two steps down are -240, or 0xFF10 in the high half, above the 1 for the held left button.
  // Unlike the other mouse messages this one carries screen coordinates: (200, 150) plus the
  // window's (100, 50).
  Give(hwnd, {.wheel = {.type = SDL_EVENT_MOUSE_WHEEL, .y = -2}});
  Left(false);
  // Motions of kTestPointer are in the game's own pixels already: 900 is neither halved nor held
  // within the picture. GetCursorPos then adds the window's origin.
  Give(hwnd, MotionEvent(kTestPointer, {900, 7}, {}));
  EXPECT_EQ(Taken(), (Messages{{kWmMouseMove, 0, Halves(0, 150)},
                               {kWmLButtonDown, 1, Halves(0, 150)},
                               {kWmLButtonUp, 0, Halves(0, 150)},
                               {kWmMouseMove, 0, Halves(200, 150)},
                               {kWmLButtonDown, 1, Halves(200, 150)},
                               {kWmMouseWheel, 0xFF100001, Halves(300, 200)},
                               {kWmLButtonUp, 0, Halves(200, 150)},
                               {kWmMouseMove, 0, Halves(900, 7)}}));
  User("GetCursorPos", out);
  EXPECT_EQ(Rd<Point>(out), (Point{1000, 57}));
}

// SDL calls clicks double that are up to 32 window points apart.
TEST_F(Input, ADoubleClickIsOneByTheGamesOwnPixels) {
  SDL_SetWindowSize(SdlWindowFor(hwnd), 1600, 1200);
  // Each press claims to be SDL's second click, so the verdict must come from the distance, the
  // button and what went before. The window is twice the picture's size: x 200, 210 and 218 are
  // the game's 100, 105 and 109. All presses are 100 ms apart.
  const auto second = [&](float x, uint64_t ms, uint8_t button = SDL_BUTTON_LEFT) {
    SDL_Event press = ButtonEvent(button, true, 2);
    press.button.timestamp = SDL_MS_TO_NS(ms);
    Move(x, 400);
    Give(hwnd, press);
    press.type = SDL_EVENT_MOUSE_BUTTON_UP;
    Give(hwnd, press);
    // The range takes in the release too; the press comes first in it.
    return Taken(kWmLButtonDown, kWmRButtonDblClk).front().msg == kWmLButtonDblClk;
  };
  EXPECT_FALSE(second(200, 1000));
  EXPECT_FALSE(second(210, 1100)) << "5 pixels";
  EXPECT_TRUE(second(218, 1200)) << "4 pixels";
  EXPECT_FALSE(second(218, 1300)) << "the third";
  EXPECT_FALSE(second(218, 1400, SDL_BUTTON_RIGHT));
  // The right button's press came in between, so this left click starts a new pair, which the next
  // one completes.
  EXPECT_FALSE(second(218, 1500));
  EXPECT_TRUE(second(218, 1600));
}

// The first click has closed a panel.
TEST_F(Input, AClickIsNotTheSecondOfOneThatTheGameHasNotSeen) {
  Left(true);
  Left(false);
  // A hook that returns true takes the event, and the game hears nothing of this middle click.
  SetAppInputHook([](const SDL_Event&) { return true; });
  Left(true);
  Left(false);
  SetAppInputHook(nullptr);
  Taken();
  // The host counts two, but its first click was the one the hook took.
  Left(true, 2);
  EXPECT_EQ(Taken().front().msg, kWmLButtonDown);
}

// The first click has closed the window that lay over this one.
TEST_F(Input, ADoubleClickIsMadeInOneWindow) {
  // Both windows have their origin at (100, 50), so the two clicks fall on the same pixel and
  // differ only in their window.
  const uint32_t below = Create(kPopup, {100, 50}, {800, 600});
  for (const uint32_t window : {hwnd, below}) {
    Give(window, MotionEvent(0, {300, 200}, {}));
    for (const bool down : {true, false}) Give(window, ButtonEvent(SDL_BUTTON_LEFT, down));
  }
  EXPECT_EQ(Taken(kWmLButtonDblClk, kWmLButtonDblClk), Messages{});
}

TEST_F(Input, OfMotionsThatFollowEachOtherOnlyTheLastWaits) {
  const uint32_t other = Create();
  const auto move = [&](uint32_t window, float x) { Give(window, MotionEvent(0, {x, 0}, {})); };
  for (const float x : {1, 2}) move(hwnd, x);
  Left(true);
  // These follow the press, so they may replace each other but not the motion at 2, which tells
  // where the press happened.
  for (const float x : {3, 4}) move(hwnd, x);
  // A motion in the other window separates 4 from 6, and so all three stay.
  move(other, 5);
  move(hwnd, 6);
  Left(false);
  move(hwnd, 7);
  EXPECT_EQ(Taken(), (Messages{{kWmMouseMove, 0, 2},
                               {kWmLButtonDown, 1, 2},
                               {kWmMouseMove, 1, 4},
                               {kWmMouseMove, 1, 5},
                               {kWmMouseMove, 1, 6},
                               {kWmLButtonUp, 0, 6},
                               {kWmMouseMove, 0, 7}}));
}

// SDL keeps 65,535 events.
TEST_F(Input, AFloodOfMotionsLosesNoClick) {
  const auto push = [&](SDL_Event event) {
    // The event goes through SDL's own queue here, so it needs the window's id to find its way.
    event = InWindow(event, SDL_GetWindowID(SdlWindowFor(hwnd)));
    return SDL_PushEvent(&event);
  };
  const auto flood = [&](float y) {
    // The last x is 70,000 % 500 = 0, which is why the floods end at (0, 1) and (0, 2).
    for (int x = 1; x <= 70'000; ++x) push(MotionEvent(0, {static_cast<float>(x % 500), y}, {}));
  };
  Taken();
  flood(1);
  // The push itself must succeed: a queue filled up with motions would refuse the click.
  EXPECT_TRUE(push(ButtonEvent(SDL_BUTTON_LEFT, true)));
  flood(2);
  EXPECT_TRUE(push(KeyEvent(SDL_SCANCODE_A, true)));
  push(MotionEvent(0, {7, 3}, {}));
  ASSERT_TRUE(WaitUntil([&] { return PumpHostEvents(), Down('A'); }));
  EXPECT_EQ(Taken(), (Messages{{kWmMouseMove, 0, Halves(0, 1)},
                               {kWmLButtonDown, 1, Halves(0, 1)},
                               {kWmMouseMove, 1, Halves(0, 2)},
                               {kWmKeyDown, 'A', 0x001E0001},
                               {kWmMouseMove, 1, Halves(7, 3)}}));
}

TEST_F(Input, ATouchpadsSwipeIsToldInWholeSteps) {
  const auto swipe = [&](int times, float y) {
    for (int i = 0; i < times; ++i) {
      Give(hwnd, {.wheel = {.type = SDL_EVENT_MOUSE_WHEEL, .y = y}});
    }
    // Only the steps are compared, so the position is blanked.
    Messages steps = Taken();
    for (Seen& m : steps) m.lparam = 0;
    return steps;
  };
  // Fifteen tenths make one whole step and leave 0.5. Turning round drops that rest, as 0.5 - 1
  // would not reach a whole step. Then 2.5 gives two steps in one message, 240, and not three.
  EXPECT_EQ(swipe(15, 0.1f), (Messages{{kWmMouseWheel, 120 << 16}}));
  EXPECT_EQ(swipe(1, -1), (Messages{{kWmMouseWheel, 0xFF880000}})) << "half a step is left over";
  EXPECT_EQ(swipe(1, 2.5f), (Messages{{kWmMouseWheel, 240 << 16}}));
}

class Edges : public Input {
 protected:
  // Where the game believes the pointer to be, by its messages.
  std::optional<Point> Told() {
    const Messages moves = Taken(kWmMouseMove, kWmMouseMove);
    if (moves.empty()) return std::nullopt;
    // The halves are signed: a pointer left of the window or above it has negative coordinates.
    const uint32_t at = moves.back().lparam;
    return Point{static_cast<int16_t>(at), static_cast<int16_t>(at >> 16)};
  }
  // It comes from `from`, is last seen at `at`, and goes on to somewhere else.
  std::optional<Point> Leave(gfx::PointF from, gfx::PointF at) {
    for (const auto& [x, y] : {from, at}) Move(x, y);
    Give(hwnd, {.type = SDL_EVENT_WINDOW_MOUSE_LEAVE});
    return Told();
  }
};

// As on Wayland, where it was last seen a step before the edge.
TEST_F(Edges, APointerThatLeavesTouchesTheEdgeThatItHasGoneOver) {
  User("ShowWindow", hwnd, 1);  // gives it the focus
  Taken();                      // SDL tells where its pointer is
  // The last step decides which edge is meant, by its direction and length. (788, 3) is nearest to
  // the upper edge, yet a step to the right ends at x 799. The other coordinate stays as it was,
  // like 303 in the second case. A step of 10 at x 410 reaches no edge, and the point is left
  // alone.
  EXPECT_EQ(Leave({770, 300}, {788, 300}), (Point{799, 300}));
  EXPECT_EQ(Leave({100, 300}, {60, 303}), (Point{0, 303}));
  EXPECT_EQ(Leave({760, 3}, {788, 3}), (Point{799, 3})) << "along the upper edge";
  EXPECT_EQ(Leave({776, 9}, {788, 0}), (Point{799, 0})) << "through the corner";
  EXPECT_EQ(Leave({400, 500}, {402, 580}), (Point{402, 599}));
  EXPECT_EQ(Leave({400, 300}, {410, 300}), (Point{410, 300})) << "to a window that lies over it";
}

TEST_F(Edges, APointerThatLeavesAWindowWithoutTheFocusScrollsNothing) {
  EXPECT_EQ(Leave({700, 300}, {799, 0}), (Point{799, 0}));
  // Later the pointer is told 32 pixels inside both edges it touched: 799 - 32 and 0 + 32. A game
  // that scrolls at its edges stops then.
  EXPECT_TRUE(WaitUntil([&] { return Told() == Point{767, 32}; }));
}

TEST_F(Edges, ADragStaysWhereItsMotionsHaveLeftIt) {
  User("ShowWindow", hwnd, 1);
  // The same motions without the button end at x 799 in the test above.
  Left(true);
  EXPECT_EQ(Leave({770, 300}, {788, 300}), (Point{788, 300}));
}

// A game may scroll at the outermost pixel alone.
TEST_F(Edges, TheOutermostPointsOfThePictureAreItsOutermostPixels) {
  constexpr Size kPicture{1820, 1024}, kDesktop{1631, 917};
  const uint32_t window = Create(kPopup, {}, kPicture);
  const auto told = [&](int x, int y) {
    Give(window, MotionEvent(0, {static_cast<float>(x), static_cast<float>(y)}, {}));
    return Told();
  };
  // Mostly sizes whose scale is no whole number, smaller and larger than the picture, where
  // rounding could miss the last pixel.
  for (const Size host : {kDesktop, kPicture, Size{320, 240}, Size{700, 394}, Size{3839, 2160}}) {
    SDL_SetWindowSize(SdlWindowFor(window), host.w, host.h);
    for (const float inset : {0.f, 0.125f}) {
      gfx::SetOutputInsets(inset, inset / 2);
      for (const gfx::View view :
           {gfx::View{}, gfx::View{0, 0, 0.4f, 0.4f}, {0.7f, 0.7f, 0.3f, 0.3f}}) {
        gfx::SetView(view);
        const Rect shown = gfx::FitRect(kPicture.w, kPicture.h, host.w, host.h);
        // A zoomed view shows only one corner of the picture, so each corner is checked only in
        // views that contain it.
        if (view.x == 0) {
          EXPECT_EQ(told(shown.left, shown.top), Point{}) << host.w << " " << inset;
        }
        // The floats 0.7 and 0.3 add up to exactly 1, so the last view is checked here too.
        if (view.x + view.w == 1) {
          EXPECT_EQ(told(shown.right - 1, shown.bottom - 1), (Point{1819, 1023}))
              << host.w << " " << inset;
        }
      }
    }
  }
}

TEST_F(Input, AReleaseIsDroppedExactlyWhenItsPressWas) {
  // The bounds end before 100. The first round presses outside at 100 and releases inside at 99,
  // and the game hears of neither. The second presses at 99 and releases at 100, and the release
  // gets through because its press did.
  SetPointerBounds(true, 0, 0, 100, 100);
  for (const float x : {100, 99}) {
    Move(x, 0);
    Left(true);
    Move(199 - x, 0);
    Left(false);
  }
  EXPECT_EQ(Taken(kWmLButtonDown, kWmLButtonUp),
            (Messages{{kWmLButtonDown, 1, 99}, {kWmLButtonUp, 0, 100}}));
}

TEST_F(Input, AMenuCannotKeepAReleaseFromTheGame) {
  Key(SDL_SCANCODE_UP, true);
  Left(true);
  Taken();
  SetAppInputHook([](const SDL_Event&) { return true; });
  // The first release belongs to a press that the game has seen, so it passes the hook. The press
  // after it is taken, and its own release with it.
  for (const bool down : {false, true, false}) {
    Key(SDL_SCANCODE_UP, down);
    Left(down);
  }
  EXPECT_EQ(Taken(),
            (Messages{{kWmKeyUp, 0x26, 0xC1480001}, {kWmLButtonUp, 0, Halves(-100, -50)}}));
}

// As when the port plays a drag while the player's finger is still down.
TEST_F(Input, TheReleaseOfATakenPressLeavesAnotherMousesButtonDown) {
  constexpr SDL_MouseID kOther = 7;
  // Takes the events of each mouse but kOther.
  SetAppInputHook([](const SDL_Event& event) { return event.button.which != kOther; });
  Left(true);
  Give(hwnd, {.button = {.type = SDL_EVENT_MOUSE_BUTTON_DOWN,
                         .which = kOther,
                         .button = SDL_BUTTON_LEFT,
                         .down = true}});
  // This mouse's press was taken, so its release must not end the other's drag, though the button
  // is the same.
  Left(false);
  EXPECT_EQ(Taken(), (Messages{{kWmLButtonDown, 1, Halves(-100, -50)}}));
}

TEST_F(Input, LosingTheFocusReleasesEverythingOnce) {
  Give(hwnd, {.type = SDL_EVENT_WINDOW_FOCUS_GAINED});
  Key(SDL_SCANCODE_LSHIFT, true);
  Move(90, 80);
  Left(true);
  Taken(0, 0);
  Give(hwnd, {.type = SDL_EVENT_WINDOW_FOCUS_LOST});
  Left(false);
  // The button is released before the focus messages, at its last place and with 4 for the held
  // Shift. Shift gets no key-up message; only its state is cleared. The real release that follows
  // adds nothing.
  EXPECT_EQ(
      Taken(0, 0),
      (Messages{
          {kWmLButtonUp, 4, Halves(90, 80)}, {kWmActivateApp}, {kWmActivate}, {kWmKillFocus}}));
  EXPECT_FALSE(Down(kVkShift));
}

TEST_F(Input, TheHostsPointerIsHeldByTheWindowThatHasTheClip) {
  const auto held = [](uint32_t window) {
    return SDL_GetWindowRelativeMouseMode(SdlWindowFor(window));
  };
  const uint32_t here = guest.Put(Rect{110, 60, 120, 70}), there = guest.Put(Rect{0, 0, 50, 50});
  User("ClipCursor", here);
  EXPECT_FALSE(held(hwnd)) << "the game draws its own cursor";
  g_proc->game.own_cursor = false;
  // The clip is set once more, now that the game has the system's cursor, and this time it holds
  // the pointer.
  User("ClipCursor", here);
  EXPECT_TRUE(held(hwnd));

  // This clip lies outside the first window, which starts at (100, 50). The new window covers it,
  // but holds the pointer only after a motion has reached it.
  User("ClipCursor", there);
  const uint32_t later = Create(kPopup, {}, {50, 50});
  EXPECT_FALSE(held(hwnd) || held(later));
  Give(later, MotionEvent(0, {1, 1}, {}));
  EXPECT_TRUE(held(later));
  User("ClipCursor", 0);
  EXPECT_FALSE(held(later));
}

TEST_F(Input, AClipHoldsTheSystemsCursorButNotTheGamesOwn) {
  User("SetCursorPos", 0, 1000);
  User("ClipCursor", guest.Put(Rect{110, 60, 901, 651}));
  User("GetCursorPos", out);
  // The cursor is moved into the clip at once. The right and bottom sides are exclusive: 651
  // allows 650.
  EXPECT_EQ(Rd<Point>(out), (Point{110, 650}));
  g_proc->game.own_cursor = false;
  // Relative motions add up: 1.5 pixels give one whole step from 110 to 111, which is 11 in the
  // window. Downwards the clip stops it at 650, or 600 in the window.
  for (int i = 0; i < 2; ++i) Give(hwnd, MotionEvent(0, {}, {0.75f, 5}));
  EXPECT_EQ(Taken(), (Messages{{kWmMouseMove, 0, Halves(11, 600)}}));
  g_proc->game.own_cursor = true;
  // With the game's own cursor the position counts again, although screen point (101, 52) lies
  // outside the clip.
  Move(1, 2);
  EXPECT_EQ(Taken(), (Messages{{kWmMouseMove, 0, Halves(1, 2)}}));
  EXPECT_EQ(User("ShowCursor", 1), 1u);
  EXPECT_FALSE(SDL_CursorVisible());
}

TEST_F(Input, ACursorThatTheGameKeepsPuttingBackIsSteeredToTheHosts) {
  // Stands in for the game's answer: its cursor is at (10, 10) and moves two pixels for each one
  // it is told horizontally.
  g_proc->game.game_cursor = [](uint32_t window, int32_t& x, int32_t& y, float& kx, float&) {
    x = y = 10;
    kx = 2;
    return window == 77;
  };
  const auto told = [&] {
    User("SetCursorPos", 400, 300);
    User("GetCursorPos", out);
    return Rd<Point>(out);
  };
  // The window's user data, at index -21, is what game_cursor receives as its window.
  User("SetWindowLongA", hwnd, -21, 77);
  Move(51, 30);
  EXPECT_EQ(told(), (Point{400, 300}));  // the window has no display mode
  SetExclusiveMode(hwnd, 800, 600);
  // The host's pointer is 41 and 20 pixels away from the game's cursor. Halved by kx and rounded,
  // the first is 21, so the centre (400, 300) is answered as (421, 320).
  EXPECT_TRUE(WaitUntil([&] { return told() == Point{421, 320}; }));
  Give(hwnd, {.type = SDL_EVENT_WINDOW_MOUSE_LEAVE});
  EXPECT_EQ(told(), (Point{400, 300}));
}

TEST_F(Input, TheRawSinkHearsWholeStepsAndNoRepeats) {
  using enum RawInput::Kind;
  // Static, because the sink is a lambda without captures.
  static std::vector<std::tuple<RawInput::Kind, int, int>> heard;
  SetRawInputSink([](const RawInput& raw) { heard.emplace_back(raw.kind, raw.code, raw.value); });
  for (const bool down : {true, true, false}) Give(hwnd, KeyEvent(SDL_SCANCODE_RCTRL, down));
  for (int i = 0; i < 2; ++i) Give(hwnd, MotionEvent(0, {}, {0.5f, -0.75f}));
  for (const uint8_t button : {2, 3, 5, 6}) Give(hwnd, ButtonEvent(button, true));
  Give(hwnd, {.wheel = {.type = SDL_EVENT_MOUSE_WHEEL, .y = -1}});
  // The extended right Ctrl is 0x1D + 0x80, and its repeated press is left out. Two motions of
  // -0.75 make one whole step, -1. Of SDL's buttons, 3 becomes 1 and 5 becomes 4, while 6 is not
  // told.
  const decltype(heard) expected = {{RawInput::Kind::Key, 0x9D, 1},
                                    {RawInput::Kind::Key, 0x9D, 0},
                                    {MouseX, 0, 1},
                                    {MouseY, 0, -1},
                                    {MouseButton, 2, 1},
                                    {MouseButton, 1, 1},
                                    {MouseButton, 4, 1},
                                    {Wheel, 0, -120}};
  EXPECT_EQ(heard, expected);
}

TEST_F(Input, TheEventSinkTakesTheHostsEventsFromTheGame) {
  static bool heard = false;
  SetHostEventSink([](const SDL_Event& event) { heard |= event.type == SDL_EVENT_KEY_DOWN; });
  SDL_Event key = InWindow(KeyEvent(SDL_SCANCODE_A, true), SDL_GetWindowID(SdlWindowFor(hwnd)));
  SDL_PushEvent(&key);
  EXPECT_TRUE(WaitUntil([] { return PumpHostEvents(), heard; }));
  EXPECT_EQ(Taken(), Messages{});
}

TEST(InputScript, ReadsCommandsAndLeavesOutWhatIsDamaged) {
  // The lines are out of order and one ends in a carriage return. The blank line and "first",
  // which has no time in front, are passed over without a warning; the damaged ones that do start
  // with a number are each named.
  std::istringstream script(
      "3 key Return\r\n2 click right 0.5 # held\n\nfirst\n0 goto 450 120\n"
      "1 jump\n1 move 5\n1 key\n1 key Any\n1 goto inf 0\nnan click\n");
  std::vector<TestEvent> events;
  EXPECT_EQ(
      LogOf([&] { events = ReadInputScript(script); }),
      "warning: TEST_INPUT: bad line: 1 jump\nwarning: TEST_INPUT: bad line: 1 move 5\n"
      "warning: TEST_INPUT: bad line: 1 key\nwarning: TEST_INPUT: unknown key Any\n"
      "warning: TEST_INPUT: bad line: 1 goto inf 0\nwarning: TEST_INPUT: bad line: nan click\n");
  std::ostringstream told;
  for (const auto& [t, e] : events) {
    told << t << ":";
    if (e.type == SDL_EVENT_MOUSE_MOTION) {
      told << e.motion.xrel << "," << e.motion.yrel << " ";
    } else {
      // Of the types that the script makes, only keys come before motions; the rest here are
      // buttons.
      told << (e.type < SDL_EVENT_MOUSE_MOTION ? int{e.key.scancode} : e.button.button) << " ";
    }
  }
  // goto first pushes the pointer into the corner three times, then walks in steps of at most 200
  // on each axis: 450 is 200 + 200 + 50. A click is held for the time given, a key for 0.08 s.
  EXPECT_EQ(told.str(),
            "0:-4000,-4000 0.1:-4000,-4000 0.2:-4000,-4000 0.3:200,120 0.4:200,0 0.5:50,0 "
            "2:3 2.5:3 3:40 3.08:40 ");
}

TEST_F(Windows, AScriptDrivesARunThatIgnoresTheUser) {
  const std::string script = guest.data_dir() / "script";
  // The temporary stream closes at the end of the statement, so the file is complete before it is
  // read.
  std::ofstream(script) << "0 pointer 30 40\n0 click left 0\n0 move 1 -1\n";
  ::setenv("QV_TEST_INPUT", script.c_str(), 1);
  ::setenv("QV_BACKGROUND", "1", 1);
  ::setenv("QV_TEST_ZOOM", "2,0.25", 1);
  ::setenv("QV_TEST_STALL", "0,0.05", 1);
  ::setenv("QV_TEST_FOCUS", "0,0", 1);
  EnsureSdlVideo();
  // A zoom of 2 shows half of each side, starting a quarter of the way across.
  EXPECT_EQ(gfx::GetView(), (gfx::View{0.25, 0, 0.5, 0.5}));
  EXPECT_EQ(LogOf(PumpHostEvents),
            "warning: TEST_STALL: blocking the main thread for 0.1 s\n"
            "warning: TEST_INPUT: 4 events from " +
                script + "\n");

  const uint32_t hwnd = Create();
  User("SetActiveWindow", hwnd);
  // The user's key must leave no trace in the messages below, while the request to quit still
  // arrives as kWmClose.
  SDL_Event events[] = {
      InWindow(KeyEvent(SDL_SCANCODE_A, true), SDL_GetWindowID(SdlWindowFor(hwnd))),
      {.type = SDL_EVENT_QUIT}};
  for (SDL_Event& event : events) SDL_PushEvent(&event);
  ASSERT_TRUE(WaitUntil([&] { return Peek({0, kWmClose, kWmClose}); }));
  PumpHostEvents();
  const uint32_t at = Halves(30, 40);
  // The pointer and the click arrive between the loss of the focus and its return. The move is
  // relative: (30 + 1, 40 - 1).
  EXPECT_EQ(Taken(0, 0), (Messages{{kWmActivateApp},
                                   {kWmActivate},
                                   {kWmKillFocus},
                                   {kWmMouseMove, 0, at},
                                   {kWmLButtonDown, 1, at},
                                   {kWmLButtonUp, 0, at},
                                   {kWmActivateApp, 1},
                                   {kWmActivate, 1},
                                   {kWmSetFocus},
                                   {kWmMouseMove, 0, Halves(31, 39)}}));
  // 0x104 asks for Yes and No with the second as default, so 7, No, is answered without waiting
  // for anyone.
  EXPECT_THAT(LogOf([&] { EXPECT_EQ(User("MessageBoxW", 0, u"Go on?", u"Q", 0x104), 7u); }),
              HasSubstr("Q: Go on?\nMessageBox: answered \"No\" (background run)\n"));
}

}  // namespace
}  // namespace recomp::hle::user32
