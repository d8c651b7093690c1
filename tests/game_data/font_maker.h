// Font resources for tests.
#pragma once

#include <cstdint>
#include <vector>

#include "base/little_endian.h"

namespace recomp::test {

// One byte for each pixel, row by row. Nothing checks that there are w * h of them, so that tests
// can make damaged glyphs.
struct MadeGlyph {
  int32_t w = 0, h = 0, before = 0, after = 0;
  std::vector<uint8_t> pixels;
};

// Its line is 16 pixels high.
inline std::vector<uint8_t> MakeFont(uint8_t first, const std::vector<MadeGlyph>& glyphs) {
  // The glyphs belong to consecutive bytes from `first` on. Their count is a single byte, so more
  // than 255 would wrap.
  std::vector<uint8_t> font = {1, 0, first, 14, 16, 0, static_cast<uint8_t>(glyphs.size())};
  for (const MadeGlyph& glyph : glyphs) {
    for (const int32_t number : {glyph.w, glyph.h, glyph.before, glyph.after}) {
      le::Append(font, static_cast<uint32_t>(number), 4);
    }
    font.insert(font.end(), glyph.pixels.begin(), glyph.pixels.end());
  }
  return font;
}

}  // namespace recomp::test
