// Puts our own screens into the game's: the icon row on its main menu, and the random map screens
// in its new-game dialog.
#pragma once

#include "runtime/cpu/ctx.h"

namespace recomp::gen {

void UpdateMenuOverlays(Ctx& c);

}  // namespace recomp::gen
