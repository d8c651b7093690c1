// The random map generator as the rest of the program calls it.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace qv::random_map {

class Catalog;
struct MapSetup;
struct PlayerSetup;

struct GeneratedMap {
  std::vector<uint8_t> file;  // The complete map file.
  std::string title;
  int32_t objects = 0;           // Map objects in the file.
  int32_t zones = 0;             // Zones of the attempt that succeeded.
  int32_t attempts = 0;          // Attempts made, the successful one included.
  std::vector<std::string> log;  // The attempts' log lines, and one line for each rejected attempt.
};

// Makes the map that the settings ask for, a pure function of the catalogue and the settings. Up
// to ten attempts with seeds of their own are made until one passes the generator's checks; a map
// with a zone that nobody can get to, or a player far behind the others, is taken only when all ten
// have failed.
// False leaves a sentence for the player in `*error`; both pointers may be null. Another thread may
// set `*cancel` at any time to end the work with "cancelled".
bool GenerateMap(const Catalog& catalog, const MapSetup& asked, GeneratedMap& out,
                 std::string* error, const std::atomic<bool>* cancel);

// The error with which GenerateMap would turn the settings down before it begins; else empty.
std::string Refusal(const MapSetup& asked);

// The settings' own title, or one made of the seed.
std::string TitleOf(const MapSetup& setup);

// How many players of each kind a seed can give.
struct PlayerCounts {
  int32_t min_humans, max_humans, min_computers, max_computers;
};
PlayerCounts CountsOf(const MapSetup& setup);

// The settings with the size, the underground level and the numbers of players settled where they
// are left to chance. The size is drawn among the map sizes from `min_size` to `max_size`.
MapSetup ResolvePlayers(const MapSetup& in, int32_t min_size, int32_t max_size);

// The team that player `i` plays in: players without a team form one numbered like themselves.
int32_t TeamOf(const std::vector<PlayerSetup>& players, size_t i);
bool OneTeam(const std::vector<PlayerSetup>& players);

}  // namespace qv::random_map
