// What the generator knows of the game's adventure objects. Loaded once, then read-only and
// shared by any number of generations.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "game_data/resources.h"
#include "random_map/footprint.h"
#include "random_map/heroes.h"

namespace qv::random_map {

class Catalog {
 public:
  using Footprints = std::vector<const Footprint*>;

  Catalog() = default;
  // The lists point into the catalogue's own footprints.
  Catalog(const Catalog&) = delete;
  Catalog& operator=(const Catalog&) = delete;

  // `exe` holds the bytes of the game's executable; without them heroes have no portraits. After
  // false the catalogue is not to be used. A second load adds to what it holds.
  bool Load(const Resources& res, const std::vector<uint8_t>& exe, std::string* error);
  bool Load(const std::string& game_dir, std::string* error);

  // By model name in any letter case; null when the game has no such model.
  const Footprint* Find(std::string_view model) const;

  // The pieces of a decoration group such as "trees.autumn.".
  const Footprints& Decor(std::string_view group) const;

  // The obstacles for a terrain, 1 to 8.
  const Footprints& Obstacles(int terrain) const { return obstacles_[terrain]; }

  // The one-cell cave wall pieces of number n, 1 to 12.
  const Footprints& CaveWalls(int n) const { return cave_walls_[n]; }

  const std::vector<HeroChoice>& Heroes(int faction) const { return heroes_[faction]; }

  // The ids of the artifacts of a level: "Minor", "Major" or "Relic".
  const std::vector<uint16_t>& Artifacts(std::string_view level) const;

 private:
  void ReadFootprints(const Resources& res);
  void ListScenery();

  std::map<std::string, std::vector<uint16_t>, std::less<>> artifacts_;
  std::map<std::string, Footprints, std::less<>> decor_;
  std::map<std::string, Footprint, std::less<>> footprints_;  // By lower-case model name.
  std::array<Footprints, 9> obstacles_;
  std::array<Footprints, 13> cave_walls_;
  std::array<std::vector<HeroChoice>, kFactionCount> heroes_;
};

// Reads a whole regular file. `out` stays as it was when the file cannot be opened.
bool ReadFile(const std::string& path, std::vector<uint8_t>& out);

}  // namespace qv::random_map
