// A second way to move a stack between army slots, made for touch screens: a tap on a filled slot,
// then one on an empty slot. The game knows only dragging, so the drag is played for the player.
#pragma once

#include <SDL3/SDL_events.h>

namespace qv {

// The last in the input chain, on the main thread; true takes the event. For a button, x and y tell
// where in the frame the pointer is.
bool ArmyTapInput(const SDL_Event& event, int x, int y);

}  // namespace qv
