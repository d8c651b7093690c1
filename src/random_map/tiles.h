// The tiles section of a map file.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace qv::random_map {

// A piece of neighbouring terrain drawn over a tile.
struct TerrainTransition {
  uint8_t terrain = 0;
  uint8_t subtype = 0;
  uint16_t mask = 0;
  uint8_t mask_set = 0;
};

struct RoadTransition {
  uint8_t road = 0;
  uint16_t mask = 0;
  uint8_t mask_set = 0;
};

struct Tile {
  uint8_t terrain = 0;  // 0 to 18.
  uint8_t subtype = 0;  // 0 or 1; only 0 for terrains from 9 on.
  uint8_t road = 0;     // 0 to 3.
  uint8_t rock = 0;     // 0 to 2.
  uint8_t rock_transition = 0;
  uint32_t visibility = 0;                             // 0x00080000 in generated maps.
  std::vector<TerrainTransition> terrain_transitions;  // At most 12.
  std::vector<RoadTransition> road_transitions;        // At most 12.
};

// The cells of a level form a diamond inside a square of `size` rows; the vertices are their
// corners.
struct LevelCounts {
  size_t tiles = 0;
  size_t vertices = 0;
};
LevelCounts CountsOfLevel(int32_t size);

// Appends the tiles section to `bytes`: the cells of the map's diamond, level by level and row by
// row, then the height of each vertex. False, with nothing appended, when a count or a tile is out
// of range.
bool AppendTiles(uint16_t size, int32_t levels, std::span<const Tile> tiles,
                 std::span<const uint8_t> heights, std::vector<uint8_t>& bytes);

}  // namespace qv::random_map
