// The game draws only when its loop has something to do, and our screens show only with its frames.
// A pointer motion to where the pointer already is gives it something, and changes nothing.
#pragma once

#include <SDL3/SDL_events.h>

namespace qv {

// Asks for a redraw and wakes the game. For any thread.
void WakeIdleGame();

void RequestRedraw();
// True once after a request: our screens are to be refreshed and presented. For the main thread,
// which asks all the time.
bool TakeRandomMapRedraw();

// For the input hook: it tells of each motion, and wakes the game after an event that it took.
void NotePointer(const SDL_MouseMotionEvent& motion);
void WakeGame(SDL_WindowID window, SDL_MouseID mouse);

}  // namespace qv
