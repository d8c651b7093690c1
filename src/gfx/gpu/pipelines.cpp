// Shaders, pipelines and samplers. A pipeline is made when it is first used: that is when the
// driver compiles.
#include <algorithm>
#include <cmath>

#include "gfx/gpu/device_impl.h"
#include "runtime/process/log.h"

namespace recomp::gfx::gpu {
namespace {

// Depth bias is switched on as soon as either factor differs from zero, so the key needs no flag
// of its own for it.
SDL_GPURasterizerState Rasterizer(const PipelineKey& key) {
  return {.fill_mode = static_cast<SDL_GPUFillMode>(key.fill),
          .cull_mode = static_cast<SDL_GPUCullMode>(key.cull),
          .front_face = static_cast<SDL_GPUFrontFace>(key.front),
          .depth_bias_constant_factor = key.bias_const,
          .depth_bias_slope_factor = key.bias_slope,
          .enable_depth_bias = key.bias_const != 0 || key.bias_slope != 0,
          .enable_depth_clip = true};
}

// The key has one set of stencil operations, which serves front and back faces alike.
SDL_GPUDepthStencilState DepthStencil(const PipelineKey& key) {
  const SDL_GPUStencilOpState stencil{.fail_op = static_cast<SDL_GPUStencilOp>(key.s_fail),
                                      .pass_op = static_cast<SDL_GPUStencilOp>(key.s_pass),
                                      .depth_fail_op = static_cast<SDL_GPUStencilOp>(key.s_zfail),
                                      .compare_op = static_cast<SDL_GPUCompareOp>(key.s_func)};
  return {.compare_op = static_cast<SDL_GPUCompareOp>(key.depth_func),
          .back_stencil_state = stencil,
          .front_stencil_state = stencil,
          .compare_mask = key.s_read,
          .write_mask = key.s_write,
          .enable_depth_test = key.depth_test != 0,
          .enable_depth_write = key.depth_write != 0,
          .enable_stencil_test = key.stencil != 0};
}

// Colour and alpha share the factors and the operation. The mask is a parameter because
// CreatePipeline passes a different one for targets after the first.
SDL_GPUColorTargetBlendState Blending(const PipelineKey& key, uint8_t write_mask) {
  const auto src = static_cast<SDL_GPUBlendFactor>(key.src);
  const auto dst = static_cast<SDL_GPUBlendFactor>(key.dst);
  const auto op = static_cast<SDL_GPUBlendOp>(key.op);
  // The write mask has to be enabled even where it lets everything through: SDL ignores a disabled
  // mask, and the targets given a mask of 0 would then be written.
  return {.src_color_blendfactor = src,
          .dst_color_blendfactor = dst,
          .color_blend_op = op,
          .src_alpha_blendfactor = src,
          .dst_alpha_blendfactor = dst,
          .alpha_blend_op = op,
          .color_write_mask = write_mask,
          .enable_blend = key.blend != 0,
          .enable_color_write_mask = true};
}

}  // namespace

// The counts in `program` must match what the SPIR-V declares. The size is passed in bytes,
// although the span holds 32-bit words. A failure gives an empty result, which the callers turn
// into a fatal error.
Owned<SDL_GPUShader> GpuDevice::CreateShader(const Program& program) {
  const SDL_GPUShaderCreateInfo info{
      .code_size = program.spirv.size_bytes(),
      .code = reinterpret_cast<const uint8_t*>(program.spirv.data()),
      .entrypoint = "main",
      .format = SDL_GPU_SHADERFORMAT_SPIRV,
      .stage = program.vertex ? SDL_GPU_SHADERSTAGE_VERTEX : SDL_GPU_SHADERSTAGE_FRAGMENT,
      .num_samplers = program.samplers,
      .num_storage_buffers = program.storage_buffers,
      .num_uniform_buffers = program.uniform_buffers};
  return Own(SDL_CreateGPUShader(dev_.get(), &info));
}

// There is no vertex input: the shaders fetch what they need.
Owned<SDL_GPUGraphicsPipeline> GpuDevice::CreatePipeline(const PipelineKey& key, SDL_GPUShader* vs,
                                                         SDL_GPUShader* fs) {
  SDL_GPUColorTargetDescription colors[kColorTargets] = {};
  // key.targets must not exceed kColorTargets, the size of both arrays. With three targets, the
  // first gets key.write_mask, and the second and third get 0: they are attached but left as they
  // are.
  for (uint32_t i = 0; i < key.targets; ++i) {
    colors[i] = {static_cast<SDL_GPUTextureFormat>(key.fmt[i]),
                 Blending(key, i == 0 ? key.write_mask : 0)};
  }
  // A depth format of 0 is SDL's invalid format and stands for a pass without a depth buffer.
  const SDL_GPUGraphicsPipelineCreateInfo info{
      .vertex_shader = vs,
      .fragment_shader = fs,
      .primitive_type = static_cast<SDL_GPUPrimitiveType>(key.prim),
      .rasterizer_state = Rasterizer(key),
      .depth_stencil_state = DepthStencil(key),
      .target_info = {.color_target_descriptions = colors,
                      .num_color_targets = key.targets,
                      .depth_stencil_format = static_cast<SDL_GPUTextureFormat>(key.depth_format),
                      .has_depth_stencil_target = key.depth_format != 0}};
  return Own(SDL_CreateGPUGraphicsPipeline(dev_.get(), &info));
}

// The lookup inserts an empty entry for a new key, which is then filled in place. The cache keeps
// ownership, so callers must not release the result.
SDL_GPUGraphicsPipeline* GpuDevice::Pipeline(const PipelineKey& key) {
  auto& pipeline = pipelines_[key];
  if (!pipeline) pipeline = CreatePipeline(key, vs_.get(), fs_.get());
  if (!pipeline) FatalF("gfx: SDL_CreateGPUGraphicsPipeline: %s", SDL_GetError());
  return pipeline.get();
}

// Pipelines are cached by pass alone, so present_fmt_ must have its final value before a pass is
// first used.
SDL_GPUGraphicsPipeline* GpuDevice::PresentPipeline(Pass pass) {
  auto& pipeline = pass_pipelines_[static_cast<int>(pass)];
  if (pipeline) return pipeline.get();

  // These shaders are needed only while the pipeline is being created. SDL lets them be released
  // afterwards, which happens when this method returns.
  const auto vs = CreateShader(kPresentVert), fs = CreateShader(PassProgram(pass));
  if (!vs || !fs) FatalF("gfx: SDL_CreateGPUShader (present filter): %s", SDL_GetError());
  // The fields not named keep the key's defaults: a triangle list that overwrites the target,
  // without blending, culling or depth.
  pipeline = CreatePipeline({.targets = 1, .fmt = {static_cast<uint8_t>(present_fmt_)}}, vs.get(),
                            fs.get());
  if (!pipeline) {
    const char* purpose = pass == Pass::Overlay   ? "overlay"
                          : pass == Pass::Picture ? "cursor"
                                                  : "present";
    FatalF("gfx: %s pipeline: %s", purpose, SDL_GetError());
  }
  return pipeline.get();
}

// Makes the sampler at the first request for its key and returns the cached one after that. The
// pointer still belongs to the cache.
SDL_GPUSampler* GpuDevice::Sampler(const SamplerKey& key) {
  auto& sampler = samplers_[key];
  if (sampler) return sampler.get();

  constexpr float kAllLevels = 1000;
  constexpr float kLargestBias = 14;  // beyond the levels of any texture; drivers refuse much more
  // kNoMipmaps is no value of SDL's enumeration, so it must not reach the cast to a mipmap mode
  // below.
  const bool mipmaps = key.mip != SamplerKey::kNoMipmaps;
  // Without mipmaps, max_lod equals min_lod, which pins sampling to one level: a min_lod of 2
  // gives the range 2 to 2. With them the range is 2 to 1000, and the maximum never falls below
  // the minimum. The bias is tested for NaN first because std::clamp would let it through; a bias
  // of 20 becomes 14. An aniso of 1 turns anisotropic filtering off.
  const SDL_GPUSamplerCreateInfo info{
      .min_filter = static_cast<SDL_GPUFilter>(key.min),
      .mag_filter = static_cast<SDL_GPUFilter>(key.mag),
      .mipmap_mode = mipmaps ? static_cast<SDL_GPUSamplerMipmapMode>(key.mip)
                             : SDL_GPU_SAMPLERMIPMAPMODE_NEAREST,
      .address_mode_u = static_cast<SDL_GPUSamplerAddressMode>(key.u),
      .address_mode_v = static_cast<SDL_GPUSamplerAddressMode>(key.v),
      .mip_lod_bias =
          std::isnan(key.lod_bias) ? 0 : std::clamp(key.lod_bias, -kLargestBias, kLargestBias),
      .max_anisotropy = static_cast<float>(key.aniso),
      .min_lod = key.min_lod,
      .max_lod = mipmaps ? std::max(kAllLevels, key.min_lod) : key.min_lod,
      .enable_anisotropy = key.aniso > 1};
  sampler = Own(SDL_CreateGPUSampler(dev_.get(), &info));
  if (!sampler) FatalF("gfx: SDL_CreateGPUSampler: %s", SDL_GetError());
  return sampler.get();
}

}  // namespace recomp::gfx::gpu
