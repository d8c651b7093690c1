// Where the game's frame lies in the window, for screens that are placed by it.
#pragma once

#include <SDL3/SDL_events.h>

#include <algorithm>
#include <cstdint>

#include "gfx/present_state.h"

namespace qv {

// The place of a frame pixel in a window of w x h, in the same unit as that size. Both are -1 until
// a frame has been presented.
inline void FrameToView(int32_t x, int32_t y, float w, float h, float* vx, float* vy) {
  namespace gfx = recomp::gfx;
  const gfx::Presentation last = gfx::LastPresentation();
  *vx = *vy = -1;
  if (last.src_w <= 0 || last.src_h <= 0) return;
  const gfx::RectF frame = gfx::ZoomedRect(
      gfx::FitRect(last.src_w, last.src_h, static_cast<int>(w), static_cast<int>(h)));
  *vx = static_cast<float>(x) * (frame.r - frame.l) / static_cast<float>(last.src_w) + frame.l;
  *vy = static_cast<float>(y) * (frame.b - frame.t) / static_cast<float>(last.src_h) + frame.t;
}

// The pixel of the game's frame that a motion points at; -1, -1 before a frame has been shown. A
// button acts where the last motion was, whatever its own event says.
struct FramePoint {
  int x = -1, y = -1;
};
FramePoint ToFrame(const SDL_MouseMotionEvent& motion);

// The density at which a picture is shown: that at which it was drawn, or what it takes to fit the
// last frame. The smaller layouts' frames have no room for every panel, which would take all input
// with a part of it out of sight.
inline float FittingDensity(int w, int h, float drawn = 1) {
  const recomp::gfx::Presentation frame = recomp::gfx::LastPresentation();
  const auto needed = [](int size, int room) {
    return room > 0 ? static_cast<float>(size) / static_cast<float>(room) : 0;
  };
  return std::max({drawn, needed(w, frame.src_w), needed(h, frame.src_h)});
}

// How many frame pixels so many of a picture's cover at that density.
inline int InFrame(int length, float density) {
  return static_cast<int>(static_cast<float>(length) / density + 0.5f);
}

}  // namespace qv
