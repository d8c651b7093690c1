/*
 * Checks map generation from the settings a player leaves open to the finished file.
 * ResolvePlayers is tried alone first: it turns random marks into fixed sizes and players,
 * depending on nothing but the seed and the bounds passed in. GenerateMap then gets spoiled,
 * cancelled and valid settings, and the tests look at both its error text and what it has done to
 * the map passed in. The last test closes the circle by reading the settings back out of the
 * generated file.
 */
#include "random_map/generator.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "random_map/map_settings.h"
#include "random_map/synthetic_catalog.h"

namespace qv::random_map {
namespace {

// Humans come first and computers after them, because resize appends default players, which are
// not human: Players(2, 1) gives human, human, computer. Tests that index into the list depend on
// this order.
std::vector<PlayerSetup> Players(int humans, int computers) {
  std::vector<PlayerSetup> players(humans, PlayerSetup{.human = true});
  players.resize(humans + computers);
  return players;
}

int Humans(const MapSetup& setup) {
  return static_cast<int>(std::count_if(setup.players.begin(), setup.players.end(),
                                        [](const PlayerSetup& player) { return player.human; }));
}

TEST(GeneratorTest, SettlesWhatIsLeftToChanceByTheSeedAlone) {
  const struct {
    uint32_t seed;
    int32_t size;
    bool underground;
    int humans, players;
  } kCases[] = {
      {0, 152, true, 2, 5}, {1, 228, true, 1, 4}, {2, 76, false, 2, 3}, {3, 228, false, 4, 6}};
  // The expected values are pinned results of the random draws. Changing the number or order of
  // draws in ResolvePlayers changes them, and with them what a known seed yields.
  for (const auto& c : kCases) {
    MapSetup setup{.seed = c.seed, .players = Players(1, 1)};
    setup.random_size = setup.random_underground = true;
    setup.random_humans = setup.random_computers = true;
    const MapSetup settled = ResolvePlayers(setup, 76, 304);
    EXPECT_EQ(settled.size, c.size) << c.seed;
    EXPECT_EQ(settled.underground, c.underground) << c.seed;
    EXPECT_EQ(Humans(settled), c.humans) << c.seed;
    EXPECT_EQ(settled.players.size(), static_cast<size_t>(c.players)) << c.seed;
    // However many humans are drawn, the first player stays human.
    EXPECT_TRUE(settled.players.front().human) << c.seed;
    // With equal bounds there is one size left to draw, so every seed must give 152.
    EXPECT_EQ(ResolvePlayers(setup, 152, 152).size, 152);
  }
}

TEST(GeneratorTest, KeepsThePlayersWhoseNumberIsFixed) {
  // The two computers are fixed while the number of humans is drawn, and seed 2 raises the humans
  // from two to four. The new humans go in behind the old ones, so the computer at index 3 moves
  // to index 5 with its faction 4 and team 1, and index 3 becomes a default human with faction -1.
  MapSetup setup{.seed = 2, .players = Players(2, 2)};
  setup.players[0] = {.human = true, .faction = 3, .hero = 1, .team = 1};
  setup.players[2].team = 3;
  setup.players[3] = {.faction = 4, .team = 1};
  setup.random_humans = true;
  const MapSetup settled = ResolvePlayers(setup, 76, 304);
  ASSERT_EQ(settled.players.size(), 6u);
  EXPECT_EQ(Humans(settled), 4);
  EXPECT_EQ(settled.players[0].hero, 1);
  EXPECT_EQ(settled.players[3].faction, -1);
  EXPECT_EQ(settled.players[5].faction, 4);
  EXPECT_EQ(settled.players[5].team, 1);
}

TEST(GeneratorTest, RefusesSettingsWithAReasonAndLeavesTheResultAlone) {
  const struct {
    const char* reason;
    void (*spoil)(MapSetup& setup);
  } kCases[] = {
      {"unknown map size", [](MapSetup& s) { s.size = 100; }},
      {"2 to 6 players", [](MapSetup& s) { s.players = Players(1, 0); }},
      {"2 to 6 players", [](MapSetup& s) { s.players = Players(7, 0); }},
      {"2 to 6 players",
       [](MapSetup& s) {
         // Six fixed computers leave no room for a human within the limit of six, so drawing the
         // humans cannot rescue this setup.
         s.players = Players(0, 6);
         s.random_humans = true;
       }},
      {"2 to 6 players",
       [](MapSetup& s) {
         s.players = Players(9, 0);
         s.random_computers = true;
       }},
      {"unknown faction",
       [](MapSetup& s) {
         // Both players are computers here as well, so the expected reason also pins the order of
         // the checks: the faction is looked at before the need for a human.
         s.players = Players(0, 2);
         s.players[1].faction = 6;
       }},
      {"at least one player must be human", [](MapSetup& s) { s.players = Players(0, 2); }},
      // The first player's own team has the number of the second one's.
      {"all players are in one team", [](MapSetup& s) { s.players[1].team = 0; }},
      {"no template Gone (its file is gone?)", [](MapSetup& s) { s.template_name = "Gone"; }},
  };
  for (const auto& c : kCases) {
    MapSetup setup{.players = Players(1, 1)};
    c.spoil(setup);
    // The title is a marker: refused settings must leave the caller's map as it was.
    GeneratedMap map{.title = "before"};
    std::string error;
    EXPECT_FALSE(GenerateMap(SyntheticCatalog(), setup, map, &error, nullptr));
    EXPECT_EQ(error, c.reason);
    EXPECT_EQ(map.title, "before");
    // A caller may pass no place for the reason and still gets the refusal.
    EXPECT_FALSE(GenerateMap(SyntheticCatalog(), setup, map, nullptr, nullptr));
  }
}

TEST(GeneratorTest, StopsWhenCancelled) {
  const MapSetup setup{.seed = 4, .players = Players(1, 1)};
  // The flag is set before the call, so the generator has to notice it before its first attempt.
  // Unlike refused settings, a cancelled run has already given the map its title, but attempts
  // stay 0 and the log stays empty.
  const std::atomic<bool> cancel = true;
  GeneratedMap map;
  std::string error;
  EXPECT_FALSE(GenerateMap(SyntheticCatalog(), setup, map, &error, &cancel));
  EXPECT_EQ(error, "cancelled");
  EXPECT_EQ(map.title, "_Random_Map_4");
  EXPECT_EQ(map.attempts, 0);
  EXPECT_TRUE(map.log.empty());
}

// Serves two players on small and huge maps only.
constexpr char kGappyTemplate[] = R"(
name Gap
players 2
sizes small
zone a start x=-0.2 y=0
zone b start x=0.2 y=0
zone c treasure x=0 y=0.3
link a c open
link b c

name Gap
players 3
sizes medium-large
zone a start
zone b start
zone c start
link a b
link b c
)";

TEST(GeneratorTest, DrawsARandomSizeThatTheTemplateHasForThesePlayers) {
  // The block for two players lists only small maps, while medium to large ones belong to the
  // block for three. Whatever the seed, the draw must therefore end at 76.
  for (uint32_t seed = 0; seed < 4; ++seed) {
    MapSetup setup{.seed = seed, .players = Players(1, 1), .water = 0};
    setup.random_size = true;
    setup.template_name = "Gap";
    setup.template_text = kGappyTemplate;
    GeneratedMap map;
    std::string error;
    // Player 1 can walk into the middle past no guard at all, because the template says so.
    ASSERT_TRUE(GenerateMap(SyntheticCatalog(), setup, map, &error, nullptr)) << error;
    MapSetup written;
    ASSERT_TRUE(ReadSetup(SyntheticCatalog(), map.file, written));
    EXPECT_EQ(written.size, 76);
  }
}

}  // namespace
}  // namespace qv::random_map
