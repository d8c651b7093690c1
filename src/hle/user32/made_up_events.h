// Mouse and key events that no mouse and no keyboard has made: those of a gamepad, of touches and
// of test scripts.
#pragma once

#include <SDL3/SDL_events.h>

#include <cstdint>

#include "gfx/geometry.h"
#include "hle/user32/input.h"

namespace recomp::hle::user32 {

// All without a window.
SDL_Event MotionEvent(SDL_MouseID mouse, gfx::PointF to, gfx::PointF by);
SDL_Event ButtonEvent(uint8_t button, bool down, uint8_t clicks = 1, gfx::PointF at = {});
SDL_Event KeyEvent(SDL_Scancode key, bool down);

SDL_Event InWindow(SDL_Event event, SDL_WindowID window);

// Plays a mouse and a keyboard in a window, whose points the positions are.
class Puppet {
 public:
  SDL_WindowID window = 0;
  InputHook hook = nullptr;  // sees each event first

  void Motion(gfx::PointF to);
  void Button(uint8_t button, bool down, uint8_t clicks = 1);
  void Key(SDL_Scancode key, bool down);

  // Holds one arrow key for each direction that is not 0, and lets the others go.
  void HoldArrows(int right, int down);

 private:
  void Deliver(const SDL_Event& event);
  void HoldKey(SDL_Scancode& held, SDL_Scancode wanted);

  inline static gfx::PointF pointer_;  // there is only one
  SDL_Scancode held_h_ = SDL_SCANCODE_UNKNOWN, held_v_ = SDL_SCANCODE_UNKNOWN;
};

// The sign of a value that is further from 0 than the threshold, else 0.
constexpr int Beyond(float value, float threshold) {
  return (value > threshold) - (value < -threshold);
}

}  // namespace recomp::hle::user32
