// Whole maps, made from the synthetic game and looked over by the independent reader.
#include <gtest/gtest.h>

#include <clocale>
#include <thread>

#include "random_map/catalog.h"
#include "random_map/container.h"
#include "random_map/generator.h"
#include "random_map/map_reader.h"
#include "random_map/map_settings.h"
#include "random_map/template_library.h"
#include "random_map/templates_shipped.h"

namespace qv::random_map {
namespace {

class GeneratedMaps : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    catalog = new Catalog;
    std::string error;
    ASSERT_TRUE(catalog->Load(SYNTHETIC_GAME, &error)) << error;
  }
  static void TearDownTestSuite() { delete catalog; }

  static MapSetup Settings(uint32_t seed, int32_t size, size_t players) {
    MapSetup setup;
    setup.seed = seed;
    setup.size = size;
    for (size_t i = 0; i < players; ++i) {
      setup.players.push_back({.human = i == 0, .faction = static_cast<int32_t>(i) - 1, .hero = 1});
    }
    return setup;
  }

  static GeneratedMap Make(const MapSetup& setup) {
    GeneratedMap map;
    std::string error;
    EXPECT_TRUE(GenerateMap(*catalog, setup, map, &error, nullptr)) << error;
    return map;
  }

  static Catalog* catalog;
};

Catalog* GeneratedMaps::catalog = nullptr;

TEST_F(GeneratedMaps, AreSoundWhateverTheWaterAndTheLevels) {
  uint32_t seed = 0;
  for (const bool underground : {false, true}) {
    for (const int32_t water : {0, 1, 2, 3}) {
      ++seed;
      MapSetup setup = Settings(seed, water == 1 ? 152 : 76, 2 + seed % 3);
      setup.underground = underground;
      setup.water = water;
      setup.monsters = water;
      setup.treasures = 4;
      const GeneratedMap map = Make(setup);
      EXPECT_EQ(MapFaults(map.file, SYNTHETIC_GAME), "") << "seed " << seed;

      MapSetup read;
      ASSERT_TRUE(ReadSetup(*catalog, map.file, read));
      EXPECT_EQ(DescribeSetup(*catalog, read), DescribeSetup(*catalog, setup));
    }
  }
}

TEST_F(GeneratedMaps, AreTheSameFromEveryThreadAndInEveryLocale) {
  const MapSetup setup = Settings(7, 76, 4);
  const GeneratedMap expected = Make(setup);
  std::setlocale(LC_ALL, "C.UTF-8");
  std::vector<GeneratedMap> maps(3);
  {
    std::vector<std::jthread> threads;
    for (GeneratedMap& map : maps) threads.emplace_back([&] { map = Make(setup); });
  }
  std::setlocale(LC_ALL, "C");
  for (const GeneratedMap& map : maps) {
    EXPECT_EQ(map.file, expected.file);
    EXPECT_EQ(map.log, expected.log);
  }
}

}  // namespace
}  // namespace qv::random_map
