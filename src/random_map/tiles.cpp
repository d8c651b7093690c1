/*
 * Checks the tiles and heights of a map and writes them as bytes. AppendTiles compares the counts
 * with those of CountsOfLevel, then validates the tiles while adding up their size, and starts to
 * write after the last one has passed.
 */
#include "random_map/tiles.h"

#include <algorithm>

#include "base/little_endian.h"
#include "random_map/map_settings.h"

namespace qv::random_map {
namespace {

// Five single bytes, four of visibility and two counts of transitions. This and the next two sizes
// mirror AppendTile and serve to reserve memory.
constexpr size_t kTileBytes = 11;  // Of a tile without transitions.
constexpr size_t kTerrainTransitionBytes = 5;
constexpr size_t kRoadTransitionBytes = 4;
constexpr size_t kMaxTransitions = 12;

bool Valid(const Tile& tile) {
  // The shift demands a visibility from 0x00080000 to 0x000BFFFF; its low 18 bits are free.
  return tile.terrain <= 18 && tile.subtype <= (tile.terrain < 9 ? 1 : 0) && tile.road <= 3 &&
         tile.rock <= 2 && tile.rock_transition <= 1 && tile.visibility >> 18 == 2 &&
         tile.terrain_transitions.size() <= kMaxTransitions &&
         tile.road_transitions.size() <= kMaxTransitions;
}

// Expects a tile that passed Valid, whose limit on transitions lets their counts fit in one byte.
void AppendTile(const Tile& tile, std::vector<uint8_t>& bytes) {
  le::Append(bytes, tile.terrain, 1);
  le::Append(bytes, tile.subtype, 1);
  le::Append(bytes, tile.road, 1);
  le::Append(bytes, tile.rock, 1);
  le::Append(bytes, tile.rock_transition, 1);
  le::Append(bytes, tile.visibility, 4);
  le::Append(bytes, static_cast<uint32_t>(tile.terrain_transitions.size()), 1);
  for (const TerrainTransition& transition : tile.terrain_transitions) {
    le::Append(bytes, transition.terrain, 1);
    le::Append(bytes, transition.subtype, 1);
    le::Append(bytes, transition.mask, 2);
    le::Append(bytes, transition.mask_set, 1);
  }
  le::Append(bytes, static_cast<uint32_t>(tile.road_transitions.size()), 1);
  for (const RoadTransition& transition : tile.road_transitions) {
    le::Append(bytes, transition.road, 1);
    le::Append(bytes, transition.mask, 2);
    le::Append(bytes, transition.mask_set, 1);
  }
}

}  // namespace

// For size 4 the rows hold 2, 4, 4 and 2 cells, 12 in all, and the rows of vertices 3, 5, 5, 5 and
// 3, which makes 21.
LevelCounts CountsOfLevel(int32_t size) {
  LevelCounts counts;
  size_t above = 0;
  for (int32_t row = 0; row < size; ++row) {
    const size_t width = 2 * static_cast<size_t>(std::min(row, size - 1 - row)) + 2;
    counts.tiles += width;
    // A row of vertices has one more than the wider of the two rows of cells that it lies between.
    counts.vertices += std::max(above, width) + 1;
    above = width;
  }
  counts.vertices += above + 1;
  return counts;
}

bool AppendTiles(uint16_t size, int32_t levels, std::span<const Tile> tiles,
                 std::span<const uint8_t> heights, std::vector<uint8_t>& bytes) {
  // The levels are tested before they are multiplied, as a negative number would turn into a huge
  // unsigned one.
  if (!IsMapSize(size) || levels < 1 || levels > 2) return false;
  const LevelCounts counts = CountsOfLevel(size);
  if (tiles.size() != levels * counts.tiles || heights.size() != levels * counts.vertices) {
    return false;
  }
  size_t section = heights.size();
  for (const Tile& tile : tiles) {
    if (!Valid(tile)) return false;
    section += kTileBytes + kTerrainTransitionBytes * tile.terrain_transitions.size() +
               kRoadTransitionBytes * tile.road_transitions.size();
  }
  // This may move the contents of `bytes`, so `heights` must not be a view into it.
  bytes.reserve(bytes.size() + section);
  for (const Tile& tile : tiles) AppendTile(tile, bytes);
  bytes.insert(bytes.end(), heights.begin(), heights.end());
  return true;
}

}  // namespace qv::random_map
