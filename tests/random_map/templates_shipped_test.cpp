/*
 * Holds the shipped template files to a table of what is promised about them, and then makes maps
 * from them. The first tests only parse: they compare counts, sizes and positions with kRows and
 * look for gaps in what the variants serve. The tests of ShippedTemplateMaps run once for each
 * row; one makes just the zones and compares the players' land, the others generate whole maps.
 * Whoever changes a template file has to change its row along with it, and rows must stay in the
 * order of kShippedTemplates, since the two are compared by index.
 */
#include "random_map/templates_shipped.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>

#include "random_map/generator.h"
#include "random_map/generator/state.h"
#include "random_map/map_settings.h"
#include "random_map/synthetic_catalog.h"
#include "random_map/template_library.h"

namespace qv::random_map {
namespace {

// What players are told of each file, here to be held to.
struct Row {
  std::string_view file;
  std::string_view name;
  // The lowest and highest number over all variants together; a single variant may serve fewer.
  int min_players, max_players;
  std::set<std::string> sizes;  // The size ranges of the variants.
  // How many templates the file holds, all of them under the one name.
  size_t variants;
  // The fewest and the most in any variant, as are the links below.
  size_t min_zones, max_zones;
  size_t min_links, max_links;
  std::set<std::string> positions;  // How the variants place their zones.
};

// The numbers follow the order of the fields: Arena is for 2 to 6 players, has 10 variants, 3 to
// 13 zones and 2 to 12 links.
const std::vector<Row> kRows = {
    {"allies.txt", "Allies", 4, 4, {"small-medium", "large-huge"}, 2, 9, 11, 10, 12, {"x/y"}},
    {"arena.txt", "Arena", 2, 6, {"small-medium", "large-huge"}, 10, 3, 13, 2, 12, {"r/turn"}},
    {"blitz.txt", "Blitz", 2, 2, {"small-medium", "large-huge"}, 2, 4, 6, 5, 7, {"x/y"}},
    {"chain.txt", "Chain", 2, 6, {"small-medium", "large-huge"}, 10, 3, 17, 2, 16, {"x/y"}},
    {"checkerboard.txt",
     "Checkerboard",
     2,
     4,
     {"small-medium", "large-huge"},
     6,
     9,
     16,
     12,
     24,
     {"x/y"}},
    {"clash.txt",
     "Clash",
     2,
     6,
     {"small-medium", "medium", "large-huge"},
     10,
     6,
     18,
     6,
     24,
     {"r/turn"}},
    {"corridor.txt", "Corridor", 2, 2, {"small-medium", "large-huge"}, 2, 11, 17, 10, 16, {"x/y"}},
    {"cross.txt", "Cross", 2, 4, {"small-medium", "large-huge"}, 2, 9, 13, 12, 20, {"r/turn"}},
    {"crown.txt",
     "Crown",
     2,
     5,
     {"small-medium", "medium", "large-huge"},
     8,
     5,
     14,
     5,
     17,
     {"x/y"}},
    {"diamond.txt", "Diamond", 2, 4, {"small-medium", "large-huge"}, 2, 9, 13, 12, 16, {"x/y"}},
    {"duel.txt", "Duel", 2, 2, {"small", "medium", "large-huge"}, 3, 7, 13, 8, 16, {"x/y"}},
    {"fortress.txt",
     "Fortress",
     2,
     6,
     {"small-medium", "medium", "large-huge"},
     10,
     8,
     25,
     7,
     30,
     {"r/turn"}},
    {"frontier.txt", "Frontier", 2, 2, {"small-medium", "large-huge"}, 2, 9, 10, 10, 12, {"x/y"}},
    {"gauntlet.txt",
     "Gauntlet",
     2,
     6,
     {"small-medium", "large-huge"},
     10,
     5,
     19,
     5,
     24,
     {"r/turn"}},
    {"horseshoe.txt", "Horseshoe", 2, 2, {"small-medium", "large-huge"}, 2, 6, 8, 6, 8, {"r/turn"}},
    {"hourglass.txt", "Hourglass", 2, 2, {"small-medium", "large-huge"}, 2, 9, 13, 10, 14, {"x/y"}},
    {"hub.txt", "Hub", 2, 6, {"small", "medium", "large-huge"}, 15, 5, 19, 4, 24, {"mixed"}},
    {"labyrinth.txt", "Labyrinth", 2, 2, {"small-medium", "large-huge"}, 2, 9, 16, 9, 16, {"x/y"}},
    {"ladder.txt", "Ladder", 2, 2, {"small-medium", "large-huge"}, 2, 8, 10, 9, 12, {"x/y"}},
    {"mirror.txt", "Mirror", 2, 2, {"small-medium", "large-huge"}, 2, 10, 12, 11, 13, {"x/y"}},
    {"pockets.txt",
     "Pockets",
     2,
     6,
     {"small-medium", "medium", "large-huge"},
     10,
     8,
     25,
     8,
     30,
     {"r/turn"}},
    {"race.txt",
     "Race",
     2,
     6,
     {"small-medium", "medium", "large-huge"},
     10,
     7,
     25,
     7,
     30,
     {"r/turn"}},
    {"ring.txt",
     "Ring",
     2,
     6,
     {"small", "small-medium", "medium", "large", "huge"},
     18,
     4,
     25,
     4,
     30,
     {"r/turn", "mixed"}},
    {"spider.txt",
     "Spider",
     2,
     6,
     {"small-medium", "medium", "large-huge"},
     10,
     7,
     25,
     8,
     30,
     {"r/turn"}},
    {"spiral.txt", "Spiral", 2, 4, {"small-medium", "large-huge"}, 6, 5, 13, 4, 12, {"r/turn"}},
    {"star.txt", "Star", 3, 6, {"small-medium", "large-huge"}, 8, 6, 19, 9, 30, {"r/turn"}},
    {"three_on_three.txt",
     "Three on three",
     6,
     6,
     {"small-medium", "large-huge"},
     2,
     11,
     11,
     14,
     14,
     {"x/y"}},
    {"treasury.txt",
     "Treasury",
     2,
     6,
     {"small-medium", "large-huge"},
     10,
     5,
     19,
     4,
     30,
     {"r/turn"}},
    {"triangle.txt", "Triangle", 3, 3, {"small-medium", "large-huge"}, 2, 7, 10, 9, 15, {"r/turn"}},
    {"twin_rings.txt",
     "Twin rings",
     2,
     2,
     {"small-medium", "large-huge"},
     2,
     8,
     10,
     8,
     12,
     {"x/y"}},
    {"web.txt",
     "Web",
     2,
     6,
     {"small-medium", "medium", "large-huge"},
     10,
     7,
     19,
     11,
     36,
     {"r/turn"}},
    {"wheel.txt",
     "Wheel",
     2,
     6,
     {"small-medium", "medium", "large-huge"},
     10,
     7,
     19,
     8,
     24,
     {"r/turn"}},
};

// Writes sizes as the rows do: 76 to 152 gives small-medium, 304 to 304 gives huge. A size outside
// the four makes at() throw, which fails the test.
std::string SizeRange(const Template& t) {
  static const std::map<int32_t, std::string> kNames = {
      {76, "small"}, {152, "medium"}, {228, "large"}, {304, "huge"}};
  const std::string from = kNames.at(t.min_size);
  return t.min_size == t.max_size ? from : from + "-" + kNames.at(t.max_size);
}

// Tells how a template places its zones, in the words of the rows.
std::string Positions(const Template& t) {
  // Takes a pointer to a bool member, so one lambda counts both flags.
  const auto count = [&](bool TemplateZone::*how) {
    return static_cast<size_t>(std::count_if(t.zones.begin(), t.zones.end(),
                                             [&](const TemplateZone& z) { return z.*how; }));
  };
  const size_t placed = count(&TemplateZone::placed);
  const size_t polar = count(&TemplateZone::polar);
  // No zone may be both placed and polar, so the sum reaches the number of zones only if each has
  // a position. No row holds the words "by links", so a single zone without a position fails the
  // comparison.
  if (placed + polar != t.zones.size()) return "by links";
  return polar == 0 ? "x/y" : placed == 0 ? "r/turn" : "mixed";
}

TEST(ShippedTemplatesTest, KeepTheirPromises) {
  // Must end the test on a difference, because the loop uses one index for both lists.
  ASSERT_EQ(kRows.size(), kShippedTemplates.size());
  for (size_t i = 0; i < kRows.size(); ++i) {
    const Row& row = kRows[i];
    SCOPED_TRACE(row.file);
    // Once the order differs, all later rows would be compared with the wrong file, so this ends
    // the test as well.
    ASSERT_EQ(kShippedTemplates[i].file, row.file);
    const std::string text(kShippedTemplates[i].text);
    EXPECT_TRUE(text.starts_with("# "));
    EXPECT_TRUE(text.ends_with("\n"));
    // Printable ASCII and line feeds only, which rules out tabs, carriage returns and a byte order
    // mark.
    EXPECT_TRUE(std::all_of(text.begin(), text.end(),
                            [](char c) { return c == '\n' || (c >= ' ' && c <= '~'); }));

    std::vector<Template> templates;
    std::string error;
    EXPECT_TRUE(ParseTemplates(text, templates, &error)) << error;
    EXPECT_EQ(templates.size(), row.variants);
    // The sets below would stay empty, and reading their first element would be undefined.
    if (templates.empty()) continue;
    std::set<int> players;
    std::set<size_t> zones, links;
    std::set<std::string> sizes, positions;
    for (const Template& t : templates) {
      EXPECT_EQ(t.name, row.name);
      // Only the ends of this set are compared with the row. A number missing in between is caught
      // by the Fits loop at the end.
      for (int p = t.min_players; p <= t.max_players; ++p) players.insert(p);
      sizes.insert(SizeRange(t));
      positions.insert(Positions(t));
      zones.insert(t.zones.size());
      links.insert(t.links.size());
    }
    // A std::set is sorted, so its first and last elements are the least and the greatest.
    EXPECT_EQ(*players.begin(), row.min_players);
    EXPECT_EQ(*players.rbegin(), row.max_players);
    EXPECT_EQ(sizes, row.sizes);
    EXPECT_EQ(positions, row.positions);
    EXPECT_EQ(*zones.begin(), row.min_zones);
    EXPECT_EQ(*zones.rbegin(), row.max_zones);
    EXPECT_EQ(*links.begin(), row.min_links);
    EXPECT_EQ(*links.rbegin(), row.max_links);

    // Whoever picks a number of players gets a map, at least on the larger sizes, and no variant
    // hides behind an earlier one.
    const TemplateInfo info = TemplatesOf(text).at(0);
    std::set<std::pair<int, int>> served;
    for (const Template& t : templates) {
      // The first variant that serves a map is the one chosen, so each must add a pair of players
      // and size that none before it had. A variant for 2 players on 76 to 152 that follows one
      // for 2 to 3 players on 76 to 304 would add nothing and could not be reached.
      const size_t before = served.size();
      for (int p = t.min_players; p <= t.max_players; ++p) {
        for (const int size : kMapSizes) {
          if (size >= t.min_size && size <= t.max_size) served.emplace(p, size);
        }
      }
      EXPECT_GT(served.size(), before) << t.min_players << " players, " << SizeRange(t);
    }
    for (int p = row.min_players; p <= row.max_players; ++p) {
      // Size 76 is left out because a file need not serve it for each number of players; ExpectMap
      // relies on 152 being served.
      for (const int size : {152, 228, 304}) EXPECT_TRUE(info.Fits(p, size)) << p << " " << size;
    }
  }
}

TEST(ShippedTemplatesTest, TheExampleHoldsOneTemplate) {
  const auto infos = TemplatesOf(kTemplateExample);
  ASSERT_EQ(infos.size(), 1u);
  EXPECT_EQ(infos[0].name, "Crossroads");
  for (int players = 2; players <= 4; ++players) EXPECT_TRUE(infos[0].Fits(players, 76));
}

// The name must be in the list, for the result of the search is dereferenced as it is.
const ShippedTemplate& ShippedFile(std::string_view name) {
  return *std::find_if(kShippedTemplates.begin(), kShippedTemplates.end(),
                       [&](const ShippedTemplate& shipped) { return shipped.file == name; });
}

// Whether a neutral town lies at most `most` links away from the zone.
bool HasTownNear(const Template& t, size_t zone, int most) {
  // The zone itself counts as near, at a distance of no links.
  std::set<int32_t> near = {static_cast<int32_t>(zone)};
  for (int step = 0; step < most; ++step) {
    // Each step works from a copy of the set. If it read the growing set, the links 0-1 and 1-2
    // would carry zone 0 to zone 2 in one step instead of two. Links are followed in both
    // directions.
    for (const std::set<int32_t> before = near; const TemplateLink& link : t.links) {
      if (before.contains(link.a)) near.insert(link.b);
      if (before.contains(link.b)) near.insert(link.a);
    }
  }
  return std::any_of(near.begin(), near.end(), [&](int32_t z) { return t.zones[z].town; });
}

TEST(ShippedTemplatesTest, EveryCornerOfACheckerboardHasATownNear) {
  std::vector<Template> templates;
  ASSERT_TRUE(ParseTemplates(ShippedFile("checkerboard.txt").text, templates));
  for (const Template& t : templates) {
    for (size_t z = 0; z < t.zones.size(); ++z) {
      // Zones that are no start pass without a search.
      EXPECT_TRUE(!t.zones[z].start || HasTownNear(t, z, 2))
          << t.max_players << " players, " << SizeRange(t) << ": " << t.zones[z].id;
    }
  }
}

// The sizes of the players' zones, for their riches follow them.
class StartZones : public Generator {
 public:
  // Derives from Generator to reach its zones, and calls no step after MakeZones, which keeps the
  // many runs of the land test short.
  StartZones(const MapSetup& setup, uint32_t seed, const Template& tpl)
      : Generator(SyntheticCatalog(), setup, seed, nullptr, &tpl) {
    MakeZones();
  }
  // Adds to what earlier seeds left in cells, so the caller sets it to zeros once. It needs an
  // entry for each start zone; the players are counted in the order of the zones.
  void AddTo(std::vector<size_t>& cells) const {
    size_t player = 0;
    for (int32_t z = 0; z < zones(); ++z) {
      if (start_[z]) cells[player++] += zone_cells_[z].size();
    }
  }
};

class ShippedTemplateMaps : public testing::TestWithParam<Row> {
 protected:
  static const ShippedTemplate& Shipped() { return ShippedFile(GetParam().file); }

  // Makes a map from the template, on the smallest size that it serves.
  static void ExpectMap(MapSetup setup, int players) {
    const TemplateInfo info = TemplatesOf(Shipped().text).at(0);
    // Falls back to 152, which KeepTheirPromises demands for each number of players.
    setup.size = info.Fits(players, 76) ? 76 : 152;
    setup.players.assign(players, PlayerSetup{.human = true});
    setup.template_name = info.name;
    // This is the text of the whole file, so the generator has to choose the variant for the
    // players and size itself.
    setup.template_text = info.text;
    GeneratedMap map;
    std::string error;
    EXPECT_TRUE(GenerateMap(SyntheticCatalog(), setup, map, &error, nullptr))
        << players << " players, seed " << setup.seed << ": " << error;
    // Such a link is left out, and others take its place that the template did not want.
    for (const std::string& line : map.log) {
      EXPECT_FALSE(line.ends_with("the zones do not border each other"))
          << players << " players, seed " << setup.seed << ": " << line;
    }
  }
};

// survey_templates counts what the zones then hold.
TEST_P(ShippedTemplateMaps, GiveEveryPlayerAsMuchLand) {
  // The largest total must stay below 1.15 times the smallest: with 1000 cells for the poorest
  // player, the richest must have fewer than 1150.
  constexpr double kMostUnequal = 1.15;
  const std::string text(Shipped().text);
  std::vector<Template> variants;
  ASSERT_TRUE(ParseTemplates(text, variants));
  for (const Template& variant : variants) {
    for (int players = variant.min_players; players <= variant.max_players; ++players) {
      Template tpl;
      // Start zones beyond the number of players become treasure zones here, so the template has
      // one start for each entry of cells. The variant picked is the first that serves, which may
      // be an earlier one than this.
      ASSERT_TRUE(MakeTemplate(variant.name, text, players, variant.min_size, tpl));
      // The smallest map shows the same shares as all others.
      const MapSetup setup{.size = 76, .players = std::vector<PlayerSetup>(players)};
      std::vector<size_t> cells(players);
      // The totals of 100 seeds are compared, so that the luck of a single map evens out and a
      // lasting advantage of one start remains.
      for (uint32_t seed = 1; seed <= 100; ++seed) StartZones(setup, seed, tpl).AddTo(cells);
      const auto [least, most] = std::minmax_element(cells.begin(), cells.end());
      EXPECT_LT(static_cast<double>(*most), kMostUnequal * static_cast<double>(*least))
          << players << " players, " << SizeRange(variant) << ": " << testing::PrintToString(cells);
    }
  }
}

// survey_templates does this on the other sizes.
TEST_P(ShippedTemplateMaps, SucceedOnTheSmallestSize) {
  // Goes through each number of players with one seed; ExpectMap chooses the size.
  for (int players = GetParam().min_players; players <= GetParam().max_players; ++players) {
    ExpectMap(MapSetup{.seed = 1}, players);
  }
}

// The sea leaves every zone the least room, so what one seed gets through says little of the next.
TEST_P(ShippedTemplateMaps, SucceedOnCrowdedIslands) {
  // Eight seeds are tried, and only with the most players, who need the most start zones.
  for (uint32_t seed = 9; seed <= 16; ++seed) {
    ExpectMap(MapSetup{.seed = seed, .underground = true, .water = 2}, GetParam().max_players);
  }
}

INSTANTIATE_TEST_SUITE_P(All, ShippedTemplateMaps, testing::ValuesIn(kRows), [](const auto& test) {
  // GoogleTest allows only letters, digits and underscores in these names, so the ending has to
  // go: twin_rings.txt becomes twin_rings. The names must also differ from each other.
  return std::string(test.param.file.substr(0, test.param.file.find('.')));
});

}  // namespace
}  // namespace qv::random_map
