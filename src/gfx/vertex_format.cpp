/*
 * Works out from a vertex format code how many bytes a vertex takes and where its parts begin, and
 * counts the primitives in a run of vertices. FvfStride and DecodeFvf walk the parts separately
 * but share the helpers for positions and texture sets, so a new part has to be added to both.
 */
#include "gfx/vertex_format.h"

#include <algorithm>
#include <utility>

namespace recomp::gfx {
namespace {

constexpr int32_t kFloat = 4;

// 0 without a position.
int32_t PositionFloats(uint32_t fvf) {
  constexpr std::array<int32_t, 8> kFloats = {0, 3, 4, 4, 5, 6, 7, 8};
  if ((fvf & (kFvfPosition | kFvfW)) == (kFvfXyz | kFvfW)) return 4;
  // The mask's lowest bit is 2, so halving gives an index from 0 to 7. Code 0x6 gives 3, which is
  // four floats: x, y, z and one weight.
  return kFloats[(fvf & kFvfPosition) / 2];
}

uint32_t TexSets(uint32_t fvf) {
  return fvf / kFvfTex1 & 15;
}

// The upper half of the code has two bits for each of the first eight sets.
int32_t TexFloats(uint32_t fvf, uint32_t set) {
  constexpr std::array<int32_t, 4> kSizes = {2, 3, 4, 1};
  // The two-bit codes are not in order of size: 0 means two floats and 3 means one.
  return kSizes[fvf >> 16 >> 2 * set & 3];
}

}  // namespace

uint32_t FvfStride(uint32_t fvf) {
  // Code 0x112 has a position, a normal and one texture set of two floats: 3 + 3 + 2 floats, or 32
  // bytes.
  int32_t floats = PositionFloats(fvf) + (fvf & kFvfNormal ? 3 : 0);
  for (const uint32_t word : {kFvfPointSize, kFvfDiffuse, kFvfSpecular})
    floats += (fvf & word) != 0;
  for (uint32_t set = 0; set < TexSets(fvf); ++set) floats += TexFloats(fvf, set);
  return static_cast<uint32_t>(floats * kFloat);
}

FvfLayout DecodeFvf(uint32_t fvf, uint32_t stride) {
  FvfLayout layout{.stride = static_cast<int32_t>(stride)};
  const uint32_t position = fvf & (kFvfPosition | kFvfW);
  if (position == (kFvfXyz | kFvfW)) {
    layout.pos_kind = FvfLayout::kXyzw;
  } else if (position == kFvfXyzRhw) {
    layout.pos_kind = FvfLayout::kPretransformed;
  } else if (position > kFvfXyzRhw && position <= kFvfPosition) {
    // Code 0xA has six floats, of which three are weights.
    layout.weights = PositionFloats(fvf) - 3;
  }

  int32_t next = kFloat * (layout.pos_kind == FvfLayout::kXyz ? 3 + layout.weights : 4);
  // Returns where a part begins and moves `next` past it, so the calls must keep the vertex's
  // order. For code 0x112 the normal is at byte 12 and the texture set at 24.
  const auto take = [&](int32_t floats) { return std::exchange(next, next + kFloat * floats); };
  if (fvf & kFvfNormal) layout.normal = take(3);
  if (fvf & kFvfPointSize) layout.psize = take(1);
  if (fvf & kFvfDiffuse) layout.diffuse = take(1);
  if (fvf & kFvfSpecular) layout.specular = take(1);
  for (uint32_t set = 0; set < std::min<uint32_t>(TexSets(fvf), layout.tex_size.size()); ++set) {
    layout.tex_size[set] = TexFloats(fvf, set);
    layout.tex_offset[set] = take(layout.tex_size[set]);
  }
  return layout;
}

uint32_t PrimitiveCountFromVertices(uint32_t prim, uint32_t n) {
  switch (prim) {
    case kPointList:
      return n;
    case kLineList:
      return n / 2;
    case kLineStrip:
      // The maximum keeps the unsigned subtraction from wrapping, so no vertices give 0 lines.
      return std::max(n, 1u) - 1;
    case kTriangleList:
      return n / 3;
    case kTriangleStrip:
    case kTriangleFan:
      return std::max(n, 2u) - 2;
    default:
      return 0;
  }
}

}  // namespace recomp::gfx
