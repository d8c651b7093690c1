// Divides the map into zones: each cell goes to the nearest zone centre of its level, along borders
// that a little noise bends.

#include <algorithm>
#include <utility>

#include "random_map/generator/state.h"
#include "random_map/generator/zone_layout.h"
#include "random_map/template.h"

namespace qv::random_map {
namespace {

// More than there are players: no two of them start on the same terrain.
constexpr std::array<uint8_t, 7> kStartTerrains{GRASS, DIRT, ROUGH, SNOW, SAND, SWAMP, VOLCANIC};
constexpr std::array<uint8_t, 8> kLand{GRASS, ROUGH, SWAMP, VOLCANIC,
                                       SNOW,  SAND,  DIRT,  SUBTERRANEAN};
// The repeated entry weights the draw: it fills three of the six places.
constexpr std::array<uint8_t, 6> kCaveTerrains{SUBTERRANEAN, SUBTERRANEAN, SUBTERRANEAN,
                                               DIRT,         ROUGH,        VOLCANIC};

constexpr size_t kLeastBorder = 4;  // Cell pairs that make two zones neighbours.

}  // namespace

// Surface zones come first and caves are appended, so a surface zone's index is also its index in
// the template. The cell lists, terrains and tiers must wait for FixFragments, which still moves
// cells between zones.
void Generator::MakeZones() {
  std::vector<double> power;
  if (tpl_) {
    TemplateLayout layout = TemplateZones(*tpl_, rng_);
    centres_ = std::move(layout.centres);
    power = std::move(layout.power);
    for (const TemplateZone& zone : tpl_->zones) start_.push_back(zone.start);
    zone_level_.assign(zones(), 0);
  } else {
    ClassicZones();
  }
  if (levels_ == 2) CaveZones();
  // Zones without a template, and all caves, get no head start. AssignCells reads one entry for
  // every zone.
  power.resize(zones(), 0);
  AssignCells(power);
  FixFragments();
  zone_cells_.assign(zones(), {});
  for (const Cell cell : cells_) zone_cells_[zone_[cell]].push_back(cell);
  ChooseTerrains();
  ChooseTiers();
}

// The start zones stand in a ring, neutral ones are scattered between them.
void Generator::ClassicZones() {
  // For four players: 4 neutral zones at size 76, 9 at size 152 and 13 on larger maps.
  const int32_t neutral = size_ == 76    ? std::max(players_, 3)
                          : size_ == 152 ? 2 * players_ + 1
                                         : 3 * players_ + 1;
  centres_ = StartRing(players_, rng_);
  Scatter(neutral, centres_, rng_);
  start_.assign(players_, true);
  start_.resize(zones(), false);
  zone_level_.assign(zones(), 0);
}

void Generator::CaveZones() {
  const int32_t count = size_ == 76    ? std::max(players_, 2)
                        : size_ == 152 ? players_ + 2
                        : size_ == 228 ? 2 * players_ + 1
                                       : 2 * players_ + 2;
  // Caves keep away from each other alone: what lies above them does not matter.
  std::vector<Pt> caves;
  Scatter(count, caves, rng_);
  centres_.insert(centres_.end(), caves.begin(), caves.end());
  // Only the new entries are filled; the surface zones keep their flags and, below, their level 0.
  start_.resize(zones(), false);
  zone_level_.resize(zones(), 1);
}

void Generator::AssignCells(const std::vector<double>& power) {
  constexpr double kAmp = 0.035;
  constexpr double kFineAmp = 0.0175;
  const double f = rng_.Uniform(9, 14);
  std::array<double, 4> ph;
  for (double& phase : ph) phase = rng_.Uniform(0, 2 * kPi);

  for (const Cell cell : cells_) {
    const Pt s = Screen(cell);
    // Measuring from a shifted point bends the borders. Two waves add up to at most 0.0525 on each
    // axis, and they are smooth, so neighbouring cells shift almost alike and zones seldom fray.
    const Pt p{s.x + kAmp * Sin(f * s.y + ph[0]) + kFineAmp * Sin(2.3 * f * (s.x + s.y) + ph[1]),
               s.y + kAmp * Sin(f * s.x + ph[2]) + kFineAmp * Sin(2.1 * f * (s.x - s.y) + ph[3])};
    const int32_t lv = L(cell);
    double best = 1e18;
    zone_[cell] = 0;
    for (int32_t z = 0; z < zones(); ++z) {
      if (ZoneLevel(z) != lv) continue;
      const double d = SquaredDist(p, centres_[z]) - power[z];
      if (d < best) {
        best = d;
        zone_[cell] = z;
      }
    }
  }
}

// Gives the smaller pieces of a zone that fell apart to the neighbours that they touch most.
void Generator::FixFragments() {
  constexpr int kPasses = 4;
  bool changed = true;
  // A piece may join what is itself a fragment of its new zone, so the search is repeated until
  // nothing changes, but for four passes at most.
  for (int pass = 0; pass < kPasses && changed; ++pass) {
    changed = false;
    std::vector<std::vector<Cells>> pieces(zones());
    std::vector<uint8_t> seen(zone_.size(), 0);
    for (const Cell cell : cells_) {
      if (seen[cell]) continue;
      const int32_t z = zone_[cell];
      pieces[z].push_back(Piece(cell, kDir4, seen, [&](Cell nb) { return zone_[nb] == z; }));
    }
    for (int32_t z = 0; z < zones(); ++z) {
      std::stable_sort(pieces[z].begin(), pieces[z].end(),
                       [](const Cells& a, const Cells& b) { return a.size() > b.size(); });
      // The largest piece, at index 0, stays; of equally large ones it is the first found.
      for (size_t i = 1; i < pieces[z].size(); ++i) {
        std::vector<int32_t> votes(zones(), 0);
        for (const Cell cell : pieces[z][i]) {
          for (const auto [dr, dc] : kDir4) {
            const int32_t other = ZoneNb(cell, dr, dc);
            // Each touching side is a vote, so a cell with two sides to the same zone counts
            // twice. Pieces handed over earlier in this pass already vote for their new zone.
            if (other != -1 && other != z) ++votes[other];
          }
        }
        // On a tie the lowest zone number wins.
        const auto most = std::max_element(votes.begin(), votes.end());
        // The piece touches no other zone, so there is nobody to give it to.
        if (*most == 0) continue;
        for (const Cell cell : pieces[z][i]) {
          zone_[cell] = static_cast<int32_t>(most - votes.begin());
        }
        changed = true;
      }
    }
  }
}

void Generator::ChooseTerrains() {
  std::vector<uint8_t> pool(kStartTerrains.begin(), kStartTerrains.end());
  rng_.Shuffle(pool);
  for (int32_t z = 0; z < zones(); ++z) {
    // Start zones take terrains out of the shuffled pool, so none repeats among them; there must
    // be no more of them than the pool has entries. The other zones may repeat.
    if (start_[z]) {
      terrain_.push_back(pool.back());
      pool.pop_back();
    } else {
      terrain_.push_back(ZoneLevel(z) == 1 ? rng_.Choice(kCaveTerrains) : rng_.Choice(kLand));
    }
  }
}

// Start zones get tier 0, all others 1 or 2. Without a template, a surface zone gets 1 only if it
// borders a start zone.
void Generator::ChooseTiers() {
  std::vector<bool> beside_start(zones(), false);
  for (const auto& [key, border] : ZonePairs()) {
    const auto [a, b] = key;
    if (start_[a]) beside_start[b] = true;
    if (start_[b]) beside_start[a] = true;
  }
  for (int32_t z = 0; z < zones(); ++z) {
    if (start_[z]) {
      tier_.push_back(0);
    } else if (tpl_ && ZoneLevel(z) == 0) {
      tier_.push_back(std::clamp(tpl_->zones[z].tier, 1, 2));
    } else if (ZoneLevel(z) == 1) {
      // About one cave in three gets the lower tier.
      tier_.push_back(rng_.Below(3) == 0 ? 1 : 2);
    } else {
      tier_.push_back(beside_start[z] ? 1 : 2);
    }
  }
}

// Looking in just two directions meets each pair of adjacent cells once. The lower zone number
// comes first in the key, and its cell first in the pair: a cell of zone 5 beside `nb` of zone 2
// is stored under {2, 5} as (nb, cell).
Generator::ZoneBorders Generator::ZonePairs() const {
  ZoneBorders pairs;
  for (const Cell cell : cells_) {
    const int32_t z = zone_[cell];
    for (const auto [dr, dc] : {Direction{1, 0}, Direction{0, 1}}) {
      const Cell nb = Nb(cell, dr, dc);
      if (nb == kNoCell || zone_[nb] == z) continue;
      const int32_t w = zone_[nb];
      if (z < w) {
        pairs[{z, w}].emplace_back(cell, nb);
      } else {
        pairs[{w, z}].emplace_back(nb, cell);
      }
    }
  }
  // Dropped borders make the zones no neighbours at all for the callers.
  std::erase_if(pairs, [](const auto& entry) { return entry.second.size() < kLeastBorder; });
  return pairs;
}

}  // namespace qv::random_map
