/*
 * Feeds short template texts to ParseTemplates and compares either the message or the fields that
 * come out. Faults of a single line carry that line's number, while faults of a whole template
 * show up when the next name or the end of the text closes it, and carry the line where it began.
 * Fault and Parse wrap the call for these two kinds of test. Many texts build on kStart, which is
 * unfinished on purpose: its zone b has no link until a test adds one.
 */
#include "random_map/template.h"

#include <gtest/gtest.h>

#include "random_map/templates_shipped.h"

namespace qv::random_map {
namespace {

// Three zones in a row; a line under test comes after them, on line 6.
constexpr std::string_view kStart =
    "name Test\n"
    "zone a start\n"
    "zone b start\n"
    "zone t treasure\n"
    "link a t\n";

// Gives the message, or an empty string if the text parses.
std::string Fault(const std::string& text) {
  std::vector<Template> templates;
  std::string error;
  return ParseTemplates(text, templates, &error) ? "" : error;
}

// Gives the last template of the text. After a failure with nothing parsed it gives a default one,
// so that the test can go on to its other checks instead of reading from an empty vector.
Template Parse(const std::string& text) {
  std::vector<Template> templates;
  std::string error;
  EXPECT_TRUE(ParseTemplates(text, templates, &error)) << error;
  return templates.empty() ? Template() : templates.back();
}

TEST(TemplateParserTest, NamesTheFaultAndItsLine) {
  // Some cases guard against careless number reading: the 20-digit player count must be out of
  // range rather than wrap around, and 1e308/1e-308 has two finite parts but an infinite quotient.
  // Others show that zone names keep their case, as B is not b, and that a link counts in both
  // directions, as t a repeats a t.
  const struct {
    const char* line;
    const char* message;
  } kCases[] = {
      {"hello", "unknown: hello"},
      {"Zone:a start", "unknown: Zone:a"},
      {"players 2 - 4", "players: a number or a range, as 2-4"},
      {"players 2,3", "players: a number or a range, as 2-4"},
      {"players 2-3-4", "players: a number or a range, as 2-4"},
      {"players 1-4", "players: 2 to 6"},
      {"players 4-3", "players: 2 to 6"},
      {"players 2-99999999999999999999", "players: 2 to 6"},
      {"sizes", "sizes: a size or a range, as small-large"},
      {"sizes large-small", "sizes: small, medium, large or huge, or a range of them"},
      {"size tiny", "sizes: small, medium, large or huge, or a range of them"},
      {"zone c", "zone <name> start|treasure [rich] [size=N] [town] [x=N y=N]"},
      {"zone a treasure", "zone a twice"},
      {"zone c Heap", "a zone is start or treasure, not Heap"},
      {"zone c treasure Poor", "unknown: Poor"},
      {"zone c treasure Colour=1", "unknown: Colour=1"},
      {"zone c treasure size=1km", "unknown: size=1km"},
      {"zone c treasure size=", "unknown: size="},
      {"zone c treasure turn=3/0", "unknown: turn=3/0"},
      {"zone c treasure turn=/8", "unknown: turn=/8"},
      {"zone c treasure turn=1/2/3", "unknown: turn=1/2/3"},
      {"zone c treasure turn=nan", "unknown: turn=nan"},
      {"zone c treasure turn=inf", "unknown: turn=inf"},
      {"zone c treasure turn=0x1p3", "unknown: turn=0x1p3"},
      {"zone c treasure turn=1e308/1e-308", "unknown: turn=1e308/1e-308"},
      {"zone c treasure size=0.2", "size: 0.25 to 4"},
      {"zone c treasure x=0.41 y=0", "x: -0.4 to 0.4"},
      {"zone c treasure x=0 y=-0.41", "y: -0.4 to 0.4"},
      {"zone c treasure r=-0.1 turn=0", "r: 0 to 0.4"},
      {"zone c treasure x=0", "x and y go together"},
      {"zone c treasure turn=0", "r and turn go together"},
      {"zone c treasure x=0 y=0 r=0 turn=0", "x and y, or r and turn: not both"},
      {"teams 1,2", "teams: two or more groups of players, as 1,3 2,4"},
      {"teams 1,2 2", "teams: players 1 to 6, each once"},
      {"teams 1 ,2", "teams: players 1 to 6, each once"},
      {"teams 1 7", "teams: players 1 to 6, each once"},
      {"teams 1;3 2;4", "teams: players 1 to 6, each once"},
      {"link a", "link <zone> <zone> [open|weak|normal|strong|deadly]"},
      {"link a B", "no zone B (above this line)"},
      {"link a a", "a zone linked to itself"},
      {"link t a", "these zones are linked already"},
      {"link a b Guard=Dragon", "unknown guard: Guard=Dragon"},
      {"name", "the template from line 1: Test: zone b is not linked to the others"},
  };
  for (const auto& [line, message] : kCases) {
    const std::string prefix = std::string_view(line) == "name" ? "" : "line 6: ";
    EXPECT_EQ(Fault(std::string(kStart) + line + "\nmore"), prefix + message) << line;
  }

  const std::string whole = std::string(kStart) + "link b t\n";
  EXPECT_EQ(Fault("\nzone a start"), "line 2: a template starts with its name (name <its name>)");
  EXPECT_EQ(Fault(whole + "name = .,"), "line 7: an empty name");
  std::string zones = whole;
  for (int i = 4; i <= 41; ++i) zones += "zone " + std::to_string(i) + " treasure\n";
  EXPECT_EQ(Fault(zones), "line 44: 40 zones at most");
}

TEST(TemplateParserTest, ChecksATemplateWhenItEnds) {
  EXPECT_EQ(Fault(""), "no template in it");
  EXPECT_EQ(Fault("# Nothing but\n\n  # comments"), "no template in it");
  EXPECT_EQ(Fault("#\n\nname One\nzone a start\nname Two\n"),
            "the template from line 3: One: 2 start zones at least");
  EXPECT_EQ(Fault(std::string(kStart) + "link b t\nplayers 2-3"),
            "the template from line 1: Test: more players than start zones");
  std::string starts = "name Many\n";
  // These seven zones have no links either, so the message shows that the starts are counted
  // before the links are checked.
  for (const char id : std::string("abcdefg")) starts += std::string("zone ") + id + " start\n";
  EXPECT_EQ(Fault(starts), "the template from line 1: Many: 6 start zones at most");
}

TEST(TemplateParserTest, KeepsTheTemplatesBeforeAFault) {
  // The five templates put in beforehand must be gone afterwards, for the parser replaces the
  // content of the vector and does not append to it.
  std::vector<Template> templates(5);
  // The name Two closes Test, which is therefore kept, while the unfinished Two is dropped. The
  // error argument may be left out.
  EXPECT_FALSE(ParseTemplates(std::string(kStart) + "link b t\nname Two\nfault", templates));
  ASSERT_EQ(templates.size(), 1u);
  EXPECT_EQ(templates[0].name, "Test");
}

TEST(TemplateParserTest, SkipsTheMarkThatEditorsPutFirst) {
  EXPECT_EQ(Parse("\xEF\xBB\xBF" + std::string(kStart) + "link b t\n").name, "Test");
  EXPECT_EQ(Fault("\xEF\xBB\xBF"), "no template in it");
}

TEST(TemplateParserTest, ReadsZones) {
  // Keywords are read in any case and may be followed by a colon or an equals sign, but a and A
  // are two zones. If a line sets something twice, the last word counts: size=1.5 beats Size=4,
  // and normal beats rich. The size=2 after the # is a comment.
  const Template t = Parse(
      "name :  A, B. C\r\n"
      "ZONE= a START rich town size=+.5 x=-0.4 y=0.4\r\n"
      "zone = A start r=0.4 turn=3/8\n"
      "zone c treasure RICH town Size=4 size=1.5 # size=2\n"
      "zone d treasure rich normal turn=-2.5 r=0\n"
      "zone e treasure turn=-1.7e308 r=0\n"
      "link a A\nlink a c\nlink a d\nlink a e\n");
  EXPECT_EQ(t.name, "A B C");
  EXPECT_EQ(t.min_players, 2);
  // There is no players line, and the two start zones allow no more than two players. Without a
  // sizes line the template serves 76 to 304.
  EXPECT_EQ(t.max_players, 2);
  EXPECT_EQ(t.min_size, 76);
  EXPECT_EQ(t.max_size, 304);
  ASSERT_EQ(t.zones.size(), 5u);
  const TemplateZone& a = t.zones[0];
  // A start takes neither town nor rich: both words are accepted on its line but leave no trace
  // here or in the tier.
  EXPECT_TRUE(a.start && a.placed && !a.polar && !a.town);
  EXPECT_EQ(a.tier, 0);
  EXPECT_EQ(a.size, 0.5);
  EXPECT_EQ(a.x, -0.4);
  EXPECT_EQ(a.y, 0.4);
  EXPECT_EQ(t.zones[1].id, "A");
  EXPECT_TRUE(t.zones[1].polar);
  EXPECT_EQ(t.zones[1].turn, 0.375);
  EXPECT_TRUE(t.zones[2].town);
  EXPECT_EQ(t.zones[2].tier, 2);
  EXPECT_EQ(t.zones[2].size, 1.5);
  EXPECT_EQ(t.zones[3].tier, 1);
  // Whole turns are not taken off a turn of this size.
  EXPECT_EQ(t.zones[3].turn, -2.5);
  EXPECT_EQ(t.zones[4].turn, 0);  // Nothing but whole turns.
}

TEST(TemplateParserTest, ReadsPlayersSizesTeamsAndGuards) {
  const std::string four =
      "name Four\nzone a start\nzone b start\nzone c start\nzone d start\n"
      "link b a guard=OPEN\nlink b c weak Deadly\nlink c d\n";
  // The second players line replaces the first. Of the groups, 1,3 becomes team 0 and 2,4 team 1,
  // and the comma at the end adds nothing.
  const Template t = Parse(four + "players: 4\nplayers 2-3\nteams 1,3 2,4,\n");
  EXPECT_EQ(t.min_players, 2);
  EXPECT_EQ(t.max_players, 3);
  EXPECT_EQ(t.teams, (std::vector<int32_t>{0, 1, 0, 1, -1, -1}));
  ASSERT_EQ(t.links.size(), 3u);
  // The ends stay in the order in which the line names them.
  EXPECT_EQ(t.links[0].a, 1);
  EXPECT_EQ(t.links[0].b, 0);
  EXPECT_EQ(t.links[0].guard, 0);
  // Of two guards on a line the last one counts; a link without one gets -1.
  EXPECT_EQ(t.links[1].guard, 4);
  EXPECT_EQ(t.links[2].guard, -1);

  // A size name may hold a hyphen itself, so a range cannot simply be cut at the first one:
  // small-extra-large is 76 to 304, but Extra-Large alone is 304 to 304.
  const struct {
    const char* word;
    int32_t min, max;
  } kSizes[] = {{"m", 152, 152},           {"s-xl", 76, 304},
                {"Extra-Large", 304, 304}, {"small-extra-large", 76, 304},
                {"228-huge", 228, 304},    {"extra-large-extra-large", 304, 304}};
  for (const auto& [word, min, max] : kSizes) {
    const Template sized = Parse(four + "sizes " + word);
    EXPECT_EQ(sized.min_size, min) << word;
    EXPECT_EQ(sized.max_size, max) << word;
  }
}

}  // namespace
}  // namespace qv::random_map
