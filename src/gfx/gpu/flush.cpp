// Hands a batch to the GPU: one copy pass for all of its bytes, then one render pass.
#include <algorithm>
#include <bit>
#include <span>

#include "gfx/gpu/device_impl.h"
#include "gfx/sdl.h"
#include "runtime/process/log.h"

namespace recomp::gfx::gpu {
namespace {

constexpr size_t kMaxInFlight = 4;
constexpr uint32_t kLeastTransferBuffer = 4 << 20;
constexpr uint32_t kLeastBuffer = 1 << 20;

// Rounding up to a power of two keeps slowly growing batches from needing a new buffer each time:
// 5,000,000 bytes give 8,388,608. `needed` may be at most 2^31, the largest power that 32 bits
// hold.
uint32_t Capacity(size_t needed, uint32_t least) {
  return std::max(least, std::bit_ceil(static_cast<uint32_t>(needed)));
}

// A clear that was asked for becomes the start of the pass. Without one the old contents must be
// loaded, or what earlier batches drew would be lost.
template <class Value>
SDL_GPULoadOp LoadOp(const std::optional<Value>& clear) {
  return clear ? SDL_GPU_LOADOP_CLEAR : SDL_GPU_LOADOP_LOAD;
}

// Viewport, scissor and stencil reference are set for every draw, as they are not part of the
// pipeline. `first` counts indices in an indexed draw and vertices otherwise; `base` is added to
// each index.
void Issue(SDL_GPURenderPass* render, const Cmd& cmd) {
  const SDL_Rect scissor{cmd.scissor.left, cmd.scissor.top, cmd.scissor.width(),
                         cmd.scissor.height()};
  SDL_SetGPUViewport(render, &cmd.viewport);
  SDL_SetGPUScissor(render, &scissor);
  SDL_SetGPUStencilReference(render, cmd.stencil_ref);
  if (cmd.indexed) {
    SDL_DrawGPUIndexedPrimitives(render, cmd.count, 1, cmd.first, cmd.base, 0);
  } else {
    SDL_DrawGPUPrimitives(render, cmd.count, 1, cmd.first, 0);
  }
}

}  // namespace

void GpuDevice::Flush() {
  // Uploads alone are reason enough to submit, since later work may read those textures.
  if (!batch_.Draws() && batch_.uploads.empty()) return;
  const Recording commands = Commands();
  FlushInto(commands);
  Submit(commands);
}

// For those who have more to add to the same submission.
void GpuDevice::FlushInto(SDL_GPUCommandBuffer* commands) {
  // Copies go first because the draws read the copied data, and a copy pass cannot be opened
  // inside a render pass. The batch is reset only after the replay, which still reads its lists.
  CopyBatch(commands);
  if (batch_.Draws()) ReplayBatch(commands);
  batch_.Reset();
  shelf_ = {};
}

// All bytes share one transfer buffer: pixels, then vertices, then indices. With 1000 bytes of
// pixels and 600 of vertices, the vertices start at 1000 and the indices at 1600. Pixels must stay
// first, as each upload's offset is used without adding anything.
void GpuDevice::CopyBatch(SDL_GPUCommandBuffer* commands) {
  const auto pixels = std::as_bytes(batch_.upload_bytes.bytes());
  const auto verts = std::as_bytes(batch_.verts.bytes());
  const auto indices = std::as_bytes(std::span(batch_.indices));
  const size_t total = pixels.size() + verts.size() + indices.size();
  if (total == 0) return;

  if (upload_tb_.capacity < total) {
    const SDL_GPUTransferBufferCreateInfo info{SDL_GPU_TRANSFERBUFFERUSAGE_UPLOAD,
                                               Capacity(total, kLeastTransferBuffer)};
    upload_tb_ = {Own(SDL_CreateGPUTransferBuffer(dev_.get(), &info)), info.size};
  }
  SDL_GPUTransferBuffer* transfer = upload_tb_.buffer.get();
  // Mapping with cycling gives other memory when the GPU may still be reading the last batch, so
  // that batch is not overwritten.
  void* mapped = transfer ? SDL_MapGPUTransferBuffer(dev_.get(), transfer, true) : nullptr;
  if (!mapped) FatalF("gfx: transfer buffer: %s", SDL_GetError());
  auto* out = static_cast<std::byte*>(mapped);
  for (const auto bytes : {pixels, verts, indices})
    out = std::copy(bytes.begin(), bytes.end(), out);
  SDL_UnmapGPUTransferBuffer(dev_.get(), transfer);

  SDL_GPUCopyPass* copy = SDL_BeginGPUCopyPass(commands);
  for (const Upload& upload : batch_.uploads) {
    const SDL_GPUTextureTransferInfo from{transfer, upload.offset};
    const SDL_GPUTextureRegion to = upload.to.ForCopy();
    // SubmitFenced holds the same mutex, so a cycling upload and a submission through it never
    // overlap. Other uploads go without the lock, and it is released after each upload.
    std::unique_lock queue_lock(queue_mu_, std::defer_lock);
    if (upload.cycle) queue_lock.lock();
    SDL_UploadToGPUTexture(copy, &from, &to, upload.cycle);
  }
  const auto fill = [&](Sized<SDL_GPUBuffer>& target, SDL_GPUBufferUsageFlags usage, size_t offset,
                        size_t size) {
    if (size == 0) return;
    // A buffer that is too small is replaced without copying its contents, because every batch
    // writes from the start again. The cycling upload below keeps data that earlier submissions
    // still use.
    if (target.capacity < size) {
      const SDL_GPUBufferCreateInfo info{usage, Capacity(size, kLeastBuffer)};
      target = {Own(SDL_CreateGPUBuffer(dev_.get(), &info)), info.size};
      if (!target.buffer)
        FatalF("gfx: cannot create a %u-byte buffer: %s", info.size, SDL_GetError());
    }
    const SDL_GPUTransferBufferLocation from{transfer, static_cast<uint32_t>(offset)};
    const SDL_GPUBufferRegion to{target.buffer.get(), 0, static_cast<uint32_t>(size)};
    SDL_UploadToGPUBuffer(copy, &from, &to, true);
  };
  fill(vbuf_, SDL_GPU_BUFFERUSAGE_GRAPHICS_STORAGE_READ, pixels.size(), verts.size());
  fill(ibuf_, SDL_GPU_BUFFERUSAGE_INDEX, pixels.size() + verts.size(), indices.size());
  SDL_EndGPUCopyPass(copy);
}

SDL_GPURenderPass* GpuDevice::BeginBatchPass(SDL_GPUCommandBuffer* commands) {
  SDL_GPUColorTargetInfo colors[kColorTargets] = {};
  for (uint32_t i = 0; i < pass_.formats.count; ++i) {
    // All colour targets share one clear colour. The black stands in when there is no clear, and
    // the load operation then ignores it.
    colors[i] = {.texture = pass_.colors[i].tex,
                 .mip_level = static_cast<uint32_t>(pass_.colors[i].level),
                 .clear_color = batch_.clear_color.value_or(kBlack),
                 .load_op = LoadOp(batch_.clear_color),
                 .store_op = SDL_GPU_STOREOP_STORE};
  }
  // Depth and stencil are cleared independently: clearing just the depth still loads the stencil.
  // Without a depth texture this description is built but not passed on.
  const SDL_GPUDepthStencilTargetInfo depth{.texture = pass_.depth,
                                            .clear_depth = batch_.clear_depth.value_or(1),
                                            .load_op = LoadOp(batch_.clear_depth),
                                            .store_op = SDL_GPU_STOREOP_STORE,
                                            .stencil_load_op = LoadOp(batch_.clear_stencil),
                                            .stencil_store_op = SDL_GPU_STOREOP_STORE,
                                            .clear_stencil = batch_.clear_stencil.value_or(0)};
  return SDL_BeginGPURenderPass(commands, colors, pass_.formats.count,
                                pass_.depth ? &depth : nullptr);
}

void GpuDevice::ReplayBatch(SDL_GPUCommandBuffer* commands) {
  SDL_GPURenderPass* render = BeginBatchPass(commands);
  if (SDL_GPUBuffer* vertices = vbuf_.buffer.get())
    SDL_BindGPUVertexStorageBuffers(render, 0, &vertices, 1);
  if (!batch_.indices.empty()) {
    const SDL_GPUBufferBinding indices{ibuf_.buffer.get()};
    SDL_BindGPUIndexBuffer(render, &indices, SDL_GPU_INDEXELEMENTSIZE_32BIT);
  }

  // Tracks what is already bound, so that equal neighbours skip the work. It starts as null
  // because a new render pass has no pipeline. Uniform blocks are compared by their place in the
  // list, not by content. `last` points into the command list, which must not grow during the
  // loop.
  const Cmd* last = nullptr;
  for (const Cmd& cmd : batch_.cmds) {
    if (!last || !SameBytes(cmd.key, last->key))
      SDL_BindGPUGraphicsPipeline(render, Pipeline(cmd.key));
    if (!last || cmd.vs != last->vs)
      SDL_PushGPUVertexUniformData(commands, 0, &batch_.vs_list[cmd.vs], sizeof(VsUniforms));
    if (!last || cmd.fs != last->fs)
      SDL_PushGPUFragmentUniformData(commands, 0, &batch_.fs_list[cmd.fs], sizeof(FsUniforms));
    SDL_BindGPUFragmentSamplers(render, 0, cmd.stages.data(), kStages);
    Issue(render, cmd);
    last = &cmd;
  }
  SDL_EndGPURenderPass(render);
}

GpuDevice::Recording GpuDevice::Commands() {
  // Braces evaluate from left to right, so the mutex is taken before the command buffer is
  // acquired. The lock travels with the result and is held until the caller's Recording goes.
  Recording recording{std::unique_lock(objects_mu_), host_.AcquireCommands(dev_.get())};
  if (!recording) FatalF("gfx: SDL_AcquireGPUCommandBuffer: %s", SDL_GetError());
  return recording;
}

Owned<SDL_GPUFence> GpuDevice::SubmitFenced(SDL_GPUCommandBuffer* commands) {
  // Guards just the submission and the failure path. The command buffer must not be used after
  // this, whether or not a fence came back.
  const std::lock_guard lock(queue_mu_);
  auto fence = Own(SDL_SubmitGPUCommandBufferAndAcquireFence(commands));
  if (!fence) {
    EndIfGone(window_);  // some drivers tell of a lost window only here
    FatalF("gfx: SDL_SubmitGPUCommandBuffer: %s", SDL_GetError());
  }
  return fence;
}

// Waits when the game has run too far ahead of the GPU.
void GpuDevice::Submit(SDL_GPUCommandBuffer* commands) {
  in_flight_.push_back(SubmitFenced(commands));
  while (in_flight_.size() > kMaxInFlight ||
         (!in_flight_.empty() && SDL_QueryGPUFence(dev_.get(), in_flight_.front().get()))) {
    in_flight_.erase(in_flight_.begin());
  }
}

}  // namespace recomp::gfx::gpu
