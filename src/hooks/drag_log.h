// With QV_DUMP_DRAG set, tells in the log which of the game's windows move during a drag.
#pragma once

#include <cstdint>

namespace recomp::gen {

void LogDrag(uint32_t top, bool drag_now);  // for each frame

}  // namespace recomp::gen
