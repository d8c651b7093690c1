// Gives every zone its hub, and every player a town and a hero in his start zone.

#include <algorithm>
#include <cmath>
#include <utility>

#include "random_map/bodies.h"
#include "random_map/catalog.h"
#include "random_map/generator/models.h"
#include "random_map/generator/state.h"
#include "random_map/map_settings.h"
#include "random_map/template.h"

namespace qv::random_map {

void Generator::FillZones() {
  if (tpl_) {
    std::string line = "template zones:";
    const auto count = static_cast<int32_t>(tpl_->zones.size());
    for (int32_t z = 0; z < count; ++z) {
      line += " " + tpl_->zones[z].id + "=" + std::to_string(OpenCells(z).size());
    }
    log.push_back(std::move(line));
  }

  hubs_.assign(zones(), kNoCell);
  items_.assign(zones(), {});
  int32_t player = 0;
  for (int32_t z = 0; z < zones(); ++z) {
    if (SeaZone(z)) continue;
    const Cell centre = ZoneCentreCell(z);
    if (start_[z]) {
      FillStartZone(z, player++, centre);
    } else {
      state_[centre] = RES;
      hubs_[z] = centre;
    }
  }
}

Cell Generator::ZoneCentreCell(int32_t z) const {
  const auto [row, column] = FromScreen(centres_[z]);
  Cell best = kNoCell;
  double best_distance = 1e18;
  for (const Cell cell : OpenCells(z)) {
    const double dr = R(cell) - row;
    const double dc = C(cell) - column;
    const double distance = std::sqrt(dr * dr + dc * dc);
    if (distance < best_distance) {
      best_distance = distance;
      best = cell;
    }
  }
  if (best == kNoCell) throw Failure{"zone " + std::to_string(z) + " has no room"};
  return best;
}

void Generator::FillStartZone(int32_t z, int32_t player, Cell centre) {
  const int32_t variant = rng_.Coin();
  const Cell gate = PlaceTown(z, player, variant, centre);
  PlaceHero(player, HeroCell(z, gate, variant));
  hubs_[z] = gate;
  town_gates_.push_back(gate);
}

Cell Generator::PlaceTown(int32_t z, int32_t player, int32_t variant, Cell centre) {
  const int32_t faction = setup_.players[player].faction;
  Cells entries;
  const int32_t town = PlaceNear(
      TownModel(faction, variant), z, centre, 0.0,
      [&](int32_t r, int32_t c) { return MakeTown(faction, variant, player, r, c); },
      [&](const Cells& found) { return !found.empty() && OpensUp(z, found.front(), kNoCell); },
      entries);
  if (town < 0) throw Failure{"no room for the town in zone " + std::to_string(z)};
  return entries.front();
}

void Generator::PlaceHero(int32_t player, Cell cell) {
  const PlayerSetup& ps = setup_.players[player];
  HeroRecord rec{
      .portrait = -1, .hero_class = 255, .sex = 255, .name = {}, .biography = {}, .army = {}};
  if (ps.faction >= 0) {
    const std::vector<HeroChoice>& heroes = cat_.Heroes(ps.faction);
    if (ps.hero >= 0 && ps.hero < static_cast<int32_t>(heroes.size())) {
      const HeroChoice& choice = heroes[ps.hero];
      rec = {choice.portrait, choice.hero_class, choice.sex, choice.name, choice.biography, {}};
    }
  }
  state_[cell] = BLOCK;
  objects.push_back(MakeArmy(cell, HeroArmy(static_cast<uint8_t>(player), rec)));
}

// As few steps as possible from the town's gate, best right in front of it, but not in the only way
// to the gate: other paths lead round the hero.
Cell Generator::HeroCell(int32_t z, Cell gate, int32_t variant) const {
  const int32_t fr = R(gate) + 1 - variant;
  const int32_t fc = C(gate) + variant;
  const auto from_front = [&](Cell cell) {
    const int32_t dr = R(cell) - fr;
    const int32_t dc = C(cell) - fc;
    return std::pair(dr * dr + dc * dc, cell);
  };
  std::vector<uint8_t> seen(zone_.size(), 0);
  seen[gate] = 1;
  for (Cells ring{gate}; !ring.empty();) {
    Cells next;
    for (const Cell cell : ring) {
      for (const auto [dr, dc] : kDir8) {
        const Cell nb = Nb(cell, dr, dc);
        if (nb == kNoCell || seen[nb] || zone_[nb] != z || !Walkable(state_[nb])) continue;
        seen[nb] = 1;
        next.push_back(nb);
      }
    }
    std::ranges::sort(next, {}, from_front);
    for (const Cell cell : next) {
      if (state_[cell] == FREE && OpensUp(z, gate, cell)) return cell;
    }
    ring = std::move(next);
  }
  throw Failure{"no room for the hero in zone " + std::to_string(z)};
}

// Whether ways lead from the gate to each of the zone's links and to most of the land that is to
// feed the player, past the cell `hero` too.
bool Generator::OpensUp(int32_t z, Cell gate, Cell hero) const {
  const std::vector<uint8_t> reached = ReachAtHome(z, gate, hero);
  for (const Link& link : links_) {
    for (int side = 0; side < 2; ++side) {
      if (link.zones[side] == z && !reached[link.ends[side]]) return false;
    }
  }
  const Cells land = OpenCells(z);
  const auto near = std::ranges::count_if(land, [&](Cell cell) { return reached[cell] != 0; });
  return near * 2 >= std::ssize(land);
}

// Marks the cells that can be walked to from `start` without leaving the zone or entering `closed`.
std::vector<uint8_t> Generator::ReachAtHome(int32_t z, Cell start, Cell closed) const {
  std::vector<uint8_t> reached(zone_.size(), 0);
  Piece(start, kDir8, reached,
        [&](Cell nb) { return nb != closed && zone_[nb] == z && Walkable(state_[nb]); });
  return reached;
}

// Where tall scenery would hide a town, or stand in front of its gate.
void Generator::MarkTownViews() {
  for (const Object& object : objects) {
    const std::string& kind = object.kind[0].name;
    if (object.removed || (kind != "town" && kind != "random_town")) continue;
    const Footprint& fp = Foot(object.model);
    for (int32_t r = object.r - 1; r <= object.r + fp.w + 3; ++r) {
      for (int32_t c = object.c - 1; c <= object.c + fp.h + 3; ++c) {
        const Cell cell = At(r, c, object.lv);
        if (cell != kNoCell) view_[cell] = 1;
      }
    }
  }
}

}  // namespace qv::random_map
