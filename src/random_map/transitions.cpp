#include "random_map/transitions.h"

#include <algorithm>
#include <array>
#include <vector>

#include "random_map/generator/grid.h"
#include "random_map/generator/random.h"
#include "random_map/map_settings.h"
#include "random_map/tiles.h"

namespace qv::random_map {
namespace {

constexpr int kTerrains = 19;  // Those of the map format, more than the generator uses.
constexpr int kRoads = 4;
constexpr uint32_t kVariants = 5;  // Pictures of each shape.

struct Ground {
  uint8_t terrain, subtype;
};

// Terrains in the order in which they are drawn: a later one overlaps the earlier.
constexpr std::array<Ground, 28> kPriority{{
    {WATER, 1},        {WATER, 0},        {ICE_RIVER, 0}, {RIVER, 0}, {LAVA_RIVER, 0},
    {SUBTERRANEAN, 1}, {SUBTERRANEAN, 0}, {SWAMP, 1},     {SWAMP, 0}, {ROUGH, 1},
    {ROUGH, 0},        {DIRT, 1},         {DIRT, 0},      {SAND, 1},  {SAND, 0},
    {GRASS, 1},        {GRASS, 0},        {SNOW, 1},      {SNOW, 0},  {VOLCANIC, 1},
    {VOLCANIC, 0},     {12, 0},           {13, 0},        {14, 0},    {15, 0},
    {16, 0},           {17, 0},           {18, 0},
}};

// A terrain's place in kPriority, -1 for subtypes that do not exist.
constexpr auto kRank = [] {
  std::array<std::array<int8_t, 2>, kTerrains> rank{};
  for (auto& of_terrain : rank) of_terrain = {-1, -1};
  for (size_t i = 0; i < kPriority.size(); ++i) {
    rank[kPriority[i].terrain][kPriority[i].subtype] = static_cast<int8_t>(i);
  }
  return rank;
}();

// The overlap shapes that the game has pictures for. A shape is a decimal number with a digit for
// each corner of the cell, from the upper right one clockwise: 0 when the corner is untouched, the
// sum of 1 and 2 for the two neighbours across its edges, 4 for the diagonal neighbour alone. Map
// files name a shape by its place in this list.
constexpr std::array<int16_t, 93> kCodes{
    33,   201,  30,   3333, 1233, 300,  3000, 1010, 212,  103,   //
    1203, 1030, 3300, 3102, 3023, 2310, 3,    312,  1003, 2,     //
    2000, 21,   330,  3003, 20,   200,  121,  3103, 3123, 2020,  //
    31,   210,  2101, 2121, 1000, 2010, 2021, 230,  1002, 1,     //
    310,  302,  1200, 120,  12,   2301, 3330, 233,  1210, 3020,  //
    23,   1012, 10,   3303, 3310, 1202, 1230, 2031, 1212, 3120,  //
    3012, 3033, 2001, 1033, 102,  333,  3030, 2100, 100,  3302,  //
    2300, 2030, 202,  3100, 3002, 123,  301,  203,  2120, 1020,  //
    101,  2331, 331,  303,  1023, 2330, 231,  3010, 3312, 400,   //
    4000, 40,   4};

constexpr auto kIndex = [] {
  std::array<int8_t, 4445> index{};
  index.fill(-1);
  for (size_t i = 0; i < kCodes.size(); ++i) index[kCodes[i]] = static_cast<int8_t>(i);
  return index;
}();

// A corner's neighbours across its two edges and at its tip, by their places in kWallDirs, and the
// weight of its digit.
struct Corner {
  int first, second, diagonal;
  int weight;
};
constexpr std::array<Corner, 4> kCorners{
    {{1, 3, 2, 1000}, {3, 5, 4, 100}, {5, 7, 6, 10}, {7, 1, 0, 1}}};

// The ways to share out four corners among groups: each corner joins an earlier group or opens the
// next one.
constexpr std::array<std::array<uint8_t, 4>, 15> kSplits{{{0, 0, 0, 0},
                                                          {0, 0, 0, 1},
                                                          {0, 0, 1, 0},
                                                          {0, 0, 1, 1},
                                                          {0, 0, 1, 2},
                                                          {0, 1, 0, 0},
                                                          {0, 1, 0, 1},
                                                          {0, 1, 0, 2},
                                                          {0, 1, 1, 0},
                                                          {0, 1, 1, 1},
                                                          {0, 1, 1, 2},
                                                          {0, 1, 2, 0},
                                                          {0, 1, 2, 1},
                                                          {0, 1, 2, 2},
                                                          {0, 1, 2, 3}}};

// A shape as the fewest listed shapes that make it up, in increasing order. Of several equally
// small splits the first counts.
class Parts {
 public:
  explicit Parts(int code) {
    std::array<int, 4> corners{};
    size_t count = 0;
    for (const Corner& corner : kCorners) {
      const int digit = code / corner.weight % 10;
      if (digit != 0) corners[count++] = digit * corner.weight;
    }
    if (count == 0) return;
    size_ = parts_.size() + 1;
    for (const auto& split : kSplits) {
      const size_t size = *std::max_element(split.begin(), split.end()) + size_t{1};
      if (size >= size_) continue;
      std::array<int, 4> groups{};
      for (size_t i = 0; i < corners.size(); ++i) groups[split[i]] += corners[i];
      if (std::any_of(groups.begin(), groups.begin() + size,
                      [](int group) { return kIndex[group] < 0; })) {
        continue;
      }
      parts_ = groups;
      size_ = size;
    }
    std::sort(parts_.begin(), parts_.begin() + size_);
  }

  const int* begin() const { return parts_.data(); }
  const int* end() const { return parts_.data() + size_; }

 private:
  std::array<int, 4> parts_{};
  size_t size_ = 0;
};

bool WaterLike(uint8_t terrain) {
  return terrain == WATER || IsRiver(terrain);
}

// Which set of pictures an overlap uses.
uint8_t VariantBase(uint8_t below, uint8_t above) {
  if (WaterLike(below)) return above == WATER ? 0 : 5;
  return WaterLike(above) ? 0 : 15;
}

// One level's tiles, found by row and column.
class Level {
 public:
  Level(int32_t size, std::span<Tile> tiles) : size_(size), tiles_(tiles) {
    int32_t offset = 0;
    for (int32_t r = 0; r < size; ++r) {
      const int32_t half = std::min(r, size - 1 - r);
      rows_.push_back({size / 2 - 1 - half, 2 * half + 2, offset});
      offset += rows_.back().width;
    }
  }

  const Tile* Find(int32_t r, int32_t c) const {
    if (r < 0 || r >= size_) return nullptr;
    const Row& row = rows_[r];
    return c < row.first || c >= row.first + row.width ? nullptr
                                                       : &tiles_[row.offset + c - row.first];
  }

  template <typename Visit>
  void ForEach(Visit visit) const {
    for (int32_t r = 0; r < size_; ++r) {
      const Row& row = rows_[r];
      for (int32_t i = 0; i < row.width; ++i) visit(r, row.first + i, tiles_[row.offset + i]);
    }
  }

 private:
  struct Row {
    int32_t first, width, offset;
  };

  int32_t size_;
  std::span<Tile> tiles_;
  std::vector<Row> rows_;
};

int RankOf(const Tile& tile) {
  return kRank[tile.terrain][tile.subtype];
}

void BlendTerrain(const std::array<int, 8>& rank, Tile& tile, Rng& rng) {
  for (int p = RankOf(tile) + 1; p < static_cast<int>(kPriority.size()); ++p) {
    if (std::find(rank.begin(), rank.end(), p) == rank.end()) continue;
    int code = 0;
    for (const Corner& corner : kCorners) {
      int digit = (rank[corner.first] >= p ? 1 : 0) + (rank[corner.second] >= p ? 2 : 0);
      if (digit == 0 && rank[corner.diagonal] >= p) digit = 4;
      code += digit * corner.weight;
    }
    const Ground over = kPriority[p];
    const uint32_t variant = VariantBase(tile.terrain, over.terrain) + rng.Bits() % kVariants;
    for (const int part : Parts(code)) {
      tile.terrain_transitions.push_back({over.terrain, over.subtype,
                                          static_cast<uint16_t>(kIndex[part]),
                                          static_cast<uint8_t>(variant)});
    }
  }
}

// `road` holds the neighbours' roads, -1 off the map. A road's edge lies on the road's own cells
// where it ends, and on the cells beside it where it turns.
void BlendRoad(const std::array<int, 8>& road, Tile& tile, Rng& rng) {
  int kind = 0;
  int code = 0;
  if (tile.road != 0) {
    for (const Corner& corner : kCorners) {
      if (road[corner.diagonal] != 0) continue;
      const int digit = (road[corner.first] == 0 ? 1 : 0) + (road[corner.second] == 0 ? 2 : 0);
      code += digit * corner.weight;
    }
  } else {
    std::array<int, kRoads> count{};
    for (const int neighbour : road) {
      if (neighbour > 0) ++count[neighbour];
    }
    kind = static_cast<int>(std::max_element(count.begin(), count.end()) - count.begin());
    if (count[kind] == 0) return;
    const auto joins = [&](int neighbour) {
      return road[neighbour] == kind || road[neighbour] < 0;
    };
    for (const Corner& corner : kCorners) {
      if (joins(corner.first) && joins(corner.second)) code += 3 * corner.weight;
    }
  }
  for (const int part : Parts(code)) {
    const uint32_t variant = 10 + rng.Bits() % kVariants;
    tile.road_transitions.push_back({static_cast<uint8_t>(kind),
                                     static_cast<uint16_t>(kIndex[part]),
                                     static_cast<uint8_t>(variant)});
  }
}

bool Valid(int32_t size, std::span<const Tile> tiles) {
  if (!IsMapSize(size) || tiles.size() != CountsOfLevel(size).tiles) return false;
  return std::all_of(tiles.begin(), tiles.end(), [](const Tile& tile) {
    return tile.terrain < kTerrains && tile.subtype <= 1 && RankOf(tile) >= 0 && tile.road < kRoads;
  });
}

}  // namespace

bool BuildSurfaceTransitions(int32_t size, uint32_t seed, std::span<Tile> tiles) {
  if (!Valid(size, tiles)) return false;
  const Level level(size, tiles);
  Rng rng(seed);
  level.ForEach([&](int32_t r, int32_t c, Tile& tile) {
    std::array<int, 8> rank;
    std::array<int, 8> road;
    for (size_t i = 0; i < kWallDirs.size(); ++i) {
      const Tile* neighbour = level.Find(r + kWallDirs[i].dr, c + kWallDirs[i].dc);
      rank[i] = RankOf(neighbour ? *neighbour : tile);
      road[i] = neighbour ? neighbour->road : -1;
    }
    BlendTerrain(rank, tile, rng);
    BlendRoad(road, tile, rng);
  });
  return true;
}

}  // namespace qv::random_map
