/*
 * Turns Direct3D state into what a GPU draw takes: a pipeline key, a sampler key for a stage and
 * two uniform blocks. One FixedFunction holds the state; its constructor sets defaults, Transform
 * hands out matrices to write to, and its const methods build each result afresh from the current
 * values. The helpers above them each translate one group of states. The two Patch functions come
 * last, on a finished block, because they fill in what depends on the draw and may change an
 * operation already written there.
 */
#include "gfx/gpu/fixed_function.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace recomp::gfx::gpu {
namespace {

using namespace d3d;

// States are stored as 32-bit integers, and the fractional ones keep a float's bits.
// Reinterpreting 0x3F800000 gives 1.0, where a plain conversion would give 1065353216.
float AsFloat(uint32_t state) {
  return std::bit_cast<float>(state);
}

// Comparisons, stencil and blend operations have the same numbers in Direct3D and SDL.
uint8_t Among(uint32_t value, uint32_t first, uint32_t last, uint32_t otherwise) {
  // The range check comes before the narrowing to eight bits, so 257 becomes `otherwise` instead
  // of wrapping round to a valid 1.
  return static_cast<uint8_t>(value >= first && value <= last ? value : otherwise);
}
uint8_t Comparison(uint32_t value) {
  return Among(value, kNever, kAlways, kAlways);
}
uint8_t StencilOp(uint32_t value) {
  return Among(value, kStencilKeep, kStencilDecrement, kStencilKeep);
}

// Every target stores an alpha, but one whose format has none counts as opaque.
SDL_GPUBlendFactor BlendFactor(uint32_t blend, bool target_alpha) {
  switch (blend) {
    case kZero:
      return SDL_GPU_BLENDFACTOR_ZERO;
    case kSrcColor:
      return SDL_GPU_BLENDFACTOR_SRC_COLOR;
    case kInvSrcColor:
      return SDL_GPU_BLENDFACTOR_ONE_MINUS_SRC_COLOR;
    case kSrcAlpha:
      return SDL_GPU_BLENDFACTOR_SRC_ALPHA;
    case kInvSrcAlpha:
      return SDL_GPU_BLENDFACTOR_ONE_MINUS_SRC_ALPHA;
    case kDestAlpha:
      // Without an alpha in the format, destination alpha reads as 1. The factor is then the
      // constant one, and its inverse below zero, whatever alpha the texture really stores.
      return target_alpha ? SDL_GPU_BLENDFACTOR_DST_ALPHA : SDL_GPU_BLENDFACTOR_ONE;
    case kInvDestAlpha:
      return target_alpha ? SDL_GPU_BLENDFACTOR_ONE_MINUS_DST_ALPHA : SDL_GPU_BLENDFACTOR_ZERO;
    case kDestColor:
      return SDL_GPU_BLENDFACTOR_DST_COLOR;
    case kInvDestColor:
      return SDL_GPU_BLENDFACTOR_ONE_MINUS_DST_COLOR;
    case kSrcAlphaSat:
      return SDL_GPU_BLENDFACTOR_SRC_ALPHA_SATURATE;
    case kBlendFactor:
      return SDL_GPU_BLENDFACTOR_CONSTANT_COLOR;
    case kInvBlendFactor:
      return SDL_GPU_BLENDFACTOR_ONE_MINUS_CONSTANT_COLOR;
    default:
      return SDL_GPU_BLENDFACTOR_ONE;
  }
}

using RenderStates = std::array<uint32_t, rs::kCount>;

// The two "both" values of the source state decide both factors, and the destination state is then
// ignored. kBothInvSrcAlpha, for instance, gives one minus source alpha for the source and source
// alpha for the destination. They must be resolved here, as BlendFactor would turn them into one.
void AddBlending(PipelineKey& key, const RenderStates& render, bool target_alpha) {
  uint32_t src = render[rs::kSrcBlend], dst = render[rs::kDestBlend];
  if (src == kBothSrcAlpha) src = kSrcAlpha, dst = kInvSrcAlpha;
  if (src == kBothInvSrcAlpha) src = kInvSrcAlpha, dst = kSrcAlpha;
  key.blend = true;
  key.src = BlendFactor(src, target_alpha);
  key.dst = BlendFactor(dst, target_alpha);
  key.op = Among(render[rs::kBlendOp], kBlendOpAdd, kBlendOpMax, kBlendOpAdd);
}

// Direct3D gives a depth bias as a fraction of the range; the GPU counts its format's steps.
float DepthSteps(SDL_GPUTextureFormat format) {
  switch (format) {
    case SDL_GPU_TEXTUREFORMAT_D16_UNORM:
      return (1 << 16) - 1;
    case SDL_GPU_TEXTUREFORMAT_D24_UNORM:
    case SDL_GPU_TEXTUREFORMAT_D24_UNORM_S8_UINT:
      return (1 << 24) - 1;
    default:
      // A float's step varies with its size. This takes the step at 1.0, which is 2^-23 with 23
      // stored mantissa bits.
      return 1 << 23;
  }
}

void AddDepth(PipelineKey& key, const RenderStates& render, SDL_GPUTextureFormat format) {
  constexpr float kZBiasStep = 5e-6f;
  key.depth_test = render[rs::kZEnable] != 0;
  // Direct3D writes no depth while the depth test is off, so the write flag depends on both
  // states.
  key.depth_write = key.depth_test && render[rs::kZWriteEnable] != 0;
  key.depth_func = Comparison(render[rs::kZFunc]);
  // kZBias is a plain integer and kDepthBias holds float bits. A higher kZBias brings a surface
  // nearer, hence the subtraction. With kZBias 2, no other bias and a 16-bit buffer: (0 - 0.00001)
  // * 65535, or about -0.66 steps.
  const float z_bias = static_cast<float>(render[rs::kZBias]) * kZBiasStep;
  key.bias_const = (AsFloat(render[rs::kDepthBias]) - z_bias) * DepthSteps(format);
  key.bias_slope = AsFloat(render[rs::kSlopeScaleDepthBias]);
}

void AddStencil(PipelineKey& key, const RenderStates& render) {
  key.stencil = true;
  key.s_fail = StencilOp(render[rs::kStencilFail]);
  key.s_zfail = StencilOp(render[rs::kStencilZFail]);
  key.s_pass = StencilOp(render[rs::kStencilPass]);
  key.s_func = Comparison(render[rs::kStencilFunc]);
  // Stencil values have eight bits, so a mask of 0xFFFFFFFF becomes 0xFF. The reference value is
  // no part of the key; it is set for each draw.
  key.s_read = static_cast<uint8_t>(render[rs::kStencilMask]);
  key.s_write = static_cast<uint8_t>(render[rs::kStencilWriteMask]);
}

SDL_GPUSamplerAddressMode AddressMode(uint32_t mode) {
  // SDL's GPU interface has only repeat, mirrored repeat and clamp to edge. Mirror-once therefore
  // goes on mirroring, and a border shows the edge texels instead of a border colour.
  if (mode == kMirror || mode == kMirrorOnce) return SDL_GPU_SAMPLERADDRESSMODE_MIRRORED_REPEAT;
  if (mode == kClamp || mode == kBorder) return SDL_GPU_SAMPLERADDRESSMODE_CLAMP_TO_EDGE;
  return SDL_GPU_SAMPLERADDRESSMODE_REPEAT;
}

Vec4 Fog(const RenderStates& render) {
  return {AsFloat(render[rs::kFogStart]), AsFloat(render[rs::kFogEnd]),
          AsFloat(render[rs::kFogDensity]), 0};
}

GpuLight InViewSpace(const Light& light, const Mat& view) {
  constexpr float kEndless = 1e30f;
  // A w of 1 lets the view's translation move the position; the 0 below keeps it out of the
  // direction.
  const Vec4 at = Times(Vec4{light.position[0], light.position[1], light.position[2], 1}, view);
  const Vec4 to = Times(Vec4{light.direction[0], light.direction[1], light.direction[2], 0}, view);
  const float length = std::hypot(to[0], to[1], to[2]);
  // Normalizes the direction and turns it round, to point towards the light: {0, 0, 2} has length
  // 2 and scale -0.5, which gives {0, 0, -1} under an identity view. A zero direction stays zero
  // instead of being divided by zero.
  const float scale = length > 0 ? -1 / length : -1;
  // A range of zero or less counts as endless. Theta and phi are whole cone angles, so their
  // halves are what an angle from the axis compares with.
  return {.diffuse = light.diffuse,
          .specular = light.specular,
          .ambient = light.ambient,
          .position = {at[0], at[1], at[2]},
          .range = light.range > 0 ? light.range : kEndless,
          .direction = {to[0] * scale, to[1] * scale, to[2] * scale},
          .falloff = light.falloff,
          .atten = {light.attenuation0, light.attenuation1, light.attenuation2},
          .type = static_cast<float>(light.type),
          .cos_inner = std::cos(light.theta / 2),
          .cos_outer = std::cos(light.phi / 2)};
}

void AddTransforms(VsUniforms& u, const FixedFunction& state) {
  const uint32_t weights = state.render[rs::kVertexBlend];
  // n weights need n + 1 matrices, the last weight being implied. The check keeps the loop inside
  // `world`; a larger value turns blending off and leaves just the first matrix.
  u.blend_weights = weights < kWorlds ? weights : 0;
  for (uint32_t i = 0; i <= u.blend_weights; ++i) {
    u.world_view[i] = Times(state.world[i], state.view);
    u.normal[i] = NormalMatrix(u.world_view[i]);
  }
  u.normalize_normals = state.render[rs::kNormalizeNormals] != 0;
  u.proj = state.proj;
  // With row vectors this element carries z into w. It is zero in an orthographic projection,
  // where w does not depend on depth.
  u.perspective = state.proj[2][3] != 0;
  u.tex = state.tex;
  const Viewport& v = state.viewport;
  u.viewport = {static_cast<float>(v.x), static_cast<float>(v.y),
                static_cast<float>(std::max(v.width, 1u)),
                static_cast<float>(std::max(v.height, 1u))};

  // Drops bits for planes that do not exist. With no plane on, the matrix inversion is skipped and
  // the planes stay as the block was initialized.
  u.clip_planes = state.render[rs::kClipPlaneEnable] & ((1 << kClipPlanes) - 1);
  if (!u.clip_planes) return;
  // A plane must give the same dot product with a view-space point as it gave with the world-space
  // one, so it goes through the inverse transpose of the view matrix.
  const Mat planes_to_view = Transposed(Inverse(state.view));
  for (uint32_t i = 0; i < kClipPlanes; ++i) u.clip[i] = Times(state.clip[i], planes_to_view);
}

void AddLighting(VsUniforms& u, const FixedFunction& state) {
  const RenderStates& render = state.render;
  u.lighting = render[rs::kLighting] != 0;
  u.specular_on = render[rs::kSpecularEnable] != 0;
  u.local_viewer = render[rs::kLocalViewer] != 0;
  u.ambient = Argb(render[rs::kAmbient]);
  u.mat_diffuse = state.material.diffuse;
  u.mat_ambient = state.material.ambient;
  u.mat_specular = state.material.specular;
  u.mat_emissive = state.material.emissive;
  u.mat_power = state.material.power;
  u.color_vertex = render[rs::kColorVertex] != 0;
  u.diffuse_source = render[rs::kDiffuseMaterialSource];
  u.specular_source = render[rs::kSpecularMaterialSource];
  u.ambient_source = render[rs::kAmbientMaterialSource];
  u.emissive_source = render[rs::kEmissiveMaterialSource];
  // Lights that are on are packed without gaps, in the order of their index: 0, 5 and 9 land in
  // slots 0, 1 and 2. Once kLights are taken, those with higher indices are left out.
  for (const auto& [index, slot] : state.lights) {
    if (slot.on && u.light_count < kLights)
      u.lights[u.light_count++] = InViewSpace(slot.light, state.view);
  }
}

}  // namespace

bool TargetFormats::stencil() const {
  return depth == SDL_GPU_TEXTUREFORMAT_D24_UNORM_S8_UINT ||
         depth == SDL_GPU_TEXTUREFORMAT_D32_FLOAT_S8_UINT;
}

FixedFunction::FixedFunction() {
  SetDefaultRenderStates(render);
  // Each stage is told its number because Direct3D's defaults differ: the first stage modulates,
  // the others are disabled.
  for (uint32_t index = 0; auto& stage : stages) SetDefaultStageStates(index++, stage);
  world.fill(kIdentity);
  tex.fill(kIdentity);
}

// The pointer leads into this object, so writing through it changes the state for later draws.
// World matrices 1 to 3 follow the first in one array: kWorld2 gives world[2].
Mat* FixedFunction::Transform(uint32_t type) {
  if (type == kWorld) return &world[0];
  if (type == kView) return &view;
  if (type == kProjection) return &proj;
  if (type >= kWorld1 && type <= kWorld3) return &world[1 + type - kWorld1];
  if (type >= kTexture0 && type < kTexture0 + kStages) return &tex[type - kTexture0];
  return nullptr;
}

PipelineKey FixedFunction::DrawKey(SDL_GPUPrimitiveType prim, const TargetFormats& target) const {
  PipelineKey key = target.BaseKey();
  key.prim = prim;
  // SDL has no point fill, so both wireframe and point mode draw lines.
  if (render[rs::kFillMode] != kFillSolid) key.fill = SDL_GPU_FILLMODE_LINE;

  const uint32_t cull = render[rs::kCullMode];
  if ((prim == SDL_GPU_PRIMITIVETYPE_TRIANGLELIST || prim == SDL_GPU_PRIMITIVETYPE_TRIANGLESTRIP) &&
      (cull == kCullClockwise || cull == kCullCounterClockwise)) {
    // Back faces are always the ones culled; the choice lies in which winding is the front. To
    // drop clockwise triangles, counter-clockwise ones become the front. Lines and points have no
    // winding and are left alone.
    key.cull = SDL_GPU_CULLMODE_BACK;
    if (cull == kCullClockwise) key.front = SDL_GPU_FRONTFACE_COUNTER_CLOCKWISE;
  }

  // Blend fields are filled in only when blending is on. Draws that differ just in unused factors
  // thus get equal keys.
  if (render[rs::kAlphaBlendEnable]) AddBlending(key, render, target.alpha);
  // The target's own mask is narrowed, never widened.
  key.write_mask &= render[rs::kColorWriteEnable];
  if (target.depth != SDL_GPU_TEXTUREFORMAT_INVALID) AddDepth(key, render, target.depth);
  if (target.stencil() && render[rs::kStencilEnable]) AddStencil(key, render);
  return key;
}

// `stage` must be below kStages; it is not checked here.
SamplerKey FixedFunction::StageSampler(uint32_t stage) const {
  constexpr uint32_t kMostAnisotropy = 16;
  const auto& state = stages[stage];
  SamplerKey key{.mip = SamplerKey::kNoMipmaps};
  if (state[tss::kMinFilter] != kFilterPoint) key.min = SDL_GPU_FILTER_LINEAR;
  if (state[tss::kMagFilter] != kFilterPoint) key.mag = SDL_GPU_FILTER_LINEAR;
  if (state[tss::kMipFilter] == kMipPoint) key.mip = SDL_GPU_SAMPLERMIPMAPMODE_NEAREST;
  if (state[tss::kMipFilter] == kMipLinear) key.mip = SDL_GPU_SAMPLERMIPMAPMODE_LINEAR;
  key.u = AddressMode(state[tss::kAddressU]);
  key.v = AddressMode(state[tss::kAddressV]);
  // Only an anisotropic filter sets the limit, kept within 1 to 16: a state of 0 gives 1, and 32
  // gives 16.
  if (state[tss::kMinFilter] == kMinAnisotropic || state[tss::kMagFilter] == kMagAnisotropic) {
    key.aniso = static_cast<uint8_t>(std::clamp(state[tss::kMaxAnisotropy], 1u, kMostAnisotropy));
  }
  key.lod_bias = AsFloat(state[tss::kMipmapLodBias]);
  // Direct3D's "max" level is the most detailed one allowed, hence the lowest level of detail
  // here. A value of 2 skips the two largest images. Unlike the bias, it is a plain integer.
  key.min_lod = static_cast<float>(state[tss::kMaxMipLevel]);
  return key;
}

VsUniforms FixedFunction::VertexUniforms() const {
  VsUniforms u{};
  AddTransforms(u, *this);
  AddLighting(u, *this);
  u.fog = Fog(render);
  u.fog_on = render[rs::kFogEnable] != 0;
  u.fog_vertex_mode = render[rs::kFogVertexMode];
  u.fog_table_mode = render[rs::kFogTableMode];
  u.range_fog = render[rs::kRangeFogEnable] != 0;
  u.point_size = AsFloat(render[rs::kPointSize]);
  for (uint32_t s = 0; s < kStages; ++s) {
    u.tci[s] = stages[s][tss::kTexCoordIndex];
    u.ttf[s] = stages[s][tss::kTextureTransformFlags];
  }
  return u;
}

FsUniforms FixedFunction::FragmentUniforms() const {
  FsUniforms u{};
  for (uint32_t s = 0; s < kStages; ++s) {
    const auto& state = stages[s];
    u.color[s] = {state[tss::kColorOp], state[tss::kColorArg1], state[tss::kColorArg2],
                  state[tss::kColorArg0]};
    u.alpha[s] = {state[tss::kAlphaOp], state[tss::kAlphaArg1], state[tss::kAlphaArg2],
                  state[tss::kAlphaArg0]};
    const uint32_t flags = state[tss::kTextureTransformFlags];
    const int32_t count = std::min<int32_t>(flags & kCoordinateCount, 4);
    // A projected stage divides by its last coordinate, given as an index: three coordinates give
    // 2. With fewer than two there is nothing to divide by, and -1 means no division.
    u.stage[s] = {.result = state[tss::kResultArg],
                  .divisor = flags & kProjected && count >= 2 ? count - 1 : -1};
  }
  u.tfactor = Argb(render[rs::kTextureFactor]);
  u.fog_color = Argb(render[rs::kFogColor]);
  u.fog = Fog(render);
  u.fog_table_mode = render[rs::kFogTableMode];
  // With fog on, any table mode takes precedence over the vertex fog.
  if (render[rs::kFogEnable])
    u.fog_kind = u.fog_table_mode ? FsUniforms::kPixelFog : FsUniforms::kVertexFog;
  if (render[rs::kAlphaTestEnable]) u.alpha_func = render[rs::kAlphaFunc];
  u.alpha_ref = static_cast<uint8_t>(render[rs::kAlphaRef]);
  u.flat_shading = render[rs::kShadeMode] == kShadeFlat;
  u.specular_on = render[rs::kSpecularEnable] != 0;
  return u;
}

// As in Direct3D, a stage that would begin with a texture that it lacks ends the cascade. That is
// how the default states draw plain colours.
void PatchTexture(FsUniforms& block, uint32_t stage, bool textured) {
  block.stage[stage].textured = textured;
  FsUniforms::Operation& color = block.color[stage];
  // The mask strips modifiers from the argument, leaving its source. kOpSelectArg2 is spared
  // because it never reads the first argument. A later call with `textured` true does not bring
  // the operation back, so start from a fresh block.
  if (!textured && color.op != kOpSelectArg2 && (color.arg1 & kArgSourceMask) == kArgTexture) {
    color.op = kOpDisable;
  }
}

void PatchLayout(VsUniforms& block, const FvfLayout& layout) {
  block.stride = layout.stride;
  block.pos_kind = layout.pos_kind;
  block.weights = layout.weights;
  block.normal_at = layout.normal;
  block.psize_at = layout.psize;
  block.diffuse_at = layout.diffuse;
  block.specular_at = layout.specular;
  block.tex_offset = layout.tex_offset;
  // A coordinate set with size 0 is given two components, while other sizes pass unchanged: 0, 3
  // becomes 2, 3.
  std::ranges::replace_copy(layout.tex_size, block.tex_size.begin(), 0, 2);
}

}  // namespace recomp::gfx::gpu
