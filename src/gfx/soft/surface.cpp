/*
 * Fills, copies, blends and reads back pictures held as 32-bit pixels in memory. Each operation
 * first cuts its rectangle on the surface down to the surface's bounds and stops if nothing is
 * left. Copies and blends then map each remaining pixel to its source through a Stretch. Source
 * rectangles are not checked, so the caller must make sure that the memory behind them exists.
 */
#include "gfx/soft/surface.h"

#include <algorithm>

#include "base/little_endian.h"
#include "gfx/stretch.h"

namespace recomp::gfx::soft {
namespace {

constexpr uint32_t kOpaque = 0xFF000000;

ptrdiff_t PixelSize(Format f) {
  // A format with fewer than 8 bits per pixel would otherwise come out as 0 bytes.
  return std::max(BitsPerPixel(f) / 8, 1u);
}

const uint8_t* RowOf(const void* pixels, uint32_t pitch, ptrdiff_t row) {
  return static_cast<const uint8_t*>(pixels) + row * pitch;
}

// Calls draw(source bytes, destination pixel) for each pixel of `area`.
template <class Draw>
void ForEachPixel(Surface& surface, const Rect& area, const Stretch& stretch, const void* src,
                  uint32_t pitch, ptrdiff_t pixel_size, Draw draw) {
  // Without scaling the source columns simply follow one another, which saves Stretch's division
  // for each pixel.
  const bool scales = stretch.scales();
  const int32_t first = stretch.Column(area.left);
  for (int32_t y = area.top; y < area.bottom; ++y) {
    const uint8_t* row = RowOf(src, pitch, stretch.Row(y));
    uint32_t* out = surface.At(area.left, y);
    for (int32_t i = 0; i < area.width(); ++i) {
      draw(row + (scales ? stretch.Column(area.left + i) : first + i) * pixel_size, out[i]);
    }
  }
}

uint32_t Blended(uint32_t over, uint32_t under) {
  const uint32_t alpha = over >> 24;
  if (alpha == 0) return under;
  uint32_t result = kOpaque;
  for (const int shift : {0, 8, 16}) {
    // The weights add up to 255, so the quotient is at most 255 and cannot spill into the next
    // channel. With alpha 128, 200 over 100 gives 38300 / 255, which is cut to 150.
    const uint32_t sum = (over >> shift & 255) * alpha + (under >> shift & 255) * (255 - alpha);
    result |= sum / 255 << shift;
  }
  return result;
}

}  // namespace

void Surface::Resize(int width, int height) {
  w = std::max(width, 0);
  h = std::max(height, 0);
  px.assign(static_cast<size_t>(w) * h, kOpaque);
}

void Surface::Fill(const Rect& r, uint32_t argb) {
  const Rect area = Intersection(r, bounds());
  if (area.empty()) return;
  for (int32_t y = area.top; y < area.bottom; ++y)
    std::fill_n(At(area.left, y), area.width(), argb);
}

void Surface::Copy(const void* src, uint32_t src_pitch, Format src_fmt, const Rect& sr,
                   const Rect& dr, std::optional<uint32_t> key) {
  const Rect area = Intersection(dr, bounds());
  if (!src || sr.empty() || area.empty()) return;
  // Made from the unclipped rectangles, so clipping does not shift the picture. Columns 0 to 10
  // drawn to -10 to 10 begin, at the surface's column 0, with source column 5.
  const Stretch stretch{sr, dr};
  const ptrdiff_t size = PixelSize(src_fmt);

  // Whole rows can be decoded at once only if no pixel is left out or repeated.
  if (!key && !stretch.scales()) {
    for (int32_t y = area.top; y < area.bottom; ++y) {
      DecodeRow(RowOf(src, src_pitch, stretch.Row(y)) + stretch.Column(area.left) * size, src_fmt,
                At(area.left, y), area.width());
    }
  } else if (const uint32_t* table = Decode16Table(src_fmt)) {
    ForEachPixel(*this, area, stretch, src, src_pitch, size, [&](const uint8_t* p, uint32_t& out) {
      // The key is compared with the raw source value, before conversion. An empty key differs
      // from every value, so then all pixels are drawn.
      if (const uint32_t raw = le::ReadU16(p); raw != key) out = table[raw];
    });
  } else {
    ForEachPixel(*this, area, stretch, src, src_pitch, size, [&](const uint8_t* p, uint32_t& out) {
      if (RawPixel(p, src_fmt) != key) out = DecodePixel(p, src_fmt);
    });
  }
}

void Surface::Blend(const void* src, uint32_t src_pitch, const Rect& sr, const Rect& dr) {
  const Rect area = Intersection(dr, bounds());
  if (!src || sr.empty() || area.empty()) return;
  ForEachPixel(*this, area, {sr, dr}, src, src_pitch, 4,
               [](const uint8_t* p, uint32_t& out) { out = Blended(le::ReadU32(p), out); });
}

void Surface::Read(const Rect& r, void* dst, uint32_t dst_pitch, Format dst_fmt) const {
  const Rect area = Intersection(r, bounds());
  if (!dst || area.empty()) return;
  // `dst` belongs to the corner of `r`, even where that lies outside the surface. With r.left at
  // -3 and 4 bytes per pixel, the first 12 bytes of each row are passed over and keep what they
  // held.
  const ptrdiff_t skipped = (ptrdiff_t{area.left} - r.left) * PixelSize(dst_fmt);
  for (int32_t y = area.top; y < area.bottom; ++y) {
    uint8_t* row = static_cast<uint8_t*>(dst) + (ptrdiff_t{y} - r.top) * dst_pitch;
    EncodeRow(row + skipped, dst_fmt, At(area.left, y), area.width());
  }
}

}  // namespace recomp::gfx::soft
