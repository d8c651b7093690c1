// Between our pixel formats and DirectDraw's descriptions of them.
#pragma once

#include "gfx/format.h"
#include "hle/ddraw/ddraw_types.h"

namespace recomp::ddraw {

// The code of DXT1 to DXT5.
constexpr uint32_t FourCC(gfx::Format compressed) {
  const uint32_t digit =
      '1' + static_cast<uint32_t>(compressed) - static_cast<uint32_t>(gfx::Format::DXT1);
  return 'D' | 'X' << 8 | 'T' << 16 | digit << 24;
}
inline constexpr gfx::Format kCompressedFormats[] = {
    gfx::Format::DXT1, gfx::Format::DXT2, gfx::Format::DXT3, gfx::Format::DXT4, gfx::Format::DXT5};

gfx::Format FormatFromPixelFormat(const guest::DDPIXELFORMAT& pf);  // may be Unknown
guest::DDPIXELFORMAT PixelFormatFromFormat(gfx::Format f);

// The screen has 16 bits, or else 32.
constexpr gfx::Format ScreenFormat(int bits) {
  return bits == 16 ? gfx::Format::R5G6B5 : gfx::Format::X8R8G8B8;
}

}  // namespace recomp::ddraw
