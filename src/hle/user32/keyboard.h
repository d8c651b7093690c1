// The guest's keyboard. It is a US one, on which the player presses the keys that are labelled like
// their own; what these type is up to the player's layout.
#pragma once

#include <SDL3/SDL_events.h>

#include <array>
#include <atomic>
#include <cstdint>

#include "hle/user32/input.h"

namespace recomp::hle::user32 {

// keyboard.cpp. By virtual key, mouse buttons among them; the main thread writes, any reads.
inline std::array<std::atomic<bool>, 256> g_key_down{};
void SetKey(uint8_t vk, bool down);
void SetLocks(SDL_Keymod state);
void TranslateKey(uint32_t hwnd, const SDL_KeyboardEvent& event);
bool GameHoldsKey(SDL_Scancode key);
void ReleaseKeys();  // without a message
void EmitRawInput(RawInput::Kind kind, uint8_t code, int32_t value);

// key_layout.cpp. Each gives 0 for a key that has none.

// Shift, Ctrl and Alt for their left and right keys; any other key as it is.
uint8_t GenericVk(uint8_t vk);

struct ScanCode {
  uint8_t code = 0;  // of the PC's first set
  bool extended = false;
};
ScanCode ScanCodeForVk(uint32_t vk);

struct GuestKey {
  uint8_t vk = 0;
  ScanCode scan;
};
GuestKey GuestKeyFor(const SDL_KeyboardEvent& event);

struct Modifiers {
  bool shift = false, control = false, caps_lock = false, num_lock = false;
};
uint8_t TypedCharacter(uint32_t vk, const Modifiers& modifiers);

}  // namespace recomp::hle::user32
