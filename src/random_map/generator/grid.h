#pragma once

#include <array>
#include <cstdint>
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
inline constexpr uint8_t kZoneGround = 255;  // A cell without a ground of its own: its zone's.

struct Direction {
  int32_t dr, dc;
};
inline constexpr std::array<Direction, 4> kDir4{{{-1, 0}, {1, 0}, {0, -1}, {0, 1}}};
inline constexpr std::array<Direction, 8> kDir8{
    {{-1, -1}, {-1, 0}, {-1, 1}, {0, -1}, {0, 1}, {1, -1}, {1, 0}, {1, 1}}};

}  // namespace qv::random_map
