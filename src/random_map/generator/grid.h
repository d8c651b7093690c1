// The cells of a map: their names, their states and how they lie to each other.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

namespace qv::random_map {

// A cell is named by its index: level * size * size + row * size + column. Vectors with an entry
// for each cell are indexed by it and also have (unused) entries for the corners outside the map's
// diamond.
using Cell = int32_t;
using Cells = std::vector<Cell>;
inline constexpr Cell kNoCell = -1;

enum CellState : uint8_t {
  FREE,   // Open ground.
  WALL,   // A zone border or the map's rim, until a later stage fills or opens it.
  BLOCK,  // Impassable: an obstacle, a blocking part of an object, water or rock.
  OCC,    // Taken by something that can be walked over.
  RES,    // Kept clear as a way.
};
constexpr bool Walkable(uint8_t state) {
  return state == FREE || state == OCC || state == RES;
}

// The numbers are those of the map file.
enum Terrain : uint8_t {
  WATER,
  GRASS,
  ROUGH,
  SWAMP,
  VOLCANIC,
  SNOW,
  SAND,
  DIRT,
  SUBTERRANEAN,
  RIVER,
  LAVA_RIVER,
  ICE_RIVER,
};
constexpr bool IsRiver(uint8_t ground) {
  return ground == RIVER || ground == LAVA_RIVER || ground == ICE_RIVER;
}
inline constexpr uint8_t kZoneGround = 255;  // A cell without a ground of its own: its zone's.
inline constexpr uint8_t kRoadDirt = 2;
inline constexpr uint8_t kRoadCobble = 3;

struct Direction {
  int32_t dr, dc;
};
inline constexpr std::array<Direction, 4> kDir4{{{-1, 0}, {1, 0}, {0, -1}, {0, 1}}};
inline constexpr std::array<Direction, 8> kDir8{
    {{-1, -1}, {-1, 0}, {-1, 1}, {0, -1}, {0, 1}, {1, -1}, {1, 0}, {1, 1}}};
// The same clockwise from the upper left, as the map file's shapes and the cave walls count them.
inline constexpr std::array<Direction, 8> kWallDirs{
    {{-1, -1}, {-1, 0}, {-1, 1}, {0, 1}, {1, 1}, {1, 0}, {1, -1}, {0, -1}}};

// A point of the map as the player sees it, the diamond turned into an upright square: both
// coordinates run from -0.5 to 0.5.
struct Pt {
  double x = 0, y = 0;
};
constexpr double SquaredDist(Pt a, Pt b) {
  const double dx = a.x - b.x;
  const double dy = a.y - b.y;
  return dx * dx + dy * dy;
}
double Dist(Pt a, Pt b);

// The cells of a map: on each level a diamond of `size_` rows.
class Grid {
 public:
  Grid(int32_t size, int32_t levels);

  int32_t R(Cell cell) const { return cell % area_ / size_; }
  int32_t C(Cell cell) const { return cell % size_; }
  int32_t L(Cell cell) const { return cell / area_; }
  bool Inside(int32_t r, int32_t c) const {
    return r >= 0 && r < size_ && c >= first_[r] && c < end_[r];
  }
  Cell At(int32_t r, int32_t c, int32_t lv) const {
    return Inside(r, c) ? lv * area_ + r * size_ + c : kNoCell;
  }
  Cell Nb(Cell cell, int32_t dr, int32_t dc) const {
    return At(R(cell) + dr, C(cell) + dc, L(cell));
  }

  // The cells that steps of `directions` join to `start` through cells that `enter` lets in. They
  // get a mark in `seen`, and cells with one are not entered.
  template <size_t N, typename Enter>
  Cells Piece(Cell start, const std::array<Direction, N>& directions, std::vector<uint8_t>& seen,
              Enter enter) const;

  Pt Screen(Cell cell) const;
  std::pair<int32_t, int32_t> FromScreen(Pt p) const;  // Row and column, perhaps off the map.

 protected:
  const int32_t size_;
  const int32_t levels_;
  const int32_t area_;                // Index distance between a cell and the one below it.
  std::vector<int32_t> first_, end_;  // The columns of each row.
  Cells cells_;                       // All cells, by index.
};

template <size_t N, typename Enter>
Cells Grid::Piece(Cell start, const std::array<Direction, N>& directions,
                  std::vector<uint8_t>& seen, Enter enter) const {
  seen[start] = 1;
  Cells piece{start};
  for (size_t i = 0; i < piece.size(); ++i) {
    const Cell cell = piece[i];
    for (const auto [dr, dc] : directions) {
      const Cell nb = Nb(cell, dr, dc);
      if (nb == kNoCell || seen[nb] || !enter(nb)) continue;
      seen[nb] = 1;
      piece.push_back(nb);
    }
  }
  return piece;
}

}  // namespace qv::random_map
