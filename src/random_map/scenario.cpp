/*
 * Encodes the rules block that opens a map's payload. EncodeScenarioRules checks the rules with
 * Valid, then appends the fields in a fixed order, using the small helpers for repeated runs.
 * ReadRules in map_settings.cpp reads the same layout by position up to the teams, so a field
 * added, removed or resized there has to change in both places.
 */
#include "random_map/scenario.h"

#include <algorithm>
#include <utility>

#include "base/little_endian.h"
#include "random_map/map_settings.h"

namespace qv::random_map {
namespace {

constexpr uint32_t kFormatVersion = 0x0002001D;
constexpr size_t kArtifactBits = 248;
// One bit for each of the six factions: (1 << 6) - 1 is 0x3F.
constexpr uint8_t kAllFactions = (1 << kFactionCount) - 1;

bool Valid(const ScenarioRules& rules) {
  return IsMapSize(rules.size) && (rules.levels == 1 || rules.levels == 2) &&
         rules.players.size() >= kMinPlayers && rules.players.size() <= kMaxPlayers &&
         rules.title.size() <= kMaxText && rules.description.size() <= kMaxText &&
         std::all_of(rules.players.begin(), rules.players.end(), [](const PlayerSlot& player) {
           // A mask of 0 would leave the player no faction, and bits above the sixth name none.
           return player.faction_mask != 0 && player.faction_mask <= kAllFactions;
         });
}

void AppendZeros(std::vector<uint8_t>& bytes, size_t n) {
  bytes.insert(bytes.end(), n, 0);
}

// Without artifacts an entry is just 5 bytes, with the flag at 0; otherwise a count and one record
// per artifact follow.
void AppendRewards(std::vector<uint8_t>& bytes, const std::vector<uint16_t>& artifacts) {
  le::Append(bytes, 0, 2);
  le::Append(bytes, !artifacts.empty(), 1);
  le::Append(bytes, 0xFFFF, 2);
  if (artifacts.empty()) return;
  le::Append(bytes, static_cast<uint32_t>(artifacts.size()), 2);
  for (uint16_t id : artifacts) {
    le::Append(bytes, 0, 2);
    le::AppendString(bytes, "artifact");
    le::Append(bytes, id, 2);
    le::Append(bytes, 1, 4);
  }
}

void AppendArtifactSet(std::vector<uint8_t>& bytes, uint8_t fill) {
  le::Append(bytes, 0, 2);
  le::Append(bytes, kArtifactBits, 2);
  // One bit per artifact: 248 bits fill 31 bytes.
  bytes.insert(bytes.end(), kArtifactBits / 8, fill);
}

}  // namespace

// Runs of fixed bytes stand for settings of the game's own map editor that generated maps leave
// alone.
bool EncodeScenarioRules(const ScenarioRules& rules, std::vector<uint8_t>& output) {
  if (!Valid(rules)) return false;
  const uint32_t n = static_cast<uint32_t>(rules.players.size());
  // Built apart from `output` and moved there at the end, so the caller's buffer is replaced as a
  // whole.
  std::vector<uint8_t> bytes;
  le::Append(bytes, kFormatVersion, 4);
  le::Append(bytes, rules.size, 2);
  le::Append(bytes, rules.levels, 1);
  le::Append(bytes, rules.terrain_seed, 4);
  le::Append(bytes, n, 1);
  for (uint32_t i = 0; i < n; ++i) {
    le::Append(bytes, i, 1);
    le::Append(bytes, rules.players[i].human, 1);
    AppendZeros(bytes, 2);
    le::Append(bytes, rules.players[i].faction_mask, 1);
  }
  le::AppendString(bytes, rules.title);
  le::Append(bytes, 1, 1);
  le::AppendString(bytes, rules.description);
  AppendZeros(bytes, 2);

  std::vector<uint8_t> teams = rules.teams;
  if (teams.empty()) {
    // Gives each player a team of his own: three players get the masks 1, 2 and 4.
    for (uint32_t i = 0; i < n; ++i) teams.push_back(static_cast<uint8_t>(1 << i));
  }
  le::Append(bytes, static_cast<uint32_t>(teams.size()), 1);
  bytes.insert(bytes.end(), teams.begin(), teams.end());
  le::Append(bytes, 0x00010000, 4);
  AppendZeros(bytes, 12);

  // All twelve colours get an entry, in order, whether or not they have rewards.
  for (const auto& artifacts : rules.obelisk_artifacts) AppendRewards(bytes, artifacts);
  for (uint32_t i = 0; i < n; ++i) le::Append(bytes, i, 3);
  AppendZeros(bytes, 4);
  AppendArtifactSet(bytes, 0xFF);
  AppendArtifactSet(bytes, 0);
  AppendZeros(bytes, 12);
  output = std::move(bytes);
  return true;
}

}  // namespace qv::random_map
