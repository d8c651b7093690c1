// Joins every object to its zone's hub: keeps the way clear, makes it a road where the object
// deserves one, and posts the guards on it.

#include <algorithm>

#include "random_map/generator/state.h"

namespace qv::random_map {
namespace {

constexpr double kPathBias = 0.7;

// An object's guard that waits for a place on the object's path.
struct Pending {
  int32_t level;
  Cells path;
};

// By the object's first kind.
bool HasRoad(std::string_view kind, size_t path_length) {
  constexpr size_t kShortPath = 24;
  constexpr std::array<std::string_view, 6> kAlways{"mine",
                                                    "shipyard",
                                                    "windmill",
                                                    "random_town",
                                                    "random_creature_dwelling",
                                                    "weekly_material_generator"};
  constexpr std::array<std::string_view, 9> kWhenNear{
      "academy",       "blacksmith",   "mana_recharger", "creature_bank", "random_shrine",
      "random_temple", "trading_post", "tavern",         "random_teacher"};
  const auto listed = [&](const auto& kinds) {
    return std::find(kinds.begin(), kinds.end(), kind) != kinds.end();
  };
  return listed(kAlways) || (path_length <= kShortPath && listed(kWhenNear));
}

}  // namespace

void Generator::MakePaths() {
  std::vector<int32_t> uses(zone_.size(), 0);  // How many objects' paths run through a cell.
  std::vector<Pending> waiting;
  for (int32_t z = 0; z < zones(); ++z) {
    for (const Item& item : items_[z]) {
      Object& object = objects[item.object];
      const Cells path = AStar(z, hubs_[z], item.entries);
      if (path.empty()) {
        log.push_back("zone " + std::to_string(z) + ": left out " + object.model +
                      " (unreachable)");
        object.removed = true;
        continue;
      }
      for (const Cell cell : path) {
        state_[cell] = RES;
        if (bias_[cell] == 0) bias_[cell] = kPathBias;
        ++uses[cell];
      }
      if (HasRoad(object.kind[0].name, path.size())) road_paths_.push_back({z, path});
      if (item.guard != 0) waiting.push_back({item.guard, path});
    }
  }

  std::vector<uint8_t> main(zone_.size(), 0);
  for (const ZonePath& path : main_paths_) {
    for (const Cell cell : path.cells) main[cell] = 1;
  }
  // A guard stands where only the way to its own object passes.
  const auto own = [&](Cell cell) { return uses[cell] == 1 && !main[cell] && !guards_[cell]; };
  for (const auto& [level, path] : waiting) {
    // From the object backwards, but not onto the hub unless the object lies at it.
    const auto end = path.size() > 1 ? path.rend() - 1 : path.rend();
    const auto cell = std::find_if(path.rbegin(), end, own);
    if (cell == end) continue;
    objects.push_back(MakeMonster(level, *cell));
    guards_[*cell] = 1;
  }
  for (const Roamer& roamer : roamers_) {
    state_[roamer.cell] = OCC;
    objects.push_back(MakeMonster(roamer.level, roamer.cell));
  }
}

}  // namespace qv::random_map
