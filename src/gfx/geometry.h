// Coordinates, and the ways between them. A place on the screen is told in one of four units:
//
//   window points   what SDL's pointer events give
//   output pixels   the window's drawable pixels; more than its points on a dense display
//   frame pixels    the game's own picture, which is fitted into the output and may be zoomed
//   picture pixels  of a picture of ours over the frame; its density says how many make a frame
//   pixel
#pragma once

#include <algorithm>
#include <cstdint>

namespace recomp::gfx {

// Without its right column and its bottom row.
struct Rect {
  int32_t left = 0, top = 0, right = 0, bottom = 0;

  constexpr int32_t width() const { return right - left; }
  constexpr int32_t height() const { return bottom - top; }
  constexpr bool empty() const { return left >= right || top >= bottom; }
  constexpr bool Holds(int32_t x, int32_t y) const {
    return x >= left && x < right && y >= top && y < bottom;
  }

  friend bool operator==(const Rect&, const Rect&) = default;
};

constexpr Rect Intersection(const Rect& a, const Rect& b) {
  return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
          std::min(a.bottom, b.bottom)};
}

// The smallest rectangle around both; an empty one adds nothing.
constexpr Rect Union(const Rect& a, const Rect& b) {
  if (a.empty()) return b;
  if (b.empty()) return a;
  return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right),
          std::max(a.bottom, b.bottom)};
}

struct RectF {
  float l = 0, t = 0, r = 0, b = 0;

  friend bool operator==(const RectF&, const RectF&) = default;
};

// The part of the frame that is shown, in fractions of its width and height.
struct View {
  float x = 0, y = 0, w = 1, h = 1;

  constexpr bool Zoomed() const { return w < 1 || h < 1; }

  friend bool operator==(const View&, const View&) = default;
};

// A frame centred in an output at its own aspect ratio. Without a size it gets the whole output.
Rect FitRectIn(int src_w, int src_h, int dst_w, int dst_h);

// What the whole frame covers when the view fills `fit`.
RectF ZoomedRect(const Rect& fit, const View& view);

struct PointF {
  float x = 0, y = 0;

  friend bool operator==(const PointF&, const PointF&) = default;
};

// The same place in an area that is measured otherwise: from window points to output pixels, or
// back.
PointF Rescaled(PointF point, int from_w, int from_h, int to_w, int to_h);

// The way between frame pixels and the window points, or the output pixels, that show them.
struct FrameMap {
  float kx = 1, ky = 1;  // frame pixels to one of the others
  float x0 = 0, y0 = 0;  // where the frame's corner lies

  constexpr PointF ToFrame(PointF shown) const {
    return {(shown.x - x0) * kx, (shown.y - y0) * ky};
  }
  constexpr PointF FromFrame(PointF pixel) const { return {x0 + pixel.x / kx, y0 + pixel.y / ky}; }
};

// For a frame of this size that covers `shown`, as ZoomedRect gives it.
FrameMap MapOfFrame(int frame_w, int frame_h, const RectF& shown);

}  // namespace recomp::gfx
