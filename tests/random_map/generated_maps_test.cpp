// Whole maps, made from the synthetic game and looked over by the independent reader.
#include <gtest/gtest.h>

#include <cfenv>
#include <clocale>
#include <fstream>
#include <thread>

#include "game_data/resources.h"
#include "random_map/generator.h"
#include "random_map/generator/state.h"
#include "random_map/map_reader.h"
#include "random_map/map_settings.h"
#include "random_map/synthetic_catalog.h"
#include "random_map/templates_shipped.h"
#include "run_command.h"
#include "temp_folder.h"

namespace qv::random_map {
namespace {

struct Case {
  const char* name;
  uint32_t seed;
  int32_t size;
  int humans, computers;
  bool underground;
  int32_t monsters, water, treasures;
  const char* template_name;  // Crossroads, Loose or null.
  const char* digest;

  friend void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }
};

// Zones in all the ways in which a template can place them, or leave them to the generator.
constexpr char kLooseTemplate[] = R"(
name Loose
zone a start
zone b start size=2
zone c start x=-0.3 y=0.2
zone ring treasure r=0.25 turn=3/8
zone between treasure rich town size=0.5
zone behind treasure size=1.5
link a between strong
link b between
link c ring weak
link ring between open
link between behind deadly
link a b
)";

MapSetup SetupOf(const Case& c) {
  MapSetup setup{.seed = c.seed,
                 .size = c.size,
                 .underground = c.underground,
                 .monsters = c.monsters,
                 .water = c.water,
                 .treasures = c.treasures};
  for (int i = 0; i < c.humans; ++i) {
    setup.players.push_back({.human = true, .faction = i % 6, .hero = i});
  }
  setup.players.resize(c.humans + c.computers);
  if (c.template_name) {
    setup.template_name = c.template_name;
    setup.template_text = setup.template_name == "Loose" ? kLooseTemplate : kTemplateExample;
  }
  return setup;
}

GeneratedMap Generate(const MapSetup& setup) {
  GeneratedMap map;
  std::string error;
  EXPECT_TRUE(GenerateMap(SyntheticCatalog(), setup, map, &error, nullptr)) << error;
  return map;
}

// The SHA-256 digest of what the file holds: the compressed bytes differ between versions of zlib.
std::string PayloadDigest(const std::vector<uint8_t>& file) {
  constexpr size_t kHead = 15;
  std::vector<uint8_t> payload;
  if (file.size() < kHead || !Gunzip(file.data() + kHead, file.size() - kHead, payload, 0)) {
    return "no payload";
  }
  const recomp::test::TempFolder folder;
  const std::string path = folder / "payload";
  std::ofstream(path, std::ios::binary)
      .write(reinterpret_cast<const char*>(payload.data()),
             static_cast<std::streamsize>(payload.size()));
  return recomp::test::RunCommand("sha256sum " + path).output.substr(0, 64);
}

// Whoever changes one of these digests changes maps that players make from now on: from the first
// release on raise kGeneratorVersion, so that stored maps are known to be of an older kind.
const Case kCases[] = {
    {"Small", 1, 76, 1, 1, false, 1, 0, 0, nullptr,
     "255bcca519d61d6fd1893f1cb9eca4124e79e46ae6846c0bd335202550405a60"},
    {"SmallCrowdedCoast", 7, 76, 3, 3, true, 0, 1, 1, nullptr,
     "49646d60407af22359a174fed88c0f0e47e182b19161e5b9e2520c1341e50aea"},
    {"SmallIslands", 3, 76, 2, 0, false, 1, 2, 0, nullptr,
     "5683a706ccc686e9311adc4217b6db5fe8ef6668d60e8e17997ed48286758aec"},
    {"MediumIslands", 12, 152, 2, 1, true, 2, 2, 2, nullptr,
     "4b4908772f701edb8da615b82de7227f1d613b5485b1683a8f13b30ebbab3ea4"},
    {"MediumCrossroads", 5, 152, 3, 1, true, 1, 1, 0, "Crossroads",
     "117ef1d52a36f62fafb3196120d0a6c01af738ea9c96e50bf6d4215be63edf4a"},
    {"MediumLoose", 6, 152, 1, 1, false, 1, 1, 0, "Loose",
     "6f00661c62574282c48ee29b67dff92abc295ed7869604ac9d3c30e127b37c5d"},
    {"LargeCoast", 9, 228, 1, 3, false, 3, 1, 4, nullptr,
     "38d568d74ff6bdbcd576cad3868cfc473c91da982e43b8d9805563b841360195"},
    {"HugeCrossroadsIslands", 4, 304, 1, 1, false, 2, 2, 7, "Crossroads",
     "730001d421ed5ce73c262c311fb9462ed38ba82891b01821ec1120b69c8a8472"},
    {"HugeEverything", 2, 304, 4, 2, true, 0, 1, 4, nullptr,
     "9c96871fa23f452294802e78979d0246a53ba74bde38cdc6e1e43f79be660ac4"},
};

class GeneratedMapTest : public testing::TestWithParam<Case> {};

TEST_P(GeneratedMapTest, IsSoundAndAlwaysTheSame) {
  const GeneratedMap map = Generate(SetupOf(GetParam()));
  EXPECT_EQ(MapFaults(map.file, SYNTHETIC_GAME), "");
  EXPECT_EQ(PayloadDigest(map.file), GetParam().digest);
}

INSTANTIATE_TEST_SUITE_P(Fixed, GeneratedMapTest, testing::ValuesIn(kCases),
                         [](const auto& info) { return info.param.name; });

TEST(GeneratedMapsTest, AreSoundWhateverTheWaterAndTheLevels) {
  uint32_t seed = 0;
  for (const bool underground : {false, true}) {
    for (const int32_t water : {0, 1, 2, 3}) {
      ++seed;
      MapSetup setup = SetupOf({.seed = seed,
                                .size = water == 1 ? 152 : 76,
                                .humans = 1,
                                .computers = 1 + static_cast<int>(seed) % 3,
                                .underground = underground,
                                .monsters = water,
                                .water = water,
                                .treasures = 4});
      const GeneratedMap map = Generate(setup);
      EXPECT_EQ(MapFaults(map.file, SYNTHETIC_GAME), "") << "seed " << seed;

      MapSetup read;
      ASSERT_TRUE(ReadSetup(SyntheticCatalog(), map.file, read));
      EXPECT_EQ(DescribeSetup(SyntheticCatalog(), read), DescribeSetup(SyntheticCatalog(), setup));
    }
  }
}

// Where there is least room for the players: most of these maps left one of them on a scrap of
// land.
TEST(GeneratedMapsTest, GiveEveryPlayerOnCrowdedIslandsEnough) {
  for (const int32_t size : {76, 152}) {
    for (uint32_t seed = 1; seed <= 20; ++seed) {
      const MapSetup setup = SetupOf({.seed = seed, .size = size, .humans = 6, .water = 2});
      GeneratedMap made;
      std::vector<std::string> poor{"none"};
      EXPECT_TRUE(GenerateMap(SyntheticCatalog(), setup, made, nullptr, nullptr,
                              [&](const Generator& map) { poor = map.PoorStarts(); }));
      EXPECT_EQ(poor, std::vector<std::string>{}) << "size " << size << ", seed " << seed;
    }
  }
}

// Each of the ten maps has a flaw: some take land from a player, others only have a shipyard that
// nobody gets to.
TEST(GeneratedMapsTest, AreTheLeastFlawedWhenNoneIsWithoutFlaws) {
  MapSetup setup = SetupOf({.seed = 14, .size = 228, .humans = 6, .water = 1});
  const auto spider = std::ranges::find(kShippedTemplates, "spider.txt", &ShippedTemplate::file);
  setup.players.assign(6, {.human = true});
  setup.template_name = "Spider";
  setup.template_text = spider->text;
  GeneratedMap made;
  std::vector<std::string> poor{"none"};
  EXPECT_TRUE(GenerateMap(SyntheticCatalog(), setup, made, nullptr, nullptr,
                          [&](const Generator& map) { poor = map.PoorStarts(); }));
  EXPECT_EQ(made.attempts, 10);
  EXPECT_EQ(poor, std::vector<std::string>{});
}

TEST(GeneratedMapsTest, DependOnNeitherThreadNorLocaleNorRoundingMode) {
  std::vector<std::vector<uint8_t>> expected;
  for (const Case& c : kCases) {
    if (c.size <= 152) expected.push_back(Generate(SetupOf(c)).file);
  }

  // Here a comma stands before the decimals, also in the template's numbers.
  ::setenv("LOCPATH", LOCALES, 1);
  ASSERT_NE(std::setlocale(LC_ALL, "de_DE.UTF-8"), nullptr);
  ASSERT_STREQ(std::localeconv()->decimal_point, ",");
  std::vector<std::vector<uint8_t>> found(expected.size());
  std::vector<std::thread> threads;
  for (size_t i = 0; i < found.size(); ++i) {
    threads.emplace_back([&found, i] {
      std::fesetround(FE_UPWARD);
      found[i] = Generate(SetupOf(kCases[i])).file;
      EXPECT_EQ(std::fegetround(), FE_UPWARD);
    });
  }
  for (std::thread& thread : threads) thread.join();
  std::setlocale(LC_ALL, "C");
  for (size_t i = 0; i < found.size(); ++i) EXPECT_EQ(found[i], expected[i]) << kCases[i].name;
}

}  // namespace
}  // namespace qv::random_map
