// Every key, text and mouse event is offered to our own screens, one after the other, before the
// game gets it. On the main thread, with no lock held between them.
#pragma once

#include <SDL3/SDL_events.h>

namespace qv {

// Puts the chain into the window layer. Once is enough, and more does no harm.
void InstallAppInput();

// The first in the chain; true takes the event. Setting it installs the chain.
void SetMenuInputHook(bool (*hook)(const SDL_Event&));

// The chain itself. True when the event was taken.
bool OnAppInput(const SDL_Event& event);

// The pixel of the game's frame that a motion points at; -1, -1 before a frame has been shown. A
// button acts where the last motion was, whatever its own event says.
struct FramePoint {
  int x = -1, y = -1;
};
FramePoint ToFrame(const SDL_MouseMotionEvent& motion);

}  // namespace qv
