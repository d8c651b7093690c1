/*
 * Computes where zone centres lie, in coordinates around a middle at the origin, and how much head
 * start each zone gets in the contest for cells. For a template, Layout first sets the given
 * positions and the start zones, then derives the rest from the links, spreads them all out and
 * finally weighs them. Each step works on the positions that the one before left, so their order
 * matters. Without a template, StartRing and Scatter make the centres directly. All randomness
 * comes from the caller's generator, so adding or moving a draw changes every later result of the
 * same seed.
 */
#include "random_map/generator/zone_layout.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "random_map/template.h"

namespace qv::random_map {
namespace {

constexpr double kStartRing = 0.34;  // Distance of free start zones from the middle.
constexpr double kReach = 0.4;       // No centre lies farther out than this.

Pt OnCircle(double radius, double angle) {
  return {radius * Cos(angle), radius * Sin(angle)};
}

double Length(Pt p) {
  return Dist(p, {});
}

// Lays out the zones of one template.
class Layout {
 public:
  // The zones and links are held by reference, so the template must outlive the layout.
  Layout(const Template& tpl, Rng& rng)
      : zones_(tpl.zones),
        links_(tpl.links),
        rng_(rng),
        n_(tpl.zones.size()),
        p_(n_),
        power_(n_, 0.0),
        fixed_(n_, false),
        root_(n_) {
    for (size_t i = 0; i < n_; ++i) root_[i] = std::sqrt(zones_[i].size);
  }

  // Moves the results out, so a Layout can be used only once.
  TemplateLayout Make() {
    PlaceFixedAndStarts();
    PlaceAlongLinks();
    PushApart();
    Weigh();
    return {std::move(p_), std::move(power_)};
  }

 private:
  void PlaceFixedAndStarts();
  void PlaceAlongLinks();
  void PushApart();
  void Weigh();
  void Relax();

  const std::vector<TemplateZone>& zones_;
  const std::vector<TemplateLink>& links_;
  Rng& rng_;
  // Must stay declared before the vectors below: members are initialised in the order of
  // declaration, and the vectors take their size from it.
  const size_t n_;
  std::vector<Pt> p_;  // The centres.
  // Subtracted from the squared distance to a centre, so it is measured in squared lengths; a zone
  // with more of it wins cells from farther away.
  std::vector<double> power_;
  std::vector<bool> fixed_;
  std::vector<double> root_;  // Square roots of the sizes: the zones' relative widths.
};

// Fixed positions are turned as a whole, so that the same template does not always look the same.
void Layout::PlaceFixedAndStarts() {
  // A fraction of a full circle, shared by all zones so that their places relative to each other
  // survive.
  const double turn = rng_.Real();
  const bool mirror = rng_.Below(2) == 1;
  const auto starts = static_cast<double>(std::count_if(
      zones_.begin(), zones_.end(), [](const TemplateZone& zone) { return zone.start; }));
  int start_no = 0;
  for (size_t i = 0; i < n_; ++i) {
    const TemplateZone& zone = zones_[i];
    if (zone.polar) {
      p_[i] = OnCircle(zone.r, (turn + zone.turn) * 2 * kPi);
      fixed_[i] = true;
    } else if (zone.placed) {
      p_[i] = {mirror ? -zone.x : zone.x, zone.y};
      // Positions in x and y turn by whole quarters only. A turn of 0.6 gives two quarters: (0.3,
      // 0.1) becomes (-0.1, 0.3), then (-0.3, -0.1).
      for (int quarter = static_cast<int>(4 * turn); quarter > 0; --quarter) {
        p_[i] = {-p_[i].y, p_[i].x};
      }
      fixed_[i] = true;
    } else if (zone.start) {
      p_[i] = OnCircle(kStartRing, (start_no / starts + turn) * 2 * kPi);
    }
    // Start zones with a fixed position count too, so a free one keeps the slot of its rank: of
    // four, the third stands half a circle from the first slot.
    if (zone.start) ++start_no;
  }
}

// Zones without a position begin between those that they are linked to.
void Layout::PlaceAlongLinks() {
  std::vector<bool> set(n_);
  for (size_t i = 0; i < n_; ++i) set[i] = fixed_[i] || zones_[i].start;
  for (bool changed = true; changed;) {
    changed = false;
    // Zones placed in this round go into `now` and serve as anchors only from the next round on,
    // so placement spreads outwards link by link and whether a zone is an anchor does not depend
    // on its index.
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
      // The mean of the placed neighbours, drawn towards the middle. Neighbours at (0.34, 0) and
      // (0, 0.34) give 0.119 on both axes. The jitter parts zones that have the same neighbours.
      p_[i].x = sum.x * 0.7 / count + rng_.Uniform(-0.03, 0.03);
      p_[i].y = sum.y * 0.7 / count + rng_.Uniform(-0.03, 0.03);
      now[i] = true;
      changed = true;
    }
    set = now;
  }
  // No chain of links joins these to a placed zone, so they start anywhere near the middle.
  for (size_t i = 0; i < n_; ++i) {
    if (set[i]) continue;
    p_[i].x = rng_.Uniform(-0.25, 0.25);
    p_[i].y = rng_.Uniform(-0.25, 0.25);
  }
}

// Zones repel each other up to the distance that their sizes ask for; links pull.
void Layout::PushApart() {
  constexpr int kIterations = 800;
  // With four zones this is 0.32. Two of size 1 then repel each other below 0.224 when linked and
  // below 0.368 when not, while a link pulls beyond 0.272. Linked pairs thus have a band in which
  // neither force acts.
  const double spacing = std::sqrt(0.64 / static_cast<double>(n_)) * 0.8;
  std::vector<bool> linked(n_ * n_, false);
  for (const TemplateLink& link : links_) {
    linked[link.a * n_ + link.b] = linked[link.b * n_ + link.a] = true;
  }
  std::vector<Pt> force(n_);
  for (int it = 0; it < kIterations; ++it) {
    // The longest move shrinks from 0.022 to about 0.002, so the zones first travel and then
    // settle.
    const double step = (1 - it / static_cast<double>(kIterations)) * 0.02 + 0.002;
    std::fill(force.begin(), force.end(), Pt{});
    for (size_t i = 0; i < n_; ++i) {
      for (size_t j = 0; j < n_; ++j) {
        if (i == j) continue;
        Pt d{p_[i].x - p_[j].x, p_[i].y - p_[j].y};
        double length = Length(d);
        // Centres that coincide have no direction to part in. The difference of the indices
        // supplies one, with opposite signs for the two zones, and avoids a division by zero.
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
      // Fixed zones push and pull the others but do not move themselves.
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

void Layout::Weigh() {
  // Relax shifts the centres, so it is left out when the template fixes every one of them.
  if (std::find(fixed_.begin(), fixed_.end(), false) != fixed_.end()) {
    Relax();
    return;
  }
  for (size_t i = 0; i < n_; ++i) {
    // A disc's squared radius is its area divided by pi, so this is what a zone's disc gains over
    // that of a size 1 zone. Size 1 gives 0; size 2 among four zones gives about 0.051.
    power_[i] = (zones_[i].size - 1) * 0.64 / (static_cast<double>(n_) * kPi);
  }
}

// Moves each zone towards the middle of the area that it wins, and weighs it until that area's
// share is its size's.
void Layout::Relax() {
  constexpr int kRounds = 40;
  constexpr int kGrid = 48;
  double total = 0;
  for (const TemplateZone& zone : zones_) total += zone.size;
  struct Won {
    int count = 0;
    Pt sum;
  };
  for (int round = 0; round < kRounds; ++round) {
    std::vector<Won> won(n_);
    for (int gy = 0; gy < kGrid; ++gy) {
      for (int gx = 0; gx < kGrid; ++gx) {
        // Samples the middles of a 48 by 48 grid over the square from -0.5 to 0.5.
        const Pt point{(gx + 0.5) / kGrid - 0.5, (gy + 0.5) / kGrid - 0.5};
        size_t winner = 0;
        double best = 1e18;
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
      // A zone that should have a quarter of the map but won half of it loses 0.0625. One that won
      // nothing keeps its place and gains weight until it wins some points.
      power_[i] += (zones_[i].size / total - count / static_cast<double>(kGrid * kGrid)) * 0.25;
      if (count > 0) {
        p_[i].x = (won[i].sum.x * 0.2) / count + p_[i].x * 0.8;
        p_[i].y = (won[i].sum.y * 0.2) / count + p_[i].y * 0.8;
      }
    }
  }
}

}  // namespace

TemplateLayout TemplateZones(const Template& tpl, Rng& rng) {
  return Layout(tpl, rng).Make();
}

std::vector<Pt> StartRing(int32_t players, Rng& rng) {
  const double a0 = rng.Uniform(0, 2 * kPi);
  std::vector<Pt> centres;
  for (int32_t i = 0; i < players; ++i) {
    centres.push_back(OnCircle(kStartRing, a0 + (i * 2 * kPi) / players));
  }
  return centres;
}

// The first of equally good candidates wins, so with no centres yet the first try is taken. Each
// new centre joins the list at once and the next ones keep away from it too.
void Scatter(int32_t count, std::vector<Pt>& centres, Rng& rng) {
  constexpr int kCandidates = 300;
  for (int32_t i = 0; i < count; ++i) {
    Pt best;
    double best_score = -1;
    for (int candidate = 0; candidate < kCandidates; ++candidate) {
      Pt p;
      p.x = rng.Uniform(-kReach, kReach);
      p.y = rng.Uniform(-kReach, kReach);
      double score = 1e9;
      for (const Pt& other : centres) score = std::min(score, Dist(p, other));
      if (score > best_score) {
        best_score = score;
        best = p;
      }
    }
    centres.push_back(best);
  }
}

}  // namespace qv::random_map
