/*
 * Draws outlines, a triangle and smooth lines into an image. The first two are made of one-pixel
 * fills, while a line weighs the pixels of its bounding box by their distance from the segment.
 */
#include "port/ui/shapes.h"

#include <algorithm>
#include <cmath>

namespace qv::app_ui {
namespace {

using random_map::Image;
using recomp::gfx::PointF;

float DistanceToSegment(PointF point, PointF from, PointF to) {
  const float dx = to.x - from.x, dy = to.y - from.y;
  const float px = point.x - from.x, py = point.y - from.y;
  // How far along the segment the nearest point lies, held between its two ends, which makes the
  // ends round. The 1e-6 keeps the division defined when both ends coincide.
  const float along =
      std::clamp((px * dx + py * dy) / std::max(dx * dx + dy * dy, 1e-6f), 0.0f, 1.0f);
  return std::hypot(px - along * dx, py - along * dy);
}

}  // namespace

void DrawOutline(Image& canvas, const recomp::gfx::Rect& rect, uint32_t color, int inset) {
  const int left = rect.left + inset, w = rect.width() - 2 * inset;
  const int top = rect.top + inset, h = rect.height() - 2 * inset;
  canvas.Fill(left, top, w, 1, color);
  canvas.Fill(left, top + h - 1, w, 1, color);
  canvas.Fill(left, top, 1, h, color);
  canvas.Fill(left + w - 1, top, 1, h, color);
}

void Arrow(Image& canvas, int cx, int cy, uint32_t color) {
  constexpr int kRows = 5;
  for (int row = 0; row < kRows; ++row) {
    // The rows are 11, 9, 7, 5 and 3 pixels wide, from cy - 2 down to cy + 2.
    const int half = kRows - row;
    canvas.Fill(cx - half, cy - kRows / 2 + row, 2 * half + 1, 1, color);
  }
}

void Line(Image& canvas, PointF from, PointF to, float thickness, uint32_t color) {
  const auto first = [=](float a, float b) {
    return static_cast<int>(std::floor(std::min(a, b) - thickness));
  };
  const auto last = [=](float a, float b) {
    return static_cast<int>(std::ceil(std::max(a, b) + thickness));
  };
  for (int y = first(from.y, to.y); y <= last(from.y, to.y); ++y) {
    for (int x = first(from.x, to.x); x <= last(from.x, to.x); ++x) {
      const PointF centre = {static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f};
      // At a thickness of 2.2, a centre on the axis is fully covered, one 1.1 away is half covered
      // (128 of 255), and from 1.6 on nothing is drawn.
      const float cover = std::min(thickness / 2 - DistanceToSegment(centre, from, to) + 0.5f, 1.f);
      if (cover > 0) canvas.Cover(x, y, color, static_cast<uint32_t>(cover * 255 + 0.5f));
    }
  }
}

}  // namespace qv::app_ui
