// How messages reach a window: through its thread's queue, or by a call of its procedure.
#pragma once

#include <cstdint>
#include <optional>

#include "hle/kernel32/clocks.h"
#include "hle/user32/geometry.h"

namespace recomp::hle::user32 {

// Laid out as the guest's MSG.
struct Msg {
  uint32_t hwnd = 0;  // 0 for a message to the thread
  uint32_t msg = 0, wparam = 0, lparam = 0;
  uint32_t time = 0;
  Point pt;  // the pointer, in screen pixels

  friend bool operator==(const Msg&, const Msg&) = default;
};
static_assert(sizeof(Msg) == 28);

// The clock of messages and timers; tests put another in its place.
inline uint64_t (*g_message_clock)() = Milliseconds;

// With the time and the pointer's position of this moment.
Msg MakeMsg(uint32_t hwnd, uint32_t msg, uint32_t wparam = 0, uint32_t lparam = 0);

// The thread that gets a window's messages: the calling one for window 0, and 0 for what is no
// window.
uint32_t OwnerOf(uint32_t hwnd);

void PostTo(uint32_t tid, const Msg& message);

// To the window's thread; to the calling one when it is no window.
void Post(uint32_t hwnd, uint32_t msg, uint32_t wparam = 0, uint32_t lparam = 0);

// The pointer is at this place of the window. A motion that the guest has not taken yet gives way
// to the next, as long as nothing has come between them: else a click waits behind all that a fast
// mouse has told meanwhile.
void PostMotion(uint32_t hwnd, uint32_t keys, Point at);

// A press together with the character that it types, if that is known. By the time at which the
// game looks at it, the player may have let Shift go and pressed the key again.
void PostPress(uint32_t hwnd, uint32_t msg, uint32_t wparam, uint32_t lparam,
               std::optional<uint8_t> typed);

// The character of the press that the calling thread has last taken from its queue. Nothing for any
// other message, as the game may make one.
std::optional<uint8_t> TypedBy(const Msg& press);

// Whether the calling thread has any to take. Paints and timers do not count.
bool AnythingPosted();

// Like Post, but ahead of the keys and clicks that wait. Else the Return that ends a quickly typed
// name would overtake its letters.
void PostCharacter(uint32_t hwnd, uint32_t msg, uint32_t wparam, uint32_t lparam);

// Runs the window's procedure now and on the calling thread, whichever thread owns the window.
uint32_t Send(uint32_t hwnd, uint32_t msg, uint32_t wparam = 0, uint32_t lparam = 0);

// Which messages the guest asks for; zeros stand for any window and for any number.
struct Filter {
  uint32_t hwnd = 0, lo = 0, hi = 0;

  bool Passes(uint32_t window, uint32_t msg) const {
    return (!hwnd || hwnd == window) && ((!lo && !hi) || (lo <= msg && msg <= hi));
  }
};

// timers.cpp, under g_mu
std::optional<Msg> TakeDueTimer(uint32_t tid, const Filter& filter, bool remove);
void KillTimersOf(uint32_t hwnd);

// Posts WM_HOTKEY; false when the key with these modifiers is no hot key.
bool PostHotKey(uint32_t vk, uint32_t mods);

}  // namespace recomp::hle::user32
