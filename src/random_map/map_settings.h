// The settings of a random map, and how a map file keeps them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace qv::random_map {

class Catalog;

// The game's factions, in the order that its data files and maps number them.
enum Faction : uint32_t { kLife, kOrder, kDeath, kChaos, kNature, kMight, kFactionCount };

inline constexpr int32_t kMapSizes[] = {76, 152, 228, 304};
inline constexpr int32_t kMinPlayers = 2, kMaxPlayers = 6;

constexpr bool IsMapSize(int32_t size) {
  return std::ranges::count(kMapSizes, size) > 0;
}

// Raised whenever the same settings would give another map than before.
inline constexpr int32_t kGeneratorVersion = 3;

// Names the generator's own zone layout, which needs no template text.
inline constexpr std::string_view kClassicTemplate = "Classic";

struct PlayerSetup {
  bool human = false;
  int32_t faction = -1;  // A Faction, or -1 for a random one.
  int32_t hero = -1;     // Index into Catalog::Heroes of the faction, or -1: the game picks.
  int32_t team = -1;     // Allies share a number; negative stands for the player's own index.
};

// Everything that decides a random map: with the game's data it fully names one.
struct MapSetup {
  uint32_t seed = 0;
  int32_t size = 76;                 // One of kMapSizes.
  std::vector<PlayerSetup> players;  // 2 to 6 of them, in player order.
  bool underground = false;
  int32_t monsters = 1;  // 0 weak, 1 normal, 2 strong, 3 random.
  int32_t water = 1;     // 0 none, 1 normal, 2 islands, 3 random.
  bool obelisks = true;
  bool random_humans = false;
  bool random_computers = false;
  bool random_size = false;
  bool random_underground = false;
  int32_t treasures = 0;      // Sets of coloured obelisks that reward artifacts, 0 to 4.
  std::string title;          // Empty: named after the seed.
  std::string template_name;  // Empty or kClassicTemplate: the generator's own layout.
  std::string template_text;  // The whole file that holds the template.
  int32_t generator_version = kGeneratorVersion;
  std::string template_sum;  // TemplateMapSum of a stored map's template; else empty.
  int32_t code_page = 0;     // In which the map names its template; 0 leaves the name as it is.
};

// The description of a generated map: one line of English that ReadSetup reads back.
std::string DescribeSetup(const Catalog& catalog, const MapSetup& setup);

// Reads the settings back from a whole map file. False when it is not a generated map; `setup`
// then stays as it was. The template's text is not stored in maps.
bool ReadSetup(const Catalog& catalog, std::span<const uint8_t> file, MapSetup& setup);

}  // namespace qv::random_map
