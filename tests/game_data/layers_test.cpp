/*
 * Checks how sheets of layers are unpacked into ARGB images. The sheets come from Sheet and Solid,
 * and a layer's rows are runs that point into its planes. Beyond the pixels themselves, the tests
 * look at where the reader finds the next layer, where it stops at damage, and how much it is
 * willing to unpack; there the names of the layers read are enough.
 */
#include "game_data/layers.h"

#include <gtest/gtest.h>

#include "resource_maker.h"

namespace qv::random_map {
namespace {

using namespace recomp::test;
using Pixels = std::vector<uint32_t>;

Layers Read(const std::string& bytes) {
  return ReadLayers(std::vector<uint8_t>(bytes.begin(), bytes.end()));
}

std::string Names(const Layers& layers) {
  std::string names;
  for (const auto& layer : layers) names += layer.first;
  return names;
}

TEST(LayersTest, RunsAreCutAtTheEdgeAndAtThePlanesEnd) {
  const Layers layers =
      Read(Sheet({{"a",
                   3,
                   5,
                   {{1, 9, 0}, {2, 1, 0}, {0, 3, 4}, {0, 3, 0xFFFFFFFF}, {0, 3, 2}},
                   {1, 2, 0, 3, 2}}}));
  // A run is first column, end column, first pixel. {1, 9, 0} is cut to columns 1 and 2, {2, 1, 0}
  // is empty, {0, 3, 4} finds one pixel before the plane ends, and a start of 0xFFFFFFFF finds
  // none. Colour 0 comes out with no alpha, and 3 as 0.
  EXPECT_EQ(layers.at("a").argb, (Pixels{0, 0xFF202122, 0xFF303132,  //
                                         0, 0, 0,                    //
                                         0xFF303132, 0, 0,           //
                                         0, 0, 0,                    //
                                         0x00101112, 0, 0xFF303132}));
}

TEST(LayersTest, AlphaGoesByThePixelsNumberNotItsColumn) {
  const Layers layers = Read(Sheet({{.name = "a",
                                     .w = 2,
                                     .h = 2,
                                     .runs = {{1, 2, 0}, {0, 2, 1}},
                                     .planes = {0, 1, 2, 0x1F, 0x08},
                                     .format = 4}}));
  // Alpha is half a byte, the low half first: 0x1F gives F to pixel 0 and 1 to pixel 1, 0x08 gives
  // 8 to pixel 2. Pixel 0 stands in column 1, so going by columns would mix them up.
  EXPECT_EQ(layers.at("a").argb, (Pixels{0, 0xFF101112, 0x11202122, 0x88303132}));
}

TEST(LayersTest, TheNextLayerFollowsTheLastPlane) {
  const struct {
    uint16_t pixels;
    uint8_t format;
    uint16_t flags;
    // The last run's end sets the pixel count, though the layer is 1 by 1. Format 3 has no alpha;
    // from 4 on, 125 pixels take 63 bytes more, rounded up, and flags add a last part. A wrong sum
    // would lose "b".
    size_t bytes;
  } cases[] = {{125, 3, 1, 125},
               {125, 4, 0, 125 + 63},
               {125, 4, 1, 125 + 63 + 2},
               {124, 9, 256, 124 + 62 + 1},
               {0, 4, 1, 0}};
  for (const auto& c : cases) {
    const MadeLayer first = {"a", 1,        1,      {{0, c.pixels, 0}}, std::string(c.bytes, 1),
                             {},  c.format, c.flags};
    EXPECT_EQ(Names(Read(Sheet({first, Solid("b", 1, 1)}))), "ab") << c.bytes;
  }
}

TEST(LayersTest, TheFirstDamagedLayerEndsTheSheet) {
  const std::string first = Sheet({Solid("a", 2, 2)});
  const std::string both = Sheet({Solid("a", 2, 2), {"b", 2, 1, {{0, 2, 0}}, "1234", {1}, 4, 1}});
  // Each possible cut is tried: a layer appears only once its last byte is there.
  for (size_t size = 0; size <= both.size(); ++size) {
    EXPECT_EQ(Names(Read(both.substr(0, size))), size < first.size()  ? ""
                                                 : size < both.size() ? "a"
                                                                      : "ab");
  }
  // 4096 is the longest side allowed. "c" is sound, but comes after the damage.
  EXPECT_EQ(Names(Read(Sheet({Solid("a", 4096, 1), Solid("b", 4097, 1), Solid("c", 1, 1)}))), "a");
  EXPECT_EQ(Names(Read(Sheet({Solid("a", 1, 4096), Solid("b", 1, 4097)}))), "a");
  // The last run ends before it begins, which makes four billion pixels.
  EXPECT_EQ(Names(Read(Sheet({{"a", 2, 1, {{2, 1, 0}}, "12"}}))), "");
}

TEST(LayersTest, KeepsEmptyLayersAndTheFirstOfAName) {
  // Names are lowercased before they are compared, so "ICON" is a duplicate and is dropped. A
  // negative width counts as 0.
  const Layers layers = Read(Sheet(
      {Solid("Icon", 1, 1), Solid("ICON", 2, 2), {"flat", 5, 0}, {"thin", -4, 1, {{0, 0, 0}}}}));
  EXPECT_EQ(layers,
            (Layers{{"icon", {1, 1, {0xFF202122}}}, {"flat", {5, 0, {}}}, {"thin", {0, 1, {}}}}));
}

TEST(LayersTest, ASmallSheetCannotAskForAllMemory) {
  std::vector<MadeLayer> layers;
  for (const char* name : {"a", "b", "c", "d", "e"}) {
    // Empty runs cost few bytes, yet each layer unpacks to 4096 * 4096 * 4 bytes, 64 MiB. Four are
    // read, 256 MiB in all, and the fifth is refused.
    layers.push_back({name, 4096, 4096, std::vector<MadeLayer::Run>(4096)});
  }
  EXPECT_EQ(Names(Read(Sheet(layers))), "abcd");
}

}  // namespace
}  // namespace qv::random_map
