// When the game's drawing appears on the screen. A 3-D frame is the back buffer, shown when the
// game says that it is finished. A 2-D frame is any change of the primary surface, shown at once
// unless 3-D frames are running: a pointer drawn between two of them is not worth a frame. It is
// shown when they have stopped.
#pragma once

#include <cstdint>

#include "gfx/geometry.h"

namespace recomp::ddraw {

struct Surface;

void PushFront(const Surface& primary, const gfx::Rect& changed);
void PresentPrimary();
void DropHeldBack();  // before the device goes

// The milliseconds by which that is decided. Tests put in their own.
extern uint64_t (*g_frame_clock)();

}  // namespace recomp::ddraw
