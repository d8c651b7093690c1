/*
 * Unpacks a font resource into a table with a slot for each byte value, then measures and draws
 * text by looking each byte up there. Load has to come first: until it has filled the table, Width
 * gives 0 and Draw does nothing. Both step by the same Advance, so the pen moves as far as Width
 * says, short of its clamp.
 */
#include "game_data/font.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <utility>

#include "base/little_endian.h"

namespace qv::random_map {
namespace {

// A font is this header and `count` glyphs. A glyph is four signed 32-bit numbers (width, height,
// blank columns before and after) and its pixels.
struct Header {
  // All fields are single bytes, so the struct has no padding and can be copied straight from the
  // resource's first 7 bytes.
  uint8_t format;
  uint8_t zero;
  uint8_t first;  // the byte that the first glyph is for
  uint8_t heights[2];
  uint8_t unused;
  uint8_t count;
};
constexpr uint8_t kFormat = 1;
constexpr size_t kGlyphHeadSize = 16;
// Also keeps width times height at 65536 or less, well inside an int32_t.
constexpr int32_t kLargestSide = 256;
constexpr size_t kGlyphCount = 256;

constexpr uint32_t kShadowColor = 0;
// Stretches four bits to eight: 15 * 17 is 255, full coverage.
constexpr uint32_t kCoverageStep = 255 / 15;

int32_t TakeNumber(std::span<const uint8_t>& bytes) {
  const auto number = static_cast<int32_t>(le::ReadU32(bytes.data()));
  bytes = bytes.subspan(sizeof number);
  return number;
}

}  // namespace

bool Font::Load(const Resources& res, std::string_view name) {
  std::vector<uint8_t> resource;
  return res.Read(name, resource) && Load(resource);
}

bool Font::Load(std::span<const uint8_t> resource) {
  Header header;
  if (resource.size() < sizeof header) return false;
  std::memcpy(&header, resource.data(), sizeof header);
  if (header.format != kFormat || header.zero != 0) return false;
  line_ = std::max(header.heights[0], header.heights[1]);
  // Bytes without a glyph keep an empty one, of no width, so lookups need no check.
  glyphs_.assign(kGlyphCount, {});

  std::span<const uint8_t> rest = resource.subspan(sizeof header);
  // Counted in size_t because first + count may pass 255: with 250 and 10, glyphs 256 to 259 are
  // read but not kept.
  for (size_t byte = header.first; byte < size_t{header.first} + header.count; ++byte) {
    if (rest.size() < kGlyphHeadSize) return false;
    Glyph glyph;
    for (int32_t* number : {&glyph.w, &glyph.h, &glyph.before, &glyph.after}) {
      *number = TakeNumber(rest);
    }
    if (std::min(glyph.w, glyph.h) < 0 || std::max(glyph.w, glyph.h) > kLargestSide) return false;
    const auto pixels = static_cast<size_t>(glyph.w * glyph.h);
    if (rest.size() < pixels) return false;
    glyph.px.assign(rest.data(), rest.data() + pixels);
    rest = rest.subspan(pixels);
    if (byte < kGlyphCount) glyphs_[byte] = std::move(glyph);
  }
  return true;
}

int32_t Font::Width(const FontText& text) const {
  if (glyphs_.empty()) return 0;
  int64_t width = 0;
  for (const uint8_t byte : text.bytes) width += glyphs_[byte].Advance();
  return static_cast<int32_t>(std::clamp<int64_t>(width, INT32_MIN, INT32_MAX));
}

void Font::Draw(Image& canvas, int32_t x, int32_t y, const FontText& text, uint32_t ink,
                bool shadow) const {
  if (glyphs_.empty()) return;
  int64_t pen = x;
  for (const uint8_t byte : text.bytes) {
    glyphs_[byte].Draw(canvas, pen, y, ink, shadow);
    pen += glyphs_[byte].Advance();
  }
}

void Font::Glyph::Draw(Image& canvas, int64_t pen, int32_t top, uint32_t ink, bool shadow) const {
  const int64_t left = pen + before;
  const int64_t right = std::min<int64_t>(left + w, canvas.w);
  const int64_t bottom = std::min<int64_t>(int64_t{top} + h, canvas.h);
  for (int32_t y = std::max(top, 0); y < bottom; ++y) {
    for (int64_t x = std::max<int64_t>(left, 0); x < right; ++x) {
      // Counted from the unclipped corner: with left at -3, drawing starts at x = 0 with the
      // glyph's column 3.
      const uint8_t coverage = px[static_cast<size_t>((y - top) * w + (x - left))];
      uint32_t& pixel = canvas.At(static_cast<int32_t>(x), y);
      // Shadow first, so that the ink lies over it.
      if (shadow) pixel = Covered(pixel, kShadowColor, (coverage & 0xF) * kCoverageStep);
      pixel = Covered(pixel, ink, (coverage >> 4) * kCoverageStep);
    }
  }
}

}  // namespace qv::random_map
