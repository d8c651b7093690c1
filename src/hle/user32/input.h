// How the port's own screens get input before the game does. Hooks run on the main thread, with no
// lock of the window layer held, and return true to take the event.
#pragma once

#include <SDL3/SDL_events.h>

#include <cstdint>

namespace recomp {

// Sees every key, text and mouse event, also those made from a gamepad, touches and test scripts.
// It cannot take a release away from a game that has seen the press.
using InputHook = bool (*)(const SDL_Event&);
void SetAppInputHook(InputHook hook);

// While set, it gets the host's events in place of the game and the hook; touches excepted.
void SetHostEventSink(void (*sink)(const SDL_Event&));

// Mouse ids of made-up motions: to a position in frame pixels, and by a distance in them. A button
// always acts where the last motion has left the pointer.
inline constexpr SDL_MouseID kTestPointer = 0xD51D51;
inline constexpr SDL_MouseID kTestRelative = 0xD51D52;

// Presses outside these client pixels, and their releases, do not reach the game.
void SetPointerBounds(bool on, int32_t left, int32_t top, int32_t right, int32_t bottom);

// The keyboard of made-up keys, which is a US one.
inline constexpr SDL_KeyboardID kMadeUpKeyboard = 0xD51D51;

// What a press types by the player's layout, in the game's code page, with Return, Escape and
// Backspace as characters too; 0 for nothing.
uint8_t CharacterTyped(const SDL_KeyboardEvent& press);

// Gives a character in the game's code page, and 0 for one that this lacks. Until it is set, the
// code page is Windows-1252.
void SetGameEncoding(uint8_t (*encode)(char32_t character));

// The input that reaches the game, as a device would tell it.
struct RawInput {
  enum class Kind : uint8_t { MouseX, MouseY, Wheel, MouseButton, Key };
  Kind kind;
  uint8_t code;   // the button, or the scan code with 0x80 for an extended key
  int32_t value;  // the distance, or 1 for down and 0 for up
  uint32_t time_ms;
};
using RawInputSink = void (*)(const RawInput&);
void SetRawInputSink(RawInputSink sink);

}  // namespace recomp
