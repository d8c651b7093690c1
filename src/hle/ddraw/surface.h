// A DirectDraw surface, found by com::As<Surface>(interface pointer).
//
// The pictures of the primary surface and of the back buffer live in the drawing device. Their
// guest memory is a window onto it, good only between Lock and Unlock: a lock closes its pages, the
// first access fetches them, and the unlock sends back the rows that changed. Off-screen surfaces
// and textures live in guest memory, and a texture is uploaded after each change.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "gfx/device.h"
#include "hle/ddraw/ddraw_types.h"
#include "hle/ddraw/held.h"
#include "hle/ddraw/pixels.h"
#include "runtime/imports/com.h"
#include "runtime/memory/lazy_mem.h"

namespace recomp::ddraw {

struct Surface : com::Object {
  enum class Kind { Primary, BackBuffer, Texture, ZBuffer, Offscreen };

  ~Surface() override;

  Kind kind = Kind::Offscreen;
  guest::DDSURFACEDESC2 desc;  // as the game reads it back
  gfx::Format fmt = gfx::Format::Unknown;
  int width = 0, height = 0;

  gfx::Rect bounds() const { return {0, 0, width, height}; }
  bool OnGpu() const { return kind == Kind::Primary || kind == Kind::BackBuffer; }

  // The pixels in guest memory. A Z buffer never has any.
  uint32_t pitch = 0;
  uint32_t mem = 0;                         // 0 until they are first needed
  std::unique_ptr<lazy::LazyImage> shadow;  // pages them, where OnGpu

  // False when the guest's heap has no room. Does nothing a second time.
  bool AllocMem();
  Pixels pixels() const { return {GPtr(mem), pitch, fmt}; }
  size_t mem_size() const { return size_t{pitch} * gfx::RowCount(fmt, height); }
  // Of a pixel, or of the compressed block that holds it.
  uint32_t OffsetOf(uint32_t x, uint32_t y) const {
    const uint32_t block = gfx::IsCompressed(fmt) ? 4 : 1;
    return gfx::RowCount(fmt, y / block * block) * pitch + gfx::RowPitch(fmt, x / block * block);
  }

  // Lets host code write an area of the memory; Pull also brings it up to date with the device.
  void Settle(const gfx::Rect& area);
  void Pull(const gfx::Rect& area);
  // Hands a changed area of the memory to the device. The primary surface's is shown.
  void Push(const gfx::Rect& area);

  bool locked = false;
  bool lock_writes = false;
  gfx::Rect lock_area;

  // A lock of a locked surface widens that lock. Both give DirectDraw's result.
  uint32_t Lock(const gfx::Rect& area, bool read_only);
  uint32_t Unlock();

  // What it has in the device.
  gfx::TextureId tex = 0;
  std::shared_ptr<void> tex_owner;  // the levels of a texture share it, and the last one ends it
  int level = 0;
  bool drawn_into = false;  // the device may have changed the texture since `mem` was uploaded
  gfx::DepthId depth = 0;

  // Whether the device may fill it and draw into it. That is only ever a texture's top level.
  bool IsRenderTexture() const {
    return kind == Kind::Texture && level == 0 && (desc.ddsCaps.dwCaps & kDDSCAPS_3DDEVICE);
  }

  std::vector<Held<Surface>> attached;  // a back buffer, a Z buffer, the next mip level
  Surface* zbuffer = nullptr;           // one of them

  bool has_ck_src = false;
  guest::DDCOLORKEY ck_src;
  uint32_t priority = 0, lod = 0;

  std::optional<uint32_t> SourceKey() const {
    return has_ck_src ? std::optional(ck_src.dwColorSpaceLowValue) : std::nullopt;
  }
};

// The surface that a method is called on. Anything else ends the program.
Surface& Self(uint32_t address);

// A surface's IDirectDrawGammaControl.
uint32_t NewGammaControl();

}  // namespace recomp::ddraw
