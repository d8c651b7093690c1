/*
 * Checks the writing of map files. A sample map is encoded into a payload, then packed with a
 * header and gzip, and a reader written separately looks for faults in the result. From the same
 * sample, one field at a time is spoiled to see that the writer refuses it and leaves the output
 * alone. The sample's rules look at its own list of players, so the two have to stay together.
 */
#include "random_map/container.h"

#include <gtest/gtest.h>

#include <functional>

#include "game_data/resources.h"
#include "random_map/bodies.h"
#include "random_map/map_reader.h"

namespace qv::random_map {
namespace {

using Bytes = std::vector<uint8_t>;

// Tiles and heights are given for all levels in one array, and the counts must match exactly: two
// levels need 5928 tiles and 6234 heights.
constexpr size_t kTilesPerLevel = 2964;  // Of a map of size 76.
constexpr size_t kHeightsPerLevel = 3117;

constexpr char kDescription[] =
    "Random map, seed 4021, 3 players, underground, strong monsters, no water, random size, "
    "computers 2,3, generator 3. Starting heroes: red random, blue random, green random.";

// A map that uses every field and every sort of object once.
struct Sample {
  // The rules refer to `players` rather than copy it, so a changed slot shows at once, but a
  // changed length must be assigned again. A copied sample would still look at the players of the
  // first. The teams are bit masks: 0b101 joins players 0 and 2.
  Sample() {
    rules.size = 76;
    rules.levels = 2;
    rules.terrain_seed = 0x01020304;
    rules.players = players;
    rules.title = "A map";
    rules.description = kDescription;
    rules.teams = {0b101, 0b010};
    rules.obelisk_artifacts[4] = {7, 300};

    constexpr std::pair<const char*, const char*> kTypes[] = {
        {"school", "library"},
        {"school", "war_college"},
        {"treasure", ""},
        {"shipyard", ""},
        {"mine", "gold"},
        {"random_monster", ""},
        {"random_creature_dwelling", ""},
        {"random_temple", ""},
        {"random_shrine", ""},
        {"random_teacher", ""},
    };
    for (const auto& [type, subtype] : kTypes) {
      Add(ObjectBody(type, subtype)).kind = {{{1, type}, {2, subtype}, {}}};
    }
    // Player 0 has a town of a set faction and the others random ones, marked by -1. The armies
    // hold 0, 4 and 8 stacks, so an empty one is covered too.
    for (uint8_t player = 0; player < 3; ++player) {
      const bool random = player != 0;
      Add(TownBody(random ? -1 : 4, player)).kind = {
          {{95, random ? "random_town" : "town"}, {}, {}}};
      HeroRecord hero{
          .portrait = -1, .hero_class = 3, .sex = 1, .name = "Ann", .biography = "Born."};
      for (int16_t stack = 0; stack < 4 * player; ++stack) hero.army.push_back({stack, 20});
      Add(HeroArmy(player, hero)).army = true;
    }
    Add(CreatureArmy(38)).army = true;
    // The army just added goes to the lower level, so both levels hold objects.
    objects.back().level = 1;

    tiles[5].terrain_transitions = {{.terrain = 3, .subtype = 1, .mask = 0x1234, .mask_set = 2}};
    tiles[6].road_transitions = {{.road = 3, .mask = 0x4321, .mask_set = 1}, {}};
  }

  // The number of objects so far is the column, which gives each a place of its own. The returned
  // reference lasts until the next call, as the vector may move its contents when it grows.
  MapObject& Add(Bytes body) {
    MapObject object{.row = 37, .column = static_cast<int32_t>(objects.size()), .model = "model"};
    object.body = std::move(body);
    return objects.emplace_back(std::move(object));
  }

  // Packing runs only if encoding succeeded, so a refused map does not touch `file`.
  bool Pack(Bytes& file) const {
    Bytes payload;
    return EncodeScenario(rules, objects, tiles, heights, payload) && PackScenario(payload, file);
  }

  std::vector<PlayerSlot> players = {{true, 0x3F}, {true, 0x10}, {false, 0x01}};
  ScenarioRules rules;
  std::vector<MapObject> objects;
  std::vector<Tile> tiles{2 * kTilesPerLevel, Tile{.terrain = 1, .visibility = 0x00080000}};
  // Parentheses make this a count of zero bytes; braces would take the number for a single
  // element.
  Bytes heights = Bytes(2 * kHeightsPerLevel);
};

TEST(MapFile, CanBeReadByAnIndependentReader) {
  Bytes file;
  ASSERT_TRUE(Sample().Pack(file));
  EXPECT_EQ(MapFaults(file), "");

  // The reader does look: it notices a single wrong byte.
  Bytes payload;
  // Fifteen bytes of header come before the gzip data.
  ASSERT_TRUE(Gunzip(file.data() + 15, file.size() - 15, payload));
  for (size_t at : {size_t{6}, size_t{12}, size_t{70}, payload.size() / 20, payload.size() - 1}) {
    Bytes damaged = payload;
    // The damaged payload is packed anew, so its gzip checksum is right and the fault has to be
    // found in the map itself.
    damaged[at] ^= 0x55;
    ASSERT_TRUE(PackScenario(damaged, file));
    EXPECT_NE(MapFaults(file), "") << at;
  }
}

TEST(MapFile, NamesNoSystemInItsGzipHeader) {
  Bytes file;
  ASSERT_TRUE(PackScenario({}, file));
  // Ten letters and five further bytes, then the ten of the gzip header. Its time is zero and its
  // system byte fixed, so these bytes do not depend on when or where a map is written.
  const Bytes head = {'Q', 'V', 'C',  'A',  'M', 'P', 'A', 'I', 'G', 'N', 0x16, 0, 0,
                      0,   0,   0x1F, 0x8B, 8,   0,   0,   0,   0,   0,   2,    10};
  EXPECT_EQ(Bytes(file.begin(), file.begin() + 25), head);
}

TEST(MapFile, RefusesWhatTheFormatCannotHold) {
  // One more than a 16-bit length can express; 65535 is tested below as the longest that passes.
  const std::string long_text(65536, 'x');
  // Most values lie just past a limit: size 76 has columns 0 to 75, two levels are 0 and 1, and
  // the six factions fill the mask 0x3F, so 0x40 is a seventh. Terrain 9 is allowed by itself but
  // not with subtype 1.
  const std::pair<const char*, std::function<void(Sample&)>> faults[] = {
      {"size", [](Sample& s) { s.rules.size = 77; }},
      {"levels", [](Sample& s) { s.rules.levels = 3; }},
      {"one player", [](Sample& s) { s.players.resize(1), s.rules.players = s.players; }},
      {"seven players",
       [](Sample& s) {
         s.players.resize(7, {true, 1}), s.rules.players = s.players;
       }},
      {"no faction", [](Sample& s) { s.players[1].faction_mask = 0; }},
      {"seventh faction", [](Sample& s) { s.players[1].faction_mask = 0x40; }},
      {"title", [&](Sample& s) { s.rules.title = long_text; }},
      {"description", [&](Sample& s) { s.rules.description = long_text; }},
      {"row", [](Sample& s) { s.objects[3].row = -1; }},
      {"column", [](Sample& s) { s.objects[3].column = 76; }},
      {"level", [](Sample& s) { s.objects[3].level = 2; }},
      {"body", [](Sample& s) { s.objects[3].body.clear(); }},
      {"no model", [](Sample& s) { s.objects[3].model = ""; }},
      {"kind", [&](Sample& s) { s.objects[3].kind[2].name = long_text; }},
      {"a tile missing", [](Sample& s) { s.tiles.pop_back(); }},
      {"heights of one level", [](Sample& s) { s.heights.resize(kHeightsPerLevel); }},
      {"terrain", [](Sample& s) { s.tiles[9].terrain = 19; }},
      {"subtype of a river", [](Sample& s) { s.tiles[9].terrain = 9, s.tiles[9].subtype = 1; }},
      {"road", [](Sample& s) { s.tiles[9].road = 4; }},
      {"rock", [](Sample& s) { s.tiles[9].rock = 3; }},
      {"rock transition", [](Sample& s) { s.tiles[9].rock_transition = 2; }},
      {"visibility", [](Sample& s) { s.tiles[9].visibility = 0x000C0000; }},
      {"transitions", [](Sample& s) { s.tiles[9].terrain_transitions.resize(13); }},
      {"road transitions", [](Sample& s) { s.tiles[9].road_transitions.resize(13); }},
  };
  for (const auto& [name, spoil] : faults) {
    // A fresh sample each time, so that one fault cannot hide behind another.
    Sample sample;
    spoil(sample);
    Bytes file = {1, 2, 3};
    EXPECT_FALSE(sample.Pack(file)) << name;
    EXPECT_EQ(file, (Bytes{1, 2, 3})) << name;
  }
}

TEST(MapFile, HoldsTheLongestTexts) {
  const std::string text(65535, 'x');
  Sample sample;
  sample.rules.title = sample.rules.description = text;
  Bytes file;
  EXPECT_TRUE(sample.Pack(file));
}

TEST(RulesBlock, PutsEveryoneInATeamOfHisOwnByDefault) {
  const PlayerSlot players[] = {{true, 0x3F}, {true, 0x3F}};
  ScenarioRules rules{.size = 76, .levels = 1, .players = players};
  Bytes block;
  ASSERT_TRUE(EncodeScenarioRules(rules, block));
  ASSERT_EQ(block.size(), 200u);
  // The number of teams, then one mask for each: player 0 is bit 0 and player 1 is bit 1.
  EXPECT_EQ(Bytes(block.begin() + 29, block.begin() + 32), (Bytes{2, 0b01, 0b10}));
}

}  // namespace
}  // namespace qv::random_map
