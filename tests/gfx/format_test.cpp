/*
 * Checks the conversion between raw pixels and 32-bit ARGB in both directions. The first test runs
 * each possible 16-bit value through DecodeRow and EncodeRow and takes SDL as the judge of the
 * colours. The second does the same for chosen pixels of more formats, writing and reading them
 * with PutRawPixel and RawPixel. The last checks the sizes of rows, which for compressed formats
 * count in blocks.
 */
#include "gfx/format.h"

#include <SDL3/SDL.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <numeric>
#include <utility>
#include <vector>

namespace recomp::gfx {
namespace {

using enum Format;

// SDL widens a channel by scaling, we by repeating its bits: the two may differ by one level.
TEST(Format, All16BitPixelsDecodeAsSdlHasThemAndEncodeBack) {
  const struct {
    Format ours;
    SDL_PixelFormat sdl;
    // Bits without a meaning come back as ones, whatever they were before.
    uint16_t unused_bits;
  } kCases[] = {{R5G6B5, SDL_PIXELFORMAT_RGB565, 0},
                {X1R5G5B5, SDL_PIXELFORMAT_XRGB1555, 0x8000},
                {A1R5G5B5, SDL_PIXELFORMAT_ARGB1555, 0},
                {A4R4G4B4, SDL_PIXELFORMAT_ARGB4444, 0},
                {X4R4G4B4, SDL_PIXELFORMAT_XRGB4444, 0xF000}};
  std::vector<uint16_t> all(0x10000), again(all.size());
  std::iota(all.begin(), all.end(), 0);
  const auto* bytes = reinterpret_cast<const uint8_t*>(all.data());
  std::vector<uint32_t> argb(all.size());
  for (const auto& [ours, sdl, unused_bits] : kCases) {
    SCOPED_TRACE(SDL_GetPixelFormatName(sdl));
    DecodeRow(bytes, ours, argb.data(), all.size());
    EncodeRow(reinterpret_cast<uint8_t*>(again.data()), ours, argb.data(), all.size());
    for (const uint16_t value : all) {
      uint8_t theirs[4];
      // The pointers are ordered so that theirs holds blue, green, red, alpha. Index i then
      // matches the byte of the ARGB value at bit 8 * i.
      SDL_GetRGBA(value, SDL_GetPixelFormatDetails(sdl), nullptr, &theirs[2], &theirs[1],
                  &theirs[0], &theirs[3]);
      for (int i = 0; i < 4; ++i) {
        ASSERT_LE(std::abs(static_cast<int>(argb[value] >> 8 * i & 255) - theirs[i]), 1) << value;
      }
      ASSERT_EQ(argb[value], DecodePixel(bytes + 2 * value, ours));
      ASSERT_EQ(again[value], value | unused_bits);
    }
  }
}

TEST(Format, SinglePixelsGoToArgbAndBack) {
  const struct {
    Format format;
    uint32_t raw, argb, raw_again;
  } kCases[] = {{R5G6B5, 0x8410, 0xFF848284, 0x8410},
                {X8R8G8B8, 0x00123456, 0xFF123456, 0xFF123456},
                {A8R8G8B8, 0x40123456, 0x40123456, 0x40123456},
                {R8G8B8, 0x123456, 0xFF123456, 0x123456},
                {R3G3B2, 0xFF, 0xFFFCFCFF, 0xFF},
                {A8, 0x40, 0x40000000, 0x40},
                {L8, 0x80, 0xFF808080, 0x80},
                {A8L8, 0x4080, 0x40808080, 0x4080},
                {P8, 7, 0xFFFF00FF, 0},
                {D16, 7, 0xFFFF00FF, 0}};
  for (const auto& [format, raw, argb, raw_again] : kCases) {
    SCOPED_TRACE(static_cast<int>(format));
    // One byte more than the widest pixel: the byte after the pixel has to keep its 0xEE, which
    // shows that nothing is written beyond it.
    uint8_t pixel[5] = {0xEE, 0xEE, 0xEE, 0xEE, 0xEE};
    PutRawPixel(pixel, format, raw);
    uint32_t decoded = 0;
    DecodeRow(pixel, format, &decoded, 1);
    EXPECT_EQ(decoded, argb);
    EncodeRow(pixel, format, &argb, 1);
    EXPECT_EQ(RawPixel(pixel, format), raw_again);
    EXPECT_EQ(pixel[BitsPerPixel(format) / 8], 0xEE);
  }
}

TEST(Format, CompressedRowsAreRowsOfBlocks) {
  // A block covers 4 x 4 pixels and takes 8 bytes in DXT1 and 16 in DXT3 and DXT5. Width 1 still
  // needs one block, and width 5 needs two. Plain rows have no padding: 5 pixels of 3 bytes make
  // 15.
  EXPECT_EQ(RowPitch(DXT1, 1), 8u);
  EXPECT_EQ(RowPitch(DXT5, 5), 32u);
  EXPECT_EQ(RowCount(DXT3, 5), 2u);
  EXPECT_EQ(RowPitch(R8G8B8, 5), 15u);
}

}  // namespace
}  // namespace recomp::gfx
