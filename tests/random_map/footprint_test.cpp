#include "random_map/footprint.h"

#include <gtest/gtest.h>

namespace qv::random_map {
namespace {

using Bytes = std::vector<uint8_t>;
using Cells = std::vector<std::pair<int, int>>;

// The end of a resource from version 2 on: three kinds, the first named.
Bytes WithKinds(Bytes d, const std::string& kind) {
  d.insert(d.end(), {0, 0, 98, 0, static_cast<uint8_t>(kind.size()), 0});
  d.insert(d.end(), kind.begin(), kind.end());
  d.insert(d.end(), {7, 0, 1, 0, 'x', 0, 0, 0, 0});
  return d;
}

TEST(FootprintTest, ReadsEachVersion) {
  Footprint fp;
  // Versions 0 and 1 end with the maps.
  ASSERT_TRUE(ParseFootprint({0, 0, 0, 1, 0, 1, 0, 1, 1}, fp));
  EXPECT_EQ(fp.entry, (Cells{{-1, 0}, {0, -1}, {0, 1}, {1, 0}}));
  EXPECT_EQ(fp.kind[0], "");

  // Version 2: kinds. A trigger cell makes entries of its free neighbours, inside and outside.
  ASSERT_TRUE(ParseFootprint(WithKinds({2, 0, 0, 3, 0, 1, 0, 0b010, 0b001}, "treasure"), fp));
  EXPECT_EQ(fp.blocked, (Bytes{0, 1, 0}));
  EXPECT_EQ(fp.blocked_count, 1);
  EXPECT_EQ(fp.entry, (Cells{{-1, 0}, {0, -1}, {0, 1}}));
  EXPECT_EQ(fp.kind[0], "treasure");
  EXPECT_EQ(fp.kind_ids, (std::array<uint16_t, 3>{98, 7, 0}));

  // Version 3: marked sides, here all four of a blocked cell.
  ASSERT_TRUE(ParseFootprint(WithKinds({3, 0, 0, 1, 0, 1, 0, 1, 0, 1, 3, 3}, "treasure"), fp));
  EXPECT_EQ(fp.entry, (Cells{{-1, 0}, {0, -1}, {0, 1}, {1, 0}}));

  // Version 6: 1 + 1 + 4 bytes more between the maps and the kinds.
  ASSERT_TRUE(ParseFootprint(
      WithKinds({6, 0, 0, 1, 0, 1, 0, 1, 0, 1, 2, 0, 9, 9, 9, 9, 9, 9}, "treasure"), fp));
  EXPECT_EQ(fp.entry, (Cells{{0, 1}}));
  EXPECT_EQ(fp.kind[1], "x");
}

TEST(FootprintTest, AFreeCellIsEnteredOnlyAcrossTheOutline) {
  // Two free cells side by side. The side between them is marked (bit 1 of the columns).
  const auto entries = [](uint8_t rows, uint8_t columns) {
    Footprint fp;
    EXPECT_TRUE(
        ParseFootprint(WithKinds({3, 0, 0, 1, 0, 2, 0, 1, 0, 0, rows, columns}, "temple"), fp));
    return fp.entry;
  };
  EXPECT_EQ(entries(0, 0b010), Cells{});
  // With the left side of the first cell marked too, all its marked sides count.
  EXPECT_EQ(entries(0, 0b011), (Cells{{-1, 0}, {1, 0}}));
}

TEST(FootprintTest, RefusesWhatIsCutOrOutOfRange) {
  Footprint fp;
  EXPECT_FALSE(ParseFootprint({0, 0, 0, 1, 0, 1, 0, 1}, fp));
  EXPECT_FALSE(ParseFootprint({0, 0, 0, 0, 0, 1, 0, 1, 1}, fp));
  Bytes large(7 + 2 * 64 * 64 / 8);
  large[3] = large[5] = 64;
  EXPECT_TRUE(ParseFootprint(large, fp));
  large.resize(10'000);
  large[5] = 65;
  EXPECT_FALSE(ParseFootprint(large, fp));

  const Bytes whole = WithKinds({3, 0, 0, 1, 0, 1, 0, 1, 0, 1, 3, 3}, "treasure");
  for (size_t size = 0; size < whole.size(); ++size) {
    EXPECT_FALSE(ParseFootprint({whole.begin(), whole.begin() + static_cast<ptrdiff_t>(size)}, fp))
        << size;
  }
}

}  // namespace
}  // namespace qv::random_map
