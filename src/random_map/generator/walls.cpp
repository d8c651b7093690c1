// Fences the zones off from each other and from the map's edge. Later stages fill the walls with
// obstacles, rock or water; links dig the ways through.

#include <algorithm>

#include "random_map/catalog.h"
#include "random_map/generator/state.h"

namespace qv::random_map {

// A cell turns to wall when any of its eight neighbours lies in another zone, so both sides of a
// border get a row and walls there are two cells thick. The test reads only zone_, so walls
// already set don't influence it. KeepLargestPieces runs last because the new walls may have cut a
// zone in two.
void Generator::MakeWalls() {
  for (const Cell cell : cells_) {
    const bool border = std::any_of(kDir8.begin(), kDir8.end(), [&](Direction d) {
      return ZoneNb(cell, d.dr, d.dc) != zone_[cell];
    });
    if (border) state_[cell] = WALL;
  }

  if (levels_ == 2) {
    Cells grow;
    for (const Cell cell : cells_) {
      if (L(cell) != 1 || state_[cell] != FREE) continue;
      const bool beside_wall = std::any_of(kDir8.begin(), kDir8.end(), [&](Direction d) {
        const Cell nb = Nb(cell, d.dr, d.dc);
        return nb != kNoCell && state_[nb] == WALL;
      });
      if (beside_wall) grow.push_back(cell);
    }
    // The candidates are gathered before any changes. Setting walls in the loop above would let
    // new walls seed further ones and eat up the caves.
    for (const Cell cell : grow) {
      if (rng_.Real() < 0.6) state_[cell] = WALL;
    }
  }
  KeepLargestPieces();
}

void Generator::KeepLargestPieces() {
  const auto wall_up = [&](const Cells& piece) {
    for (const Cell cell : piece) state_[cell] = WALL;
  };
  std::vector<Cells> kept(zones());
  std::vector<uint8_t> seen(zone_.size(), 0);
  for (const Cell cell : cells_) {
    if (seen[cell] || state_[cell] != FREE) continue;
    const int32_t z = zone_[cell];
    // After the swap, `piece` holds the former largest, which is walled up instead. Pieces of 5, 9
    // and 7 cells: 5 is kept, 9 replaces it and 5 is walled, then 7 is walled.
    Cells piece =
        Piece(cell, kDir8, seen, [&](Cell nb) { return state_[nb] == FREE && zone_[nb] == z; });
    // Of equally large pieces the first stays.
    if (piece.size() > kept[z].size()) std::swap(piece, kept[z]);
    wall_up(piece);
  }
}

void Generator::FillWalls() {
  Cells walls;
  std::copy_if(cells_.begin(), cells_.end(), std::back_inserter(walls),
               [&](Cell cell) { return state_[cell] == WALL; });
  rng_.Shuffle(walls);
  for (const Cell cell : walls) {
    if (state_[cell] != WALL) continue;  // An obstacle beside it covers it already.
    if (L(cell) == 1) {
      rock_[cell] = 1;
      state_[cell] = BLOCK;
    } else if (islands_ && shore_[cell]) {
      state_[cell] = FREE;
    } else {
      const Pool& pool = cat_.Obstacles(terrain_[zone_[cell]]);
      // Each attempt runs only if the one before failed, from the strictest flags to the loosest.
      // What is still WALL after all four is counted below.
      if (!PlaceObstacle(cell, WALL, pool, true, true) &&
          !PlaceObstacle(cell, WALL, pool, false, true) &&
          !PlaceObstacle(cell, WALL, cat_.Obstacles(GRASS), false, true)) {
        PlaceObstacle(cell, WALL, pool, false, false);
      }
    }
  }
  const auto open =
      std::count_if(cells_.begin(), cells_.end(), [&](Cell cell) { return state_[cell] == WALL; });
  if (open > 0) log.push_back(std::to_string(open) + " wall cells left open");
}

}  // namespace qv::random_map
