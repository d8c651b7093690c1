// Objects that belong to the map as a whole: the lighthouse, the gold obelisks, and the coloured
// ones that reward artifacts.

#include <algorithm>

#include "random_map/catalog.h"
#include "random_map/generator/state.h"
#include "random_map/map_settings.h"

namespace qv::random_map {

// Places a lighthouse on the shore of a zone that has a shipyard, then gold obelisks and coloured
// sets whose artifacts go into `obelisk_rewards_` for WriteMap. The lighthouse depends on
// `shipyards_`, so the shipyards have to be placed first; without them nothing happens.
// PlaceObelisks chooses the zones once, and SpreadObelisks reshuffles that same list for the gold
// ones and again for each colour. An object without room is logged by PlaceNear and not tried
// elsewhere.
void Generator::PlaceLighthouse() {
  constexpr std::string_view kLighthouse = "movement modifiers.Lighthouse";
  std::vector<int32_t> zs;
  for (const int32_t shipyard : shipyards_) {
    // A zone is listed once for each shipyard, so one with two shipyards is twice as likely to be
    // drawn.
    zs.push_back(zone_[At(objects[shipyard].r, objects[shipyard].c, 0)]);
  }
  if (zs.empty()) return;
  const int32_t z = rng_.Choice(zs);
  Cells shore;
  std::copy_if(zone_cells_[z].begin(), zone_cells_[z].end(), std::back_inserter(shore),
               [&](Cell cell) { return state_[cell] == FREE && TouchesWater(cell); });
  if (shore.empty()) return;
  const Cell target = rng_.Choice(shore);
  Add(z, kLighthouse, target, 2.0, 0);
}

// Prefers land zones that are not start zones and falls back to all land zones when there are
// none. The early return also keeps SpreadObelisks from dividing by an empty list's size.
void Generator::PlaceObelisks() {
  std::vector<int32_t> zs;
  std::vector<int32_t> land;
  for (int32_t z = 0; z < zones(); ++z) {
    if (SeaZone(z)) continue;
    land.push_back(z);
    if (!start_[z]) zs.push_back(z);
  }
  if (zs.empty()) zs = std::move(land);
  if (zs.empty()) return;
  if (setup_.obelisks) {
    const int32_t count = size_ == 76 ? 4 : size_ == 152 ? 6 : size_ == 228 ? 7 : 8;
    SpreadObelisks("miscellaneous.Obelisks.Gold", count, zs);
  }
  if (setup_.treasures != 0) PlaceTreasures(zs);
}

// Sets of one colour each, which reward whoever visits a whole set.
void Generator::PlaceTreasures(std::vector<int32_t>& zs) {
  struct Colour {
    std::string_view model;
    int32_t slot;  // Of obelisk_rewards_.
  };
  std::vector<Colour> colours{
      {"miscellaneous.Obelisks.Black", 4},   {"miscellaneous.Obelisks.Purple", 6},
      {"miscellaneous.Obelisks.Orange", 7},  {"miscellaneous.Obelisks.Brown", 9},
      {"miscellaneous.Obelisks.Silver", 10}, {"miscellaneous.Obelisks.Bronze", 11}};
  constexpr int32_t kMostSets = 4;

  rng_.Shuffle(colours);
  // The colours were shuffled, so taking them from the front gives up to four sets without
  // repeating a colour.
  for (int32_t i = 0; i < std::clamp(setup_.treasures, 0, kMostSets); ++i) {
    std::vector<uint16_t> rewards;
    const auto reward = [&](std::string_view level) {
      const std::vector<uint16_t>& artifacts = cat_.Artifacts(level);
      if (!artifacts.empty()) rewards.push_back(rng_.Choice(artifacts));
    };
    // On maps of size 227 or less the left side is false and no number is drawn, so the sequence
    // of draws depends on the size.
    const bool relic = size_ > 227 && rng_.Real() < 0.4;
    reward(relic ? "Relic" : "Major");
    if (rng_.Real() < 0.5) reward("Minor");
    // A set without artifacts is dropped, but it still uses up its turn and its colour.
    if (rewards.empty()) continue;
    obelisk_rewards_[colours[i].slot] = std::move(rewards);
    const int32_t count = 3 + rng_.Coin();
    SpreadObelisks(colours[i].model, count, zs);
  }
}

// Over the zones in an order that each call draws anew.
void Generator::SpreadObelisks(std::string_view model, int32_t count, std::vector<int32_t>& zs) {
  rng_.Shuffle(zs);
  for (int32_t i = 0; i < count; ++i) {
    // Wraps round when there are more obelisks than zones: with 3 zones and 4 obelisks the first
    // zone in the new order gets two.
    AddAnywhere(zs[i % zs.size()], model, 0);
  }
}

}  // namespace qv::random_map
