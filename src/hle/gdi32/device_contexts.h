// The device contexts that have pixels: those with a DIB section selected, and those of a locked
// DirectDraw surface. All that can be done with them is to copy between equal depths.
#pragma once

#include <cstdint>
#include <memory>

#include "runtime/imports/com.h"

namespace recomp::gdi32 {

// A picture in guest memory.
struct Pixels {
  gaddr top_row = 0;
  int w = 0, h = 0, bpp = 0;
  int64_t pitch = 0;  // negative where the bottom row comes first

  gaddr At(int64_t x, int64_t y) const { return top_row + y * pitch + x * (bpp / 8); }
};

// Gives the context's handle. It keeps the surface, and so the pixels, alive.
uint32_t OpenSurfaceDc(std::shared_ptr<com::Object> surface, const Pixels& pixels);
// False when the context is not that surface's.
bool CloseSurfaceDc(uint32_t dc, uint32_t surface);

// With QV_DC_SHOT_EVERY, saves what the game drew through a surface's context.
void MaybeDumpDc(const Pixels& pixels);

}  // namespace recomp::gdi32
