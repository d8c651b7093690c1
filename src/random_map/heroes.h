// The heroes whom players can start with, as the game's data and its executable list them.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "random_map/map_settings.h"

namespace qv::random_map {

// The keywords by which the game's data name the factions.
inline constexpr std::string_view kFactionNames[kFactionCount] = {"life",  "order",  "death",
                                                                  "chaos", "nature", "might"};

// A hero whom a player can start with.
struct HeroChoice {
  std::string keyword;
  std::string name;
  std::string biography;
  int faction = -1;
  int16_t portrait = -1;  // -1 when the game's executable does not list the hero.
  uint8_t hero_class = 255;
  uint8_t sex = 255;  // 0 female, 1 male, 255 neither.
};

// The heroes' keywords and factions in the order of their portraits, from the bytes of the game's
// executable; empty when the table cannot be found.
std::vector<std::pair<std::string, int>> ExePortraits(const std::vector<uint8_t>& exe);

// The heroes of the game's hero table whom players can start with, by faction and name. `portraits`
// is what ExePortraits gave; where it knows a hero it also decides his faction. They join
// the given `heroes`.
std::array<std::vector<HeroChoice>, kFactionCount> ReadHeroes(
    const std::vector<std::vector<std::string>>& table,
    const std::vector<std::pair<std::string, int>>& portraits,
    std::array<std::vector<HeroChoice>, kFactionCount> heroes = {});

}  // namespace qv::random_map
