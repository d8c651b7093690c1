/*
 * Translates between the gfx formats and the pixel format structures of DirectDraw. On the way in,
 * the flags choose a family of formats, and then the bit count and masks choose one of it. On the
 * way out, the description comes from a table. The way in does not consult that table, so a format
 * that is added needs an entry there and a branch in the functions after it.
 */
#include "hle/ddraw/pixel_format.h"

namespace recomp::ddraw {
namespace {

using enum gfx::Format;
using guest::DDPIXELFORMAT;

// The colors name places in DDPIXELFORMAT, which depth and luminance formats use for other things.
// For depth, red is the number of stencil bits, green the depth mask and blue the stencil mask, so
// D24S8 has 8, 0xFFFFFF00 and 0xFF. For luminance, red is the luminance mask.
struct Description {
  gfx::Format format;
  uint32_t flags;
  uint32_t red, green, blue, alpha;
};

constexpr uint32_t kRgba = kDDPF_RGB | kDDPF_ALPHAPIXELS;
constexpr uint32_t kDepthStencil = kDDPF_ZBUFFER | kDDPF_STENCILBUFFER;

constexpr Description kDescriptions[] = {
    {X8R8G8B8, kDDPF_RGB, 0xFF0000, 0xFF00, 0xFF, 0},
    {A8R8G8B8, kRgba, 0xFF0000, 0xFF00, 0xFF, 0xFF000000},
    {R8G8B8, kDDPF_RGB, 0xFF0000, 0xFF00, 0xFF, 0},
    {R5G6B5, kDDPF_RGB, 0xF800, 0x07E0, 0x001F, 0},
    {X1R5G5B5, kDDPF_RGB, 0x7C00, 0x03E0, 0x001F, 0},
    {A1R5G5B5, kRgba, 0x7C00, 0x03E0, 0x001F, 0x8000},
    {A4R4G4B4, kRgba, 0x0F00, 0x00F0, 0x000F, 0xF000},
    {X4R4G4B4, kDDPF_RGB, 0x0F00, 0x00F0, 0x000F, 0},
    {R3G3B2, kDDPF_RGB, 0xE0, 0x1C, 0x03, 0},
    {A8, kDDPF_ALPHA, 0, 0, 0, 0},
    {L8, kDDPF_LUMINANCE, 0xFF, 0, 0, 0},
    {A8L8, kDDPF_LUMINANCE | kDDPF_ALPHAPIXELS, 0xFF, 0, 0, 0xFF00},
    {P8, kDDPF_RGB | kDDPF_PALETTEINDEXED8, 0, 0, 0, 0},
    {D16, kDDPF_ZBUFFER, 0, 0xFFFF, 0, 0},
    {D24X8, kDDPF_ZBUFFER, 0, 0xFFFFFF00, 0, 0},
    {D24S8, kDepthStencil, 8, 0xFFFFFF00, 0xFF, 0},
    {D32, kDDPF_ZBUFFER, 0, 0xFFFFFFFF, 0, 0},
    {D15S1, kDepthStencil, 1, 0xFFFE, 0x0001, 0},
};

gfx::Format CompressedFormat(uint32_t code) {
  for (const gfx::Format format : kCompressedFormats) {
    if (FourCC(format) == code) return format;
  }
  return Unknown;
}

gfx::Format DepthFormat(const DDPIXELFORMAT& pf) {
  // In a depth description this field shares its place with the number of stencil bits, so
  // anything but 0 means a stencil.
  const bool stencil = pf.dwRBitMask != 0;
  const uint32_t z_mask = pf.dwGBitMask;
  switch (pf.dwRGBBitCount) {
    case 16:
      return stencil ? D15S1 : D16;
    case 24:
      return D24X8;
    case 32:
      // A full mask leaves no room for a stencil and decides first. With 0xFFFFFF00, 8 stencil
      // bits give D24S8 and 0 give D24X8.
      return z_mask == 0xFFFFFFFF ? D32 : stencil ? D24S8 : D24X8;
    default:
      return Unknown;
  }
}

gfx::Format ColorFormat(const DDPIXELFORMAT& pf) {
  // The flag with an empty alpha mask counts as no alpha.
  const bool alpha = (pf.dwFlags & kDDPF_ALPHAPIXELS) && pf.dwRGBAlphaBitMask != 0;
  switch (pf.dwRGBBitCount) {
    case 8:
      return R3G3B2;
    case 16:
      if (pf.dwRBitMask == 0x0F00) return alpha ? A4R4G4B4 : X4R4G4B4;
      if (pf.dwRBitMask == 0x7C00) return alpha ? A1R5G5B5 : X1R5G5B5;
      return pf.dwRBitMask == 0xF800 ? R5G6B5 : Unknown;
    case 24:
      return R8G8B8;
    case 32:
      return alpha ? A8R8G8B8 : X8R8G8B8;
    default:
      return Unknown;
  }
}

}  // namespace

// The order matters, because flags come together: P8 also has the RGB flag, and would be taken for
// R3G3B2 if RGB were asked first.
gfx::Format FormatFromPixelFormat(const DDPIXELFORMAT& pf) {
  if (pf.dwFlags & kDDPF_FOURCC) return CompressedFormat(pf.dwFourCC);
  if (pf.dwFlags & kDDPF_ZBUFFER) return DepthFormat(pf);
  if (pf.dwFlags & kDDPF_PALETTEINDEXED8) return P8;
  if (pf.dwFlags & kDDPF_LUMINANCE) return pf.dwFlags & kDDPF_ALPHAPIXELS ? A8L8 : L8;
  if (pf.dwFlags & kDDPF_RGB) return ColorFormat(pf);
  return pf.dwFlags & kDDPF_ALPHA ? A8 : Unknown;
}

DDPIXELFORMAT PixelFormatFromFormat(gfx::Format f) {
  constexpr uint32_t kSize = sizeof(DDPIXELFORMAT);
  if (gfx::IsCompressed(f)) return {kSize, kDDPF_FOURCC, FourCC(f)};
  for (const Description& d : kDescriptions) {
    if (d.format != f) continue;
    return {kSize, d.flags, 0, gfx::BitsPerPixel(f), d.red, d.green, d.blue, d.alpha};
  }
  // A format without a description gets no flags, which FormatFromPixelFormat reads back as
  // Unknown.
  return {kSize};
}

}  // namespace recomp::ddraw
