/*
 * Checks how a Direct3D vertex format code becomes a stride and the byte offsets of a vertex's
 * parts.
 */
#include "gfx/vertex_format.h"

#include <gtest/gtest.h>

namespace recomp::gfx {
namespace {

TEST(VertexFormat, Strides) {
  const std::pair<uint32_t, uint32_t> cases[] = {{0, 0},      {0x4002, 16},   {0x102, 20},
                                                 {0x112, 32}, {0x1C4, 32},    {0xE, 32},
                                                 {0x22, 16},  {0xE40402, 52}, {0xF02, 132}};
  for (const auto& [fvf, stride] : cases) EXPECT_EQ(FvfStride(fvf), stride) << std::hex << fvf;
}

TEST(VertexFormat, PartsFollowEachOtherAfterTheWeights) {
  // Position and two weights take 20 bytes, then come normal, point size and two colours. The
  // texture coordinates have 1, 4 and 2 floats, so they would end at 72, but the stride given
  // wins. Absent sets have offset -1.
  const FvfLayout layout = DecodeFvf(0x0B03F8, 100);
  EXPECT_EQ(layout.stride, 100);
  EXPECT_EQ(
      (std::array{layout.weights, layout.normal, layout.psize, layout.diffuse, layout.specular}),
      (std::array{2, 20, 32, 36, 40}));
  EXPECT_EQ(layout.tex_offset, (std::array{44, 48, 64, -1, -1, -1, -1, -1}));
  EXPECT_EQ(layout.tex_size, (std::array{1, 4, 2, 0, 0, 0, 0, 0}));
}

}  // namespace
}  // namespace recomp::gfx
