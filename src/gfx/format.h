// The pixel formats of surfaces, textures and devices. Pixels are little-endian; ARGB is
// 0xAARRGGBB.
#pragma once

#include <cstddef>
#include <cstdint>

namespace recomp::gfx {

// Named as in Direct3D: channels from the most significant bit down, X unused, L luminance, P a
// palette index, D depth, S stencil, F floating point. DXT formats hold blocks of 4 x 4 pixels.
enum class Format : uint32_t {
  Unknown,
  X8R8G8B8,
  A8R8G8B8,
  R8G8B8,
  R5G6B5,
  X1R5G5B5,
  A1R5G5B5,
  A4R4G4B4,
  X4R4G4B4,
  R3G3B2,
  A8,
  L8,
  A8L8,
  P8,
  D16,
  D24X8,
  D24S8,
  D32,
  D15S1,
  DXT1,
  DXT2,
  DXT3,
  DXT4,
  DXT5,
  R16F,
  G16R16F,
  A16B16G16R16F,
  R32F,
  G32R32F,
  A32B32G32R32F,
};

uint32_t BitsPerPixel(Format f);  // 0 for an unknown one

constexpr bool IsCompressed(Format f) {
  return f >= Format::DXT1 && f <= Format::DXT5;
}
constexpr bool IsFloat(Format f) {
  return f >= Format::R16F && f <= Format::A32B32G32R32F;
}

// The bytes of one row without padding, and the number of rows. Compressed formats have rows of
// blocks.
uint32_t RowPitch(Format f, uint32_t width);
uint32_t RowCount(Format f, uint32_t height);

// A pixel of 8 to 32 bits as it is stored. Other widths read 0 and write nothing.
uint32_t RawPixel(const uint8_t* p, Format f);
void PutRawPixel(uint8_t* p, Format f, uint32_t value);

// To and from ARGB. Formats that hold no plain colour decode as magenta and encode as zero.
uint32_t DecodePixel(const uint8_t* p, Format f);
void EncodePixel(uint8_t* p, Format f, uint32_t argb);

// The same for `count` pixels in a row, and much faster.
void DecodeRow(const uint8_t* p, Format f, uint32_t* argb, size_t count);
void EncodeRow(uint8_t* p, Format f, const uint32_t* argb, size_t count);

// DecodePixel of all 65,536 values of a 16-bit format that is not for depth; else null.
const uint32_t* Decode16Table(Format f);

}  // namespace recomp::gfx
