// The footprints of object models: which cells a model covers and blocks, and from which it is
// entered.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace qv::random_map {

// On a map x runs along rows and y along columns: cell (x, y) lies at row r + x, column c + y.
struct Footprint {
  std::string model;  // In the archive's letter case, as "mine.Crystal"; set by the catalogue.
  int w = 0;
  int h = 0;
  std::vector<uint8_t> blocked;  // 1 where cell (x, y) blocks, at y * w + x.
  int blocked_count = 0;
  std::vector<std::pair<int, int>> entry;  // Sorted; may lie one cell outside the grid.
  std::array<std::string, 3> kind;
  std::array<uint16_t, 3> kind_ids{};
};

// Reads an object resource of the game. After false `fp` is to be discarded.
bool ParseFootprint(const std::vector<uint8_t>& d, Footprint& fp);

// The models that the generator places by name, as the game's archives spell them. Every one must
// be in the game's data.
extern const std::array<std::string_view, 181> kModels;

}  // namespace qv::random_map
