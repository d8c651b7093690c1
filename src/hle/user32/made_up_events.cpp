/*
 * Builds SDL mouse and key events from plain values and hands them to HandleSdlEvent. The free
 * functions leave the window out; a Puppet adds its own, offers the event to its hook and passes
 * on what the hook does not take. The pointer's position is shared by all puppets, so a button
 * acts where the last motion of any of them ended.
 */
#include "hle/user32/made_up_events.h"

#include <utility>

#include "hle/user32/events.h"

namespace recomp::hle::user32 {

SDL_Event MotionEvent(SDL_MouseID mouse, gfx::PointF to, gfx::PointF by) {
  return {.motion = {.type = SDL_EVENT_MOUSE_MOTION,
                     .which = mouse,
                     .x = to.x,
                     .y = to.y,
                     .xrel = by.x,
                     .yrel = by.y}};
}

SDL_Event ButtonEvent(uint8_t button, bool down, uint8_t clicks, gfx::PointF at) {
  return {.button = {.type = down ? SDL_EVENT_MOUSE_BUTTON_DOWN : SDL_EVENT_MOUSE_BUTTON_UP,
                     .button = button,
                     .down = down,
                     .clicks = clicks,
                     .x = at.x,
                     .y = at.y}};
}

SDL_Event KeyEvent(SDL_Scancode key, bool down) {
  return {.key = {.type = down ? SDL_EVENT_KEY_DOWN : SDL_EVENT_KEY_UP,
                  .which = kMadeUpKeyboard,
                  .scancode = key,
                  .key = SDL_GetKeyFromScancode(key, SDL_KMOD_NONE, true),
                  .down = down}};
}

// All events of a window begin alike.
SDL_Event InWindow(SDL_Event event, SDL_WindowID window) {
  event.window.windowID = window;
  return event;
}

void Puppet::Motion(gfx::PointF to) {
  // Going from (10, 10) to (13, 8) gives a relative motion of (3, -2).
  const gfx::PointF from = std::exchange(pointer_, to);
  Deliver(MotionEvent(0, to, {to.x - from.x, to.y - from.y}));
}

void Puppet::Button(uint8_t button, bool down, uint8_t clicks) {
  Deliver(ButtonEvent(button, down, clicks, pointer_));
}

void Puppet::Key(SDL_Scancode key, bool down) {
  if (key != SDL_SCANCODE_UNKNOWN) Deliver(KeyEvent(key, down));
}

void Puppet::HoldArrows(int right, int down) {
  constexpr SDL_Scancode kAcross[] = {SDL_SCANCODE_LEFT, SDL_SCANCODE_UNKNOWN, SDL_SCANCODE_RIGHT};
  constexpr SDL_Scancode kUpright[] = {SDL_SCANCODE_UP, SDL_SCANCODE_UNKNOWN, SDL_SCANCODE_DOWN};
  // Both values must be -1, 0 or 1, as they index the tables: -1 gives entry 0, the left arrow.
  HoldKey(held_h_, kAcross[1 + right]);
  HoldKey(held_v_, kUpright[1 + down]);
}

void Puppet::HoldKey(SDL_Scancode& held, SDL_Scancode wanted) {
  if (held == wanted) return;
  // The old key goes up before the new one goes down. Key skips SDL_SCANCODE_UNKNOWN, so going to
  // or from rest sends one event.
  Key(std::exchange(held, wanted), false);
  Key(wanted, true);
}

void Puppet::Deliver(const SDL_Event& event) {
  const SDL_Event addressed = InWindow(event, window);
  if (!TakenBy(hook, addressed)) HandleSdlEvent(addressed);
}

}  // namespace recomp::hle::user32
