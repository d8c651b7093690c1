// A drag with the left button, played into SDL's event queue at a hand's pace.
#pragma once

#include <SDL3/SDL_events.h>

namespace qv::army_taps {

// The mouse of its button events. Its motions are those of recomp::kTestPointer.
inline constexpr SDL_MouseID kTapDragMouse = 0xA4A7;

// From one pixel of the frame to another. It returns at once; SDL's timer thread does the rest.
void GiveDrag(SDL_WindowID window, int x0, int y0, int x1, int y1);

// Whether a mouse event may be one of a drag. Test scripts move the pointer in the same way.
bool IsMadeUp(const SDL_Event& event);

// Whether a mouse event comes before the last one of a drag. For the main thread, with each event.
bool ComesAmidDrag(const SDL_Event& event);

}  // namespace qv::army_taps
