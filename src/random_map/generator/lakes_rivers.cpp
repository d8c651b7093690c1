// Lakes inside the surface zones, and rivers from them and from the map's edge.

#include <algorithm>
#include <cstdlib>
#include <queue>

#include "random_map/generator/state.h"

namespace qv::random_map {
namespace {

constexpr size_t kLakeRoom = 60;         // Clear cells that a zone needs for a lake.
constexpr size_t kSecondLakeRoom = 900;  // And more than these for a second one.
constexpr size_t kLeastLake = 12;

// Smooth noise from three lattices of random values, coarse to fine. Rivers wind through its
// valleys.
class Noise {
 public:
  Noise(int32_t size, Rng& rng) {
    for (const int32_t step : {12, 5, 2}) {
      // Two more lattice points than whole steps, since At also reads the next row and column: for
      // size 76 and step 12 there are 8 points, and row 75 reads points 6 and 7.
      Layer layer{step, size / step + 2, {}};
      layer.v.resize(static_cast<size_t>(layer.gw) * layer.gw);
      for (double& value : layer.v) value = rng.Real();
      layers_.push_back(std::move(layer));
    }
  }

  double At(int32_t r, int32_t c) const {
    double sum = 0;
    for (const Layer& layer : layers_) {
      const double fr = static_cast<double>(r) / layer.step;
      const double fc = static_cast<double>(c) / layer.step;
      const auto r0 = static_cast<int32_t>(fr);
      const auto c0 = static_cast<int32_t>(fc);
      const double a = fr - r0;
      const double b = fc - c0;
      const double* upper = &layer.v[r0 * layer.gw + c0];
      const double* lower = upper + layer.gw;
      sum +=
          (upper[0] * (1 - b) + upper[1] * b) * (1 - a) + ((1 - b) * lower[0] + b * lower[1]) * a;
    }
    const double n = sum / static_cast<double>(layers_.size());
    // Squaring deepens the valleys: 0.2 and 0.8, fourfold apart, become 0.04 and 0.64, sixteenfold
    // apart.
    return n * n;
  }

 private:
  struct Layer {
    int32_t step, gw;
    std::vector<double> v;
  };

  std::vector<Layer> layers_;
};

struct Entry {
  double cost;
  Cell cell;
  friend auto operator<=>(const Entry&, const Entry&) = default;
};

}  // namespace

void Generator::MakeLakes() {
  constexpr int kMostLakes = 2;
  for (int32_t z = 0; z < zones(); ++z) {
    if (ZoneLevel(z) != 0 || SeaZone(z)) continue;
    for (int lake = 0; lake < kMostLakes; ++lake) {
      // Ends the zone's turn, not just this try. A start zone's first lake and a second lake are
      // given up more often.
      if (rng_.Real() < (start_[z] || lake > 0 ? 0.4 : 0.1)) break;
      const Cells room = LakeRoom(z);
      if (room.size() < kLakeRoom || !MakeLake(z, room) || room.size() <= kSecondLakeRoom) break;
    }
  }
}

Cells Generator::LakeRoom(int32_t z) const {
  Cells room;
  std::copy_if(zone_cells_[z].begin(), zone_cells_[z].end(), std::back_inserter(room),
               [&](Cell cell) { return RoomForLake(cell); });
  return room;
}

// The ring of eight neighbours keeps lakes a cell away from ways, objects and the map's rim. A
// finished lake is BLOCK but passes as water, so a second lake may touch the first.
bool Generator::RoomForLake(Cell cell) const {
  return state_[cell] == FREE && std::all_of(kDir8.begin(), kDir8.end(), [&](Direction d) {
           const Cell nb = Nb(cell, d.dr, d.dc);
           return nb != kNoCell &&
                  (state_[nb] == FREE || state_[nb] == WALL || ground_[nb] == WATER);
         });
}

// Lets a lake grow from a cell of `room`. One that stays too small is filled up again.
bool Generator::MakeLake(int32_t z, const Cells& room) {
  const double share = start_[z] ? rng_.Uniform(0.07, 0.14) : rng_.Uniform(0.12, 0.32);
  // A room of 400 cells at a share of 0.2 asks for 80. The size is checked only between picks, and
  // a pick adds up to four cells, so a lake can end up three larger.
  const auto want = static_cast<size_t>(static_cast<double>(room.size()) * share);
  const Cell seed = rng_.Choice(room);
  // Only the ground changes while the lake grows. The states wait until it is kept, so giving it
  // up means resetting the ground alone.
  ground_[seed] = WATER;
  Cells lake{seed};
  Cells frontier{seed};
  while (lake.size() < want && !frontier.empty()) {
    const int32_t i = rng_.Below(static_cast<uint32_t>(frontier.size()));
    const Cell from = frontier[i];
    bool grew = false;
    for (const auto [dr, dc] : kDir4) {
      const Cell nb = Nb(from, dr, dc);
      if (nb == kNoCell || zone_[nb] != z || ground_[nb] == WATER || !RoomForLake(nb)) {
        continue;
      }
      if (rng_.Real() < 0.5) continue;
      ground_[nb] = WATER;
      lake.push_back(nb);
      frontier.push_back(nb);
      grew = true;
    }
    // A pick without growth may be mere bad luck with the coin, so the cell is mostly kept.
    // Dropping it now and then empties the frontier when the land runs out, which ends the loop.
    if (!grew && rng_.Real() < 0.3) frontier.erase(frontier.begin() + i);
  }
  if (lake.size() < kLeastLake) {
    for (const Cell cell : lake) ground_[cell] = kZoneGround;
    return false;
  }
  for (const Cell cell : lake) state_[cell] = BLOCK;
  lakes_.push_back(std::move(lake));
  return true;
}

// What the rivers share: where they may run, begin and end.
class Generator::Rivers {
 public:
  // Takes its tables of gates, lakes and edge cells once, so towns and lakes must be in place
  // before. Rivers do not outdate the tables, as they paint no WATER and change no state.
  explicit Rivers(Generator& g)
      : g_(g),
        noise_(g.size_, g.rng_),
        near_town_(g.zone_.size(), 0),
        lake_cell_(g.zone_.size(), 0) {
    constexpr int32_t kTownMargin = 6;
    for (const Cell gate : g.town_gates_) {
      for (int32_t dr = -kTownMargin; dr <= kTownMargin; ++dr) {
        for (int32_t dc = -kTownMargin; dc <= kTownMargin; ++dc) {
          const Cell nb = g.Nb(gate, dr, dc);
          if (nb != kNoCell) near_town_[nb] = 1;
        }
      }
    }
    for (const Cells& lake : g.lakes_) {
      for (const Cell cell : lake) lake_cell_[cell] = 1;
    }
    for (const Cell cell : g.cells_) {
      const bool outermost = std::any_of(kDir4.begin(), kDir4.end(), [&](Direction d) {
        return g.Nb(cell, d.dr, d.dc) == kNoCell;
      });
      if (outermost && Allowed(cell)) edge_.push_back(cell);
    }
  }

  void MakeOne() {
    if (edge_.empty()) return;
    const auto [from, lake] = Source();
    const std::vector<uint8_t> goal = Goals(from, lake);
    if (goal.empty()) return;
    const Cells path = Way(from, goal);
    if (path.empty()) return;

    // Two cells wide, the second always on the same side.
    const int32_t side = g_.rng_.Coin() ? 1 : -1;
    for (size_t i = 0; i < path.size(); ++i) {
      g_.Paint(path[i]);
      // The last cell looks back instead of ahead. That stays in range because every goal lies
      // away from the source, so a path has two cells or more.
      const Cell next = i + 1 < path.size() ? path[i + 1] : path[i - 1];
      const int32_t dr = g_.R(next) - g_.R(path[i]);
      const int32_t dc = g_.C(next) - g_.C(path[i]);
      const Cell beside = g_.Nb(path[i], side * dc, side * dr);
      // Tested on its own, so that the river narrows to one cell beside an obstacle, a lake or a
      // town's surroundings.
      if (Open(beside)) g_.Paint(beside);
    }
  }

 private:
  static constexpr int32_t kNoLake = -1;

  // Takes kNoCell, so results of Nb can be passed in unchecked. Walls pass, which lets rivers
  // cross from zone to zone, and so do cells of earlier rivers, as Paint leaves the state alone.
  bool Allowed(Cell cell) const {
    if (cell == kNoCell || g_.L(cell) != 0 || g_.ground_[cell] == WATER) return false;
    const uint8_t state = g_.state_[cell];
    return state == FREE || state == WALL || state == RES;
  }
  bool Open(Cell cell) const { return Allowed(cell) && !near_town_[cell]; }

  int32_t Distance(Cell a, Cell b) const {
    return std::abs(g_.R(a) - g_.R(b)) + std::abs(g_.C(a) - g_.C(b));
  }

  // Beside a lake, or else on the map's edge. Also tells which lake it is.
  std::pair<Cell, int32_t> Source() {
    constexpr int kTries = 50;
    Rng& rng = g_.rng_;
    if (!g_.lakes_.empty() && rng.Real() < 0.7) {
      const int32_t lake = rng.Below(static_cast<uint32_t>(g_.lakes_.size()));
      Cell from = kNoCell;
      // Not every water cell has open ground beside it, so several are tried. After 50 misses the
      // river starts on the edge, which MakeOne has found not to be empty.
      for (int attempt = 0; attempt < kTries && from == kNoCell; ++attempt) {
        const Cell water = rng.Choice(g_.lakes_[lake]);
        for (const auto [dr, dc] : kDir4) {
          const Cell nb = g_.Nb(water, dr, dc);
          if (Open(nb)) from = nb;
        }
      }
      if (from != kNoCell) return {from, lake};
    }
    return {rng.Choice(edge_), kNoLake};
  }

  // Marks where a river from `from` may end: far along the edge, at another lake or at the coast.
  // Empty when it cannot end anywhere.
  std::vector<uint8_t> Goals(Cell from, int32_t source_lake) const {
    // Size 76 gives 20 and size 216 gives 43. Goals on the edge must be farther off, beyond 38 and
    // 108.
    const int32_t reach = std::max(20, g_.size_ / 5);
    std::vector<uint8_t> goal(g_.zone_.size(), 0);
    bool any = false;
    const auto add = [&](Cell cell) {
      goal[cell] = 1;
      any = true;
    };
    for (const Cell cell : edge_) {
      if (Distance(cell, from) > g_.size_ / 2) add(cell);
    }
    for (size_t i = 0; i < g_.lakes_.size(); ++i) {
      if (static_cast<int32_t>(i) == source_lake) continue;
      for (const Cell cell : g_.lakes_[i]) {
        for (const auto [dr, dc] : kDir4) {
          const Cell nb = g_.Nb(cell, dr, dc);
          // Allowed is looser than Open, so a goal may lie near a town. Way never enters it, and
          // so may find nothing although goals exist.
          if (Allowed(nb) && Distance(nb, from) > reach) add(nb);
        }
      }
    }
    if (g_.coast_) {
      for (const Cell cell : g_.cells_) {
        if (Allowed(cell) && Distance(cell, from) > reach && TouchesSea(cell)) add(cell);
      }
    }
    if (!any) goal.clear();
    return goal;
  }

  bool TouchesSea(Cell cell) const {
    return std::any_of(kDir4.begin(), kDir4.end(), [&](Direction d) {
      const Cell nb = g_.Nb(cell, d.dr, d.dc);
      return nb != kNoCell && g_.ground_[nb] == WATER && !lake_cell_[nb];
    });
  }

  // The cheapest way through the noise, from the first goal reached back to the source.
  Cells Way(Cell from, const std::vector<uint8_t>& goal) {
    SearchTable& search = g_.search_;
    search.Begin(g_.zone_.size());
    search.Reach(from, 0, kNoCell);
    std::priority_queue<Entry, std::vector<Entry>, std::greater<>> open;
    open.push({0, from});
    while (!open.empty()) {
      const auto [d0, cur] = open.top();
      open.pop();
      if (d0 > search.Cost(cur)) continue;
      if (goal[cur]) return search.PathBack(cur);
      for (const auto [dr, dc] : kDir4) {
        const Cell nb = g_.Nb(cur, dr, dc);
        if (!Open(nb)) continue;
        // Noise of 0.04 costs 0.37 and noise of 0.64 costs 5.17, so long detours through valleys
        // pay. The 0.05 gives even a step at zero noise a price.
        double nd = d0 + 0.05 + 8 * noise_.At(g_.R(nb), g_.C(nb));
        if (g_.state_[nb] == RES) nd += 2;
        if (nd >= search.Cost(nb)) continue;
        search.Reach(nb, nd, cur);
        open.push({nd, nb});
      }
    }
    return {};
  }

  Generator& g_;
  Noise noise_;
  std::vector<uint8_t> near_town_, lake_cell_;  // Per cell.
  Cells edge_;
};

void Generator::MakeRivers() {
  // Sizes 76 to 151 get two or three rivers, size 152 four or five. This draw comes before those
  // of the noise, so swapping the lines changes what the same random sequence yields.
  const int32_t count = 2 * (size_ / 76) + rng_.Below(2);
  Rivers rivers(*this);
  for (int32_t i = 0; i < count; ++i) rivers.MakeOne();
}

void Generator::Paint(Cell cell) {
  // The kind follows the zone of each cell, so a river can change as it crosses a border.
  const uint8_t t = terrain_[zone_[cell]];
  ground_[cell] = t == VOLCANIC ? LAVA_RIVER : t == SNOW ? ICE_RIVER : RIVER;
}

}  // namespace qv::random_map
