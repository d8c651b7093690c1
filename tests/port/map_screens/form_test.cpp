/*
 * Loads small setups into a Form, steps its settings as a player would and compares the rows and
 * teams that result. Rows are written as letters and teams as digits, so a case reads as a before
 * and an after, such as "HHHHcc" with 2 players becoming "HH". The rules checked are that one
 * human stays, that the players do not all share one team, and that a template pulls the settings
 * into its range. A last test covers the translation of the generator's error sentences.
 */
#include "port/map_screens/form.h"

#include <gtest/gtest.h>

#include "port/map_screens/reason.h"
#include "random_map/generator.h"
#include "test_look.h"

namespace qv::random_map {
namespace {

// A letter for each row: Human or computer.
Form FormOf(const std::string& rows, bool random_humans = false, bool random_computers = false) {
  // Load may change the rows it is given: "Hc" with random computers comes out as "Hccccc".
  MapSetup setup{.random_humans = random_humans, .random_computers = random_computers};
  for (const char row : rows) setup.players.push_back({.human = row == 'H'});
  Form form;
  form.Load(setup);
  return form;
}

// The reverse of FormOf, read after the form has applied its rules.
std::string Rows(const Form& form) {
  std::string rows;
  for (const PlayerSetup& player : form.setup().players) rows += player.human ? 'H' : 'c';
  return rows;
}

// A digit for each row. One that shares no team shows its own index: "002" means that rows 0 and 1
// are together and row 2 is alone.
std::string Teams(const Form& form) {
  std::string teams;
  for (int i = 0; i < form.rows(); ++i) teams += std::to_string(TeamOf(form.setup().players, i));
  return teams;
}

TEST(FormTest, ANewMapLeavesAllToChanceButOneHuman) {
  Form form = FormOf("HHc");
  // The argument becomes the seed. With the computers left to chance, the five computer rows stand
  // for the most that may come.
  form.ResetSetup(7);
  const MapSetup& setup = form.setup();
  EXPECT_EQ(Rows(form), "Hccccc");
  EXPECT_TRUE(setup.random_computers && setup.random_size && setup.random_underground);
  EXPECT_FALSE(setup.random_humans);
  EXPECT_EQ(std::tuple(setup.seed, setup.water, setup.monsters), std::tuple(7u, 3, 3));
}

// When rows go, computers go before humans: "HHHHcc" cut to 2 loses both computers and then two
// humans. Added rows are computers, and humans are sorted to the front, so "cH" grown to 5 is
// "Hcccc". Without a human the first row becomes one: "cc" turns into "Hc".
TEST(FormTest, ComputersGoFirstAndHumansComeFirst) {
  const struct {
    const char* before;
    int want;
    const char* after;
  } cases[] = {{"HHHHcc", 2, "HH"},
               {"H", 2, "Hc"},
               {"HcccHc", 3, "HHc"},
               {"cH", 5, "Hcccc"},
               {"cc", 2, "Hc"}};
  for (const auto& c : cases) {
    Form form = FormOf(c.before);
    form.SetPlayers(c.want);
    EXPECT_EQ(Rows(form), c.after);
  }
}

TEST(FormTest, TheRowsAndCountsAreWhatSeedsCanGive) {
  const struct {
    const char* stored;
    bool random_humans, random_computers;
    const char* rows;
  } cases[] = {{"cHc", false, false, "cHc"},   {"Hc", false, true, "Hccccc"},
               {"cHH", false, true, "HHcccc"}, {"HH", true, false, "HHHHHH"},
               {"Hcc", true, false, "HHHHcc"}, {"cccccc", true, false, "Hccccc"},
               {"HHcc", true, true, "Hc"}};
  // A random side is widened to its largest count beside the fixed one: "Hcc" with random humans
  // gives "HHHHcc", since two computers leave four places. With both random the form falls back to
  // "Hc".
  for (const auto& c : cases) {
    Form form = FormOf(c.stored, c.random_humans, c.random_computers);
    EXPECT_EQ(Rows(form), c.rows);
    // Least and most humans, then least and most computers. The minima start at 6 and the maxima
    // at 0, so the first seed replaces them.
    std::array<int, 4> seen = {6, 0, 6, 0};
    for (uint32_t seed = 0; seed < 400; ++seed) {
      form.SetSeed(seed);
      const auto players = ResolvePlayers(form.setup(), 76, 304).players;
      const int h = static_cast<int>(std::ranges::count(players, true, &PlayerSetup::human));
      const int k = static_cast<int>(players.size()) - h;
      seen = {std::min(seen[0], h), std::max(seen[1], h), std::min(seen[2], k),
              std::max(seen[3], k)};
    }
    const PlayerCounts r = CountsOf(form.setup());
    // Equality works both ways: CountsOf may neither promise a count that no seed gave nor leave
    // out one that came up.
    EXPECT_EQ((std::array{r.min_humans, r.max_humans, r.min_computers, r.max_computers}), seen)
        << c.rows;
  }
}

TEST(FormTest, TheLastHumanStays) {
  Form form = FormOf("Hcc");
  // Row 0 is the one human and is refused. Once row 2 is human, row 0 may change; && keeps that
  // order.
  EXPECT_FALSE(form.ToggleWho(0));
  EXPECT_TRUE(form.ToggleWho(2) && form.ToggleWho(0));
  EXPECT_EQ(Rows(form), "ccH");
}

TEST(FormTest, TeamsNeverAllJoin) {
  Form form = FormOf("Hcc");
  form.StepTeam(1, -1);
  EXPECT_EQ(Teams(form), "002");
  // Team 0 would hold all three rows, so row 2 comes to team 1 instead.
  form.StepTeam(2, 1);
  EXPECT_EQ(Teams(form), "001");
  // The remaining rows 0 and 1 shared team 0, which would now be everybody, so they are parted.
  form.SetPlayers(2);
  EXPECT_EQ(Teams(form), "01");

  form = FormOf("Hcc");
  // The same with row 0 as the one that moves.
  form.StepTeam(0, 1);
  form.SetPlayers(2);
  EXPECT_EQ(Teams(form), "01");
}

TEST(FormTest, FactionsAndHeroesGoRoundThroughRandom) {
  Form form = FormOf("Hc");
  const Catalog* const catalog = &SyntheticCatalog();
  // No hero can be chosen while the faction is random, nor, two steps on, without a catalog.
  EXPECT_FALSE(form.StepHero(0, 1, catalog));
  // One step back from random leads to the last faction, and the same step for the hero to that
  // faction's last hero.
  form.StepFaction(0, -1);
  EXPECT_FALSE(form.StepHero(0, 1, nullptr));
  EXPECT_TRUE(form.StepHero(0, -1, catalog));
  EXPECT_EQ(form.HeroOf(0, catalog), &catalog->Heroes(kMight).back());
  // One step on from the last faction is random again, and the hero goes with it, because he
  // belonged to that faction.
  form.StepFaction(0, 1);
  EXPECT_EQ(form.setup().players[0].faction, -1);
  EXPECT_EQ(form.setup().players[0].hero, -1);
}

TEST(FormTest, ATemplateMovesTheSettingsToItsNearestVariant) {
  // Each variant has a range of players, a range of sizes and its teams: two players at 76, or
  // three to four at 228 to 304.
  const TemplateInfo info = {"T", "text", {{2, 2, 76, 76, {}}, {3, 4, 228, 304, {0, 1, 0}}}};
  Form form;
  form.ResetSetup(0);
  form.ChooseTemplate(info);
  // Six rows are nearer to the second variant, so they shrink to its four. Teams {0, 1, 0} put
  // rows 0 and 2 together, and row 3, which has none, stands alone: "0103".
  EXPECT_EQ(Rows(form), "Hccc");
  EXPECT_EQ(Teams(form), "0103");
  EXPECT_TRUE(form.setup().random_size && !form.random_players());

  // Four rows still fit the second variant, so the size gives way and moves up to 228, where that
  // range begins.
  form.ChooseSize(0);
  form.ChooseTemplate(info);
  EXPECT_EQ(form.setup().size, 228);
  EXPECT_EQ(form.rows(), 4);

  form.ChooseRandomPlayers();
  form.ChooseTemplate(BuiltInTemplates()[0]);
  EXPECT_TRUE(form.random_players());
  EXPECT_EQ(form.setup().template_name + form.setup().template_text, "");
}

TEST(FormTest, ATemplatesTeamsNeverAllJoin) {
  // -1 is no team. Two players would both fall into team 0 here, which is why "Hc" must come out
  // as "01".
  const TemplateInfo two_on_two = {"T", "text", {{2, 4, 76, 304, {0, 0, 1, 1, -1, -1}}}};
  const std::pair<const char*, const char*> cases[] = {
      {"Hc", "01"}, {"Hcc", "001"}, {"HHcc", "0011"}};
  for (const auto& [rows, teams] : cases) {
    Form form = FormOf(rows);
    form.ChooseTemplate(two_on_two);
    EXPECT_EQ(Teams(form), teams);
  }
}

TEST(FormTest, AStoredMapTakesTheTemplatesPresentTextAndAKnownSize) {
  Form form;
  form.SetTemplates({{"T", "old", {}}});
  form.ChooseSize(2);
  // 100 is no size the form offers, so it is not taken over. The stored setup has just the
  // template's name; the text comes from the list given before.
  form.Load({.size = 100, .players = {{}, {}}, .template_name = "T"});
  EXPECT_EQ(form.setup().size, 228);
  EXPECT_EQ(form.setup().template_text, "old");
  form.SetTemplates({{"T", "new", {}}});
  EXPECT_EQ(form.setup().template_text, "new");
}

TEST(ReasonTest, TranslatesSentencesAroundATemplatesName) {
  Locale de;
  de.Set("de");
  // The expected sentences are put together from the locale's own texts, so the test checks how
  // they are split and joined, not their wording.
  const auto text = [&](const char* english) { return de.Text(english).bytes; };
  const std::pair<const char*, std::string> cases[] = {
      {"the template Duel is not for 5 players on this map size",
       text("the template") + " Duell " + text("is not for") + " 5 " +
           text("players on this map size")},
      {"no template Duel (its file is gone?)",
       text("no template") + " Duell (" + text("its file is gone?") + ")"},
      {"no template Mine", text("no template") + " Mine"},
      {"cancelled", "abgebrochen"},
      {"the template players on this map size", "the template players on this map size"}};
  // The last case has the first and last phrase but not the middle one, and so stays as it is.
  for (const auto& [error, reason] : cases) EXPECT_EQ(Reason(de, error).bytes, reason);
}

}  // namespace
}  // namespace qv::random_map
