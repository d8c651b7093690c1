// Hands the finished map to the writer of map files' payloads.

#include <algorithm>

#include "random_map/container.h"
#include "random_map/generator.h"
#include "random_map/generator/state.h"
#include "random_map/map_settings.h"
#include "random_map/tiles.h"

namespace qv::random_map {

// Gathers the players, teams, obelisk rewards and remaining objects into the form that
// EncodeScenario turns into `payload`. Objects marked as removed get no record. The terrain seed
// is one draw from the shared generator, so moving it changes whatever is drawn after it. Bodies
// are moved out of `objects`, which leaves nothing to write a second time. A failed encoding
// throws Failure, and `written_` then keeps its former value.
void Generator::WriteMap(const std::vector<Tile>& tiles, std::vector<uint8_t>& payload,
                         std::string_view title, std::string_view description) {
  std::vector<PlayerSlot> slots;
  for (const PlayerSetup& player : setup_.players) {
    constexpr uint8_t kAnyFaction = 0x3F;
    // One bit for each of the six factions: faction 2 gives 1 << 2 = 4, and a negative faction
    // sets all six.
    const uint8_t mask =
        player.faction < 0 ? kAnyFaction : static_cast<uint8_t>(1 << player.faction);
    slots.push_back({true, mask});
  }

  ScenarioRules rules;
  rules.size = static_cast<uint16_t>(size_);
  rules.levels = static_cast<uint8_t>(levels_);
  rules.terrain_seed = rng_.Bits();
  rules.players = slots;
  rules.title = title;
  rules.description = description;
  rules.obelisk_artifacts = obelisk_rewards_;
  std::vector<int32_t> teams;
  for (size_t i = 0; i < setup_.players.size(); ++i) {
    const auto team = std::find(teams.begin(), teams.end(), TeamOf(setup_.players, i));
    // Taken before the push_back, which invalidates `team`; for a new team it equals the old
    // length, the very slot about to be added. Teams are thus numbered by first appearance: if
    // TeamOf gives 5, 2, 5, the masks become 5 (players 0 and 2) and 2 (player 1).
    const size_t index = team - teams.begin();
    if (team == teams.end()) {
      teams.push_back(TeamOf(setup_.players, i));
      rules.teams.push_back(0);
    }
    rules.teams[index] |= static_cast<uint8_t>(1 << i);
  }

  std::vector<MapObject> records;
  for (Object& object : objects) {
    if (object.removed) continue;
    MapObject& record = records.emplace_back();
    record.row = object.r;
    record.column = object.c;
    record.level = object.lv;
    record.army = object.army;
    record.model = object.model;
    for (size_t i = 0; i < object.kind.size(); ++i) {
      record.kind[i] = {object.kind[i].id, object.kind[i].name};
    }
    record.body = std::move(object.body);
  }

  const std::vector<uint8_t> heights(levels_ * CountsOfLevel(size_).vertices, 0);
  if (!EncodeScenario(rules, records, tiles, heights, payload)) {
    throw Failure{"the map could not be written"};
  }
  written_ = static_cast<int32_t>(records.size());
}

}  // namespace qv::random_map
