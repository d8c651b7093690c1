// A picture in memory: the game's art, and everything that our own screens draw.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace qv::random_map {

// The pixel with so much of the colour on it, from 0 to 255, as glyphs are drawn. The colour's own
// alpha does not count.
constexpr uint32_t Covered(uint32_t pixel, uint32_t color, uint32_t coverage) {
  uint32_t mixed = std::max(pixel >> 24, coverage) << 24;
  for (const int shift : {16, 8, 0}) {
    const uint32_t from = pixel >> shift & 0xFF, to = color >> shift & 0xFF;
    mixed |= (from * (255 - coverage) + to * coverage) / 255 << shift;
  }
  return mixed;
}

struct Image {
  int32_t w = 0;
  int32_t h = 0;
  std::vector<uint32_t> argb;  // 0xAARRGGBB, row by row from the top

  static Image Filled(int32_t w, int32_t h, uint32_t color) {
    w = std::max(w, 0);
    h = std::max(h, 0);
    return {w, h, std::vector<uint32_t>(static_cast<size_t>(w) * static_cast<size_t>(h), color)};
  }

  bool empty() const { return w < 1 || h < 1; }
  bool Holds(int32_t x, int32_t y) const { return x >= 0 && y >= 0 && x < w && y < h; }

  // For a place that it holds.
  uint32_t& At(int32_t x, int32_t y) { return argb[static_cast<size_t>(y) * w + x]; }
  uint32_t At(int32_t x, int32_t y) const { return argb[static_cast<size_t>(y) * w + x]; }

  // These leave out what lies outside.
  void Set(int32_t x, int32_t y, uint32_t color) {
    if (Holds(x, y)) At(x, y) = color;
  }
  void Cover(int32_t x, int32_t y, uint32_t color, uint32_t coverage) {
    if (Holds(x, y)) At(x, y) = Covered(At(x, y), color, coverage);
  }
  void Fill(int32_t x, int32_t y, int32_t width, int32_t height, uint32_t color) {
    const int32_t left = std::max(x, 0), right = std::min(x + width, w);
    if (left >= right) return;
    for (int32_t row = std::max(y, 0); row < std::min(y + height, h); ++row) {
      std::fill_n(&At(left, row), right - left, color);
    }
  }

  friend bool operator==(const Image&, const Image&) = default;
};

}  // namespace qv::random_map
