// What the stages of the generator keep and hand on to each other.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "random_map/generator/grid.h"

namespace qv::random_map {

struct Footprint;

inline constexpr int32_t kNoOwner = 6;  // The player number of an object that nobody owns.

struct Kind {
  uint16_t id = 0;
  std::string name;
};

struct Object {
  int32_t r = 0, c = 0, lv = 0;  // The anchor cell.
  bool army = false;
  bool removed = false;  // Left out of the map file.
  std::string model;
  std::array<Kind, 3> kind;
  std::vector<uint8_t> body;
};

// A connection of two zones.
struct Link {
  std::array<int32_t, 2> zones{};
  std::array<Cell, 2> ends{};  // Where it meets each zone's open ground.
  Cells corridor;              // The cells dug for it; none for a tunnel.
  Cell guard = kNoCell;        // Where its guard stands.
  int32_t strength = -1;       // 0: no guard; above 0: its level; below 0: by the zones' riches.
};

// A move that is not a step to a neighbour: through a tunnel.
struct Jump {
  Cell to;
  bool guarded;
};

// An object that its zone's paths lead to.
struct Item {
  Cells entries;
  int32_t guard;   // Level of the monster that guards it, 0 for none.
  int32_t object;  // Index into Generator::objects.
};

struct Roamer {
  Cell cell;
  int32_t level;
};

struct Islet {
  int32_t zone;
  Cell centre;
};

struct ZonePath {
  int32_t zone;
  Cells cells;
};

// Footprints of the catalogue to choose from. Choices index into it, so its order counts.
using Pool = std::vector<const Footprint*>;
using Models = std::vector<std::string_view>;

}  // namespace qv::random_map
