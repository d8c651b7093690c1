// The drawn pointer. The game's own is a small window, and moving it costs a repaint. So that
// window stays hidden, and the presentation draws its picture over the finished frame instead.
#pragma once

#include "runtime/cpu/ctx.h"

namespace recomp::gen {

// Unless QV_GPU_CURSOR begins with "0".
bool GpuCursorOn();

// Shows it where the game's window is now.
void GpuCursorPlace(Ctx& c);

}  // namespace recomp::gen
