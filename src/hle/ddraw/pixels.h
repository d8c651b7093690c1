// Blits and fills in plain memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "gfx/format.h"
#include "gfx/stretch.h"

namespace recomp::ddraw {

// A picture in a format that is not compressed.
struct Pixels {
  uint8_t* data = nullptr;
  uint32_t pitch = 0;
  gfx::Format fmt = gfx::Format::Unknown;

  size_t pixel_size() const { return gfx::BitsPerPixel(fmt) / 8; }
  uint8_t* At(int32_t x, int32_t y) const {
    return data + static_cast<size_t>(y) * pitch + x * pixel_size();
  }
};

// What is left of a blit between any two rectangles when it keeps inside both pictures. Its scale
// stays that of the whole rectangles.
struct ClippedBlit {
  gfx::Stretch stretch;
  gfx::Rect from;  // all that is read
  gfx::Rect to;    // what is written; the others mean nothing when this is empty
};
ClippedBlit ClipBlit(const gfx::Stretch& stretch, const gfx::Rect& source_bounds,
                     const gfx::Rect& destination_bounds);

// Converts and stretches as needed, and leaves out source pixels whose raw value is the key. The
// two pictures may be one.
void BlitMem(const Pixels& destination, const Pixels& source, const ClippedBlit& blit,
             std::optional<uint32_t> key);

// With a raw value. The area lies inside the picture.
void FillMem(const Pixels& destination, const gfx::Rect& area, uint32_t value);

}  // namespace recomp::ddraw
