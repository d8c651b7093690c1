// Divides the map into zones: each cell goes to the nearest zone centre of its level, along borders
// that a little noise bends.

#include <algorithm>
#include <cmath>

#include "random_map/generator/state.h"
#include "random_map/template.h"

namespace qv::random_map {
namespace {

constexpr std::array<uint8_t, 8> kLand{GRASS, ROUGH, SWAMP, VOLCANIC,
                                       SNOW,  SAND,  DIRT,  SUBTERRANEAN};
constexpr std::array<uint8_t, 6> kCaveTerrains{SUBTERRANEAN, SUBTERRANEAN, SUBTERRANEAN,
                                               DIRT,         ROUGH,        VOLCANIC};

constexpr double kStartRing = 0.34;  // Distance of free start zones from the middle.
constexpr double kReach = 0.4;       // No centre lies farther out than this.
constexpr double kVeryFar = 1e18;
constexpr size_t kLeastBorder = 4;  // Cell pairs that make two zones neighbours.

Pt OnCircle(double radius, double angle) {
  return {radius * Cos(angle), radius * Sin(angle)};
}

double Length(Pt p) {
  return std::sqrt(p.x * p.x + p.y * p.y);
}

double SquaredDist(Pt a, Pt b) {
  const double dx = a.x - b.x;
  const double dy = a.y - b.y;
  return dx * dx + dy * dy;
}

// The best of many random points: the one farthest from all `others`.
Pt Scatter(const std::vector<Pt>& others, Rng& rng) {
  constexpr int kCandidates = 300;
  Pt best;
  double best_score = -1;
  for (int i = 0; i < kCandidates; ++i) {
    Pt p;
    p.x = rng.Uniform(-kReach, kReach);
    p.y = rng.Uniform(-kReach, kReach);
    double score = 1e9;
    for (const Pt& other : others) score = std::min(score, Dist(p, other));
    if (score > best_score) {
      best_score = score;
      best = p;
    }
  }
  return best;
}

// Works out where a template's zones lie and how much weight each needs to win its share of cells.
class TemplateLayout {
 public:
  TemplateLayout(const Template& tpl, Rng& rng)
      : zones_(tpl.zones),
        links_(tpl.links),
        rng_(rng),
        n_(tpl.zones.size()),
        p_(n_),
        power_(n_, 0.0),
        fixed_(n_, false),
        root_(n_) {
    for (size_t i = 0; i < n_; ++i) root_[i] = std::sqrt(zones_[i].size);
    PlaceFixedAndStarts();
    PlaceAlongLinks();
    PushApart();
    Weigh();
  }

  const std::vector<Pt>& centres() const { return p_; }
  const std::vector<double>& power() const { return power_; }

 private:
  void PlaceFixedAndStarts();
  void PlaceAlongLinks();
  void PushApart();
  void Weigh();
  void Relax(double total);

  const std::vector<TemplateZone>& zones_;
  const std::vector<TemplateLink>& links_;
  Rng& rng_;
  const size_t n_;
  std::vector<Pt> p_;
  std::vector<double> power_;
  std::vector<bool> fixed_;
  std::vector<double> root_;  // Square roots of the sizes: the zones' relative widths.
};

// Fixed positions are turned as a whole, so that the same template does not always look the same.
void TemplateLayout::PlaceFixedAndStarts() {
  const double turn = rng_.Real();
  const bool mirror = rng_.Below(2) == 1;
  const auto starts = static_cast<double>(std::count_if(
      zones_.begin(), zones_.end(), [](const TemplateZone& zone) { return zone.start; }));
  int start_no = 0;
  for (size_t i = 0; i < n_; ++i) {
    const TemplateZone& zone = zones_[i];
    if (zone.polar) {
      // A turn may be any number that a template's author can write; its angle must stay finite.
      const double own_turn = std::clamp(zone.turn, -1e300, 1e300);
      p_[i] = OnCircle(zone.r, (turn + own_turn) * 2 * kPi);
      fixed_[i] = true;
    } else if (zone.placed) {
      p_[i] = {mirror ? -zone.x : zone.x, zone.y};
      for (int quarter = static_cast<int>(4 * turn); quarter > 0; --quarter) {
        p_[i] = {-p_[i].y, p_[i].x};
      }
      fixed_[i] = true;
    } else if (zone.start) {
      p_[i] = OnCircle(kStartRing, (start_no / starts + turn) * 2 * kPi);
    }
    if (zone.start) ++start_no;
  }
}

// Zones without a position begin between those that they are linked to.
void TemplateLayout::PlaceAlongLinks() {
  std::vector<bool> set(n_);
  for (size_t i = 0; i < n_; ++i) set[i] = fixed_[i] || zones_[i].start;
  for (bool changed = true; changed;) {
    changed = false;
    std::vector<bool> now = set;
    for (size_t i = 0; i < n_; ++i) {
      if (set[i]) continue;
      Pt sum;
      int count = 0;
      for (const TemplateLink& link : links_) {
        const auto a = static_cast<size_t>(link.a);
        const auto b = static_cast<size_t>(link.b);
        if (a != i && b != i) continue;
        const size_t other = a == i ? b : a;
        if (!set[other]) continue;
        sum.x += p_[other].x;
        sum.y += p_[other].y;
        ++count;
      }
      if (count == 0) continue;
      p_[i].x = sum.x * 0.7 / count + rng_.Uniform(-0.03, 0.03);
      p_[i].y = sum.y * 0.7 / count + rng_.Uniform(-0.03, 0.03);
      now[i] = true;
      changed = true;
    }
    set = now;
  }
  for (size_t i = 0; i < n_; ++i) {
    if (set[i]) continue;
    p_[i].x = rng_.Uniform(-0.25, 0.25);
    p_[i].y = rng_.Uniform(-0.25, 0.25);
  }
}

// Zones repel each other up to the distance that their sizes ask for; links pull.
void TemplateLayout::PushApart() {
  constexpr int kIterations = 800;
  const double spacing = std::sqrt(0.64 / static_cast<double>(n_)) * 0.8;
  std::vector<bool> linked(n_ * n_, false);
  for (const TemplateLink& link : links_) {
    linked[link.a * n_ + link.b] = linked[link.b * n_ + link.a] = true;
  }
  std::vector<Pt> force(n_);
  for (int it = 0; it < kIterations; ++it) {
    const double step = (1 - it / static_cast<double>(kIterations)) * 0.02 + 0.002;
    std::fill(force.begin(), force.end(), Pt{});
    for (size_t i = 0; i < n_; ++i) {
      for (size_t j = 0; j < n_; ++j) {
        if (i == j) continue;
        Pt d{p_[i].x - p_[j].x, p_[i].y - p_[j].y};
        double length = Length(d);
        if (length < 1e-6) {
          d = {(static_cast<double>(i) - static_cast<double>(j)) * 0.001, 0};
          length = 0.001;
        }
        const double want =
            (root_[j] + root_[i]) * spacing * 0.5 * (linked[i * n_ + j] ? 0.7 : 1.15);
        if (want > length) {
          const double k = (want - length) / length;
          force[i].x += k * d.x;
          force[i].y += k * d.y;
        }
      }
    }
    for (const TemplateLink& link : links_) {
      const Pt d{p_[link.b].x - p_[link.a].x, p_[link.b].y - p_[link.a].y};
      const double length = Length(d);
      const double want = (root_[link.a] + root_[link.b]) * (0.85 * spacing) * 0.5;
      if (length > want) {
        const double k = ((length - want) / length) * 0.5;
        force[link.a].x += k * d.x;
        force[link.a].y += k * d.y;
        force[link.b].x -= k * d.x;
        force[link.b].y -= k * d.y;
      }
    }
    for (size_t i = 0; i < n_; ++i) {
      if (fixed_[i]) continue;
      const double f = Length(force[i]);
      if (f > 1e-9) {
        const double k = std::min(step, f) / f;
        p_[i].x += k * force[i].x;
        p_[i].y += k * force[i].y;
      }
      p_[i].x = std::clamp(p_[i].x, -kReach, kReach);
      p_[i].y = std::clamp(p_[i].y, -kReach, kReach);
    }
  }
}

void TemplateLayout::Weigh() {
  double total = 0;
  for (const TemplateZone& zone : zones_) total += zone.size;
  if (std::find(fixed_.begin(), fixed_.end(), false) != fixed_.end()) {
    Relax(total);
    return;
  }
  for (size_t i = 0; i < n_; ++i) {
    power_[i] = (zones_[i].size - 1) * 0.64 / (static_cast<double>(n_) * kPi);
  }
}

// Moves each zone towards the middle of the area that it wins, and weighs it until that area's
// share is its size's.
void TemplateLayout::Relax(double total) {
  constexpr int kRounds = 40;
  constexpr int kGrid = 48;
  struct Won {
    int count = 0;
    Pt sum;
  };
  for (int round = 0; round < kRounds; ++round) {
    std::vector<Won> won(n_);
    for (int gy = 0; gy < kGrid; ++gy) {
      for (int gx = 0; gx < kGrid; ++gx) {
        const Pt point{(gx + 0.5) / kGrid - 0.5, (gy + 0.5) / kGrid - 0.5};
        size_t winner = 0;
        double best = kVeryFar;
        for (size_t i = 0; i < n_; ++i) {
          const double d = SquaredDist(point, p_[i]) - power_[i];
          if (d < best) {
            best = d;
            winner = i;
          }
        }
        ++won[winner].count;
        won[winner].sum.x += point.x;
        won[winner].sum.y += point.y;
      }
    }
    for (size_t i = 0; i < n_; ++i) {
      const int count = won[i].count;
      power_[i] += (zones_[i].size / total - count / static_cast<double>(kGrid * kGrid)) * 0.25;
      if (count > 0) {
        p_[i].x = (won[i].sum.x * 0.2) / count + p_[i].x * 0.8;
        p_[i].y = (won[i].sum.y * 0.2) / count + p_[i].y * 0.8;
      }
    }
  }
}

}  // namespace

void Generator::MakeZones() {
  if (tpl_) {
    TemplateZones();
  } else {
    ClassicZones();
  }
  if (levels_ == 2) CaveZones();
  AssignCells();
  FixFragments();
  zone_cells_.assign(zones(), {});
  for (const Cell cell : cells_) zone_cells_[zone_[cell]].push_back(cell);
  ChooseTerrains();
  ChooseTiers();
}

void Generator::TemplateZones() {
  const TemplateLayout layout(*tpl_, rng_);
  centres_ = layout.centres();
  power_ = layout.power();
  for (const TemplateZone& zone : tpl_->zones) {
    start_.push_back(zone.start);
    zone_level_.push_back(0);
    town_.push_back(zone.town && !zone.start);
    tpl_tier_.push_back(zone.start ? 0 : std::clamp(zone.tier, 1, 2));
  }
}

// The start zones stand in a ring, neutral ones scattered between them.
void Generator::ClassicZones() {
  const auto add = [&](Pt centre, bool start) {
    centres_.push_back(centre);
    start_.push_back(start);
    zone_level_.push_back(0);
  };
  const double a0 = rng_.Uniform(0, 2 * kPi);
  for (int32_t i = 0; i < players_; ++i) {
    add(OnCircle(kStartRing, a0 + (i * 2 * kPi) / players_), true);
  }
  const int32_t neutral = size_ == 76    ? std::max(players_, 3)
                          : size_ == 152 ? 2 * players_ + 1
                                         : 3 * players_ + 1;
  for (int32_t i = 0; i < neutral; ++i) add(Scatter(centres_, rng_), false);
}

void Generator::CaveZones() {
  const int32_t count = size_ == 76    ? std::max(players_, 2)
                        : size_ == 152 ? players_ + 2
                        : size_ == 228 ? 2 * players_ + 1
                                       : 2 * players_ + 2;
  std::vector<Pt> caves;
  for (int32_t i = 0; i < count; ++i) {
    caves.push_back(Scatter(caves, rng_));
    centres_.push_back(caves.back());
    start_.push_back(false);
    zone_level_.push_back(1);
  }
}

double Generator::Power(int32_t z) const {
  return z < static_cast<int32_t>(power_.size()) ? power_[z] : 0;
}

void Generator::AssignCells() {
  constexpr double kAmp = 0.035;
  constexpr double kFineAmp = 0.0175;
  const double f = rng_.Uniform(9, 14);
  std::array<double, 4> ph;
  for (double& phase : ph) phase = rng_.Uniform(0, 2 * kPi);

  for (const Cell cell : cells_) {
    const Pt s = Screen(cell);
    const Pt p{s.x + kAmp * Sin(f * s.y + ph[0]) + kFineAmp * Sin(2.3 * f * (s.x + s.y) + ph[1]),
               s.y + kAmp * Sin(f * s.x + ph[2]) + kFineAmp * Sin(2.1 * f * (s.x - s.y) + ph[3])};
    const int32_t lv = L(cell);
    double best = kVeryFar;
    zone_[cell] = 0;
    for (int32_t z = 0; z < zones(); ++z) {
      if (ZoneLevel(z) != lv) continue;
      const double d = SquaredDist(p, centres_[z]) - Power(z);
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
      for (size_t i = 1; i < pieces[z].size(); ++i) {
        std::vector<int32_t> votes(zones(), 0);
        for (const Cell cell : pieces[z][i]) {
          for (const auto [dr, dc] : kDir4) {
            const int32_t other = ZoneNb(cell, dr, dc);
            if (other != -1 && other != z) ++votes[other];
          }
        }
        const auto most = std::max_element(votes.begin(), votes.end());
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
  // More than there are players: no two of them start on the same terrain.
  std::vector<uint8_t> pool{GRASS, DIRT, ROUGH, SNOW, SAND, SWAMP, VOLCANIC};
  rng_.Shuffle(pool);
  for (int32_t z = 0; z < zones(); ++z) {
    if (start_[z]) {
      terrain_.push_back(pool.back());
      pool.pop_back();
    } else {
      terrain_.push_back(ZoneLevel(z) == 1 ? rng_.Choice(kCaveTerrains) : rng_.Choice(kLand));
    }
  }
}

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
    } else if (z < static_cast<int32_t>(tpl_tier_.size())) {
      tier_.push_back(tpl_tier_[z]);
    } else if (ZoneLevel(z) == 1) {
      tier_.push_back(rng_.Below(3) == 0 ? 1 : 2);
    } else {
      tier_.push_back(beside_start[z] ? 1 : 2);
    }
  }
}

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
  std::erase_if(pairs, [](const auto& entry) { return entry.second.size() < kLeastBorder; });
  return pairs;
}

}  // namespace qv::random_map
