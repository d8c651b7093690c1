// A gamepad that SDL only pretends to have, and fingers; both by a clock of the test's own.
#include "gfx/present_state.h"
#include "hle/user32/fixture.h"
#include "hle/user32/gamepad.h"
#include "virtual_pad.h"

namespace recomp::hle::user32 {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// What the game's input hook has been offered.
std::vector<std::string> g_events;

// Returns false for whatever it is offered, so nothing is taken from the game, and the same input
// can also be checked as window messages with Taken().
bool Note(const SDL_Event& e) {
  if (e.type == SDL_EVENT_MOUSE_MOTION) {
    g_events.push_back(std::to_string(std::lround(e.motion.x)) + "," +
                       std::to_string(std::lround(e.motion.y)));
  } else if (e.type == SDL_EVENT_KEY_DOWN || e.type == SDL_EVENT_KEY_UP) {
    g_events.push_back(std::string(e.key.down ? "+" : "-") + SDL_GetScancodeName(e.key.scancode));
  } else {
    // SDL numbers the buttons 1 left, 2 middle and 3 right, so the blank fills index 0. The letter
    // is repeated by the click count: the press of a double click reads "+LL".
    g_events.push_back(std::string(e.button.down ? "+" : "-") +
                       std::string(e.button.clicks, " LMR"[e.button.button]));
  }
  return false;
}

class MadeUpInput : public Windows {
 protected:
  MadeUpInput() { SetAppInputHook(Note); }
  // Empties the record as it hands it over, so a test sees what has come since its last call.
  static std::vector<std::string> Events() { return std::exchange(g_events, {}); }
  // The clock moves nowhere else. It takes milliseconds and gives the new time in nanoseconds.
  uint64_t After(uint64_t ms) { return now_ns += ms * 1'000'000; }

  const uint32_t hwnd = Create(kPopup, {}, {1280, 800});
  uint64_t now_ns = 1'200'000'000;
};

class Pad : public MadeUpInput {
 protected:
  // SDL has to take in the virtual pad's state before PadTick can see it. With the default of 0 ms
  // the buttons and sticks are read but no time passes, so a stick that is held moves nothing.
  std::vector<std::string> Tick(uint64_t ms = 0) {
    SDL_UpdateJoysticks();
    PadTick(After(ms));
    return Events();
  }
  // The comma sets the button first and then gives back the events of the tick that notices it.
  auto Press(SDL_GamepadButton button, bool down = true) {
    return SDL_SetJoystickVirtualButton(pad, button, down), Tick();
  }
  auto Push(SDL_GamepadAxis axis, int16_t value) {
    return SDL_SetJoystickVirtualAxis(pad, axis, value), Tick();
  }

  SDL_Joystick* pad = test::PlugInPad();
};

TEST_F(Pad, ButtonsReleaseWhatTheyPressed) {
  EXPECT_THAT(Press(SDL_GAMEPAD_BUTTON_EAST), ElementsAre("640,400", "+R"));
  EXPECT_THAT(Press(SDL_GAMEPAD_BUTTON_BACK), ElementsAre("+Left Alt", "+S"));
  // The mapping changes while the button is down. Its release must still let go of S and Alt, the
  // last pressed first; the new action starts with the next press. That action names both a mouse
  // button and a key, and the mouse button wins.
  SetPadAction(PadButton::Minus, {.mouse = SDL_BUTTON_MIDDLE, .key = SDL_SCANCODE_A});
  EXPECT_THAT(Press(SDL_GAMEPAD_BUTTON_BACK, false), ElementsAre("-S", "-Left Alt"));
  EXPECT_THAT(Press(SDL_GAMEPAD_BUTTON_BACK), ElementsAre("640,400", "+M"));
  EXPECT_THAT(Push(SDL_GAMEPAD_AXIS_LEFT_TRIGGER, 32767), ElementsAre("+Escape"));
  // A pad hook that returns true keeps the press, so the input hook hears nothing of it.
  SetPadEventHook([](const SDL_Event&) { return true; });
  EXPECT_THAT(Press(SDL_GAMEPAD_BUTTON_START), IsEmpty());
}

TEST_F(Pad, ClicksWhereThePointerStandsAndTwiceIfItWants) {
  Give(hwnd, MotionEvent(0, {300, 200}, {}));
  Tick();
  // The window is now half as large, but the game still counts in 1280 by 800, so the clicks below
  // must keep the place 300,200.
  SDL_SetWindowSize(SdlWindowFor(hwnd), 640, 400);
  Events();
  Taken();
  // The clock stands still between these presses, so the second one counts as a double click.
  for (const bool down : {true, false, true}) Press(SDL_GAMEPAD_BUTTON_SOUTH, down);
  EXPECT_EQ(Taken(kWmLButtonDown, kWmLButtonDblClk),
            (Messages{{kWmLButtonDown, 1, Halves(300, 200)},
                      {kWmLButtonUp, 0, Halves(300, 200)},
                      {kWmLButtonDblClk, 1, Halves(300, 200)}}));
  Press(SDL_GAMEPAD_BUTTON_SOUTH, false);
  Give(hwnd, MotionEvent(0, {}, {}));
  Taken();
  Press(SDL_GAMEPAD_BUTTON_EAST);
  // The lparam is left out and so is 0: the click has to land on exactly 0,0.
  EXPECT_EQ(Taken(kWmRButtonDown, kWmRButtonDown), (Messages{{kWmRButtonDown, 2}})) << "a corner";
}

TEST_F(Pad, ItsPointerRestsWhileThePortPlaysWithTheGames) {
  Tick();
  for (const bool keep : {true, false}) {
    KeepPadPointer(keep);
    Give(hwnd, MotionEvent(kTestPointer, {300, 200}, {}));
    Tick();
    Taken();
    Press(SDL_GAMEPAD_BUTTON_SOUTH);
    // While the pad keeps its own pointer, the motion to 300,200 does not move it and it clicks in
    // the middle of the window. Otherwise it clicks where that motion went.
    const uint32_t at = keep ? Halves(640, 400) : Halves(300, 200);
    EXPECT_EQ(Taken(kWmLButtonDown, kWmLButtonDown), (Messages{{kWmLButtonDown, 1, at}}));
    Press(SDL_GAMEPAD_BUTTON_SOUTH, false);
  }
}

TEST_F(Pad, TheLeftStickMovesThePointerAlongItsCurve) {
  // A tenth of the way is inside the dead zone, so even 100 ms move nothing.
  Push(SDL_GAMEPAD_AXIS_LEFTX, 3276);
  EXPECT_THAT(Tick(100), IsEmpty());
  Push(SDL_GAMEPAD_AXIS_LEFTX, 32767);
  Push(SDL_GAMEPAD_AXIS_LEFTY, -18841);  // half way beyond the dead zone
  // Full deflection moves x by 88 in 80 ms, which is 1100 a second. Half deflection moves y by 22,
  // a quarter of that, so the curve is a square.
  EXPECT_THAT(Tick(80), ElementsAre("728,378"));
  SetPadPointerSpeed(100);
  // y goes up by 275, from 378 to 103. That is a quarter of 1100, which would take x from 728 to
  // 1828, so x stops at the last column, 1279.
  EXPECT_THAT(Tick(5000), ElementsAre("1279,103"));
}

TEST_F(Pad, ItsPointerReachesTheLastPixelOfASmallWindow) {
  SDL_SetWindowSize(SdlWindowFor(hwnd), 500, 300);
  SetPadPointerSpeed(10);
  for (const auto axis : {SDL_GAMEPAD_AXIS_LEFTX, SDL_GAMEPAD_AXIS_LEFTY}) Push(axis, 32767);
  Taken();
  Tick(100);
  // The window's own last column is 499, and 499 * 1280 / 500 is 1277. Plain scaling would stop
  // short of the game's edge.
  EXPECT_EQ(Taken(), (Messages{{kWmMouseMove, 0, Halves(1279, 799)}}));
}

TEST_F(Pad, TheRightStickPulsesTheArrowKeys) {
  SetPadScrollSpeed(0.5);
  EXPECT_THAT(Push(SDL_GAMEPAD_AXIS_RIGHTX, -32768), ElementsAre("+Left Ctrl", "+Left"));
  // The arrow is down for 60 ms and up for 60 ms at this speed, and 59 is just too early. Ctrl
  // stays down through the pulses and is let go after the arrow.
  EXPECT_THAT(Tick(59), IsEmpty());
  EXPECT_THAT(Tick(1), ElementsAre("-Left"));
  EXPECT_THAT(Tick(60), ElementsAre("+Left"));
  EXPECT_THAT(Push(SDL_GAMEPAD_AXIS_RIGHTX, 0), ElementsAre("-Left", "-Left Ctrl"));
}

TEST_F(Pad, NothingStaysDownWhenItIsSwitchedOffOrUnplugged) {
  const auto released = ElementsAre("640,400", "-L", "-Down", "-Left Ctrl");
  Press(SDL_GAMEPAD_BUTTON_SOUTH);
  Push(SDL_GAMEPAD_AXIS_RIGHTY, 32767);
  SetPadEnabled(false);
  EXPECT_THAT(Tick(), released);
  // The button and the stick are still held, so switching the pad on again presses everything
  // anew, and unplugging then has something to release.
  SetPadEnabled(true);
  Tick();
  EXPECT_TRUE(Down(kVkLButton) && Down(kVkControl));
  SDL_DetachVirtualJoystick(SDL_GetJoystickID(pad));
  EXPECT_THAT(Tick(), released);
  EXPECT_FALSE(Down(kVkLButton) || Down(kVkControl));

  // The next one is found by the pump. This kind has its A where others have B.
  pad = test::PlugInPad(test::kSwitchPad);
  SDL_SetJoystickVirtualButton(pad, SDL_GAMEPAD_BUTTON_EAST, true);
  // The pump reads the pad by itself here, without Tick and the test's clock, so the test has to
  // wait for it.
  EXPECT_TRUE(WaitUntil([&] { return PumpHostEvents(), Down(kVkLButton); }));
}

class Touch : public MadeUpInput {
 protected:
  Touch() { gfx::NotePresentation({.src_w = 640, .src_h = 400}); }

  // SDL gives a finger's place as a fraction of the window. The tests write pixels of 1280 by 800,
  // and these are divided here.
  SDL_TouchFingerEvent Finger(SDL_EventType type, SDL_FingerID id, float x, float y) {
    return {.type = type,
            .fingerID = id,
            .x = x / 1280,
            .y = y / 800,
            .windowID = SDL_GetWindowID(SdlWindowFor(hwnd))};
  }
  void Put(int id, float x, float y) {
    HandleFinger(Finger(SDL_EVENT_FINGER_DOWN, id, x, y), now_ns);
  }
  void Move(int id, float x, float y) {
    HandleFinger(Finger(SDL_EVENT_FINGER_MOTION, id, x, y), now_ns);
  }
  // Most tests leave the place out, so the finger is lifted at 0,0. A tap must therefore click
  // where the finger came down.
  void Lift(int id, float x = 0, float y = 0) {
    HandleFinger(Finger(SDL_EVENT_FINGER_UP, id, x, y), now_ns);
  }
};

TEST_F(Touch, TapsClick) {
  for (const float x : {100, 130, 130}) {
    Put(1, x, 100);
    Move(1, x + 15, 100);
    // Neither 15 pixels of wobble nor 299 ms make it more than a tap. The second tap is 30 pixels
    // off and still a double click, at the place of the first; the third starts a new click at
    // 130. The cancelled finger moves the pointer but clicks nothing.
    CheckLongPress(After(299));
    Lift(1);
  }
  Put(1, 500, 100);
  HandleFinger(Finger(SDL_EVENT_FINGER_CANCELED, 1, 0, 0), now_ns);
  EXPECT_THAT(Events(), ElementsAre("100,100", "+L", "-L", "100,100", "+LL", "-LL", "130,100", "+L",
                                    "-L", "500,100"));
}

TEST_F(Touch, ALiftedFingerScrollsNothing) {
  Put(1, 640, 400);
  Move(1, 1279, 400);
  Lift(1, 1279, 400);
  EXPECT_EQ(Taken(), (Messages{{kWmMouseMove, 0, Halves(640, 400)},
                               {kWmLButtonDown, 1, Halves(640, 400)},
                               {kWmMouseMove, 1, Halves(1279, 400)},
                               {kWmLButtonUp, 0, Halves(1279, 400)}}));
  ASSERT_TRUE(WaitUntil([&] { return Peek(); }));
  User("GetCursorPos", out);
  // The drag ended on the last column, where a resting pointer would scroll. Once its messages are
  // read, the pointer is drawn 32 pixels inwards: 1279 - 32 = 1247.
  EXPECT_EQ(Rd<Point>(out), (Point{1247, 400}));
}

TEST_F(Touch, ATapIsWhereItWasForAsLongAsTheGameHandlesIt) {
  Put(1, 1270, 790);
  Lift(1);
  for (const uint32_t msg : {kWmMouseMove, kWmLButtonDown, kWmLButtonUp}) {
    EXPECT_EQ(Peek().value_or(Msg{}).msg, msg);
    User("GetCursorPos", out);
    // The place lies near the corner, so the pointer will be drawn inwards later, but not while a
    // message of the tap is still being handled.
    EXPECT_EQ(Rd<Point>(out), (Point{1270, 790}));
    std::this_thread::sleep_for(std::chrono::milliseconds(150));  // a slow game
  }
}

TEST_F(Touch, AFingerReachesTheLastPixel) {
  for (const int w : {1280, 500}) {
    SDL_SetWindowSize(SdlWindowFor(hwnd), w, w * 5 / 8);
    // This is the fraction 1.0 both ways, one past the last pixel, and it has to be held to
    // 1279,799.
    Put(1, 1280, 800);
    EXPECT_EQ(Taken(), (Messages{{kWmMouseMove, 0, Halves(1279, 799)}}));
    Lift(1);
    Taken();
  }
}

TEST_F(Touch, OneFingerDragsOrHoldsTheRightButton) {
  Put(1, 100, 100);
  // 17 pixels make it a drag. The button goes down at 100,100, where the finger first touched, and
  // the long press that is checked next no longer counts.
  Move(1, 117, 100);
  CheckLongPress(After(300));
  Lift(1, 120, 100);
  EXPECT_THAT(Events(), ElementsAre("100,100", "100,100", "+L", "117,100", "120,100", "-L"));
  Put(1, 100, 100);
  CheckLongPress(After(300));
  // A second finger changes nothing once the long press holds the right button; lifting the first
  // one releases it.
  Put(2, 200, 100);
  Lift(1);
  Lift(2);
  EXPECT_THAT(Events(), ElementsAre("100,100", "+R", "-R"));
}

TEST_F(Touch, SeveralFingersTap) {
  for (const int id : {1, 2}) Put(id, 100.f * id, 100);
  After(400);
  for (const int id : {1, 2}) Lift(id);
  EXPECT_THAT(Events(), ElementsAre("100,100", "100,100", "+R"));
  Put(1, 5, 5);
  Lift(1);
  // The release of the right click was still due. The next tap brings that and nothing of its own,
  // not even a motion to 5,5.
  EXPECT_THAT(Events(), ElementsAre("-R"));
  for (const bool keyboard : {true, false}) {
    for (const int id : {1, 2, 3}) Put(id, 100.f * id, 100);
    for (const int id : {1, 2, 3}) Lift(id);
    // Three fingers open the keyboard, and three more close it.
    EXPECT_EQ(SDL_TextInputActive(SdlWindowFor(hwnd)), keyboard);
  }
}

TEST_F(Touch, TwoFingersScrollAndZoom) {
  Put(1, 440, 400);
  Put(2, 840, 400);
  Move(1, 410, 400);
  Move(2, 810, 400);
  // Both fingers went 30 pixels to the left with their distance unchanged, which scrolls to the
  // right.
  EXPECT_THAT(Events(), ElementsAre("440,400", "+Right"));
  Move(1, 240, 400);
  Move(2, 1040, 400);
  EXPECT_THAT(Events(), ElementsAre("-Right"));
  // The distance has grown from 400 to 800, so the view is half as wide. The fingers' middle is at
  // 640 of 1280, so it is the middle half, from 0.25 to 0.75.
  EXPECT_NEAR(gfx::GetView().x, 0.25, 1e-4);
  EXPECT_NEAR(gfx::GetView().w, 0.5, 1e-4);
  for (const int id : {1, 2}) Lift(id);

  // Zoomed, they move the view until its edge is the frame's.
  Put(1, 100, 10);
  Put(2, 1100, 10);
  Events();
  Move(1, 100, 500);
  Move(2, 1100, 500);
  EXPECT_EQ(gfx::GetView().y, 0);
  // The distance shrinks from 1000 to 200, far more than is needed to undo the zoom of two, and
  // the view stops at the whole frame.
  Move(1, 900, 500);
  EXPECT_FALSE(gfx::GetView().Zoomed());
  for (const int id : {1, 2}) Lift(id);
  EXPECT_THAT(Events(), testing::IsSupersetOf({"+Up", "-Up"}));
  EXPECT_FALSE(Down(0x25) || Down(0x26));
}

TEST_F(Touch, OnlyAScreensFingersCount) {
  SDL_SetHint(SDL_HINT_MOUSE_TOUCH_EVENTS, "1");  // gives SDL a touch screen
  for (const SDL_TouchID device : {SDL_TouchID{77}, SDL_MOUSE_TOUCHID}) {
    // The finger of device 77 is at x = 1 and that of SDL's own touch device at x = 2, so the
    // recorded place tells which one counted.
    SDL_Event event{.tfinger = Finger(SDL_EVENT_FINGER_DOWN, device, device == 77 ? 1 : 2, 0)};
    event.tfinger.touchID = device;
    SDL_PushEvent(&event);
  }
  ASSERT_TRUE(WaitUntil([&] { return PumpHostEvents(), Down(kVkRButton); }));
  EXPECT_THAT(Events(), ElementsAre("2,0", "+R"));
}

}  // namespace
}  // namespace recomp::hle::user32
