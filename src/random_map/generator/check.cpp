// Decides whether an attempt has made a map that can be played.

#include <algorithm>

#include "random_map/generator/state.h"
#include "random_map/map_settings.h"

namespace qv::random_map {

std::vector<std::string> Generator::Check() const {
  std::vector<std::string> problems;
  if (town_gates_.size() != setup_.players.size()) problems.push_back("a player has no town");
  if (town_gates_.empty()) return problems;

  const std::vector<uint8_t> full = Reach(town_gates_[0], true);
  for (size_t i = 0; i < town_gates_.size(); ++i) {
    if (!full[town_gates_[i]]) {
      problems.push_back("town " + std::to_string(i) + " cannot be reached");
    }
  }
  for (const int32_t shipyard : shipyards_) {
    if (objects[shipyard].removed) problems.push_back("a shipyard cannot be reached");
  }
  if (islands_) return problems;
  for (const Cell gate : town_gates_) {
    const std::vector<uint8_t> sealed = Reach(gate, false);
    const std::vector<bool> home = OpenZones(zone_[gate]);
    if (std::any_of(cells_.begin(), cells_.end(),
                    [&](Cell cell) { return sealed[cell] && !home[zone_[cell]]; })) {
      problems.push_back("start zone " + std::to_string(zone_[gate]) +
                         " can be left past its guards");
    }
  }
  return problems;
}

// The zones between the players that nobody gets to, although there is something in them.
std::vector<std::string> Generator::LostZones() const {
  std::vector<std::string> lost;
  const std::vector<uint8_t> full = Reach(town_gates_[0], true);
  for (int32_t z = 0; z < zones(); ++z) {
    if (SeaZone(z) || full[hubs_[z]]) continue;
    if (std::any_of(items_[z].begin(), items_[z].end(),
                    [&](const Item& item) { return !objects[item.object].removed; })) {
      lost.push_back("zone " + std::to_string(z) + " cannot be reached");
    }
  }
  return lost;
}

// Marks the cells that a hero can get to from `start`. Jumps lead through tunnels.
std::vector<uint8_t> Generator::Reach(Cell start, bool through_guards) const {
  std::vector<uint8_t> reached(zone_.size(), 0);
  Cells open{start};
  reached[start] = 1;
  const auto enter = [&](Cell cell) {
    reached[cell] = 1;
    open.push_back(cell);
  };
  while (!open.empty()) {
    const Cell cur = open.back();
    open.pop_back();
    for (const auto [dr, dc] : kDir8) {
      const Cell nb = Nb(cur, dr, dc);
      if (nb == kNoCell || reached[nb]) continue;
      const bool by_sea = islands_ && ground_[nb] == WATER;
      if (!by_sea && !Walkable(state_[nb])) continue;
      if (through_guards || !guards_[nb]) enter(nb);
    }
    const auto jumps = jumps_.find(cur);
    if (jumps == jumps_.end()) continue;
    for (const Jump& jump : jumps->second) {
      if (!reached[jump.to] && (through_guards || !jump.guarded)) enter(jump.to);
    }
  }
  return reached;
}

// The zone and those that links without a guard join to it, as a template may ask for.
std::vector<bool> Generator::OpenZones(int32_t zone) const {
  std::vector<bool> open(zones(), false);
  open[zone] = true;
  for (bool changed = true; changed;) {
    changed = false;
    for (const Link& link : links_) {
      const auto [a, b] = link.zones;
      if (link.strength != 0 || open[a] == open[b]) continue;
      open[a] = open[b] = true;
      changed = true;
    }
  }
  return open;
}

}  // namespace qv::random_map
