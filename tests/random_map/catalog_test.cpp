/*
 * Checks what the catalog makes of a small synthetic game: models found by name, scenery grouped
 * by prefix or terrain, heroes by faction and artifacts by level. Most tests read one catalog that
 * they share and may not change. Those about loading make their own, so that a second or failed
 * load leaves the shared one as it was. Reading files from disk, on which archives depend, is
 * tested at the end.
 */
#include "random_map/catalog.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "random_map/synthetic_catalog.h"

namespace qv::random_map {
namespace {

// Keeps the order of the list, so the comparisons below check the sorting along with the contents.
std::vector<std::string> Models(const Catalog::Footprints& list) {
  std::vector<std::string> models;
  for (const Footprint* fp : list) models.push_back(fp->model);
  return models;
}

class CatalogTest : public testing::Test {
 protected:
  const Catalog* const catalog = &SyntheticCatalog();
};

TEST_F(CatalogTest, FindsModelsInAnyCaseAndSpellsThemAsTheGameDoes) {
  for (const char* name : {"mine.Crystal", "MINE.CRYSTAL", "mine.crystal"}) {
    const Footprint* mine = catalog->Find(name);
    ASSERT_NE(mine, nullptr);
    EXPECT_EQ(mine->model, "mine.Crystal");
    EXPECT_EQ(mine->w, 2);
    EXPECT_EQ(mine->h, 3);
    EXPECT_EQ(mine->kind[0], "mine");
    EXPECT_EQ(mine->entry, (std::vector<std::pair<int, int>>{{2, 1}}));
  }
  // Names are looked up without the file extension.
  EXPECT_EQ(catalog->Find("mine.Crystal.qvd"), nullptr);
}

TEST_F(CatalogTest, GroupsScenery) {
  // A group is the whole prefix up to its last dot: "shrubs.snow." leaves out the "snow tufts",
  // and "shrubs." alone does not gather the groups below it.
  EXPECT_EQ(Models(catalog->Decor("shrubs.snow.")),
            (std::vector<std::string>{"Shrubs.Snow.First", "Shrubs.Snow.Second"}));
  EXPECT_EQ(Models(catalog->Decor("shrubs.snow tufts.")),
            (std::vector<std::string>{"Shrubs.Snow Tufts.First", "Shrubs.Snow Tufts.Second"}));
  EXPECT_TRUE(catalog->Decor("shrubs.").empty());
  // The third is stored as another name of the first.
  EXPECT_EQ(Models(catalog->Decor("shrubs.vines.")),
            (std::vector<std::string>{"Shrubs.Vines.First", "Shrubs.Vines.Second",
                                      "Shrubs.Vines.Third"}));

  // Byte order of the names. The newer archive's spelling counts; scenery that is too large or has
  // a way through is no obstacle.
  EXPECT_EQ(Models(catalog->Obstacles(1)),
            (std::vector<std::string>{"Rocks.Grass.Broad", "Rocks.Grass.Long", "Rocks.Grass.Low",
                                      "Rocks.Grass.Small", "Trees.Grass.Broad", "Trees.Grass.Long",
                                      "Trees.Grass.Low", "Trees.Grass.Small", "Trees.Pine.Broad",
                                      "Trees.Pine.Long", "Trees.Pine.Low", "Trees.Pine.SMALL"}));
  // Left out of the obstacles, the arch and the massif can still be found by name. The massif
  // blocks all 4096 cells of its 64 by 64.
  EXPECT_NE(catalog->Find("rocks.grass.arch"), nullptr);
  EXPECT_EQ(catalog->Find("mountains.rough.massif")->blocked_count, 64 * 64);

  EXPECT_TRUE(catalog->CaveWalls(0).empty());
  // Several models may serve one number, here 3 and 3b. A number without walls gives an empty
  // list.
  EXPECT_EQ(Models(catalog->CaveWalls(3)),
            (std::vector<std::string>{"internal.walls.cavern.3", "internal.walls.cavern.3b"}));
  EXPECT_EQ(catalog->CaveWalls(12).size(), 1u);
}

TEST_F(CatalogTest, ListsHeroesByFactionAndName) {
  std::vector<std::string> names;
  for (const HeroChoice& hero : catalog->Heroes(kNature)) names.push_back(hero.name);
  // The executable counts Lockbane, a thief, among nature's heroes.
  EXPECT_EQ(names, (std::vector<std::string>{"Lockbane", "Mossbeard", "Nettleby", "Oakhollow",
                                             "Pinecrest"}));
  const HeroChoice& edwin = catalog->Heroes(kLife)[0];
  EXPECT_EQ(edwin.keyword, "edwin");
  EXPECT_EQ(edwin.portrait, 0);
  EXPECT_EQ(edwin.hero_class, 0);
  EXPECT_EQ(edwin.sex, 1);
  // The text keeps the game's single-byte encoding: \xe9 is one byte, not UTF-8.
  EXPECT_EQ(edwin.biography, "Edwin is seen at every caf\xe9.");
  EXPECT_EQ(catalog->Heroes(kNature)[4].portrait, -1);  // Not in the executable.
}

TEST_F(CatalogTest, ListsArtifactsByLevelWithoutTheHiddenOnes) {
  std::vector<uint16_t> all;
  for (const char* level : {"Item", "Treasure", "Minor", "Major", "Relic"}) {
    const auto& ids = catalog->Artifacts(level);
    all.insert(all.end(), ids.begin(), ids.end());
  }
  std::sort(all.begin(), all.end());
  // Ids 0 to 175 without three hidden ones. As the levels are joined before the comparison, an id
  // in two levels would fail it just as a missing one would.
  std::vector<uint16_t> expected(176);
  std::iota(expected.begin(), expected.end(), 0);
  for (const int id : {124, 150, 166}) std::erase(expected, id);
  EXPECT_EQ(all, expected);
  EXPECT_EQ(catalog->Artifacts("Relic")[0], 7);
  // Unlike models, levels are looked up by exact case, and an unknown level gives an empty list.
  EXPECT_TRUE(catalog->Artifacts("relic").empty());
}

TEST_F(CatalogTest, ASecondLoadAddsToTheFirst) {
  Catalog twice;
  ASSERT_TRUE(twice.Load(SYNTHETIC_GAME, nullptr) && twice.Load(SYNTHETIC_GAME, nullptr));
  // Entries are not merged: both loads leave theirs, so every count doubles. Heroes are sorted
  // anew, with equal names side by side.
  EXPECT_EQ(twice.Artifacts("Relic").size(), 2 * catalog->Artifacts("Relic").size());
  ASSERT_EQ(twice.Heroes(kNature).size(), 2 * catalog->Heroes(kNature).size());
  EXPECT_TRUE(std::ranges::is_sorted(twice.Heroes(kNature), {}, &HeroChoice::name));
}

TEST(CatalogLoadTest, SaysWhatTheGameLacks) {
  Catalog catalog;
  std::string error;
  // A folder without archives fails before any data is read. Empty resources get further and fail
  // at the first thing that is missing, which the message names.
  EXPECT_FALSE(catalog.Load(std::string("/nowhere"), &error));
  EXPECT_EQ(error, "no game archives in /nowhere/data/");
  EXPECT_FALSE(catalog.Load(Resources(), {}, &error));
  EXPECT_EQ(error, "the game's data have no movement modifiers.Tunnel_Down");
}

TEST(ReadFileTest, ReadsRegularFilesOnly) {
  std::vector<uint8_t> bytes = {1};
  EXPECT_FALSE(ReadFile(SYNTHETIC_GAME "/Data", bytes));
  EXPECT_FALSE(ReadFile(SYNTHETIC_GAME "/missing", bytes));
  // A failed read leaves the buffer as it was, while the successful one below replaces it: 0x400
  // bytes, not one more.
  EXPECT_EQ(bytes, std::vector<uint8_t>{1});
  ASSERT_TRUE(ReadFile(SYNTHETIC_GAME "/varnholt.exe", bytes));
  EXPECT_EQ(bytes.size(), 0x400u);
  EXPECT_EQ(bytes[0], 'M');
}

}  // namespace
}  // namespace qv::random_map
