// Turns part of the open ground into impassable scenery: forests on the surface, solid rock
// underground, and clusters of obstacles everywhere.

#include <algorithm>
#include <deque>

#include "base/ascii.h"
#include "random_map/catalog.h"
#include "random_map/generator/state.h"

namespace qv::random_map {

namespace {

// A tree or a shrub, which towns may not have in their view.
bool TreeLike(std::string_view model) {
  // substr shortens the prefix for a name that is too short, so such a name compares unequal
  // instead of failing.
  const auto begins_with = [&](std::string_view prefix) {
    return ascii::EqualNoCase(model.substr(0, prefix.size()), prefix);
  };
  return begins_with("trees.") || begins_with("shrubs.");
}

}  // namespace

// Covers `cell` with a random footprint whose cells all lie in the same zone and have the state
// `allowed`: WALL for ground that waits for trees, FREE for open ground. On success the whole
// footprint becomes BLOCK and the object is appended. On failure the map is unchanged, but random
// numbers may have been used. Unlike TryPlace it lets obstacles touch each other and keeps nothing
// for Undo.
bool Generator::PlaceObstacle(Cell cell, uint8_t allowed, const Pool& pool, bool big,
                              bool spare_view) {
  Pool single;
  if (!big) {
    std::copy_if(pool.begin(), pool.end(), std::back_inserter(single),
                 [](const Footprint* fp) { return fp->w * fp->h == 1; });
  }
  const Pool& cand = big ? pool : single;
  // Choice must not see an empty list, as it would index element 0 all the same.
  if (cand.empty()) return false;

  const int32_t z = zone_[cell];
  const int32_t lv = L(cell);
  const auto fits = [&](const Footprint& fp, int32_t r0, int32_t c0) {
    for (int32_t y = 0; y < fp.h; ++y) {
      for (int32_t x = 0; x < fp.w; ++x) {
        // x steps along rows and y along columns, so `w` is the extent in rows and `h` the extent
        // in columns.
        const Cell nb = At(r0 + x, c0 + y, lv);
        if (nb == kNoCell || zone_[nb] != z || state_[nb] != allowed) return false;
        if (allowed == FREE && (shore_[nb] || path_side_[nb])) return false;
        // Near towns only the walls are filled, and not with trees.
        if (spare_view && view_[nb] && (allowed == FREE || TreeLike(fp.model))) return false;
      }
    }
    return true;
  };

  const int tries = big ? 6 : 12;
  for (int i = 0; i < tries; ++i) {
    const Footprint& fp = *rng_.Choice(cand);
    // The random offset decides which part of the footprint lies on `cell`, so the cell is covered
    // whatever is drawn. With w = 3, fx = 2 and row 10, the footprint spans rows 8 to 10.
    const int32_t fx = rng_.Below(fp.w);
    const int32_t fy = rng_.Below(fp.h);
    const int32_t r0 = R(cell) - fx;
    const int32_t c0 = C(cell) - fy;
    if (!fits(fp, r0, c0)) continue;
    for (int32_t y = 0; y < fp.h; ++y) {
      for (int32_t x = 0; x < fp.w; ++x) state_[At(r0 + x, c0 + y, lv)] = BLOCK;
    }
    objects.push_back(MakeObject(fp.model, r0, c0, lv));
    return true;
  }
  return false;
}

// Marks each cell solid with probability `chance`, then smooths the noise in four passes by the
// majority of its eight neighbours, which leaves rounded clumps. It changes no cell states; the
// caller decides what the returned cells become. `position` maps a cell back to its index in
// `free`.
Cells Generator::GrowClumps(const Cells& free, double chance, bool other_zones_solid) {
  constexpr int kPasses = 4;
  constexpr int32_t kElsewhere = -1;
  std::vector<uint8_t> want(free.size());
  for (uint8_t& flag : want) flag = rng_.Real() < chance;
  std::vector<int32_t> position(zone_.size(), kElsewhere);
  for (size_t i = 0; i < free.size(); ++i) position[free[i]] = static_cast<int32_t>(i);

  for (int pass = 0; pass < kPasses; ++pass) {
    // Results go into a copy, so that all cells of a pass see the previous pass and the order of
    // the list has no influence.
    std::vector<uint8_t> next(want);
    for (size_t i = 0; i < free.size(); ++i) {
      const auto solid = std::count_if(kDir8.begin(), kDir8.end(), [&](Direction d) {
        const Cell nb = Nb(free[i], d.dr, d.dc);
        // Ground beyond the map counts as solid, which draws clumps towards the edge.
        if (nb == kNoCell) return true;
        if (other_zones_solid && zone_[nb] != zone_[free[i]]) return true;
        if (position[nb] != kElsewhere) return want[position[nb]] != 0;
        return state_[nb] == WALL || state_[nb] == BLOCK;
      });
      // Five or more solid neighbours make the cell solid, three or fewer open it, and exactly
      // four leave it as it was.
      if (solid != 4) next[i] = solid > 4;
    }
    want = std::move(next);
  }

  Cells clumps;
  for (size_t i = 0; i < free.size(); ++i) {
    if (want[i]) clumps.push_back(free[i]);
  }
  return clumps;
}

// The margins beside kept ways are marked for the whole map before any zone is filled, since
// ScatterObstacles reads `path_side_` too. The ways must already be RES, as MakePaths leaves them,
// or they get no margin.
void Generator::FillForests() {
  for (const Cell cell : cells_) {
    if (state_[cell] != RES) continue;
    // Tall scenery hides the ground behind it, so that more stays clear on that side.
    for (int32_t dr = -1; dr <= 2; ++dr) {
      for (int32_t dc = -1; dc <= 2; ++dc) {
        const Cell nb = Nb(cell, dr, dc);
        if (nb != kNoCell) path_side_[nb] = 1;
      }
    }
  }

  for (int32_t z = 0; z < zones(); ++z) {
    if (ZoneLevel(z) != 0 || SeaZone(z)) continue;
    // While they wait for their trees the cells are walls, so that obstacles can tell them from
    // open ground.
    Cells forest = GrowClumps(OpenCells(z), 0.38, false);
    // PlaceObstacle tests shore and path margins only for open ground, not for WALL, so these
    // cells have to leave the forest here.
    std::erase_if(forest,
                  [&](Cell cell) { return shore_[cell] || view_[cell] || path_side_[cell]; });
    for (const Cell cell : forest) state_[cell] = WALL;

    const Pool& obstacles = cat_.Obstacles(terrain_[z]);
    Pool trees;
    std::copy_if(obstacles.begin(), obstacles.end(), std::back_inserter(trees),
                 [](const Footprint* fp) { return TreeLike(fp->model); });
    const uint8_t t = terrain_[z];
    if (t == GRASS || t == ROUGH || t == VOLCANIC || t == DIRT) {
      for (const Footprint* fp : cat_.Decor("trees.autumn.")) {
        // Each autumn model is drawn for separately in each zone, so neighbouring forests can
        // differ in their mix.
        if (rng_.Real() < 0.5) trees.push_back(fp);
      }
    }
    const Pool& pool = trees.empty() ? obstacles : trees;

    rng_.Shuffle(forest);
    for (const Cell cell : forest) {
      // A larger tree placed for an earlier cell may have covered this one already.
      if (state_[cell] != WALL) continue;
      // Where no large footprint was found to fit, single-cell models fill the gap.
      if (!PlaceObstacle(cell, WALL, pool, true, true)) {
        PlaceObstacle(cell, WALL, pool, false, true);
      }
    }
    for (const Cell cell : forest) {
      // Cells that got no tree are opened again; left as WALL they would be missing from OpenCells
      // and useless to later stages.
      if (state_[cell] == WALL) state_[cell] = FREE;
    }
  }
}

// `density` applies to surface zones. Zones of level 1 first lose ground to rock and then get a
// fixed, thin scatter of 0.06.
void Generator::FillInterior(double density) {
  for (int32_t z = 0; z < zones(); ++z) {
    if (SeaZone(z)) continue;
    double d = density;
    if (ZoneLevel(z) == 1) {
      // Other zones count as solid here, so rock gathers along the zone's borders. Rock has no
      // object, just the flag and the blocked state, and it must be set before ScatterObstacles
      // counts the open cells.
      for (const Cell cell : GrowClumps(OpenCells(z), 0.5, true)) {
        rock_[cell] = 1;
        state_[cell] = BLOCK;
      }
      d = 0.06;
    }
    ScatterObstacles(z, d);
  }
}

// Obstacles begin at random open cells and grow into clusters around the latest ones.
void Generator::ScatterObstacles(int32_t z, double density) {
  constexpr size_t kRecent = 6;
  const Pool pool = InteriorPool(terrain_[z]);
  Cells seeds = OpenCells(z);
  rng_.Shuffle(seeds);
  // Counts obstacles, not covered cells: 200 open cells at a density of 0.25 ask for 50 obstacles,
  // with at most 300 tries. The limit on tries ends the loop where little fits.
  const auto target = static_cast<int32_t>(density * static_cast<double>(seeds.size()));
  std::deque<Cell> recent;
  int32_t placed = 0;
  for (int32_t tries = 0; placed < target && tries < 6 * target && !seeds.empty(); ++tries) {
    Cell cell = kNoCell;
    // About 60 percent of the tries continue from a recent obstacle; the rest take a fresh seed.
    // No number is drawn while `recent` is empty.
    if (!recent.empty() && rng_.Real() < 0.6) {
      const Cell from = rng_.Choice(recent);
      const auto [dr, dc] = rng_.Choice(kDir8);
      cell = Nb(from, dr, dc);
    } else {
      cell = seeds.back();
      seeds.pop_back();
    }
    // Seeds were listed before anything was placed, so one may be covered by now, and a neighbour
    // may be off the map or in another zone.
    if (cell == kNoCell || state_[cell] != FREE || zone_[cell] != z) continue;
    if (!PlaceObstacle(cell, FREE, pool, true, true)) continue;
    ++placed;
    recent.push_back(cell);
    if (recent.size() > kRecent) recent.pop_front();
  }
}

// Returns a copy of the catalogue's obstacles with the terrain's scenery appended. Choice picks by
// index, so a change in the order of the groups changes the maps.
Pool Generator::InteriorPool(uint8_t terrain) const {
  Pool pool = cat_.Obstacles(terrain);
  Models groups;
  switch (terrain) {
    case GRASS:
    case ROUGH:
    case DIRT:
      groups = {"trees.autumn."};
      break;
    case VOLCANIC:
      groups = {"trees.autumn.", "cracks-holes.lava."};
      break;
    case SAND:
      groups = {"dunes.sand."};
      break;
    case SNOW:
      groups = {"dunes.snow."};
      break;
    case SUBTERRANEAN:
      groups = {"trees.subterranean."};
      break;
  }
  const Pool decor = DecorPool(groups, true);
  pool.insert(pool.end(), decor.begin(), decor.end());
  return pool;
}

}  // namespace qv::random_map
