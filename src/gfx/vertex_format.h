// Direct3D's flexible vertex formats ("FVF"), and its kinds of primitives.
#pragma once

#include <array>
#include <cstdint>

namespace recomp::gfx {

// The bits of a format code. A vertex holds what they name, in this order.
inline constexpr uint32_t kFvfPosition = 0xE;  // mask: x, y, z, then rhw or up to five weights
inline constexpr uint32_t kFvfXyz = 0x2;
inline constexpr uint32_t kFvfXyzRhw = 0x4;
inline constexpr uint32_t kFvfW = 0x4000;  // with kFvfXyz
inline constexpr uint32_t kFvfNormal = 0x10;
inline constexpr uint32_t kFvfPointSize = 0x20;
inline constexpr uint32_t kFvfDiffuse = 0x40;
inline constexpr uint32_t kFvfSpecular = 0x80;
inline constexpr uint32_t kFvfTex1 = 0x100;  // times the number of texture coordinate sets

uint32_t FvfStride(uint32_t fvf);

// Where a vertex keeps what, in bytes.
struct FvfLayout {
  static constexpr int32_t kAbsent = -1;
  enum Position : int32_t { kXyz, kPretransformed, kXyzw };

  int32_t stride = 0;
  Position pos_kind = kXyz;
  int32_t weights = 0;  // floats after the position
  int32_t normal = kAbsent, psize = kAbsent, diffuse = kAbsent, specular = kAbsent;
  std::array<int32_t, 8> tex_offset = {kAbsent, kAbsent, kAbsent, kAbsent,
                                       kAbsent, kAbsent, kAbsent, kAbsent};
  std::array<int32_t, 8> tex_size = {};  // in floats
};
FvfLayout DecodeFvf(uint32_t fvf, uint32_t stride);

enum Primitive : uint32_t {
  kPointList = 1,
  kLineList,
  kLineStrip,
  kTriangleList,
  kTriangleStrip,
  kTriangleFan,
};

// Whole ones only; 0 for an unknown kind.
uint32_t PrimitiveCountFromVertices(uint32_t prim, uint32_t n);

}  // namespace recomp::gfx
