// Turns what the generator knows of the cells into the tiles of the map file, with their roads,
// bridges and cave walls.

#include <algorithm>

#include "random_map/catalog.h"
#include "random_map/generator/state.h"
#include "random_map/tiles.h"
#include "random_map/transitions.h"

namespace qv::random_map {
namespace {

constexpr std::string_view kBridgeAcrossRows = "movement modifiers.Bridge.wood.L";
constexpr std::string_view kBridgeAcrossColumns = "movement modifiers.Bridge.wood.R";
constexpr uint32_t kUnexplored = 0x00080000;

// The number of the cave wall piece for each mask of neighbours that are rock, a bit for each of
// kWallDirs.
constexpr std::array<uint8_t, 256> kCaveWall{
    1,  1,  3, 3, 1,  1,  3, 1, 3,  3,  3, 1,  1,  1,  12, 12,  //
    3,  1,  3, 3, 1,  1,  1, 3, 3,  1,  1, 1,  1,  3,  12, 12,  //
    1,  1,  1, 3, 1,  1,  1, 1, 3,  3,  1, 1,  3,  11, 3,  1,   //
    3,  3,  1, 3, 1,  1,  3, 3, 11, 11, 1, 3,  11, 11, 7,  7,   //
    1,  1,  1, 3, 1,  1,  3, 3, 3,  3,  3, 12, 1,  1,  12, 12,  //
    1,  1,  3, 3, 1,  3,  1, 3, 1,  3,  3, 1,  3,  3,  12, 12,  //
    1,  3,  1, 3, 1,  3,  3, 1, 1,  11, 1, 3,  3,  11, 1,  3,   //
    3,  3,  1, 3, 3,  3,  3, 3, 11, 11, 1, 3,  11, 11, 7,  7,   //
    1,  1,  3, 9, 1,  1,  3, 9, 3,  3,  1, 1,  3,  1,  1,  1,   //
    1,  1,  3, 9, 1,  1,  9, 9, 3,  1,  1, 1,  3,  3,  1,  1,   //
    3,  1,  3, 3, 3,  3,  1, 1, 1,  3,  1, 1,  1,  1,  1,  1,   //
    1,  3,  3, 1, 1,  3,  3, 1, 3,  3,  5, 1,  1,  1,  7,  8,   //
    1,  1,  9, 9, 1,  3,  1, 9, 3,  3,  3, 1,  3,  1,  1,  1,   //
    3,  3,  1, 9, 3,  3,  1, 9, 1,  3,  1, 1,  1,  1,  3,  1,   //
    10, 10, 3, 3, 10, 10, 3, 3, 1,  3,  1, 3,  1,  1,  1,  2,   //
    10, 10, 3, 3, 10, 10, 3, 3, 5,  5,  5, 4,  5,  5,  6,  3};
constexpr int kRockAllAround = 255;

}  // namespace

// Tile i belongs to cells_[i], an order that PlaceCaveWalls and the split into levels below depend
// on.
std::vector<Tile> Generator::BuildGrid() {
  const std::vector<uint8_t> road = Roads();
  std::vector<Tile> tiles(cells_.size());
  for (size_t i = 0; i < cells_.size(); ++i) {
    const Cell cell = cells_[i];
    Tile& tile = tiles[i];
    if (rock_[cell]) {
      tile.terrain = SUBTERRANEAN;
    } else {
      // Ground that no stage has changed takes the terrain of its zone, so a cell that is not rock
      // must have a zone here.
      tile.terrain = ground_[cell] == kZoneGround ? terrain_[zone_[cell]] : ground_[cell];
      tile.subtype = tile.terrain == WATER && DeepWater(cell) ? 1 : 0;
    }
    tile.road = road[cell];
    tile.rock = rock_[cell];
    tile.visibility = kUnexplored;
  }
  PlaceBridges(road);
  PlaceCaveWalls(tiles);

  // Each level holds an equal, unbroken run of tiles: with 20000 tiles on two levels the second
  // starts at 10000. Each level also gets a seed of its own.
  const size_t per_level = tiles.size() / levels_;
  for (int32_t lv = 0; lv < levels_; ++lv) {
    const std::span<Tile> level = std::span(tiles).subspan(lv * per_level, per_level);
    if (!BuildSurfaceTransitions(size_, seed_ + lv + 1, level)) {
      throw Failure{"the terrain could not be blended"};
    }
  }
  return tiles;
}

// Where ways share a cell the larger kind stays, so the order of the three passes does not matter.
// Cells without a road keep 0.
std::vector<uint8_t> Generator::Roads() const {
  std::vector<uint8_t> road(zone_.size(), 0);
  const auto pave = [&](const std::vector<ZonePath>& paths) {
    for (const ZonePath& path : paths) {
      const uint8_t kind = start_[path.zone] ? kRoadCobble : kRoadDirt;
      for (const Cell cell : path.cells) road[cell] = std::max(road[cell], kind);
    }
  };
  pave(main_paths_);
  for (const Link& link : links_) {
    for (const Cell cell : link.corridor) road[cell] = std::max(road[cell], kRoadDirt);
  }
  pave(road_paths_);
  return road;
}

// Water is deep when no land lies within two cells, diagonals included. Unlike in Clear, cells off
// the map do not count against it, so water at the rim can be deep.
bool Generator::DeepWater(Cell cell) const {
  for (int32_t dr = -2; dr <= 2; ++dr) {
    for (int32_t dc = -2; dc <= 2; ++dc) {
      const Cell nb = Nb(cell, dr, dc);
      if (nb != kNoCell && ground_[nb] != WATER) return false;
    }
  }
  return true;
}

// A bridge lies where a road crosses a river of two cells and goes on on both banks.
void Generator::PlaceBridges(const std::vector<uint8_t>& road) {
  const auto river = [&](Cell cell) { return L(cell) == 0 && IsRiver(ground_[cell]); };
  const auto road_on_land = [&](Cell cell) {
    return cell != kNoCell && road[cell] != 0 && !river(cell);
  };
  // Keeps a river cell from belonging to two bridges, since the scan also comes to the second cell
  // of each bridge.
  std::vector<uint8_t> bridged(zone_.size(), 0);
  const auto needs_bridge = [&](Cell cell) {
    return cell != kNoCell && river(cell) && road[cell] != 0 && !bridged[cell];
  };
  // Tests four cells in a line, of which the given one is the second. With a step of one row and
  // the cell in row 10, rows 10 and 11 must be river with a road, rows 9 and 12 road on land.
  const auto cross = [&](Cell cell, int32_t dr, int32_t dc, std::string_view model) {
    const Cell second = Nb(cell, dr, dc);
    if (!needs_bridge(second) || !road_on_land(Nb(cell, -dr, -dc)) ||
        !road_on_land(Nb(cell, 2 * dr, 2 * dc))) {
      return false;
    }
    objects.push_back(MakeObject(model, R(cell), C(cell), 0));
    bridged[cell] = bridged[second] = 1;
    return true;
  };
  // The scan meets the cell with the lower row or column first, so steps in the positive direction
  // are enough. A road that fits neither direction gets no bridge.
  for (const Cell cell : cells_) {
    if (!needs_bridge(cell)) continue;
    if (!cross(cell, 1, 0, kBridgeAcrossRows)) cross(cell, 0, 1, kBridgeAcrossColumns);
  }
}

// Lines the solid rock of the underground with wall pieces.
void Generator::PlaceCaveWalls(std::vector<Tile>& tiles) {
  for (size_t i = 0; i < cells_.size(); ++i) {
    const Cell cell = cells_[i];
    if (!rock_[cell]) continue;
    int mask = 0;
    for (size_t bit = 0; bit < kWallDirs.size(); ++bit) {
      const Cell nb = Nb(cell, kWallDirs[bit].dr, kWallDirs[bit].dc);
      // The map's edge counts as rock, so no wall faces it. If only the neighbour of bit 0 is
      // open, the mask is 254.
      if (nb == kNoCell || rock_[nb]) mask |= 1 << bit;
    }
    // Rock with no open neighbour is out of sight of the caves and needs no piece.
    if (mask == kRockAllAround) continue;
    tiles[i].rock_transition = 1;
    const Pool& pieces = cat_.CaveWalls(kCaveWall[mask]);
    if (pieces.empty()) throw Failure{"the game's data have no cave walls"};
    // The mask fixes the kind of piece, and a draw chooses among the models of that kind.
    const Footprint* piece = rng_.Choice(pieces);
    objects.push_back(MakeObject(piece->model, R(cell), C(cell), L(cell)));
  }
}

}  // namespace qv::random_map
