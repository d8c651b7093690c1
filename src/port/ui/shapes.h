// Plain shapes for our panels. Nothing here writes outside the canvas.
#pragma once

#include <cstdint>

#include "game_data/image.h"
#include "gfx/geometry.h"

namespace qv::app_ui {

// One pixel wide, and so far inside the rectangle.
void DrawOutline(random_map::Image& canvas, const recomp::gfx::Rect& rect, uint32_t color,
                 int inset = 0);

// A triangle that points down, eleven pixels wide.
void Arrow(random_map::Image& canvas, int cx, int cy, uint32_t color);

// With smooth edges and round ends.
void Line(random_map::Image& canvas, recomp::gfx::PointF from, recomp::gfx::PointF to,
          float thickness, uint32_t color);

}  // namespace qv::app_ui
