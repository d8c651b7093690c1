/*
 * Plays a gamepad as if it were a mouse and keyboard. On each pass PadTick finds the pad and the
 * newest window, reads the whole pad into one PadState and gives it to g_player, which remembers
 * what it has pressed and sends the differences through its Puppet. With no pad, or with pads
 * switched off, everything held is released instead. The functions at the end change settings that
 * later passes pick up.
 */
#include "hle/user32/gamepad.h"

#include <SDL3/SDL_gamepad.h>
#include <SDL3/SDL_init.h>
#include <SDL3/SDL_timer.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <optional>
#include <utility>

#include "gfx/sdl.h"
#include "hle/user32/events.h"
#include "hle/user32/host.h"
#include "hle/user32/made_up_events.h"
#include "hle/user32/pointer.h"
#include "hle/user32/window.h"

namespace recomp::hle::user32 {
namespace {

using gfx::PointF;

constexpr auto kButtonCount = static_cast<size_t>(PadButton::Count);

constexpr float kDeadZone = 0.15f;
// At full tilt and speed factor 1, a window 1280 wide is crossed at 1100 units a second; other
// widths scale with it.
constexpr float kWidthsPerSecond = 1100.f / 1280;  // of the pointer, with the stick at its end
// After a stall the pointer moves as if this much time had passed, and no further.
constexpr float kLongestStep = 0.1f;               // seconds
constexpr int kTriggerPressed = 16000;
constexpr float kScrollThreshold = 0.3f;
constexpr uint64_t kScrollPeriodNs = 120'000'000;

// Indexed by PadButton, so the rows must stay in the order of that enum.
std::array<PadAction, kButtonCount> g_pad_map = {{
    {.mouse = SDL_BUTTON_LEFT},                         // A
    {.mouse = SDL_BUTTON_RIGHT},                        // B
    {.key = SDL_SCANCODE_C},                            // X
    {.key = SDL_SCANCODE_W},                            // Y
    {.key = SDL_SCANCODE_H},                            // L
    {.key = SDL_SCANCODE_D},                            // R
    {.key = SDL_SCANCODE_ESCAPE},                       // ZL
    {.key = SDL_SCANCODE_RETURN},                       // ZR
    {.key = SDL_SCANCODE_T},                            // Up
    {.key = SDL_SCANCODE_Z},                            // Down
    {.key = SDL_SCANCODE_PAGEUP},                       // Left
    {.key = SDL_SCANCODE_PAGEDOWN},                     // Right
    {.key = SDL_SCANCODE_E},                            // Plus
    {.key = SDL_SCANCODE_S, .mod = SDL_SCANCODE_LALT},  // Minus
    {},                                                 // LStick
    {.key = SDL_SCANCODE_HOME},                         // RStick
}};
std::atomic<float> g_pad_speed = 1, g_pad_scroll = 1;
std::atomic<bool> g_pad_on = true, g_pointer_kept = false;

// What the pad says at one moment.
struct PadState {
  PointF left_stick, right_stick;
  std::array<bool, kButtonCount> down{};
};

// Nothing near the middle, and fine control beyond it.
float Stick(SDL_Gamepad* pad, SDL_GamepadAxis axis) {
  const float value = static_cast<float>(SDL_GetGamepadAxis(pad, axis)) / SDL_JOYSTICK_AXIS_MAX;
  const float beyond = std::max(0.f, std::abs(value) - kDeadZone) / (1 - kDeadZone);
  return std::copysign(beyond * beyond, value);
}

// The button with that letter on it; on a pad without letters, the one in its usual place.
SDL_GamepadButton Labelled(SDL_Gamepad* pad, SDL_GamepadButtonLabel label,
                           SDL_GamepadButton usual) {
  // Where the letter A is on the right-hand button, this finds EAST for A, although its usual
  // place is SOUTH.
  for (const SDL_GamepadButton button : {SDL_GAMEPAD_BUTTON_SOUTH, SDL_GAMEPAD_BUTTON_EAST,
                                         SDL_GAMEPAD_BUTTON_WEST, SDL_GAMEPAD_BUTTON_NORTH}) {
    if (SDL_GetGamepadButtonLabel(pad, button) == label) return button;
  }
  return usual;
}

PadState Read(SDL_Gamepad* pad) {
  const auto button = [pad](SDL_GamepadButton which) { return SDL_GetGamepadButton(pad, which); };
  const auto trigger = [pad](SDL_GamepadAxis which) {
    return SDL_GetGamepadAxis(pad, which) > kTriggerPressed;
  };
  // The buttons must be listed in the order of PadButton too, because Play pairs them with
  // g_pad_map by index.
  return {{Stick(pad, SDL_GAMEPAD_AXIS_LEFTX), Stick(pad, SDL_GAMEPAD_AXIS_LEFTY)},
          {Stick(pad, SDL_GAMEPAD_AXIS_RIGHTX), Stick(pad, SDL_GAMEPAD_AXIS_RIGHTY)},
          {
              button(Labelled(pad, SDL_GAMEPAD_BUTTON_LABEL_A, SDL_GAMEPAD_BUTTON_SOUTH)),
              button(Labelled(pad, SDL_GAMEPAD_BUTTON_LABEL_B, SDL_GAMEPAD_BUTTON_EAST)),
              button(Labelled(pad, SDL_GAMEPAD_BUTTON_LABEL_X, SDL_GAMEPAD_BUTTON_WEST)),
              button(Labelled(pad, SDL_GAMEPAD_BUTTON_LABEL_Y, SDL_GAMEPAD_BUTTON_NORTH)),
              button(SDL_GAMEPAD_BUTTON_LEFT_SHOULDER),
              button(SDL_GAMEPAD_BUTTON_RIGHT_SHOULDER),
              trigger(SDL_GAMEPAD_AXIS_LEFT_TRIGGER),
              trigger(SDL_GAMEPAD_AXIS_RIGHT_TRIGGER),
              button(SDL_GAMEPAD_BUTTON_DPAD_UP),
              button(SDL_GAMEPAD_BUTTON_DPAD_DOWN),
              button(SDL_GAMEPAD_BUTTON_DPAD_LEFT),
              button(SDL_GAMEPAD_BUTTON_DPAD_RIGHT),
              button(SDL_GAMEPAD_BUTTON_START),
              button(SDL_GAMEPAD_BUTTON_BACK),
              button(SDL_GAMEPAD_BUTTON_LEFT_STICK),
              button(SDL_GAMEPAD_BUTTON_RIGHT_STICK),
          }};
}

// Turns the pad's states into mouse and key events.
class PadPlayer {
 public:
  Puppet puppet;

  // The order matters: the pointer is first brought up to date and moved, so that a button pressed
  // in the same pass clicks at the new place.
  void Play(const PadState& state, uint32_t hwnd, Size window, uint64_t now_ns) {
    FindPointer(hwnd, window);
    MovePointer(state.left_stick, window, now_ns);
    for (size_t i = 0; i < kButtonCount; ++i) SetButton(i, state.down[i]);
    Scroll(state.right_stick, now_ns);
  }

  // May run on every pass: buttons that aren't held are skipped. A centred stick makes Scroll let
  // go of the arrows and Ctrl, whatever the time given.
  void ReleaseAll() {
    for (size_t i = 0; i < kButtonCount; ++i) SetButton(i, false);
    Scroll({}, 0);
  }

 private:
  // The pointer goes on from where the mouse or a finger has left it, and begins in the middle when
  // nothing has moved it yet.
  void FindPointer(uint32_t hwnd, Size window) {
    const Point pixel = g_mouse;
    // A g_mouse that differs from the pixel noted after the pad's last motion has been moved by
    // something else. While the pointer is kept, that is ignored, but a new window size still
    // starts afresh.
    if ((g_pointer_kept || pixel == pixel_) && window == window_) return;
    const PointF middle{static_cast<float>(window.w) / 2, static_cast<float>(window.h) / 2};
    pointer_ = PointerInWindow(hwnd).value_or(middle);
    pixel_ = pixel;
    window_ = window;
  }

  void MovePointer(PointF stick, Size window, uint64_t now_ns) {
    const auto w = static_cast<float>(window.w), h = static_cast<float>(window.h);
    // The first pass counts as no time. The clock is also updated while the stick rests, so the
    // rest isn't added to the next step.
    const uint64_t elapsed_ns = now_ns - last_ns_.value_or(now_ns);
    last_ns_ = now_ns;
    if (stick == PointF{}) return;
    const float seconds =
        std::min(kLongestStep, static_cast<float>(elapsed_ns) / SDL_NS_PER_SECOND);
    // Both axes use the width, so the speed is the same in every direction. With a width of 1280
    // and factor 1, 16 ms at full tilt make 17.6 units.
    const float step = g_pad_speed * w * kWidthsPerSecond * seconds;
    // Fractions stay in pointer_, so slow movement adds up over the passes. The upper bounds need
    // a window of at least 1 by 1, which PadTick ensures.
    pointer_ = {std::clamp(pointer_.x + stick.x * step, 0.f, w - 1),
                std::clamp(pointer_.y + stick.y * step, 0.f, h - 1)};
    SendPointer();
  }

  void SendPointer() {
    puppet.Motion(pointer_);
    // Read after the motion, so that FindPointer compares with the place where this motion left
    // the game's pointer.
    pixel_ = g_mouse;
  }

  void SetButton(size_t button, bool down) {
    if (down == held_[button].has_value()) return;
    // A release works from the copy made at the press, not from g_pad_map, which may have changed
    // in between. It must be fetched before the next line clears it.
    const PadAction action = down ? g_pad_map[button] : *held_[button];
    held_[button] = down ? std::optional(action) : std::nullopt;
    if (action.mouse) {
      // The mouse may have been elsewhere, so the pointer is sent before the click even if the
      // stick hasn't moved.
      SendPointer();
      puppet.Button(action.mouse, down);
    } else if (action.key) {
      // The modifier encloses the key: Minus sends Alt down, S down, then on release S up, Alt up.
      puppet.Key(down ? action.mod : action.key, down);
      puppet.Key(down ? action.key : action.mod, down);
    }
  }

  // The game scrolls at one speed, with Ctrl and an arrow key. To be slower, the key is pulsed.
  void Scroll(PointF stick, uint64_t now_ns) {
    const int right = Beyond(stick.x, kScrollThreshold), down = Beyond(stick.y, kScrollThreshold);
    const bool pushed = right || down;
    const bool was_pushed = std::exchange(scrolling_, pushed);
    // At factor 0.5 the arrows are down for the first 60 ms of every 120. The test for 1 is needed
    // because a remainder of 119,999,999 rounds to 120,000,000 as a float, which would fail the
    // comparison and leave a gap in a steady scroll.
    const bool pulse =
        g_pad_scroll * kScrollPeriodNs > static_cast<float>(now_ns % kScrollPeriodNs) ||
        g_pad_scroll >= 1;
    // Ctrl goes down before the arrows and comes up after them, and it stays down between pulses,
    // so no arrow is sent without it.
    if (pushed && !was_pushed) puppet.Key(SDL_SCANCODE_LCTRL, true);
    puppet.HoldArrows(pulse ? right : 0, pulse ? down : 0);
    if (!pushed && was_pushed) puppet.Key(SDL_SCANCODE_LCTRL, false);
  }

  std::optional<uint64_t> last_ns_;
  PointF pointer_;
  Point pixel_;  // of the game, on which that is
  Size window_;
  std::array<std::optional<PadAction>, kButtonCount> held_;  // what each button has pressed
  bool scrolling_ = false;
};

PadPlayer g_player;
SDL_Gamepad* g_pad = nullptr;
bool g_look_for_pad = true;  // listing them is too slow for every pass

// The first that is plugged in, until it is unplugged.
SDL_Gamepad* ConnectedPad() {
  // A static initialiser, so the subsystem is started once, at the first call.
  [[maybe_unused]] static const bool started = SDL_InitSubSystem(SDL_INIT_GAMEPAD);
  if (g_pad && !SDL_GamepadConnected(g_pad)) {
    SDL_CloseGamepad(std::exchange(g_pad, nullptr));
    g_look_for_pad = true;
  }
  // The exchange clears the flag, so one request leads to one listing. If no pad is found or
  // opening fails, the next try waits until NotePadPluggedIn or an unplugging sets it again.
  if (!g_pad && std::exchange(g_look_for_pad, false)) {
    const gfx::SdlArray<SDL_JoystickID> ids(SDL_GetGamepads(nullptr));
    // SDL ends the list with a zero, so a zero in front means that there are no pads.
    if (ids && ids[0]) g_pad = SDL_OpenGamepad(ids[0]);
  }
  return g_pad;
}

}  // namespace

void NotePadPluggedIn() {
  g_look_for_pad = true;
}

void PadTick(uint64_t now_ns) {
  SDL_Gamepad* const pad = g_pad_on ? ConnectedPad() : nullptr;
  // Without this, a button held while the pad is unplugged or switched off would stay down in the
  // game.
  if (!pad) return g_player.ReleaseAll();
  const uint32_t hwnd = NewestHostedWindow();
  SDL_Window* const host = SdlWindowFor(hwnd);
  Size size;
  if (!host || !SDL_GetWindowSize(host, &size.w, &size.h) || size.w < 1 || size.h < 1) return;
  g_player.puppet.window = SDL_GetWindowID(host);
  g_player.Play(Read(pad), hwnd, size, now_ns);
}

}  // namespace recomp::hle::user32

namespace recomp {

using namespace hle::user32;

void SetPadAction(PadButton button, PadAction action) {
  // Count and anything above it would index past the table, so they are ignored.
  if (button < PadButton::Count) g_pad_map[static_cast<size_t>(button)] = action;
}

void SetPadPointerSpeed(float factor) {
  // The argument order settles NaN: min(10, NaN) returns its first argument, so NaN becomes 10 and
  // doesn't reach the pointer. The scroll speed below becomes 1 in the same way.
  g_pad_speed = std::max(0.1f, std::min(10.f, factor));
}

void SetPadScrollSpeed(float factor) {
  g_pad_scroll = std::max(0.05f, std::min(1.f, factor));
}

void SetPadEnabled(bool on) {
  g_pad_on = on;
}

void KeepPadPointer(bool keep) {
  g_pointer_kept = keep;
}

void SetPadEventHook(InputHook hook) {
  g_player.puppet.hook = hook;
}

}  // namespace recomp
