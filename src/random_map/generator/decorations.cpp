// Dresses the open ground that is left: short runs of ruined walls, which block, and decorations,
// which only lie there.

#include <algorithm>
#include <deque>

#include "random_map/catalog.h"
#include "random_map/generator/state.h"

namespace qv::random_map {
namespace {

// Turns a zone's terrain into groups of catalog pieces and sets them out on its open cells.
// FillRuins lays wall runs and marks their cells BLOCK in state_; FillDecor places farmland and
// then scattered plants, both through PlaceDecor, which marks only decor_ and leaves state_ alone.
// PlaceDecor accepts only FREE land, so it keeps off walls that already stand, whereas a wall run
// does not look at decor_ as it grows. Terrains without ruin pieces are passed over.
std::string_view RuinsOn(uint8_t terrain) {
  switch (terrain) {
    case VOLCANIC:
      return "walls.evil.";
    case GRASS:
    case DIRT:
      return "walls.fence.";
    case ROUGH:
    case SWAMP:
    case SNOW:
      return "walls.regular.";
    default:
      return {};
  }
}

// These are group names, which DecorPool turns into pieces. The default keeps the list from being
// empty on terrains not named here.
Models DecorOn(uint8_t terrain) {
  switch (terrain) {
    case GRASS:
      return {"shrubs.grass.", "shrubs.rough.", "shrubs.snow tufts.", "shrubs.vines.", "stumps."};
    case ROUGH:
      return {"shrubs.brush.", "shrubs.rough."};
    case SWAMP:
      return {"shrubs.reeds.", "shrubs.cattails.", "shrubs.grass."};
    case VOLCANIC:
      return {"shrubs.brush.", "cracks-holes.lava."};
    case SNOW:
      return {"shrubs.snow.", "shrubs.snow tufts.", "dunes.snow.", "stumps."};
    case SAND:
      return {"shrubs.brush.", "dunes.sand."};
    case DIRT:
      return {"shrubs.brush.", "shrubs.grass.", "shrubs.snow.", "stumps."};
    default:
      return {"shrubs.vines."};
  }
}

}  // namespace

// Keeps the pieces that block at least one cell if `blocking` is set, otherwise those that block
// none. The callers here pass false, because PlaceDecor does not mark cells as blocked. The pool
// holds pointers into the catalog, not copies.
Pool Generator::DecorPool(const Models& groups, bool blocking) const {
  Pool pool;
  for (const std::string_view group : groups) {
    const Pool& pieces = cat_.Decor(group);
    std::copy_if(pieces.begin(), pieces.end(), std::back_inserter(pool),
                 [&](const Footprint* fp) { return (fp->blocked_count != 0) == blocking; });
  }
  return pool;
}

void Generator::FillRuins() {
  for (int32_t z = 0; z < zones(); ++z) {
    if (SeaZone(z) || ZoneLevel(z) == 1) continue;
    const Pool& pieces = cat_.Decor(RuinsOn(terrain_[z]));
    if (pieces.empty()) continue;
    const double open = static_cast<double>(OpenCells(z).size());
    // About 0.8 runs per thousand open cells, with the fraction settled by chance: 3000 cells give
    // 2.4, so two runs, or three in four cases out of ten.
    const auto n = static_cast<int32_t>(open / 1000 * 0.8 + rng_.Real());
    for (int32_t i = 0; i < n; ++i) {
      const Cell start = RandomSpot(z);
      if (start == kNoCell) break;
      const auto [dr, dc] = rng_.Choice(kDir4);
      // Two to four cells.
      const size_t length = 2 + rng_.Below(3);
      Cells run;
      for (Cell cell = start; cell != kNoCell && run.size() < length; cell = Nb(cell, dr, dc)) {
        // The start cell is tested as well, so a run can end up empty. The walk stops at the first
        // unfit cell, which keeps walls off the shore, the sides of paths and other zones.
        if (state_[cell] != FREE || zone_[cell] != z || shore_[cell] || path_side_[cell]) break;
        run.push_back(cell);
      }
      // Nothing has been marked yet, so a run that is too short can simply be dropped. It still
      // counts as one of the n.
      if (run.size() < 2) continue;
      for (const Cell cell : run) {
        state_[cell] = BLOCK;
        const Footprint* piece = rng_.Choice(pieces);
        objects.push_back(MakeObject(piece->model, R(cell), C(cell), L(cell)));
      }
    }
  }
}

// Tries up to four random pieces, each shifted at random so that it still covers the cell. The
// cell must be a real one, since its zone and level are read before any test.
bool Generator::PlaceDecor(Cell cell, const Pool& pool, bool water) {
  constexpr int kTries = 4;
  if (pool.empty()) return false;
  const int32_t z = zone_[cell];
  const int32_t lv = L(cell);
  const auto fits = [&](Cell nb) {
    if (nb == kNoCell || decor_[nb]) return false;
    if (water) return ground_[nb] == WATER && !SeaTaken(nb);
    // The zone must match because the pool was chosen for one terrain. Ground of its own, such as
    // a river, is refused too.
    return zone_[nb] == z && state_[nb] == FREE && ground_[nb] == kZoneGround && !rock_[nb];
  };
  for (int i = 0; i < kTries; ++i) {
    const Footprint& fp = *rng_.Choice(pool);
    const int32_t fx = rng_.Below(fp.w);
    const int32_t fy = rng_.Below(fp.h);
    // w runs along the rows and h along the columns. For row 10 and w = 3, fx is 0 to 2 and r0 is
    // 10, 9 or 8, so row 10 is covered each time.
    const int32_t r0 = R(cell) - fx;
    const int32_t c0 = C(cell) - fy;
    Cells covered;
    for (int32_t y = 0; y < fp.h; ++y) {
      for (int32_t x = 0; x < fp.w; ++x) covered.push_back(At(r0 + x, c0 + y, lv));
    }
    if (!std::all_of(covered.begin(), covered.end(), fits)) continue;
    for (const Cell nb : covered) decor_[nb] = 1;
    objects.push_back(MakeObject(fp.model, r0, c0, lv));
    return true;
  }
  return false;
}

void Generator::FillDecor() {
  const Pool reeds = DecorPool({"shrubs.reeds.", "shrubs.cattails."}, false);
  for (int32_t z = 0; z < zones(); ++z) {
    if (SeaZone(z)) continue;
    // Taken before the fields are laid, so cells under a field are still in this list; PlaceDecor
    // turns them down by decor_.
    Cells free = OpenCells(z);
    rng_.Shuffle(free);
    PlaceFields(z);
    ScatterDecor(z, free, reeds);
  }
}

// Farmland around a player's town.
void Generator::PlaceFields(int32_t z) {
  constexpr int kTries = 40;
  const uint8_t terrain = terrain_[z];
  const Cell hub = hubs_[z];
  if (hub == kNoCell || !start_[z] || terrain == SAND || terrain == SUBTERRANEAN) return;
  const Pool fields = DecorPool({terrain == SNOW ? "farms.snow." : "farms.green."}, false);
  // Two to four fields, though a crowded zone may end with fewer once the 40 tries are used up.
  int32_t want = 2 + rng_.Below(3);
  for (int i = 0; i < kTries && want > 0; ++i) {
    const int32_t row = R(hub) + rng_.Below(15) - 7;
    const int32_t column = C(hub) + rng_.Below(15) - 7;
    const Cell cell = At(row, column, L(hub));
    // PlaceDecor goes by the zone of the cell it is given, so without the zone test a field could
    // land in a neighbouring zone.
    if (cell != kNoCell && zone_[cell] == z && PlaceDecor(cell, fields, false)) --want;
  }
}

// Walks over the shuffled open cells; the next decoration often lies two cells from a recent one.
void Generator::ScatterDecor(int32_t z, const Cells& free, const Pool& reeds) {
  constexpr size_t kRecent = 5;
  const Pool pool = DecorPool(DecorOn(terrain_[z]), false);
  // Counts pieces, not covered cells: 500 open cells ask for 45 pieces, and fewer than 12 cells
  // for none.
  const auto target = static_cast<int32_t>(0.09 * static_cast<double>(free.size()));
  std::deque<Cell> recent;
  size_t next = 0;
  int32_t placed = 0;
  // The bound on tries is needed because steps from a recent piece do not use up the list. A
  // target of 45 allows 270 tries.
  for (int32_t tries = 0; placed < target && tries < 6 * target && next < free.size(); ++tries) {
    Cell cell = kNoCell;
    if (!recent.empty() && rng_.Real() < 0.55) {
      const auto [dr, dc] = rng_.Choice(kDir8);
      const Cell from = rng_.Choice(recent);
      cell = Nb(from, 2 * dr, 2 * dc);
    } else {
      cell = free[next++];
    }
    // A step from a recent piece can leave the zone or meet a blocked cell; that costs a try and
    // nothing else.
    if (cell == kNoCell || zone_[cell] != z || state_[cell] != FREE) continue;
    const bool wet = !reeds.empty() && L(cell) == 0 && BesideWater(cell);
    // The chance is drawn only for wet cells, so dry ones use no random number here.
    const bool with_reeds = wet && rng_.Real() < 0.7;
    if (!PlaceDecor(cell, with_reeds ? reeds : pool, false)) continue;
    ++placed;
    recent.push_back(cell);
    if (recent.size() > kRecent) recent.pop_front();
  }
}

// Water or a river on the cell or next to it.
bool Generator::BesideWater(Cell cell) const {
  for (int32_t dr = -1; dr <= 1; ++dr) {
    for (int32_t dc = -1; dc <= 1; ++dc) {
      const Cell nb = Nb(cell, dr, dc);
      if (nb != kNoCell && (ground_[nb] == WATER || IsRiver(ground_[nb]))) return true;
    }
  }
  return false;
}

}  // namespace qv::random_map
