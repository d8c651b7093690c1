// The rules block at the start of a map file's payload.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace qv::random_map {

// Texts in map files carry a 16-bit length.
inline constexpr size_t kMaxText = 65535;

struct PlayerSlot {
  bool human = false;
  uint8_t faction_mask = 0;  // Bit f: the player may play Faction f; 0x3F for a random one.
};

// The views must outlive the encoding.
struct ScenarioRules {
  uint16_t size = 0;   // One of kMapSizes.
  uint8_t levels = 0;  // 2 with an underground level, else 1.
  uint32_t terrain_seed = 0;
  std::span<const PlayerSlot> players;
  std::string_view title;
  std::string_view description;
  std::vector<uint8_t> teams;  // A mask of players for each team; empty: everyone alone.
  std::array<std::vector<uint16_t>, 12> obelisk_artifacts;  // Reward ids by obelisk colour.
};

// Replaces `output` with the encoded block. False, and `output` untouched, when a field is out of
// range.
bool EncodeScenarioRules(const ScenarioRules& rules, std::vector<uint8_t>& output);

}  // namespace qv::random_map
