/*
 * Checks how a text with several templates is grouped by name, how one variant is chosen for a
 * map, and which edits change a sum. Most cases share one text of three templates, two of them
 * variants of the same name. TemplatesOf lists what may be picked, and MakeTemplate then takes
 * name, text, players and size and fills in one template.
 */
#include "random_map/template_library.h"

#include <gtest/gtest.h>

#include "random_map/map_settings.h"

namespace qv::random_map {
namespace {

// Without settings a blank line stays in their place, which counts in the line numbers of
// messages.
std::string Block(const std::string& name, const std::string& settings) {
  return "name " + name + "\n" + settings +
         "\nzone a start\nzone b treasure\nzone c start\nzone d start size=2\n"
         "link a b\nlink b c\nlink c d\n";
}

const std::string kText = Block("A", "players 2\nsizes small-medium") + Block("B", "") +
                          Block("A", "players 2-3\nsizes large-huge\nteams 1 2,3");

TEST(TemplateLibraryTest, ListsEachNameOnceWithItsVariants) {
  const auto infos = TemplatesOf(kText);
  ASSERT_EQ(infos.size(), 2u);
  EXPECT_EQ(infos[0].name, "A");
  EXPECT_EQ(infos[0].text, kText);
  ASSERT_EQ(infos[0].variants.size(), 2u);
  EXPECT_EQ(infos[0].variants[1].min_size, 228);
  // Indexed by player, with the team as value: 1 2,3 puts player 1 in team 0 and players 2 and 3
  // in team 1; -1 is no team.
  EXPECT_EQ(infos[0].variants[1].teams, (std::vector<int32_t>{0, 1, 1, -1, -1, -1}));
  EXPECT_EQ(infos[1].name, "B");

  // A zero leaves that question open. Three players fit some size, but not 76, for the variant
  // that takes them starts at 228.
  EXPECT_TRUE(infos[0].Fits(0, 0));
  EXPECT_TRUE(infos[0].Fits(3, 0));
  EXPECT_FALSE(infos[0].Fits(3, 76));
  EXPECT_FALSE(infos[0].Fits(4, 0));
  EXPECT_TRUE(TemplatesOf(kText + "fault").empty());

  ASSERT_EQ(BuiltInTemplates().size(), 1u);
  EXPECT_EQ(BuiltInTemplates()[0].name, kClassicTemplate);
  EXPECT_TRUE(BuiltInTemplates()[0].Fits(6, 304));
}

TEST(TemplateLibraryTest, RefusesATextThatWouldFillTheMemory) {
  std::string text;
  // Each block has about 100 bytes, the text about 1 MB. Every listed name carries the whole text,
  // so 10,000 of them would need some 10 GB.
  for (int i = 0; i < 10'000; ++i) text += Block(std::to_string(i), "");
  std::vector<Template> templates;
  EXPECT_TRUE(ParseTemplates(text, templates));
  EXPECT_TRUE(TemplatesOf(text).empty());
}

TEST(TemplateLibraryTest, ChoosesTheFirstVariantThatServesTheMap) {
  Template t;
  std::string error;
  // The first variant ends at medium, 152, so size 228 falls to the second.
  ASSERT_TRUE(MakeTemplate("A", kText, 2, 228, t, &error)) << error;
  EXPECT_EQ(t.min_size, 228);
  // The third start belongs to nobody.
  EXPECT_TRUE(t.zones[2].start);
  EXPECT_FALSE(t.zones[3].start);
  // The start left over becomes a treasure zone of tier 1 but keeps its size.
  EXPECT_EQ(t.zones[3].tier, 1);
  EXPECT_EQ(t.zones[3].size, 2);

  const struct {
    const char* name;
    std::string text;
    int32_t players;
    const char* message;
  } kCases[] = {{"A", kText, 3, "the template A is not for 3 players on this map size"},
                {"a", kText, 2, "no template a"},
                {"A", "", 2, "no template A (its file is gone?)"},
                {"A", kText + "fault", 2, "line 31: unknown: fault"}};
  for (const auto& c : kCases) {
    EXPECT_FALSE(MakeTemplate(c.name, c.text, c.players, 76, t, &error));
    EXPECT_EQ(error, c.message);
  }
  EXPECT_EQ(t.min_size, 228);  // Untouched by the failures.
}

TEST(TemplateLibraryTest, SumsTellWhatChanged) {
  EXPECT_EQ(TemplateSum(""), "811c9dc5");
  EXPECT_EQ(TemplateSum("a\r\nb\r\n"), TemplateSum("a\nb\n"));
  EXPECT_EQ(TemplateMapSum("abc"), "6033cc93");

  const std::string sum = TemplateMapSum(kText);
  std::string dressed = "# Comment\r\n\r\n  " + kText + " \t\nTEAMS 1 2";
  // Lines that begin with the word teams do not count, so other groups here and one more such line
  // at the end leave the sum alone.
  dressed.replace(dressed.find("teams 1 2,3"), 11, "Teams\t1,2 3  # and why");
  EXPECT_EQ(TemplateMapSum(dressed), sum);
  EXPECT_EQ(TemplateMapSum("\xEF\xBB\xBF" + kText), sum);
  EXPECT_NE(TemplateMapSum(kText + "teams: 1 2"), sum);
  EXPECT_NE(TemplateMapSum(kText + "link  a d"), TemplateMapSum(kText + "link a d"));
}

}  // namespace
}  // namespace qv::random_map
