/*
 * Copies, stretches, converts and fills pictures with the CPU. ClipBlit first finds the part of a
 * blit that lies inside both pictures, and BlitMem then goes through it row by row, with the
 * cheapest copy that the formats, scale and key permit. BlitMem does not check bounds itself, so
 * its blit has to be clipped to the same two pictures.
 */
#include "hle/ddraw/pixels.h"

#include <cstring>
#include <vector>

namespace recomp::ddraw {
namespace {

using gfx::Rect;

// The first place in [begin, end) whose source is at least `limit`; else `end`.
template <class Source>
int32_t FirstReaching(int32_t begin, int32_t end, int32_t limit, Source source) {
  // The range must not be empty, and `source` must not decrease over it. The two tests spare a
  // blit that needs no clipping the search. With source(x) = x - 4, the range [0, 10) and limit 0,
  // the search tries 5, 2, 4 and 3, and gives 4.
  if (source(begin) >= limit) return begin;
  if (source(end - 1) < limit) return end;
  while (begin < end) {
    const int32_t middle = begin + (end - begin) / 2;
    if (source(middle) < limit) {
      begin = middle + 1;
    } else {
      end = middle;
    }
  }
  return begin;
}

// The key is compared with every bit of the pixel, unused ones included. A 16-bit pixel is widened
// first, so a key above 0xFFFF matches none. The memcpy calls allow for rows that are not aligned
// to the pixel size.
template <class Pixel>
void CopyKeyedRow(uint8_t* out, const uint8_t* in, size_t count, uint32_t key) {
  for (size_t i = 0; i < count; ++i, in += sizeof(Pixel), out += sizeof(Pixel)) {
    Pixel pixel;
    std::memcpy(&pixel, in, sizeof pixel);
    if (pixel != key) std::memcpy(out, &pixel, sizeof pixel);
  }
}

// Any row: `in` is the source row's first pixel of `blit.from`.
void ConvertRow(const Pixels& destination, int32_t y, const uint8_t* in, const Pixels& source,
                const ClippedBlit& blit, std::optional<uint32_t> key) {
  const size_t in_size = source.pixel_size();
  const size_t out_size = destination.pixel_size();
  uint8_t* out = destination.At(blit.to.left, y);
  for (int32_t x = blit.to.left; x < blit.to.right; ++x, out += out_size) {
    // Column counts from the left of the source picture, but `in` already stands at `from.left`.
    const uint8_t* pixel = in + (blit.stretch.Column(x) - blit.from.left) * in_size;
    // This comes before the conversion, because the key is a raw value of the source format.
    if (key && gfx::RawPixel(pixel, source.fmt) == *key) continue;
    if (source.fmt == destination.fmt) {
      std::memcpy(out, pixel, out_size);
    } else {
      gfx::EncodePixel(out, destination.fmt, gfx::DecodePixel(pixel, source.fmt));
    }
  }
}

// A copy of the area, with the area's first pixel at its own (0, 0). Good until the next call.
Pixels SetAside(const Pixels& picture, const Rect& area) {
  // Each thread has its own buffer, so blits on different threads do not disturb each other, and
  // its memory is used again.
  thread_local std::vector<uint8_t> bytes;
  const size_t row_size = area.width() * picture.pixel_size();
  bytes.resize(row_size * area.height());
  const Pixels copy{bytes.data(), static_cast<uint32_t>(row_size), picture.fmt};
  for (int32_t y = 0; y < area.height(); ++y) {
    std::memcpy(copy.At(0, y), picture.At(area.left, area.top + y), row_size);
  }
  return copy;
}

}  // namespace

ClippedBlit ClipBlit(const gfx::Stretch& stretch, const Rect& source_bounds,
                     const Rect& destination_bounds) {
  const Rect inside = Intersection(stretch.to, destination_bounds);
  // FirstReaching looks at the last place of its range, so nothing empty may get there.
  if (inside.empty() || stretch.from.empty()) return {};
  const auto column = [&](int32_t x) { return stretch.Column(x); };
  const auto row = [&](int32_t y) { return stretch.Row(y); };
  // The first column that reaches the source's right edge is also the end of those inside it, so
  // one search serves both edges. Moving columns -4 to 6 unscaled onto 0 to 10, with a source 8
  // wide, leaves 4 to 10.
  const Rect to{FirstReaching(inside.left, inside.right, source_bounds.left, column),
                FirstReaching(inside.top, inside.bottom, source_bounds.top, row),
                FirstReaching(inside.left, inside.right, source_bounds.right, column),
                FirstReaching(inside.top, inside.bottom, source_bounds.bottom, row)};
  if (to.empty()) return {};
  // The last column written gives the last one read, and 1 more makes an exclusive end. In the
  // example above, columns 4 and 9 read 0 and 5, so `from` goes from 0 to 6.
  const Rect from{column(to.left), row(to.top), column(to.right - 1) + 1, row(to.bottom - 1) + 1};
  return {stretch, from, to};
}

void BlitMem(const Pixels& destination, const Pixels& source, const ClippedBlit& blit,
             std::optional<uint32_t> key) {
  if (blit.to.empty()) return;
  // Without a copy, later rows or pixels could read what this blit has already written.
  const bool overlaps =
      source.data == destination.data && !Intersection(blit.from, blit.to).empty();
  // Either way (0, 0) is now the first pixel of `blit.from`, which the row arithmetic in the loop
  // relies on.
  const Pixels from =
      overlaps ? SetAside(source, blit.from)
               : Pixels{source.At(blit.from.left, blit.from.top), source.pitch, source.fmt};
  const bool plain = source.fmt == destination.fmt && !blit.stretch.scales();
  const size_t size = source.pixel_size();
  const size_t count = blit.to.width();

  for (int32_t y = blit.to.top; y < blit.to.bottom; ++y) {
    const uint8_t* in = from.At(0, blit.stretch.Row(y) - blit.from.top);
    uint8_t* out = destination.At(blit.to.left, y);
    if (plain && !key) {
      std::memcpy(out, in, count * size);
    } else if (plain && size == sizeof(uint16_t)) {
      CopyKeyedRow<uint16_t>(out, in, count, *key);
    } else if (plain && size == sizeof(uint32_t)) {
      CopyKeyedRow<uint32_t>(out, in, count, *key);
    } else {
      ConvertRow(destination, y, in, source, blit, key);
    }
  }
}

void FillMem(const Pixels& destination, const Rect& area, uint32_t value) {
  if (area.empty()) return;
  uint8_t* const first_row = destination.At(area.left, area.top);
  const size_t size = destination.pixel_size();
  const size_t row_size = area.width() * size;
  // Only the first row is encoded pixel by pixel; the others are copies of it. An area of 640x480
  // takes 640 encoded pixels and 479 row copies.
  for (size_t at = 0; at < row_size; at += size) {
    gfx::PutRawPixel(first_row + at, destination.fmt, value);
  }
  for (int32_t y = area.top + 1; y < area.bottom; ++y) {
    std::memcpy(destination.At(area.left, y), first_row, row_size);
  }
}

}  // namespace recomp::ddraw
