#include "random_map/transitions.h"

#include <gtest/gtest.h>

#include <functional>

#include "random_map/generator/grid.h"
#include "random_map/tiles.h"

namespace qv::random_map {
namespace {

constexpr int32_t kSize = 76;

// A level painted by row and column.
class Painted {
 public:
  explicit Painted(const std::function<Tile(int32_t r, int32_t c)>& paint) {
    for (int32_t r = 0; r < kSize; ++r) {
      rows_.push_back(tiles_.size());
      for (int32_t c = First(r); c < kSize - First(r); ++c) tiles_.push_back(paint(r, c));
    }
    built_ = BuildSurfaceTransitions(kSize, 1, tiles_);
  }

  bool built() const { return built_; }
  const Tile& At(int32_t r, int32_t c) const { return tiles_[rows_[r] + c - First(r)]; }

 private:
  static int32_t First(int32_t r) { return kSize / 2 - 1 - std::min(r, kSize - 1 - r); }

  std::vector<Tile> tiles_;
  std::vector<size_t> rows_;
  bool built_;
};

// The places of shapes in the map format's list, by the shape's digits: what touches the upper
// right, lower right, lower left and upper left corner.
enum Shape : uint16_t { k3102 = 13, k0003 = 16, k0040 = 91 };

std::vector<uint16_t> Shapes(const auto& records) {
  std::vector<uint16_t> shapes;
  for (const auto& record : records) shapes.push_back(record.mask);
  return shapes;
}

using Masks = std::vector<uint16_t>;

TEST(TransitionsTest, HigherTerrainOverlapsLowerNeighbours) {
  // Land above, to the upper right and to the right of a cell of water; sand outranks swamp.
  const Painted level([](int32_t r, int32_t c) {
    if (r == 39 && (c == 40 || c == 41)) return Tile{.terrain = SAND};
    if (r == 40 && c == 41) return Tile{.terrain = SAND};
    if (r == 60 && c == 40) return Tile{.terrain = SWAMP};
    if (r == 60 && c == 42) return Tile{.terrain = SAND};
    return Tile{.terrain = WATER};
  });
  ASSERT_TRUE(level.built());
  const auto& records = level.At(40, 40).terrain_transitions;
  EXPECT_EQ(Shapes(records), Masks{k3102});
  EXPECT_EQ(records[0].terrain, SAND);
  EXPECT_TRUE(records[0].mask_set >= 5 && records[0].mask_set < 10) << int{records[0].mask_set};
  EXPECT_TRUE(level.At(39, 40).terrain_transitions.empty());
  EXPECT_EQ(Shapes(level.At(38, 42).terrain_transitions), Masks{k0040});

  // The lower of two terrains comes first, and its shape takes in the higher one.
  const auto& between = level.At(60, 41).terrain_transitions;
  ASSERT_GE(between.size(), 2u);
  EXPECT_EQ(between.front().terrain, SWAMP);
  EXPECT_EQ(between.back().terrain, SAND);
}

TEST(TransitionsTest, RoadsAreShapedWhereTheyEndAndWhereTheyTurn) {
  const Painted level([](int32_t r, int32_t c) {
    const bool road = (r == 40 && c >= 38) || (c == 38 && r >= 40);
    return Tile{.terrain = GRASS, .road = static_cast<uint8_t>(road ? 2 : 0)};
  });
  ASSERT_TRUE(level.built());
  // Inside the bend the ground beside the road is rounded off.
  const auto& inside = level.At(41, 39).road_transitions;
  EXPECT_EQ(Shapes(inside), Masks{k0003});
  EXPECT_EQ(inside[0].road, 2);
  EXPECT_TRUE(level.At(39, 60).road_transitions.empty());
  EXPECT_FALSE(level.At(40, 50).road_transitions.empty());
  EXPECT_EQ(level.At(40, 50).road_transitions[0].road, 0);
}

TEST(TransitionsTest, RefusesWhatIsNoLevel) {
  const auto grass = [](int32_t, int32_t) { return Tile{.terrain = GRASS}; };
  ASSERT_TRUE(Painted(grass).built());
  const auto with = [&](const Tile& odd) {
    return Painted([&](int32_t r, int32_t c) { return r == 75 && c == 38 ? odd : grass(r, c); });
  };
  for (const Tile& odd :
       {Tile{.terrain = 19}, Tile{.terrain = RIVER, .subtype = 1},
        Tile{.terrain = GRASS, .subtype = 2}, Tile{.terrain = GRASS, .road = 4}}) {
    const Painted level = with(odd);
    EXPECT_FALSE(level.built());
    EXPECT_TRUE(level.At(74, 38).terrain_transitions.empty());
  }
  std::vector<Tile> tiles(2964, Tile{.terrain = GRASS});
  EXPECT_FALSE(BuildSurfaceTransitions(152, 1, tiles));
  EXPECT_FALSE(BuildSurfaceTransitions(77, 1, tiles));
  tiles.pop_back();
  EXPECT_FALSE(BuildSurfaceTransitions(76, 1, tiles));
}

}  // namespace
}  // namespace qv::random_map
