/*
 * Works out where the game's frame lies in the output and how to get from there to frame pixels.
 * FitRectIn gives the rectangle, ZoomedRect enlarges it for a zoomed view, and MapOfFrame makes a
 * FrameMap of the result.
 */
#include "gfx/geometry.h"

namespace recomp::gfx {

Rect FitRectIn(int src_w, int src_h, int dst_w, int dst_h) {
  if (std::min({src_w, src_h, dst_w, dst_h}) < 1) return {0, 0, dst_w, dst_h};
  // Compares the aspect ratios without dividing, in 64 bits against overflow. 640 x 480 in 1920 x
  // 1080 gives 691200 < 921600, so the width becomes 1440 and x 240.
  const int64_t across = int64_t{src_w} * dst_h;
  const int64_t down = int64_t{src_h} * dst_w;
  if (across < down) {
    const auto w = static_cast<int32_t>((across + src_h / 2) / src_h);
    const int32_t x = (dst_w - w) / 2;
    return {x, 0, x + w, dst_h};
  }
  const auto h = static_cast<int32_t>((down + src_w / 2) / src_w);
  const int32_t y = (dst_h - h) / 2;
  return {0, y, dst_w, y + h};
}

RectF ZoomedRect(const Rect& fit, const View& view) {
  const float width = static_cast<float>(fit.width()) / view.w;
  const float height = static_cast<float>(fit.height()) / view.h;
  // With `fit` from 0 to 800 and a view of x 0.25, w 0.5, the frame is 1600 wide and begins at
  // -400.
  const float left = static_cast<float>(fit.left) - view.x * width;
  const float top = static_cast<float>(fit.top) - view.y * height;
  return {left, top, left + width, top + height};
}

PointF Rescaled(PointF point, int from_w, int from_h, int to_w, int to_h) {
  if (from_w < 1 || from_h < 1) return point;
  return {point.x * static_cast<float>(to_w) / static_cast<float>(from_w),
          point.y * static_cast<float>(to_h) / static_cast<float>(from_h)};
}

FrameMap MapOfFrame(int frame_w, int frame_h, const RectF& shown) {
  // An empty area would divide by zero here or in FromFrame, so it gets the map that changes
  // nothing.
  if (frame_w < 1 || frame_h < 1 || shown.r <= shown.l || shown.b <= shown.t) return {};
  return {static_cast<float>(frame_w) / (shown.r - shown.l),
          static_cast<float>(frame_h) / (shown.b - shown.t), shown.l, shown.t};
}

}  // namespace recomp::gfx
