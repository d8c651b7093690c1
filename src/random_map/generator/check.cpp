// Decides whether an attempt has made a map that can be played.

#include <algorithm>

#include "random_map/generator/models.h"
#include "random_map/generator/state.h"
#include "random_map/map_settings.h"
#include "random_map/template.h"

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
  if (islands_) {
    if (ShipyardLost()) problems.push_back("a shipyard cannot be reached");
    return problems;
  }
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

bool Generator::ShipyardLost() const {
  return std::ranges::any_of(shipyards_, [&](int32_t index) { return objects[index].removed; });
}

// What speaks against a map that can be played all the same.
std::vector<std::string> Generator::Flaws() const {
  std::vector<std::string> flaws = LostZones();
  const std::vector<std::string> poor = PoorStarts();
  flaws.insert(flaws.end(), poor.begin(), poor.end());
  // Beside a coast ships only save a walk.
  if (ShipyardLost()) flaws.push_back("a shipyard cannot be reached");
  return flaws;
}

// The zones between the players that nobody gets to, although there is something in them.
std::vector<std::string> Generator::LostZones() const {
  std::vector<std::string> lost;
  const std::vector<uint8_t> full = Reach(town_gates_[0], true);
  for (int32_t z = 0; z < zones(); ++z) {
    if (SeaZone(z) || full[hubs_[z]]) continue;
    if (Offers(z) > 0) lost.push_back("zone " + std::to_string(z) + " cannot be reached");
  }
  return lost;
}

// The start zones that leave their players far behind the others. A template may want some of them
// smaller: those are held to their share.
std::vector<std::string> Generator::PoorStarts() const {
  const auto size = [&](int32_t z) { return tpl_ ? tpl_->zones[z].size : 1.0; };
  std::vector<std::string> poor;
  for (const Cell gate : town_gates_) {
    const int32_t z = zone_[gate];
    const std::string name = "start zone " + std::to_string(z);
    if (!Has(z, kSawmill) || !Has(z, kOrePit)) {
      poor.push_back(name + " lacks a sawmill or an ore pit");
    }
    if (std::ranges::any_of(town_gates_, [&](Cell other_gate) {
          const int32_t other = zone_[other_gate];
          return Offers(z) < Offers(other) * 0.5 * std::min(1.0, size(z) / size(other));
        })) {
      poor.push_back(name + " offers less than half of another");
    }
  }
  return poor;
}

std::vector<int32_t> Generator::StartOffers() const {
  std::vector<int32_t> offers;
  for (const Cell gate : town_gates_) offers.push_back(Offers(zone_[gate]));
  return offers;
}

// How many things to visit the zone has.
int32_t Generator::Offers(int32_t z) const {
  return static_cast<int32_t>(std::ranges::count_if(
      items_[z], [&](const Item& item) { return !objects[item.object].removed; }));
}

bool Generator::Has(int32_t z, const Mine& mine) const {
  return std::ranges::any_of(items_[z], [&](const Item& item) {
    const Object& object = objects[item.object];
    return !object.removed && std::ranges::find(mine, object.model) != mine.end();
  });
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
