// The side pictures ("wings") left and right of a centred screen, or black sides. They are painted
// into the game's own surfaces, so that its pointer combines with them, and the presentation draws
// them again at their full resolution wherever they still show.
#pragma once

#include <cstdint>

#include "hooks/hook.h"

namespace recomp::gen {

bool WingsShown();

// The step of the per-frame pass: chooses them, shows or ends them, and paints them when needed.
void SideWings(Ctx& c);

// The next pass paints them again.
void RepaintWings();

// There is no such pass while the game builds a town's screen, but it does show frames.
void WingsWhileBuilding(Ctx& c);

// Paints both into a surface whose corner lies at ox, oy on the screen. Within `hole` only black
// pixels are painted over. False when the surface cannot be had now.
bool PaintWingsOn(Ctx& c, uint32_t surface, int ox, int oy, const Rect& hole = {});

}  // namespace recomp::gen
