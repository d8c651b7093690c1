// What pipelines and samplers are made from, and found again by. A byte holds a value of SDL's
// enumerations. Keys are compared as memory, so that one with a NaN in it is found again too.
#pragma once

#include <SDL3/SDL_gpu.h>

#include <array>
#include <cstdint>
#include <cstring>
#include <string_view>
#include <unordered_map>

namespace recomp::gfx::gpu {

inline constexpr int kColorTargets = 4;

// As it stands, it overwrites the target with triangles.
struct PipelineKey {
  uint8_t prim = SDL_GPU_PRIMITIVETYPE_TRIANGLELIST;
  uint8_t fill = SDL_GPU_FILLMODE_FILL;
  uint8_t cull = SDL_GPU_CULLMODE_NONE, front = SDL_GPU_FRONTFACE_CLOCKWISE;
  uint8_t blend = false;
  uint8_t src = SDL_GPU_BLENDFACTOR_ONE, dst = SDL_GPU_BLENDFACTOR_ZERO, op = SDL_GPU_BLENDOP_ADD;
  uint8_t write_mask = 0xF;  // of the first target; the others are not written
  uint8_t depth_test = false, depth_write = false, depth_func = SDL_GPU_COMPAREOP_ALWAYS;
  uint8_t stencil = false;
  uint8_t s_fail = SDL_GPU_STENCILOP_KEEP, s_zfail = SDL_GPU_STENCILOP_KEEP;
  uint8_t s_pass = SDL_GPU_STENCILOP_KEEP, s_func = SDL_GPU_COMPAREOP_ALWAYS;
  uint8_t s_read = 0, s_write = 0;
  uint8_t depth_format = SDL_GPU_TEXTUREFORMAT_INVALID;
  float bias_const = 0, bias_slope = 0;
  uint32_t targets = 0;
  std::array<uint8_t, kColorTargets> fmt = {};
};

struct SamplerKey {
  static constexpr uint8_t kNoMipmaps = 255;

  uint8_t min = SDL_GPU_FILTER_NEAREST, mag = SDL_GPU_FILTER_NEAREST;
  uint8_t mip = SDL_GPU_SAMPLERMIPMAPMODE_NEAREST;
  uint8_t u = SDL_GPU_SAMPLERADDRESSMODE_CLAMP_TO_EDGE;
  uint8_t v = SDL_GPU_SAMPLERADDRESSMODE_CLAMP_TO_EDGE;
  uint8_t aniso = 1;
  uint8_t pad[2] = {};
  float lod_bias = 0, min_lod = 0;
};
inline constexpr SamplerKey kNearestSampler{};
inline constexpr SamplerKey kLinearSampler{SDL_GPU_FILTER_LINEAR, SDL_GPU_FILTER_LINEAR};

static_assert(sizeof(PipelineKey) == 36 && sizeof(SamplerKey) == 16, "no hidden padding");

template <class T>
bool SameBytes(const T& a, const T& b) {
  return std::memcmp(&a, &b, sizeof(T)) == 0;
}

// Hash and equality in one.
template <class Key>
struct BytesHash {
  size_t operator()(const Key& key) const {
    return std::hash<std::string_view>()({reinterpret_cast<const char*>(&key), sizeof key});
  }
  bool operator()(const Key& a, const Key& b) const { return SameBytes(a, b); }
};
template <class Key, class Value>
using Cache = std::unordered_map<Key, Value, BytesHash<Key>, BytesHash<Key>>;

}  // namespace recomp::gfx::gpu
