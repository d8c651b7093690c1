// Direct3D 7's fixed-function state, and what it comes to on a GPU: a pipeline, a sampler for each
// stage and two uniform blocks.
#pragma once

#include <array>
#include <cstdint>
#include <map>

#include "gfx/d3d_states.h"
#include "gfx/device.h"
#include "gfx/gpu/keys.h"
#include "gfx/gpu/uniforms.h"
#include "gfx/vertex_format.h"

namespace recomp::gfx::gpu {

// What a pipeline has to know of the textures that it draws into.
struct TargetFormats {
  uint32_t count = 0;
  std::array<uint8_t, kColorTargets> color = {};
  bool alpha = false;  // of the first
  uint8_t write_mask = d3d::kWriteAll;
  SDL_GPUTextureFormat depth = SDL_GPU_TEXTUREFORMAT_INVALID;

  bool stencil() const;
  PipelineKey BaseKey() const {
    return {.write_mask = write_mask,
            .depth_format = static_cast<uint8_t>(depth),
            .targets = count,
            .fmt = color};
  }
};

struct FixedFunction {
  struct LightSlot {
    Light light{.type = d3d::kDirectionalLight, .diffuse = {1, 1, 1, 0}, .direction = {0, 0, 1}};
    bool on = false;
  };

  FixedFunction();  // Direct3D's defaults

  std::array<uint32_t, rs::kCount> render = {};
  std::array<std::array<uint32_t, tss::kCount>, kStages> stages = {};
  std::array<Mat, kWorlds> world;
  Mat view = kIdentity, proj = kIdentity;
  std::array<Mat, kStages> tex;
  std::array<Vec4, kClipPlanes> clip = {};
  Viewport viewport{0, 0, 1, 1, 0, 1};
  Material material;
  std::map<uint32_t, LightSlot> lights;

  Mat* Transform(uint32_t type);  // null for an unknown one

  PipelineKey DrawKey(SDL_GPUPrimitiveType prim, const TargetFormats& target) const;
  SamplerKey StageSampler(uint32_t stage) const;

  // Without what the draw adds: the layout, the target's size, which stages have a texture.
  VsUniforms VertexUniforms() const;
  FsUniforms FragmentUniforms() const;
};

void PatchTexture(FsUniforms& block, uint32_t stage, bool textured);
void PatchLayout(VsUniforms& block, const FvfLayout& layout);

}  // namespace recomp::gfx::gpu
