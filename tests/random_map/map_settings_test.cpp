/*
 * Checks that a map file carries the settings it was made from. DescribeSetup turns settings into
 * one sentence of text, the file holds that text beside the rules, and ReadSetup puts both
 * together again. The tests follow this circle with full, default and empty settings, and up to a
 * second map that equals the first byte for byte. The rest hand the reader foreign texts and cut
 * or altered files, where it must either take what is there or refuse and leave the result
 * untouched.
 */
#include "random_map/map_settings.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "game_data/resources.h"
#include "random_map/catalog.h"
#include "random_map/container.h"
#include "random_map/generator.h"
#include "random_map/synthetic_catalog.h"
#include "random_map/template_library.h"
#include "random_map/templates_shipped.h"

namespace qv::random_map {
namespace {

using Bytes = std::vector<uint8_t>;

class SettingsText : public testing::Test {
 protected:
  // The start of a map file as the generator writes it; the reader needs no more.
  static Bytes FileOf(const MapSetup& setup, std::string_view description) {
    // The rules only refer to the slots, so this vector has to live until the encoding is done,
    // and it is handed over after the loop because growing it may move its elements.
    std::vector<PlayerSlot> slots;
    ScenarioRules rules{.size = static_cast<uint16_t>(setup.size)};
    for (const PlayerSetup& player : setup.players) {
      // The slot holds a bit mask of allowed factions: no choice (-1) allows all six with 0x3F,
      // and faction 3 gives 1 << 3 = 8.
      slots.push_back(
          {true, static_cast<uint8_t>(player.faction < 0 ? 0x3F : 1 << player.faction)});
    }
    rules.levels = setup.underground ? 2 : 1;
    rules.players = slots;
    rules.title = setup.title;
    rules.description = description;
    // Each mask is a team with one bit for each player: 0b0101 is players 0 and 2, 0b1010 is
    // players 1 and 3. They are the same for any setup, so the teams read back match only when the
    // setup is divided like FourPlayers.
    rules.teams = {0b0101, 0b1010};
    Bytes payload, file;
    EXPECT_TRUE(EncodeScenarioRules(rules, payload) && PackScenario(payload, file));
    return file;
  }

  // Holds values at the edges: the largest 32-bit seed, a player with neither faction nor hero,
  // and hero 99, which the catalog does not have. Humans and computers alternate, so a shifted
  // player list shows up.
  static MapSetup FourPlayers() {
    MapSetup setup;
    setup.seed = 4294967295;
    setup.size = 228;
    setup.title = "Two against two";
    setup.players = {{.human = true, .faction = kLife, .hero = 2, .team = 0},
                     {.human = false, .faction = kMight, .hero = 0, .team = 1},
                     {.human = true, .faction = -1, .hero = -1, .team = 0},
                     {.human = false, .faction = kChaos, .hero = 99, .team = 1}};
    return setup;
  }

  const Catalog* const catalog = &SyntheticCatalog();
};

TEST_F(SettingsText, GivesBackEverythingThatItHolds) {
  MapSetup setup = FourPlayers();
  setup.underground = true;
  setup.monsters = 3;
  setup.water = 2;
  setup.obelisks = false;
  setup.treasures = 4;
  setup.random_humans = setup.random_computers = true;
  setup.random_size = setup.random_underground = true;
  setup.template_name = "Two rings";
  setup.template_text = "name Two rings";

  // Neither the size nor the title is in this text; they come back from the file's rules.
  // Computers are counted from 1, so indexes 1 and 3 are written as "2,4". The template is given
  // by name and sum only.
  const std::string text = DescribeSetup(*catalog, setup);
  EXPECT_EQ(text,
            "Random map, seed 4294967295, 4 players, underground, random monsters, islands, "
            "no obelisks, treasures 4, random humans, random computers, random size, "
            "random underground, computers 2,4, template Two rings #" +
                TemplateMapSum(setup.template_text) + ", generator 3. Starting heroes: red " +
                catalog->Heroes(kLife)[2].name + ", blue " + catalog->Heroes(kMight)[0].name +
                ", green random, orange random.");

  MapSetup read;
  ASSERT_TRUE(ReadSetup(*catalog, FileOf(setup, text), read));
  EXPECT_EQ(read.seed, setup.seed);
  EXPECT_EQ(read.size, setup.size);
  EXPECT_EQ(read.title, setup.title);
  EXPECT_TRUE(read.underground);
  EXPECT_EQ(read.monsters, 3);
  EXPECT_EQ(read.water, 2);
  EXPECT_FALSE(read.obelisks);
  EXPECT_EQ(read.treasures, 4);
  EXPECT_TRUE(read.random_humans && read.random_computers);
  EXPECT_TRUE(read.random_size && read.random_underground);
  EXPECT_EQ(read.template_name, "Two rings");
  EXPECT_EQ(read.template_text, "");
  EXPECT_EQ(read.template_sum, TemplateMapSum(setup.template_text));
  EXPECT_EQ(read.generator_version, 3);
  ASSERT_EQ(read.players.size(), 4u);
  // Hero 99 was written as "random", which reads back as no choice.
  setup.players[3].hero = -1;  // There was no such hero.
  for (size_t i = 0; i < 4; ++i) {
    EXPECT_EQ(read.players[i].human, setup.players[i].human) << i;
    EXPECT_EQ(read.players[i].faction, setup.players[i].faction) << i;
    EXPECT_EQ(read.players[i].hero, setup.players[i].hero) << i;
    EXPECT_EQ(read.players[i].team, setup.players[i].team) << i;
  }
}

TEST_F(SettingsText, LeavesOutWhatIsUsual) {
  MapSetup setup;
  setup.players = {{.human = true}, {.human = true}};
  setup.template_name = kClassicTemplate;
  const std::string text = DescribeSetup(*catalog, setup);
  EXPECT_EQ(
      text,
      "Random map, seed 0, 2 players, generator 3. Starting heroes: red random, blue random.");
  // The target is filled with other settings first, two of its players being computers. Reading
  // must put the usual values over them, not merely leave fields alone that the text does not
  // mention.
  setup = FourPlayers();
  ASSERT_TRUE(ReadSetup(*catalog, FileOf(setup, text), setup));
  EXPECT_EQ(setup.monsters, 1);
  EXPECT_EQ(setup.water, 1);
  EXPECT_TRUE(setup.obelisks);
  EXPECT_EQ(setup.template_name, "");
  for (const PlayerSetup& player : setup.players) EXPECT_TRUE(player.human);
}

// With nobody to list, the frame of the sentence stays whole, down to the full stop after the
// empty list of heroes.
TEST_F(SettingsText, KeepsItsFormWithoutPlayers) {
  EXPECT_EQ(DescribeSetup(*catalog, MapSetup{}),
            "Random map, seed 0, 0 players, generator 3. Starting heroes: .");
}

TEST_F(SettingsText, OfAMapMakesTheSameMapAgain) {
  MapSetup setup = FourPlayers();
  setup.size = 76;
  setup.monsters = setup.water = 3;
  setup.treasures = 2;
  setup.random_computers = setup.random_underground = true;
  setup.template_name = "Crossroads";
  setup.template_text = kTemplateExample;
  GeneratedMap first, second;
  std::string error;
  ASSERT_TRUE(GenerateMap(*catalog, setup, first, &error, nullptr)) << error;

  // Only what the first file holds goes into the second run, apart from the template's text. Any
  // setting that is lost or changed on the way through the text makes the two files differ.
  MapSetup read;
  ASSERT_TRUE(ReadSetup(*catalog, first.file, read));
  EXPECT_EQ(read.template_sum, TemplateMapSum(setup.template_text));
  read.template_text = setup.template_text;  // Maps do not hold it.
  ASSERT_TRUE(GenerateMap(*catalog, read, second, &error, nullptr)) << error;
  EXPECT_EQ(second.file, first.file);
}

// What a text of some other version, or from another hand, comes to: only the fields named count.
TEST_F(SettingsText, ReadsOtherTextsAsFarAsTheyGo) {
  struct Case {
    // The fields after the text are what must be read from it. In humans, 'h' and 'c' stand for a
    // human and a computer, one letter for each of the four players.
    const char* text;
    uint32_t seed;
    int version;
    int treasures;
    const char* humans;
    const char* template_name = "";
    const char* template_sum = "";
  };
  // A seed is read up to ten digits, so 12345678901 gives 1234567890. Treasures are held between 0
  // and 4. In a list of computers each digit is a player: "24" means players 2 and 4, and 0 and 9
  // are passed over. The first " #" parts the template's name from its sum, so "A #b #c" gives "A"
  // and "b #c". Settings end at the first full stop, which is why "And 2" and the treasures after
  // the heroes do not count.
  const Case cases[] = {
      {"seed 7", 7, 0, 0, "hhhh"},
      {"seed 12345678901", 1234567890, 0, 0, "hhhh"},
      {"seed 1, treasures 7, generator 3.", 1, 3, 4, "hhhh"},
      {"seed 1, treasures -2, generator 2.", 1, 2, 0, "hhhh"},
      {"seed 1, computers 0,9,3,1. And 2", 1, 0, 0, "chch"},
      {"seed 1, computers 24", 1, 0, 0, "hchc"},
      {"seed 1, template A #b #c, generator 4.", 1, 4, 0, "hhhh", "A", "b #c"},
      {"seed 1, template A.B", 1, 0, 0, "hhhh", "A"},
      {"seed 1. Starting heroes: x, treasures 3", 1, 0, 0, "hhhh"},
  };
  for (const Case& c : cases) {
    MapSetup setup;
    // The file is made for two humans and two computers, but the text alone decides who is human;
    // without a list of computers everybody is.
    ASSERT_TRUE(ReadSetup(*catalog, FileOf(FourPlayers(), c.text), setup)) << c.text;
    std::string humans;
    for (const PlayerSetup& player : setup.players) humans += player.human ? 'h' : 'c';
    EXPECT_EQ(setup.seed, c.seed) << c.text;
    EXPECT_EQ(setup.generator_version, c.version) << c.text;
    EXPECT_EQ(setup.treasures, c.treasures) << c.text;
    EXPECT_EQ(humans, c.humans) << c.text;
    EXPECT_EQ(setup.template_name, c.template_name) << c.text;
    EXPECT_EQ(setup.template_sum, c.template_sum) << c.text;
  }
}

TEST_F(SettingsText, OfACutMapGivesTheTeamsThatAreLeft) {
  const Bytes whole = FileOf(FourPlayers(), "seed 1");
  Bytes payload, cut;
  // The compressed payload follows a head of 15 bytes.
  ASSERT_TRUE(Gunzip(whole.data() + 15, whole.size() - 15, payload));
  const Bytes teams = {2, 0b0101, 0b1010};
  const auto at = std::search(payload.begin(), payload.end(), teams.begin(), teams.end());
  // Keeps the number of teams and the first mask but drops the second mask. The payload is then
  // packed anew, so the compression is intact and only the data inside ends early. Players 0 and 2
  // keep team 0; the others have none.
  payload.resize(at - payload.begin() + 2);
  ASSERT_TRUE(PackScenario(payload, cut));
  MapSetup setup;
  ASSERT_TRUE(ReadSetup(*catalog, cut, setup));
  const int32_t kTeams[] = {0, -1, 0, -1};
  for (size_t i = 0; i < 4; ++i) EXPECT_EQ(setup.players[i].team, kTeams[i]) << i;
}

TEST_F(SettingsText, RefusesWhatIsNoGeneratedMap) {
  MapSetup setup;
  // A marker: none of the refusals below may change the seed or add players.
  setup.seed = 5;
  for (const char* text : {"", "seed", "seed x1", "A map of my own"}) {
    EXPECT_FALSE(ReadSetup(*catalog, FileOf(FourPlayers(), text), setup)) << text;
  }

  const Bytes file = FileOf(FourPlayers(), "seed 1");
  // Every shorter piece of the file, the empty one included, is refused, because here the
  // compressed data itself breaks off. A payload that ends early inside an intact file, as in the
  // test above, is still read.
  for (size_t size = 0; size < file.size(); ++size) {
    EXPECT_FALSE(ReadSetup(*catalog, std::span(file).first(size), setup)) << size;
  }
  Bytes other = file;
  // This byte lies in the head, so a sound payload is not enough for the file to be accepted.
  other[3] = 'c';
  EXPECT_FALSE(ReadSetup(*catalog, other, setup));
  EXPECT_EQ(setup.seed, 5u);
  EXPECT_TRUE(setup.players.empty());
}

}  // namespace
}  // namespace qv::random_map
