// The object-specific bytes that the game reads after an object's position, model and kinds.
#pragma once

#include <cstdint>
#include <string_view>
#include <utility>
#include <vector>

namespace qv::random_map {

// A hero as a hero army carries him. The texts must outlive the call.
struct HeroRecord {
  int16_t portrait = 0;
  uint8_t hero_class = 0;
  uint8_t sex = 0;
  std::string_view name;
  std::string_view biography;
  std::vector<std::pair<int16_t, uint16_t>> army;  // Creature id and count; six stacks at most.
};

// A wandering army of one creature type; the game decides how many.
std::vector<uint8_t> CreatureArmy(int32_t creature);

// A player's starting hero.
std::vector<uint8_t> HeroArmy(uint8_t owner, const HeroRecord& hero);

// A town; a negative faction leaves the choice to the game.
std::vector<uint8_t> TownBody(int32_t faction, uint8_t owner);

// Any other adventure object, by the first two kind names of its footprint. Empty for an unknown
// type.
std::vector<uint8_t> ObjectBody(std::string_view type, std::string_view subtype);

}  // namespace qv::random_map
