// From SDL's mouse events to the guest's messages.
#include <SDL3/SDL_mouse.h>
#include <SDL3/SDL_timer.h>
#include <SDL3/SDL_video.h>

#include <algorithm>
#include <bitset>
#include <cmath>
#include <utility>

#include "gfx/present_state.h"
#include "hle/user32/constants.h"
#include "hle/user32/events.h"
#include "hle/user32/host.h"
#include "hle/user32/input.h"
#include "hle/user32/keyboard.h"
#include "hle/user32/made_up_events.h"
#include "hle/user32/messages.h"
#include "hle/user32/pointer.h"
#include "hle/user32/window.h"
#include "runtime/process/process.h"

namespace recomp::hle::user32 {
namespace {

using Kind = RawInput::Kind;

constexpr float kWheelStep = 120;

// By SDL's numbers, which begin at 1: left, middle, right and two more.
struct Button {
  uint8_t raw;
  uint8_t vk = 0;  // 0: the game gets no message
  uint32_t down = 0, up = 0, double_click = 0;
};
constexpr Button kButtons[] = {{0, kVkLButton, kWmLButtonDown, kWmLButtonUp, kWmLButtonDblClk},
                               {2, kVkMButton, kWmMButtonDown, kWmMButtonUp, kWmMButtonDblClk},
                               {1, kVkRButton, kWmRButtonDown, kWmRButtonUp, kWmRButtonDblClk},
                               {3},
                               {4}};

const Button* ButtonOf(uint8_t sdl_button) {
  return sdl_button >= 1 && sdl_button <= std::size(kButtons) ? &kButtons[sdl_button - 1] : nullptr;
}

std::optional<Rect> g_bounds;                            // under g_mu
bool g_pointer_out = false;                              // of the bounds, at the last motion
std::bitset<std::size(kButtons) + 1> g_dropped_buttons;  // whose next release the game must not get

std::optional<Rect> Bounds() {
  const std::lock_guard lock(g_mu);
  return g_bounds;
}

// Adds up distances, so that slow motion is not lost.
class WholeSteps {
 public:
  Point Take(const SDL_MouseMotionEvent& event) {
    return {Take(rest_.x, event.xrel), Take(rest_.y, event.yrel)};
  }

 private:
  static int32_t Take(float& rest, float distance) {
    float whole = 0;
    rest = std::modf(rest + distance, &whole);
    return Truncated(whole);
  }

  gfx::PointF rest_;
};

uint32_t MouseKeys() {
  constexpr uint8_t kKeyOfBit[] = {kVkLButton, kVkRButton, kVkShift, kVkControl, kVkMButton};
  uint32_t keys = 0;
  for (size_t bit = 0; bit < std::size(kKeyOfBit); ++bit) {
    if (g_key_down[kKeyOfBit[bit]]) keys |= 1u << bit;
  }
  return keys;
}

gfx::PointF Floats(Point pixel) {
  return {static_cast<float>(pixel.x), static_cast<float>(pixel.y)};
}

Size PictureSize(uint32_t hwnd) {
  Size size;
  ClientAreaSize(hwnd, &size.w, &size.h);
  return size;
}

Size HostSize(uint32_t hwnd) {
  Size size;
  SDL_GetWindowSize(SdlWindowFor(hwnd), &size.w, &size.h);
  return size;
}

// Between the host's window points and client pixels.
gfx::FrameMap MapOfPicture(uint32_t hwnd) {
  const Size client = PictureSize(hwnd), host = HostSize(hwnd);
  return gfx::MapOfWindow(client.w, client.h, host.w, host.h);
}

// A place in client pixels.
struct Pointed {
  Point exact;
  Point in_picture;  // the nearest to it
};

Pointed Unfitted(gfx::PointF place) {
  const Point pixel{Truncated(place.x), Truncated(place.y)};
  return {pixel, pixel};
}

Pointed MapToClient(uint32_t hwnd, gfx::PointF point) {
  const Point exact = Unfitted(MapOfPicture(hwnd).ToFrame(point)).exact;
  return {exact, ClampedInto(exact, RectAt({}, PictureSize(hwnd)))};
}

Pointed Locate(uint32_t hwnd, Point origin, const SDL_MouseMotionEvent& event) {
  std::optional<Pointed> made_up;
  if (event.which == kTestPointer) made_up = Unfitted({event.x, event.y});
  if (event.which == kTestRelative && Game().own_cursor) {
    const Point from = g_mouse - origin;
    made_up = Unfitted(
        {static_cast<float>(from.x) + event.xrel, static_cast<float>(from.y) + event.yrel});
  }
  const Pointed pointed = made_up ? *made_up : MapToClient(hwnd, {event.x, event.y});
  if (made_up || !Background()) {
    g_real = pointed.exact;
    g_pointer_inside = true;
  }
  return pointed;
}

// A game that shows the system's cursor has it moved by distances while it is kept in a clip or in
// a display mode.
std::optional<Rect> Confinement(uint32_t hwnd, Point origin) {
  if (Game().own_cursor) return std::nullopt;
  if (const std::optional<Rect> clip = ClipOf(hwnd)) return clip;
  const Size mode = FieldOf(hwnd, &Window::mode);
  return mode.w ? std::optional(RectAt(origin, mode)) : std::nullopt;
}

void EmitRawMotion(const SDL_MouseMotionEvent& event) {
  static WholeSteps steps;
  const Point distance = steps.Take(event);
  if (distance.x) EmitRawInput(Kind::MouseX, 0, distance.x);
  if (distance.y) EmitRawInput(Kind::MouseY, 0, distance.y);
}

// A pointer that is gone, and since when the game could have asked for it.
struct GonePointer {
  uint32_t hwnd = 0;
  std::optional<uint64_t> since_ns;
};
std::optional<GonePointer> g_gone;

bool g_has_moved = false;  // ever
Point g_step;              // of the last motion

// For a pointer that is not there to move. The port's screens have to see the motion too.
void MovePointer(uint32_t hwnd, Point to) {
  const SDL_WindowID window = FieldOf(hwnd, &Window::sdl_id);
  if (!window || to == g_mouse - WindowOrigin(hwnd)) return;
  const Point real = g_real;
  const bool inside = g_pointer_inside;
  HandleSdlEvent(InWindow(MotionEvent(kTestPointer, Floats(to), {}), window));
  g_real = real;
  g_pointer_inside = inside;
}

// The press that the next one may make a double click.
struct Click {
  uint32_t hwnd = 0;
  uint8_t button = 0;
  Point at;
  uint64_t time_ns = 0;
};
std::optional<Click> g_first_click;

// SDL counts clicks by window points, and only those of a mouse. The second of two taps comes with
// a count of its own: a finger is slower.
bool IsSecondClick(uint32_t hwnd, const SDL_MouseButtonEvent& event) {
  const uint64_t now_ns = event.timestamp ? event.timestamp : SDL_GetTicksNS();
  const std::optional<Click> first =
      std::exchange(g_first_click, Click{hwnd, event.button, g_mouse, now_ns});
  if (!first || first->hwnd != hwnd || first->button != event.button) return false;
  const Point apart = g_mouse - first->at;
  const bool second =
      std::max(std::abs(apart.x), std::abs(apart.y)) <= kDoubleClickPixels &&
      (event.clicks == 2 || now_ns - first->time_ns <= SDL_MS_TO_NS(kDoubleClickMs));
  if (second) g_first_click.reset();
  return second;
}

void PostButton(uint32_t hwnd, const Button& button, bool down, bool second_click) {
  EmitRawInput(Kind::MouseButton, button.raw, down);
  if (!button.vk) return;
  SetKey(button.vk, down);
  const bool twice = second_click && (FieldOf(hwnd, &Window::class_style) & kCsDblClks);
  const uint32_t press = twice ? button.double_click : button.down;
  const Point at = g_mouse - WindowOrigin(hwnd);
  Post(hwnd, down ? press : button.up, MouseKeys(), Halves(at.x, at.y));
}

}  // namespace

void TranslateMotion(uint32_t hwnd, const SDL_MouseMotionEvent& event) {
  const Point origin = WindowOrigin(hwnd);
  Point at = Locate(hwnd, origin, event).in_picture;
  EmitRawMotion(event);
  AttachClip();

  if (const std::optional<Rect> confinement = Confinement(hwnd, origin)) {
    static WholeSteps steps;
    at = ClampedInto(g_mouse + steps.Take(event), *confinement) - origin;
  } else {
    const std::optional<Rect> bounds = Bounds();
    g_pointer_out = bounds && (bounds->empty() || ClampedInto(at, *bounds) != at);
  }
  g_has_moved = true;
  g_step = origin + at - g_mouse.exchange(origin + at);
  PostMotion(hwnd, MouseKeys(), at);
}

// It was last seen a step before the edge that it has gone over. While the player has the game's
// window in use, that scrolls the map.
void PointerLeft(uint32_t hwnd) {
  g_pointer_inside = false;
  if (GameHoldsButton(SDL_BUTTON_LEFT)) return;  // a drag goes on, be it the player's or the port's
  if (SDL_GetKeyboardFocus() != SdlWindowFor(hwnd)) return StopScrolling(hwnd);
  MovePointer(hwnd, OverTheEdge(g_mouse - WindowOrigin(hwnd), g_step, PictureSize(hwnd)));
}

void FindPointer(uint32_t hwnd) {
  if (!g_pointer_inside) return;
  LetScroll();
  MovePointer(hwnd, ClampedInto(g_real, RectAt({}, PictureSize(hwnd))));
}

void StopScrolling(uint32_t hwnd) {
  g_gone = GonePointer{hwnd};
}

void LetScroll() {
  g_gone.reset();
}

void MoveGonePointer(uint64_t now_ns) {
  constexpr uint64_t kTimeToAskNs = 100'000'000;
  if (!g_gone) return;
  if (!g_gone->since_ns || AnythingPosted()) g_gone->since_ns = now_ns;
  if (now_ns < *g_gone->since_ns + kTimeToAskNs) return;
  const uint32_t hwnd = std::exchange(g_gone, std::nullopt)->hwnd;
  MovePointer(hwnd, AwayFromEdges(g_mouse - WindowOrigin(hwnd), PictureSize(hwnd)));
}

// It acts where the last motion has left the pointer.
void TranslateButton(uint32_t hwnd, const SDL_MouseButtonEvent& event) {
  const Button* const button = ButtonOf(event.button);
  if (!button) return;
  const bool down = event.type == SDL_EVENT_MOUSE_BUTTON_DOWN;
  const bool dropped = down ? g_pointer_out && Bounds() : g_dropped_buttons.test(event.button);
  // With a mouse and a gamepad, one may still hold what the other presses in vain.
  g_dropped_buttons.set(event.button, down && dropped && !GameHoldsButton(event.button));
  if (dropped) return ForgetClick();
  PostButton(hwnd, *button, down, down && IsSecondClick(hwnd, event));
}

// A touchpad tells small parts of a step. Nothing until they have added up to one.
std::optional<SDL_MouseWheelEvent> InWholeSteps(SDL_MouseWheelEvent event) {
  static float rest = 0;
  if (rest * event.y < 0) rest = 0;  // the player has turned back
  rest = std::modf(rest + event.y, &event.y);
  return event.y != 0 ? std::optional(event) : std::nullopt;
}

// Unlike the other mouse messages, this one tells the place on the screen.
void TranslateWheel(uint32_t hwnd, const SDL_MouseWheelEvent& event) {
  const int32_t delta = Truncated(kWheelStep * event.y);
  EmitRawInput(Kind::Wheel, 0, delta);
  const Point at = g_mouse;
  Post(hwnd, kWmMouseWheel, MouseKeys() | Halves(0, delta), Halves(at.x, at.y));
}

void ForgetClick() {
  g_first_click.reset();
}

std::optional<gfx::PointF> PointerInWindow(uint32_t hwnd) {
  if (!g_has_moved) return std::nullopt;
  const gfx::PointF pixel = Floats(g_mouse - WindowOrigin(hwnd));
  return MapOfPicture(hwnd).FromFrame({pixel.x + 0.5f, pixel.y + 0.5f});
}

bool GameHoldsButton(uint8_t sdl_button) {
  const Button* const button = ButtonOf(sdl_button);
  return button && g_key_down[button->vk];
}

void ReleaseButtons(uint32_t hwnd) {
  for (uint8_t sdl_button = 1; ButtonOf(sdl_button); ++sdl_button) {
    if (!GameHoldsButton(sdl_button)) continue;
    PostButton(hwnd, *ButtonOf(sdl_button), false, false);
    g_dropped_buttons.set(sdl_button);
  }
}

}  // namespace recomp::hle::user32

void recomp::SetPointerBounds(bool on, int32_t left, int32_t top, int32_t right, int32_t bottom) {
  using namespace hle::user32;
  const std::lock_guard lock(g_mu);
  g_bounds = on ? std::optional(Rect{left, top, right, bottom}) : std::nullopt;
}
