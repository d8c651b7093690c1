// Which source pixel a scaled copy takes for each destination pixel: the nearest, rounding down.
#pragma once

#include <cstdint>

#include "gfx/geometry.h"

namespace recomp::gfx {

// Between two rectangles that are not empty. They may be of any size and lie anywhere.
struct Stretch {
  Rect from, to;

  constexpr bool scales() const {
    return Span(from.left, from.right) != Span(to.left, to.right) ||
           Span(from.top, from.bottom) != Span(to.top, to.bottom);
  }

  // For a column and a row inside `to`.
  constexpr int32_t Column(int32_t x) const {
    return Map(x, to.left, to.right, from.left, from.right);
  }
  constexpr int32_t Row(int32_t y) const {
    return Map(y, to.top, to.bottom, from.top, from.bottom);
  }

 private:
  static constexpr uint64_t Span(int64_t begin, int64_t end) {
    return static_cast<uint64_t>(end - begin);
  }
  static constexpr int32_t Map(int32_t at, int32_t begin, int32_t end, int32_t from_begin,
                               int32_t from_end) {
    const uint64_t offset = Span(begin, at) * Span(from_begin, from_end) / Span(begin, end);
    return static_cast<int32_t>(from_begin + static_cast<int64_t>(offset));
  }
};

}  // namespace recomp::gfx
