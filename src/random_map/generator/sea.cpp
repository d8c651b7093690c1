// Open water on the surface: an island map's sea or an ordinary map's coast, and the shore that
// later stages keep clear or build on.

#include <algorithm>
#include <limits>

#include "random_map/generator/state.h"

namespace qv::random_map {
namespace {

constexpr int32_t kSeaRoom = 300;  // Cells of the smallest land for each pass of erosion.
constexpr uint32_t kWideSalt = 0x736561;
constexpr int32_t kIslets = 3;       // At most, in each open sea.
constexpr int32_t kIsletMargin = 6;  // Water around an islet's centre.

}  // namespace

void Generator::MakeSea() {
  // Its draws decide how wide the sea is and leave the attempt's own source alone.
  Rng wide(seed_ ^ kWideSalt);
  FloodBorders(wide);
  ErodeLand(wide);
  for (const Cell cell : cells_) {
    if (ground_[cell] == WATER) state_[cell] = BLOCK;
  }
  for (int32_t z = 0; z < zones(); ++z) {
    if (SeaZone(z)) MakeIslets(z);
  }
}

// Turns the surface's zone borders, the map's rim and some whole zones into water.
void Generator::FloodBorders(Rng& wide) {
  const int32_t rim = size_ <= 76 ? 2 : 3;
  for (const Cell cell : cells_) {
    if (L(cell) != 0) continue;
    const int32_t r = R(cell);
    const int32_t c = C(cell);
    const int32_t to_edge = std::min({r, size_ - 1 - r, c - first_[r], end_[r] - 1 - c});
    if (state_[cell] == WALL || to_edge < rim) ground_[cell] = WATER;
  }

  std::vector<int32_t> neutral;
  for (int32_t z = 0; z < zones(); ++z) {
    if (ZoneLevel(z) == 0 && !start_[z]) neutral.push_back(z);
  }
  rng_.Shuffle(neutral);
  sea_zone_.assign(zones(), 0);
  if (size_ <= 76) return;
  double open_share = 0.2;
  if (size_ >= 228 && !tpl_) open_share = 0.2 + 0.13 * wide.Real();
  const auto open_seas =
      static_cast<int32_t>(static_cast<double>(neutral.size()) * open_share + 0.4);
  for (int32_t i = 0; i < open_seas; ++i) sea_zone_[neutral[i]] = 1;
  for (const Cell cell : cells_) {
    if (L(cell) == 0 && SeaZone(zone_[cell])) ground_[cell] = WATER;
  }
}

// Widens the water from its edges inward, as far as the smallest land can bear.
void Generator::ErodeLand(Rng& wide) {
  int32_t base = 0;
  int32_t extra = 0;
  if (size_ >= 228) {
    base = 6;
    extra = wide.Below(5);
  } else if (size_ >= 152) {
    base = 4;
    extra = wide.Below(4);
  } else {
    base = players_ <= 2 ? 2 : players_ <= 4 ? 1 : 0;
  }

  std::vector<int32_t> count(zones(), 0);
  for (const Cell cell : cells_) {
    if (L(cell) == 0) ++count[zone_[cell]];
  }
  int32_t least = 0x40000000;
  for (int32_t z = 0; z < zones(); ++z) {
    if (ZoneLevel(z) == 0 && !SeaZone(z)) least = std::min(least, count[z]);
  }
  // With plenty of land the classic layout has a wider sea than templates.
  int32_t passes = std::min(base, least / (kSeaRoom / 2));
  if (!tpl_) passes = std::max(passes, std::min(base + extra, least / kSeaRoom));

  for (int32_t pass = 0; pass < passes; ++pass) {
    const double chance = pass == passes - 1 ? 0.5 : 0.95;
    Cells grow;
    for (const Cell cell : cells_) {
      if (L(cell) == 0 && ground_[cell] != WATER && TouchesWater(cell)) grow.push_back(cell);
    }
    for (const Cell cell : grow) {
      if (rng_.Real() < chance) ground_[cell] = WATER;
    }
  }
}

void Generator::MakeIslets(int32_t z) {
  Cells cand;
  std::copy_if(zone_cells_[z].begin(), zone_cells_[z].end(), std::back_inserter(cand),
               [&](Cell cell) { return Clear(cell, kIsletMargin); });
  rng_.Shuffle(cand);
  int32_t made = 0;
  for (const Cell centre : cand) {
    if (made == kIslets) break;
    // An islet made just now may reach into the square.
    if (!Clear(centre, kIsletMargin)) continue;
    const int32_t rad = 2 + rng_.Below(2);
    for (int32_t dr = -rad; dr <= rad; ++dr) {
      for (int32_t dc = -rad; dc <= rad; ++dc) {
        const Cell nb = Nb(centre, dr, dc);
        if (nb == kNoCell) continue;
        const int32_t ragged = rng_.Below(3);
        if (dr * dr + dc * dc > rad * rad + ragged) continue;
        ground_[nb] = SAND;
        state_[nb] = FREE;
      }
    }
    islets_.push_back({z, centre});
    ++made;
  }
}

void Generator::MakeCoast() {
  const int32_t side = rng_.Below(4);
  // How far the water reaches inland along the edge: a random walk.
  std::vector<double> depth(2 * size_ + 2);
  double d = size_ * rng_.Uniform(0.09, 0.15);
  for (double& entry : depth) {
    d = std::clamp(d + rng_.Uniform(-1, 1), 0.05 * size_, 0.2 * size_);
    entry = d;
  }

  const int32_t h = size_ / 2;
  const auto last = static_cast<int32_t>(depth.size()) - 1;
  for (const Cell cell : cells_) {
    if (L(cell) != 0) continue;
    const int32_t r = R(cell);
    const int32_t c = C(cell);
    const int32_t dist = std::array{r + c - (h - 1), c - r + h, r - c + h, 3 * h - 1 - r - c}[side];
    const int32_t along = side == 0 || side == 3 ? c - r + size_ : c + r;
    if (depth[std::clamp(along, 0, last)] > dist) {
      ground_[cell] = WATER;
      state_[cell] = BLOCK;
    }
  }
  coast_ = true;
}

void Generator::MarkShore() {
  std::vector<uint8_t> lake(zone_.size(), 0);
  for (const Cells& cells : lakes_) {
    for (const Cell cell : cells) lake[cell] = 1;
  }
  // From the water outward: there is less of it than of land.
  for (const Cell cell : cells_) {
    if (L(cell) != 0 || ground_[cell] != WATER || lake[cell]) continue;
    for (int32_t dr = -2; dr <= 2; ++dr) {
      for (int32_t dc = -2; dc <= 2; ++dc) {
        const Cell nb = Nb(cell, dr, dc);
        if (nb != kNoCell && ground_[nb] != WATER) shore_[nb] = 1;
      }
    }
  }
}

bool Generator::Clear(Cell cell, int32_t margin) const {
  for (int32_t dr = -margin; dr <= margin; ++dr) {
    for (int32_t dc = -margin; dc <= margin; ++dc) {
      const Cell nb = Nb(cell, dr, dc);
      if (nb == kNoCell || ground_[nb] != WATER) return false;
    }
  }
  return true;
}

bool Generator::TouchesWater(Cell cell) const {
  return std::any_of(kDir4.begin(), kDir4.end(), [&](Direction d) {
    const Cell nb = Nb(cell, d.dr, d.dc);
    return nb != kNoCell && ground_[nb] == WATER;
  });
}

int32_t Generator::Shore(int32_t z) const {
  return static_cast<int32_t>(
      std::count_if(zone_cells_[z].begin(), zone_cells_[z].end(),
                    [&](Cell cell) { return state_[cell] == FREE && TouchesWater(cell); }));
}

}  // namespace qv::random_map
