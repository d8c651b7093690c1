// The independent reader is only worth its time when it notices faults.
#include "random_map/map_reader.h"

#include <gtest/gtest.h>

#include <functional>

#include "random_map/bodies.h"
#include "random_map/container.h"

namespace qv::random_map {
namespace {

// Two players' towns and heroes on an open plain, and a mine between them.
struct Plain {
  // The faults below reach into this order: town, hero, town, hero, mine. So objects[2] is the
  // second player's town and objects.back() is the mine. The towns stand in rows 20 and 50 and
  // their heroes eight rows further on.
  Plain() {
    for (uint8_t player = 0; player < 2; ++player) {
      const int32_t row = 20 + 30 * player;
      objects.push_back({.row = row,
                         .column = 37,
                         .model = "castle.Random Town",
                         .kind = {{{72, "random_town"}, {0, "left"}, {}}},
                         .body = TownBody(-1, player)});
      objects.push_back(
          {.row = row + 8, .column = 37, .army = true, .body = HeroArmy(player, HeroRecord())});
    }
    objects.push_back({.row = 40,
                       .column = 30,
                       .model = "mine.Gold",
                       .kind = {{{44, "mine"}, {}, {}}},
                       .body = ObjectBody("mine", "")});
  }

  // Takes the same way as a real map, encoding and packing it before the reader sees the file.
  // Passing the game's folder turns on the checks of footprints and ways, which several of the
  // faults need.
  std::string Faults() const {
    const PlayerSlot players[] = {{true, 0x3F}, {true, 0x3F}};
    const ScenarioRules rules{.size = 76,
                              .levels = 1,
                              .players = players,
                              .description =
                                  "Random map, seed 1, 2 players, generator 3. "
                                  "Starting heroes: red random, blue random."};
    std::vector<uint8_t> payload;
    std::vector<uint8_t> file;
    EXPECT_TRUE(EncodeScenario(rules, objects, tiles, std::vector<uint8_t>(3117), payload) &&
                PackScenario(payload, file));
    return MapFaults(file, SYNTHETIC_GAME);
  }

  // Gives a whole row of the diamond another ground.
  void SetRow(int32_t row, const Tile& tile) {
    // Tiles lie row after row without gaps, so a row starts after the widths of all rows before
    // it: row 2 starts at 2 + 4 = 6.
    size_t first = 0;
    for (int32_t r = 0; r < row; ++r) first += Width(r);
    std::fill_n(tiles.begin() + static_cast<ptrdiff_t>(first), Width(row), tile);
  }
  // Rows grow by two cells up to the middle and shrink again: rows 0, 37, 38 and 75 have 2, 76, 76
  // and 2 cells. Together that makes the 2964 tiles below.
  static size_t Width(int32_t row) { return 2 * static_cast<size_t>(std::min(row, 75 - row)) + 2; }

  std::vector<MapObject> objects;
  std::vector<Tile> tiles{2964, Tile{.terrain = 1, .visibility = 0x00080000}};
};

TEST(MapReader, NoticesEachFault) {
  EXPECT_EQ(Plain().Faults(), "");
  // Each text is a part of the message that the change beside it must bring about. Rock across row
  // 38 cuts the town in row 50 off from the one in row 20. Row 1 is only 4 cells wide, so the mine
  // at column 30 is off the map, whereas column 75 is the last of the 76 in row 38, where the mine
  // itself fits but its footprint does not.
  const std::pair<const char*, std::function<void(Plain&)>> faults[] = {
      {"Random Town at (0, 50, 37) cannot be reached",
       [](Plain& map) { map.SetRow(38, {.terrain = 8, .rock = 1, .visibility = 0x00080000}); }},
      {"stands in the water", [](Plain& map) { map.SetRow(22, {.visibility = 0x00080000}); }},
      {"share the cell (0, 21, 38)",
       [](Plain& map) {
         map.objects.back().row = 21;
         map.objects.back().column = 38;
       }},
      {"is off the map", [](Plain& map) { map.objects.back().row = 1; }},
      {"reaches off the map",
       [](Plain& map) { map.objects.back().column = 75, map.objects.back().row = 38; }},
      {"the game has no mine.Tin", [](Plain& map) { map.objects.back().model = "mine.Tin"; }},
      {"has the kinds", [](Plain& map) { map.objects.back().kind[1].name = "tin"; }},
      {"the players' towns belong to [0]",
       [](Plain& map) { map.objects[2].body = TownBody(-1, 6); }},
  };
  for (const auto& [fault, spoil] : faults) {
    // A fresh map for each case keeps one fault from hiding or causing the next.
    Plain map;
    spoil(map);
    const std::string found = map.Faults();
    // The text is searched for, not compared, since one change may bring further messages with it.
    EXPECT_NE(found.find(fault), std::string::npos) << fault << "\n" << found;
  }
}

}  // namespace
}  // namespace qv::random_map
