// What all DirectDraw and Direct3D objects share: the window, the display mode, the drawing device
// and where that device draws.
#pragma once

#include <cstdint>
#include <memory>

#include "gfx/device.h"

namespace recomp::ddraw {

struct Device;
struct Surface;

// No device has a larger picture.
inline constexpr int kMaxDeviceSide = 16384;

struct State {
  uint32_t hwnd = 0;
  uint32_t coop_flags = 0;
  int mode_w = 0, mode_h = 0, mode_bpp = 0;  // 0 until the game sets a mode

  std::unique_ptr<gfx::Device> gfx;
  bool vsync = false;

  // None of these owns: what they point to takes itself out when it goes.
  Surface* primary = nullptr;
  Surface* backbuffer = nullptr;     // the primary surface itself when it has none
  Surface* render_target = nullptr;  // Direct3D's
  Device* device = nullptr;          // the one whose states the drawing device has
  gfx::Viewport viewport{0, 0, 1, 1, 0, 1};

  // The size of the device's pictures.
  gfx::Rect frame() const { return {0, 0, mode_w ? mode_w : 1024, mode_h ? mode_h : 768}; }
};
State& St();

// The drawing device, made on first use for the game's window.
gfx::Device& Gfx();
// Has to come before the end of that window and of SDL, should they end before the process.
void DestroyGfx();

// Lets the device draw where Direct3D draws, or else into the back buffer.
void BindTarget();

// DirectDraw works on a picture of the device without Direct3D noticing: for the length of a scope,
// the target is that picture and all of it.
class BorrowedTarget {
 public:
  explicit BorrowedTarget(gfx::TextureId color = 0);
  BorrowedTarget(gfx::TextureId color, gfx::DepthId depth);
  ~BorrowedTarget();
  BorrowedTarget(const BorrowedTarget&) = delete;
  BorrowedTarget& operator=(const BorrowedTarget&) = delete;

  // Unlike the device's own, whatever the viewport is. Without a rectangle, everything.
  void Clear(const gfx::Rect* rect, uint32_t flags, uint32_t color, float z) const;

 private:
  const bool changed_;
};

}  // namespace recomp::ddraw
