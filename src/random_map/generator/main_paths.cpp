// The ways through each zone, from its hub to its links, kept clear of everything placed later.

#include <algorithm>
#include <cstdlib>
#include <queue>

#include "random_map/generator/state.h"

namespace qv::random_map {
namespace {

constexpr double kMainPathBias = 0.4;

struct Open {
  double f, g;
  Cell cell;
  friend auto operator<=>(const Open&, const Open&) = default;
};

}  // namespace

void Generator::MakeMainPaths() {
  bias_.assign(zone_.size(), 0.0);
  for (const Link& link : links_) {
    for (int side = 0; side < 2; ++side) {
      const int32_t z = link.zones[side];
      Cells path = AStar(z, hubs_[z], {link.ends[side]});
      if (path.empty()) {
        log.push_back("zone " + std::to_string(z) + ": a passage cannot be reached");
        continue;
      }
      for (const Cell cell : path) {
        state_[cell] = RES;
        bias_[cell] = kMainPathBias;
      }
      main_paths_.push_back({z, std::move(path)});
    }
  }
}

// The estimate may exceed the true cost along biased cells, so that a path can be a little dearer
// than the cheapest.
Cells Generator::AStar(int32_t z, Cell start, const Cells& goals) const {
  // An open sea has no hub, though a tunnel may come up on one of its islets.
  if (start == kNoCell || goals.empty()) return {};
  const auto is_goal = [&](Cell cell) {
    return std::find(goals.begin(), goals.end(), cell) != goals.end();
  };
  if (is_goal(start)) return {start};

  constexpr size_t kEstimated = 8;  // Goals that the estimate looks at.
  std::vector<std::pair<int32_t, int32_t>> targets;
  for (size_t i = 0; i < std::min(kEstimated, goals.size()); ++i) {
    targets.emplace_back(R(goals[i]), C(goals[i]));
  }
  const auto estimate = [&](Cell cell) {
    const int32_t r = R(cell);
    const int32_t c = C(cell);
    int32_t h = 1 << 30;
    for (const auto& [tr, tc] : targets) {
      h = std::min(h, std::max(std::abs(r - tr), std::abs(c - tc)));
    }
    return h;
  };

  search_.Begin(zone_.size());
  search_.Reach(start, 0, kNoCell);
  std::priority_queue<Open, std::vector<Open>, std::greater<>> open;
  open.push({0, 0, start});
  while (!open.empty()) {
    const Open q = open.top();
    open.pop();
    if (is_goal(q.cell)) {
      Cells path = search_.PathBack(q.cell);
      std::reverse(path.begin(), path.end());
      return path;
    }
    if (q.g > search_.Cost(q.cell)) continue;
    for (const auto [dr, dc] : kDir8) {
      const Cell nb = Nb(q.cell, dr, dc);
      if (nb == kNoCell || zone_[nb] != z || !Walkable(state_[nb])) continue;
      double step = dr != 0 && dc != 0 ? 1.41 : 1.0;
      if (bias_[nb] > 0) step *= bias_[nb];
      const double ng = q.g + step;
      if (ng >= search_.Cost(nb)) continue;
      search_.Reach(nb, ng, q.cell);
      open.push({ng + 0.5 * estimate(nb), ng, nb});
    }
  }
  return {};
}

}  // namespace qv::random_map
