// A picture of the software device, and all drawing into it. Everything is clipped to the picture.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "gfx/format.h"
#include "gfx/geometry.h"

namespace recomp::gfx::soft {

struct Surface {
  int w = 0, h = 0;
  Format fmt = Format::X8R8G8B8;  // of what is uploaded into it
  std::vector<uint32_t> px;       // ARGB, whatever the format

  Rect bounds() const { return {0, 0, w, h}; }
  uint32_t pitch() const { return 4 * static_cast<uint32_t>(w); }
  uint32_t* At(int x, int y) { return px.data() + static_cast<size_t>(y) * w + x; }
  const uint32_t* At(int x, int y) const { return px.data() + static_cast<size_t>(y) * w + x; }

  void Resize(int width, int height);  // and paints it black
  void Fill(const Rect& r, uint32_t argb);

  // As Device::Blit, BlitBlend and ReadBack.
  void Copy(const void* src, uint32_t src_pitch, Format src_fmt, const Rect& sr, const Rect& dr,
            std::optional<uint32_t> key = std::nullopt);
  void Blend(const void* src, uint32_t src_pitch, const Rect& sr, const Rect& dr);
  void Read(const Rect& r, void* dst, uint32_t dst_pitch, Format dst_fmt) const;
};

}  // namespace recomp::gfx::soft
