/*
 * Installs made-up archives into a guest's game folder, runs the loader and checks which pictures,
 * fonts and tables it offers. The made layers differ in width, so a width tells which layer was
 * picked. Several tests leave out or shrink one resource and check what disappears with it and
 * what remains. The last test needs no guest, as hero statistics and class titles are computed
 * from the class number alone.
 */
#include "game_folder.h"

namespace qv {
namespace {

using namespace recomp::test;
using random_map::HeroArt;
using GameArtTest = GameFolderTest;

constexpr char kDialog[] = "layers.dialog.new_game_options.qvd";
constexpr char kButtons[] = "layers.button.large.qvd";

TEST_F(GameArtTest, ComesInTheBackground) {
  MadeLayer background = Solid("Background", 800, 600);
  // Row 70 now begins one column later than the parchment, whose left edge is column 30.
  background.runs[70].first = 31;  // the parchment's first pixel
  Install(
      {FontOf(16),
       FontOf(18),
       FontOf(20),
       FontOf(36),
       {kDialog, Sheet({background})},
       {kButtons, Sheet({Solid("pressed", 3, 1), Solid("released", 4, 1)})},
       {"layers.adventure.1280.qvd", Sheet({Solid("top", 7, 1), Solid("right_border", 8, 1)})}});
  // Installing starts nothing. The first call of DialogArt, made by WaitUntil, has to set off the
  // loading.
  EXPECT_EQ(GameDataState(), LoadState::kNotStarted);
  ASSERT_TRUE(WaitUntil(DialogArt));
  const GameDialogArt& art = *DialogArt();
  EXPECT_EQ(std::tuple(art.dialog->w, art.parchment->w, art.parchment->h),
            std::tuple(800, 390, 480));
  // Column 30 of row 70 is the one clear pixel inside the parchment, and there it is (0, 0).
  EXPECT_EQ(std::ranges::count(art.parchment->argb, 0u), 1);
  EXPECT_EQ(art.parchment->At(0, 0), 0u);
  // Up is the released layer of width 4, down the pressed one of width 3.
  EXPECT_EQ(std::tuple(art.button_up->w, art.button_down->w), std::tuple(4, 3));
  EXPECT_EQ(std::tuple(AdventureTopStrip()->w, AdventureRightBorder()->w), std::tuple(7, 8));
  for (int size = 0; size < 40; ++size) {
    // Size 18 is installed as well, but is not among the sizes offered.
    EXPECT_EQ(GameFont(size) != nullptr, size == 16 || size == 20 || size == 36) << size;
  }
  // The dialog's art may be there before the catalogue, so the heroes are asked for after
  // everything is read.
  ASSERT_EQ(Load(), LoadState::kAllRead);
  EXPECT_EQ(GameCatalog().Heroes(0)[0].portrait, SyntheticCatalog().Heroes(0)[0].portrait);
}

TEST_F(GameArtTest, HalfAButtonOrAnotherDialogIsNotOffered) {
  // At 1024 by 768 the background has room for the parchment but is not the dialog of 800 by 600.
  // One button picture without the other is dropped.
  Install({FontOf(16),
           FontOf(20),
           {kDialog, Sheet({Solid("background", 1024, 768)})},
           {kButtons, Sheet({Solid("pressed", 3, 1)})}});
  Load();
  EXPECT_TRUE(DialogArt()->parchment);
  EXPECT_FALSE(DialogArt()->dialog || DialogArt()->button_down || AdventureTopStrip());
}

TEST_F(GameArtTest, NorButtonsWithoutTheirFontOrTooSmallAParchment) {
  // The parchment takes columns 30 to 419, so the background must be 420 wide and 419 is one
  // short. Both button layers are there, but font 20 is not.
  Install({FontOf(16),
           FontOf(22),
           {kDialog, Sheet({Solid("background", 419, 600)})},
           {kButtons, Sheet({Solid("pressed", 3, 1), Solid("released", 3, 1)})}});
  Load();
  EXPECT_FALSE(DialogArt()->parchment || DialogArt()->button_up);
}

TEST_F(GameArtTest, WithoutTheTextFontThereIsNone) {
  // Font 16 is required: without it the load fails, and font 20 is withheld although it was
  // installed.
  Install({FontOf(20)});
  ASSERT_EQ(Load(), LoadState::kFailed);
  EXPECT_EQ(GameDataError(), "no font.prose.16.qvd");
  EXPECT_FALSE(DialogArt() || GameFont(16) || GameFont(20));
}

TEST_F(GameArtTest, StaysWhenTheCatalogueFails) {
  // The text font is there and the catalogue is not, so the load fails after the art has been
  // taken.
  Install({FontOf(16)}, false);
  ASSERT_EQ(Load(), LoadState::kFailed);
  EXPECT_TRUE(DialogArt() && GameFont(16));
}

TEST_F(GameArtTest, HeroesHaveTheirTablesAndPictures) {
  // Names differ in case and rows repeat on purpose, to fix which one counts. The creature table
  // has a row before its heading and an empty one between its creatures.
  Install({FontOf(16),
           {"table.skills.qvd",
            Table({{"Life_Basic", "old"}, {"life_basic", "Life Magic"}, {"tactics_basic"}})},
           {"table.creatures.qvd", Table({{"Level"},
                                          {"", "High", "Plural Name", "Level", "Speed"},
                                          {"Wolf", " 7x", "wolves", "-2"},
                                          {},
                                          {"WOLF", "1"}})},
           {"layers.portraits.death.82.qvd",
            Sheet({Solid("key", 1, 1), Solid("The Name", 2, 1), {"flat", 3, 0}})},
           {"layers.icons.skills.combat.52.qvd",
            Sheet({Solid("toughness", 3, 1), Solid("archery", 4, 1)})},
           {"layers.icons.morale.34.qvd", Sheet({Solid("0 luck", 5, 1)})}});
  Load();
  const HeroArt& art = GameHeroArt();
  // The later of two "life_basic" rows wins. A row without a title falls back to its key,
  // capitalized, and an empty key gives an empty name.
  EXPECT_EQ(art.SkillName("life") + art.SkillName("tactics") + art.SkillName(""),
            "Life MagicTactics");
  // Here the first row of a name stays. " 7x" reads as 7, and a missing cell or column as 0.
  const HeroArt::Creature& wolf = *art.FindCreature("wOlf");
  EXPECT_EQ(std::tuple(wolf.plural, wolf.high, wolf.level, wolf.speed, wolf.growth),
            std::tuple("wolves", 7, -2, 0, 0));
  // The key is tried before the name, both without regard to case. "flat" has no height, so the
  // name's picture of width 2 takes its place.
  EXPECT_EQ(art.Portrait(2, "KEY", "the name")->w, 1);
  EXPECT_EQ(art.Portrait(2, "flat", "the name")->w, 2);
  // The widths add up: 3 + 4 + 5. The mood's layer is called "0 luck" but is asked for as "luck".
  EXPECT_EQ(art.SkillIcon("toughness")->w + art.SkillIcon("archery")->w + art.MoodIcon("luck")->w,
            12);
  EXPECT_FALSE(art.Portrait(6, "key", "") || art.Portrait(-1, "key", "") ||
               art.SkillIcon("magic") || art.CreatureIcon("wolf") || art.FindCreature("imp"));
}

TEST(HeroArtTest, StatisticsFollowFromTheClassesSkills) {
  // Melee attack, spell points and defense, for the classes -1 to 11.
  const int expected[][3] = {{10, 10, 10}, {10, 10, 10}, {10, 20, 10}, {10, 10, 10}, {10, 20, 10},
                             {10, 10, 10}, {10, 20, 10}, {10, 10, 10}, {10, 20, 10}, {10, 10, 15},
                             {10, 20, 10}, {15, 10, 15}, {10, 10, 10}};
  // Starts one before the first class, and the table ends one after the last, so both ends are
  // covered.
  int hero_class = -1;
  for (const auto& [attack, spells, defense] : expected) {
    // Defense fills two places. Class 10 is the table's last row but one, with 15 for attack and
    // for both of these.
    EXPECT_EQ(HeroArt::Stats(hero_class),
              (std::array{attack, 10, spells, defense, defense, 100, 16, 6, 24}));
    EXPECT_EQ(HeroArt::ClassTitle(hero_class).empty(), hero_class < 0 || hero_class > 10);
    ++hero_class;
  }
  // 11 and 6 are the first numbers past the end, and give empty lists.
  EXPECT_TRUE(HeroArt::ClassSkills(11).empty() && HeroArt::Army(6).empty());
}

}  // namespace
}  // namespace qv
