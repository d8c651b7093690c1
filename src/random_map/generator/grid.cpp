/*
 * Lays out the diamond of cells once, row by row and level by level, and converts between cells
 * and the upright square that the player sees.
 */
#include "random_map/generator/grid.h"

#include <cmath>

namespace qv::random_map {

double Dist(Pt a, Pt b) {
  return std::sqrt(SquaredDist(a, b));
}

Grid::Grid(int32_t size, int32_t levels) : size_(size), levels_(levels), area_(size * size) {
  for (int32_t r = 0; r < size_; ++r) {
    // For size 4 the columns are 1-2, 0-3, 0-3 and 1-2.
    const int32_t a = r < size_ / 2 ? r : size_ - r - 1;
    first_.push_back(size_ / 2 - a - 1);
    end_.push_back(size_ / 2 + a + 1);
  }
  for (int32_t lv = 0; lv < levels_; ++lv) {
    for (int32_t r = 0; r < size_; ++r) {
      for (int32_t c = first_[r]; c < end_[r]; ++c) cells_.push_back(At(r, c, lv));
    }
  }
}

Pt Grid::Screen(Cell cell) const {
  const int32_t r = R(cell);
  const int32_t c = C(cell);
  const double n = size_;
  return {(c - r) / n, (r + c + 1 - size_) / n};
}

std::pair<int32_t, int32_t> Grid::FromScreen(Pt p) const {
  const double n = size_;
  // Undoes Screen: d is column minus row, s is row plus column.
  const double d = p.x * n;
  const double s = (p.y * n + n) - 1;
  return {static_cast<int32_t>(std::nearbyint((s - d) * 0.5)),
          static_cast<int32_t>(std::nearbyint((d + s) * 0.5))};
}

}  // namespace qv::random_map
