// One of the game's bitmap fonts. Once it is loaded, any number of threads may draw with it.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "game_data/code_page.h"
#include "game_data/image.h"
#include "game_data/resources.h"

namespace qv::random_map {

class Font {
 public:
  // False when the resource is missing or no font, which changes nothing, and when a glyph is
  // damaged: the font then has the glyphs before that one.
  bool Load(const Resources& res, std::string_view name);
  bool Load(std::span<const uint8_t> resource);

  // The height of a line; 0 until a font has been read.
  int32_t line() const { return line_; }
  int32_t Width(const FontText& text) const;

  // (x, y) is the top left of the line. The ink's alpha does not count.
  void Draw(Image& canvas, int32_t x, int32_t y, const FontText& text, uint32_t ink,
            bool shadow) const;

 private:
  struct Glyph {
    int32_t w = 0, h = 0;
    int32_t before = 0, after = 0;  // blank columns
    std::vector<uint8_t> px;        // coverage: the ink's in the high four bits, the shadow's below

    int64_t Advance() const { return int64_t{before} + w + after; }
    void Draw(Image& canvas, int64_t pen, int32_t top, uint32_t ink, bool shadow) const;
  };

  std::vector<Glyph> glyphs_;  // none, or one for each byte
  int32_t line_ = 0;
};

}  // namespace qv::random_map
