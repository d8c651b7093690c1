// What lies in and beside the water: treasures on islets, shipyards, finds and armies at sea,
// whirlpools, weeds and rocks.

#include <algorithm>
#include <cstdlib>

#include "random_map/bodies.h"
#include "random_map/footprint.h"
#include "random_map/generator/state.h"

namespace qv::random_map {
namespace {

// FillIslet picks one entry at random for each find, so listing a model twice would double its
// share.
const Models kIsletFinds{"artifacts.random artifact.Treasure", "artifacts.random artifact.Major",
                         "Resources.Treasure Chest",           "Resources.Mage's Chest",
                         "power ups.Tree of Knowledge",        "Power Ups.Learning Stone"};

// These two have names because PlaceSeaFinds compares the model it picked with them and gives them
// a stronger army.
constexpr std::string_view kSeaChest = "water objects.Sea Chest";
constexpr std::string_view kSurvivor = "water objects.Shipwreck Survivor";
// The flotsam comes twice as often.
const Models kSeaFinds{"water objects.flotsam",
                       "water objects.flotsam",
                       kSeaChest,
                       "water objects.buoy",
                       kSurvivor,
                       "water objects.Dolphin School",
                       "moral-luck boosters.Oyster",
                       "creature bank.Derelict Ship",
                       "creature bank.Pirate Islands",
                       "creature bank.Shipwreck",
                       "creature bank.Shipwreck 2"};

// The game's numbers of its sea creatures, by army level from 1.
constexpr std::array<int32_t, 5> kSea{0, 38, 50, 62, 52};

}  // namespace

// Makes one or two attempts to place a find near the islet's centre. A failed attempt counts too,
// so an islet can stay empty.
void Generator::FillIslet(int32_t z, Cell centre) {
  const int32_t count = 1 + rng_.Below(2);
  for (int32_t i = 0; i < count; ++i) {
    const std::string_view model = Pick(kIsletFinds);
    Cells entries;
    // A find without entry cells stays on the map, but has no cell where a guard could stand.
    if (PlaceNear(model, z, centre, 1.0, entries) < 0 || entries.empty()) continue;
    const Cell guard = rng_.Choice(entries);
    const int32_t level = 3 + rng_.Below(2);
    objects.push_back(MakeMonster(level, guard));
    // The monster needs both marks: guards_ tells that it stops whoever passes, and OCC takes the
    // cell out of the FREE ones.
    guards_[guard] = 1;
    state_[guard] = OCC;
  }
}

// Tries up to six times, each with a random shore cell and one of the two models. Without success
// a needed shipyard ends the attempt by a Failure, while any other is silently left out.
void Generator::PlaceShipyard(int32_t z, bool needed) {
  constexpr int kTries = 6;
  const auto by_water = [&](Cell cell) {
    return std::any_of(kDir8.begin(), kDir8.end(), [&](Direction d) {
      const Cell nb = Nb(cell, d.dr, d.dc);
      return nb != kNoCell && ground_[nb] == WATER;
    });
  };
  // Unlike TouchesWater, by_water also counts water across a corner.
  Cells shore = OpenCells(z);
  std::erase_if(shore, [&](Cell cell) { return !by_water(cell); });
  if (shore.empty()) {
    if (needed) throw Failure{"zone " + std::to_string(z) + " has no shore"};
    return;
  }
  for (int i = 0; i < kTries; ++i) {
    const std::string_view model =
        rng_.Coin() ? "miscellaneous.Shipyard" : "miscellaneous.Shipyard R";
    const Cell target = rng_.Choice(shore);
    Cells entries;
    // The place found may lie a little inland of the target, so it is accepted only if at least
    // one of its entries is beside water.
    const int32_t index = PlaceNear(
        model, z, target, 2.0, [&](int32_t r, int32_t c) { return MakeObject(model, r, c, 0); },
        [&](const Cells& found) { return std::any_of(found.begin(), found.end(), by_water); },
        entries);
    if (index < 0) continue;
    items_[z].push_back({std::move(entries), 0, index});
    // NearShipyard looks the object up by this index later, so nothing before it in objects may be
    // erased; removed objects are flagged instead.
    shipyards_.push_back(index);
    return;
  }
  if (needed) throw Failure{"no room for a shipyard in zone " + std::to_string(z)};
}

// Here x and w run along rows, y and h along columns, and the corner has the lowest of both. A 2
// by 2 footprint with margin 1 needs 16 free water cells. A margin that leaves the map fails.
bool Generator::OpenSea(Cell corner, int32_t w, int32_t h, int32_t margin) const {
  for (int32_t x = -margin; x < w + margin; ++x) {
    for (int32_t y = -margin; y < h + margin; ++y) {
      const Cell cell = Nb(corner, x, y);
      if (cell == kNoCell || ground_[cell] != WATER || SeaTaken(cell)) return false;
    }
  }
  return true;
}

// Callers may take a wider margin than OpenSea tested, so cells off the map are skipped here.
// Marks that fall on land do no harm, as OpenSea refuses land anyway.
void Generator::TakeSea(Cell corner, int32_t w, int32_t h, int32_t margin) {
  for (int32_t x = -margin; x < w + margin; ++x) {
    for (int32_t y = -margin; y < h + margin; ++y) {
      const Cell cell = Nb(corner, x, y);
      if (cell != kNoCell) sea_used_[cell] = 1;
    }
  }
}

// All three steps walk the same shuffled list from its start and keep apart through sea_used_
// alone. Finds come first and so have the widest choice.
void Generator::FillSea() {
  Cells open;
  std::copy_if(cells_.begin(), cells_.end(), std::back_inserter(open),
               [&](Cell cell) { return Clear(cell, 1); });
  rng_.Shuffle(open);
  PlaceSeaFinds(open);
  PlaceWhirlpools(open);
  // With 2700 open cells this gives 3 roaming armies, with fewer than 900 none. Armies beside
  // finds are not counted.
  size_t armies = open.size() / 900;
  for (size_t i = 0; i < open.size() && armies > 0; ++i) {
    if (SeaTaken(open[i])) continue;
    const int32_t level = 1 + rng_.Below(3);
    PlaceWaterArmy(open[i], level);
    --armies;
  }
}

void Generator::PlaceSeaFinds(const Cells& open) {
  // One find for 150 open cells: 1500 cells ask for 10. Fewer are placed when the list runs out
  // first.
  const size_t want = open.size() / 150;
  size_t placed = 0;
  for (size_t i = 0; i < open.size() && placed < want; ++i) {
    const Cell corner = open[i];
    if (SeaTaken(corner)) continue;
    const std::string_view model = Pick(kSeaFinds);
    const Footprint& fp = Foot(model);
    // A model that does not fit is dropped, and the next cell draws a new one.
    if (!OpenSea(corner, fp.w, fp.h, 1)) continue;
    objects.push_back(MakeObject(model, R(corner), C(corner), 0));

    const bool rich = model == kSeaChest || model == kSurvivor;
    if (rich || rng_.Real() < 0.25) {
      // Looks two cells away from the corner in the eight directions and takes the first that is
      // free. A footprint of three rows covers the cell two rows down, so that one is passed over.
      // If none is free, the find goes without an army.
      const auto beside = std::find_if(kDir8.begin(), kDir8.end(), [&](Direction d) {
        const int32_t x = 2 * d.dr;
        const int32_t y = 2 * d.dc;
        const Cell cell = Nb(corner, x, y);
        const bool covered = x >= 0 && x < fp.w && y >= 0 && y < fp.h;
        return cell != kNoCell && ground_[cell] == WATER && !covered && !SeaTaken(cell);
      });
      if (beside != kDir8.end()) {
        PlaceWaterArmy(Nb(corner, 2 * beside->dr, 2 * beside->dc), rich ? 3 : 2);
      }
    }
    // This must follow the army, since a margin of 3 covers all cells two steps away and would
    // leave it no place. As the next find needs a free margin of 1, at least 4 cells lie between
    // two footprints.
    TakeSea(corner, fp.w, fp.h, 3);
    ++placed;
  }
}

void Generator::PlaceWhirlpools(const Cells& open) {
  const size_t want = size_ >= 228 ? 4 : size_ >= 152 ? 2 : 0;
  Cells placed;
  for (size_t i = 0; i < open.size() && placed.size() < want; ++i) {
    const Cell cell = open[i];
    if (SeaTaken(cell) || !Clear(cell, 2)) continue;
    const bool near_another = std::any_of(placed.begin(), placed.end(), [&](Cell other) {
      // On a map of size 228 two whirlpools must be more than 76 rows and columns apart, added
      // together.
      return std::abs(R(cell) - R(other)) + std::abs(C(cell) - C(other)) <= size_ / 3;
    });
    if (near_another) continue;
    TakeSea(cell, 2, 2, 3);
    // Nothing else is added to objects in this loop, so its last entry is the latest whirlpool,
    // which the code after the loop relies on.
    objects.push_back(MakeObject("movement modifiers.whirlpool", R(cell), C(cell), 0));
    placed.push_back(cell);
  }
  // Ships go in at one and come out at another: a single one leads nowhere.
  if (placed.size() % 2 != 0) objects.pop_back();
}

void Generator::PlaceWaterArmy(Cell cell, int32_t level) {
  // The clamp keeps the index off the unused entry 0 and inside the table.
  objects.push_back(MakeArmy(cell, CreatureArmy(kSea[std::clamp(level, 1, 4)])));
  TakeSea(cell, 1, 1, 1);
}

void Generator::FillWaterDecor() {
  const Pool weeds = DecorPool({"water objects.lily pads.", "water objects.kelp."}, false);
  const Pool cold_weeds = DecorPool({"water objects.kelp."}, false);
  const Pool rocks = DecorPool({"rocks.water."}, true);
  const Pool ice = DecorPool({"water objects.ice flows.", "water objects.iceberg."}, true);

  Cells water;
  std::copy_if(cells_.begin(), cells_.end(), std::back_inserter(water),
               [&](Cell cell) { return L(cell) == 0 && ground_[cell] == WATER; });
  rng_.Shuffle(water);
  const auto cold = [&](Cell cell) { return terrain_[zone_[cell]] == SNOW; };
  const auto count = static_cast<double>(water.size());

  const auto near_land = [&](Cell cell) {
    return std::any_of(kDir8.begin(), kDir8.end(), [&](Direction d) {
      const Cell nb = Nb(cell, 2 * d.dr, 2 * d.dc);
      return nb != kNoCell && ground_[nb] != WATER;
    });
  };
  // For 10000 water cells this asks for 120 weeds, and below for 40 rocks. Fractions are cut off,
  // so a small pond may get none.
  auto weeds_want = static_cast<int32_t>(0.012 * count);
  for (size_t i = 0; i < water.size() && weeds_want > 0; ++i) {
    const Cell cell = water[i];
    if (near_land(cell) && PlaceDecor(cell, cold(cell) ? cold_weeds : weeds, true)) --weeds_want;
  }

  // Rocks follow the weeds because PlaceWaterRock refuses cells marked in decor_.
  auto rocks_want = static_cast<int32_t>(0.004 * count);
  for (size_t i = 0; i < water.size() && rocks_want > 0; ++i) {
    const Cell cell = water[i];
    if (SeaTaken(cell) || NearShipyard(cell)) continue;
    // Cold water falls back to plain rocks when the catalog offers no ice.
    const Pool& pool = cold(cell) && !ice.empty() ? ice : rocks;
    if (pool.empty()) continue;
    const Footprint& fp = *rng_.Choice(pool);
    if (PlaceWaterRock(cell, fp)) --rocks_want;
  }
}

bool Generator::NearShipyard(Cell cell) const {
  constexpr int32_t kNear = 7;  // Room for ships to get out.
  return std::any_of(shipyards_.begin(), shipyards_.end(), [&](int32_t index) {
    // Rows and columns are added: 4 and 3 away is still near, 4 and 4 is not. Only the rock's
    // corner is measured, not its whole footprint.
    const Object& shipyard = objects[index];
    return !shipyard.removed &&
           std::abs(R(cell) - shipyard.r) + std::abs(C(cell) - shipyard.c) <= kNear;
  });
}

bool Generator::PlaceWaterRock(Cell corner, const Footprint& fp) {
  constexpr int32_t kMargin = 2;
  // This test has to come first: it proves that the rectangle and its margin lie on the map, so
  // that Nb below yields valid indices. Nothing is marked until both tests have passed.
  if (!OpenSea(corner, fp.w, fp.h, kMargin)) return false;
  for (int32_t x = -kMargin; x < fp.w + kMargin; ++x) {
    for (int32_t y = -kMargin; y < fp.h + kMargin; ++y) {
      if (decor_[Nb(corner, x, y)]) return false;
    }
  }
  TakeSea(corner, fp.w, fp.h, kMargin);
  for (int32_t x = 0; x < fp.w; ++x) {
    for (int32_t y = 0; y < fp.h; ++y) state_[Nb(corner, x, y)] = BLOCK;
  }
  objects.push_back(MakeObject(fp.model, R(corner), C(corner), 0));
  return true;
}

}  // namespace qv::random_map
