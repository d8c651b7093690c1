// What the shaders are told. These blocks are handed over byte for byte, so each has to match its
// std140 twin in shaders/. They have no hidden padding, and can be compared as memory. What `zero`
// is for is told in shaders/fixed_function.glsl.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "gfx/device.h"
#include "gfx/gpu/matrix.h"

namespace recomp::gfx::gpu {

inline constexpr uint32_t kStages = 8;
inline constexpr uint32_t kWorlds = 4;
inline constexpr uint32_t kClipPlanes = 8;
inline constexpr uint32_t kLights = 8;

// In view space.
struct GpuLight {
  Color diffuse, specular, ambient;
  float position[3], range;
  float direction[3], falloff;  // towards the light
  float atten[3], type;
  float cos_inner, cos_outer, unused[2];
};

struct VsUniforms {
  Mat world_view[kWorlds], normal[kWorlds], proj;
  std::array<Mat, kStages> tex;
  Vec4 viewport;
  float target_w, target_h, perspective, unused0;
  Color ambient, mat_diffuse, mat_ambient, mat_specular, mat_emissive;
  float mat_power, unused1[3];
  Vec4 fog;  // start, end, density
  Vec4 clip[kClipPlanes];
  GpuLight lights[kLights];
  int32_t stride, position_at, normal_at, diffuse_at;
  int32_t specular_at, psize_at, weights, base;
  std::array<int32_t, kStages> tex_offset, tex_size;
  uint32_t pos_kind, lighting, normalize_normals, local_viewer;
  uint32_t color_vertex, diffuse_source, specular_source, ambient_source;
  uint32_t emissive_source, fog_vertex_mode, fog_table_mode, range_fog;
  uint32_t specular_on, blend_weights, clip_planes, light_count;
  uint32_t fog_on, unused2[3];
  uint32_t tci[kStages], ttf[kStages];
  float point_size;
  uint32_t zero, unused3[2];
};

struct FsUniforms {
  struct Operation {
    uint32_t op, arg1, arg2, arg0;
  };
  struct Stage {
    uint32_t result, textured;
    int32_t divisor;  // the component that projected coordinates are divided by, or -1
    uint32_t unused;
  };
  enum FogKind : uint32_t { kNoFog, kVertexFog, kPixelFog };

  Operation color[kStages], alpha[kStages];
  Stage stage[kStages];
  Color tfactor, fog_color;
  Vec4 fog;
  uint32_t alpha_func, alpha_ref, fog_kind, fog_table_mode;
  uint32_t flat_shading, specular_on, zero, unused;
};

struct PresentParams {
  Vec4 size;  // of the source: width, height and their reciprocals
  float dst_w, dst_h;
  float sharpness;
  uint32_t premultiplied;
  Vec4 rect;  // x, y, width, height, as present.glsl says
};

static_assert(sizeof(GpuLight) == 112 && sizeof(PresentParams) == 48);
static_assert(offsetof(VsUniforms, normal) == 256 && offsetof(VsUniforms, proj) == 512 &&
              offsetof(VsUniforms, tex) == 576 && offsetof(VsUniforms, viewport) == 1088 &&
              offsetof(VsUniforms, target_w) == 1104 && offsetof(VsUniforms, ambient) == 1120 &&
              offsetof(VsUniforms, mat_diffuse) == 1136 &&
              offsetof(VsUniforms, mat_power) == 1200 && offsetof(VsUniforms, fog) == 1216 &&
              offsetof(VsUniforms, clip) == 1232 && offsetof(VsUniforms, lights) == 1360 &&
              offsetof(VsUniforms, stride) == 2256 && offsetof(VsUniforms, tex_offset) == 2288 &&
              offsetof(VsUniforms, tex_size) == 2320 && offsetof(VsUniforms, pos_kind) == 2352 &&
              offsetof(VsUniforms, fog_on) == 2416 && offsetof(VsUniforms, tci) == 2432 &&
              offsetof(VsUniforms, ttf) == 2464 && offsetof(VsUniforms, point_size) == 2496 &&
              sizeof(VsUniforms) == 2512);
static_assert(offsetof(FsUniforms, alpha) == 128 && offsetof(FsUniforms, stage) == 256 &&
              offsetof(FsUniforms, tfactor) == 384 && offsetof(FsUniforms, fog) == 416 &&
              offsetof(FsUniforms, alpha_func) == 432 &&
              offsetof(FsUniforms, flat_shading) == 448 && sizeof(FsUniforms) == 464);

constexpr Color Argb(uint32_t argb) {
  const auto channel = [argb](int shift) { return static_cast<float>(argb >> shift & 0xFF) / 255; };
  return {channel(16), channel(8), channel(0), channel(24)};
}

}  // namespace recomp::gfx::gpu
