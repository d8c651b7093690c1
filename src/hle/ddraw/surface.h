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
#include "runtime/imports/com.h"
#include "runtime/memory/lazy_mem.h"

namespace recomp::ddraw {

struct Surface : com::Object {
  enum class Kind { Primary, BackBuffer, Texture, ZBuffer, Offscreen };

  Kind kind = Kind::Offscreen;
  guest::DDSURFACEDESC2 desc;  // as the game reads it back
  gfx::Format fmt = gfx::Format::Unknown;
  int width = 0, height = 0;
  uint32_t pitch = 0;
  uint32_t mem = 0;  // guest address of the pixels; 0 until they are first needed
  bool locked = false;

  gfx::Rect bounds() const { return {0, 0, width, height}; }
};

}  // namespace recomp::ddraw
