// Playing with a gamepad: the left stick moves the pointer, the right one scrolls, and each button
// is a click or a key. The settings belong to the main thread.
#pragma once

#include <SDL3/SDL_scancode.h>

#include <cstdint>

#include "hle/user32/input.h"

namespace recomp {

// clang-format off
enum class PadButton : uint32_t {
  A, B, X, Y, L, R, ZL, ZR, Up, Down, Left, Right, Plus, Minus, LStick, RStick, Count
};
// clang-format on

struct PadAction {
  uint8_t mouse = 0;  // an SDL mouse button; it wins over the key
  SDL_Scancode key = SDL_SCANCODE_UNKNOWN;
  SDL_Scancode mod = SDL_SCANCODE_UNKNOWN;  // held with the key

  friend bool operator==(const PadAction&, const PadAction&) = default;
};

// Holds from the next press on: a button that is down releases what it pressed.
void SetPadAction(PadButton button, PadAction action);

void SetPadPointerSpeed(float factor);  // kept between 0.1 and 10
void SetPadScrollSpeed(float factor);   // kept between 0.05 and 1
void SetPadEnabled(bool on);

// While the port plays with the game's pointer, the gamepad's stays where the player has it. For
// any thread.
void KeepPadPointer(bool keep);

// Sees the events made from a gamepad before the application's input hook does.
void SetPadEventHook(InputHook hook);

}  // namespace recomp
