// Templates, the files in which players lay out the zones of their maps.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace qv::random_map {

struct TemplateZone {
  std::string id;
  bool start = false;   // Start zones belong to players 1, 2, ... in their order.
  int32_t tier = 1;     // 0 start, 1 treasure, 2 rich treasure.
  double size = 1.0;    // Area against the other zones', 0.25 to 4.
  bool town = false;    // Holds a neutral town.
  bool placed = false;  // Has a fixed position x, y from the map's middle, each -0.4 to 0.4.
  double x = 0;
  double y = 0;
  bool polar = false;  // Has a fixed position around the middle.
  double r = 0;        // 0 to 0.4.
  double turn = 0;     // Part of a full circle.
};

struct TemplateLink {
  int32_t a = 0;  // Indices into Template::zones.
  int32_t b = 0;
  int32_t guard = -1;  // -1 by the zones' riches, 0 none, 1 weak to 4 deadly.
};

// Whom a template is for.
struct TemplateUse {
  int32_t min_players = 2;
  int32_t max_players = 6;
  int32_t min_size = 76;
  int32_t max_size = 304;
  std::vector<int32_t> teams;  // Empty, or a group for each of six players, -1 for none.

  // 0 matches any.
  bool Fits(int32_t players, int32_t size) const {
    return (players == 0 || (min_players <= players && players <= max_players)) &&
           (size == 0 || (min_size <= size && size <= max_size));
  }
};

// The zone layout of a map. Templates of one name are variants for other players or sizes.
struct Template : TemplateUse {
  std::string name;
  std::vector<TemplateZone> zones;
  std::vector<TemplateLink> links;
};

// Reads a template file. At the first fault it returns false with a message that names the line;
// `out` then holds the templates before it.
bool ParseTemplates(std::string_view text, std::vector<Template>& out,
                    std::string* error = nullptr);

}  // namespace qv::random_map
