// The work that has been recorded since the last flush. A flush runs all of its uploads first, then
// its clears, then its draws: whoever changes a texture that those use has to flush before.
#pragma once

#include <SDL3/SDL_gpu.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "gfx/geometry.h"
#include "gfx/gpu/keys.h"
#include "gfx/gpu/uniforms.h"

namespace recomp::gfx::gpu {

// Bytes on their way to the GPU. The room is kept from frame to frame, and not cleared.
class Staging {
 public:
  // Makes room at the next multiple of `alignment` and gives its offset.
  uint32_t Reserve(size_t size, size_t alignment);
  void clear() { size_ = 0; }

  uint8_t* at(size_t offset) { return room_.data() + offset; }
  std::span<const uint8_t> bytes() const { return {room_.data(), size_}; }

 private:
  std::vector<uint8_t> room_;
  size_t size_ = 0;
};

// A part of a texture.
struct Region {
  SDL_GPUTexture* tex = nullptr;
  Rect rect;
  int level = 0, layer = 0;

  SDL_GPUTextureRegion ForCopy() const;
  SDL_GPUBlitRegion ForBlit() const;

  friend bool operator==(const Region&, const Region&) = default;
};

struct Upload {
  Region to;
  uint32_t offset = 0;  // of its rows, which have no gaps
  bool cycle = false;   // the rest of the texture may be lost, which saves waiting for the GPU
};

// One draw, with all that it needs resolved.
struct Cmd {
  PipelineKey key;
  uint32_t vs = 0, fs = 0;  // in the batch's lists
  std::array<SDL_GPUTextureSamplerBinding, kStages> stages = {};
  SDL_GPUViewport viewport = {};
  Rect scissor;
  uint8_t stencil_ref = 0;
  bool indexed = false;
  uint32_t first = 0, count = 0;  // indices or vertices
  int32_t base = 0;               // added to each index
};

struct Batch {
  std::vector<Upload> uploads;
  Staging upload_bytes;
  uint32_t* ReserveUpload(const Region& to, size_t size, bool cycle);
  // The room of one that a newer upload to the same place makes pointless. Null without any.
  uint32_t* OutdatedUpload(const Region& to);

  // Of the whole target.
  std::optional<SDL_FColor> clear_color;
  std::optional<float> clear_depth;
  std::optional<uint8_t> clear_stencil;

  std::vector<Cmd> cmds;
  void Record(const Cmd& cmd);

  // Each draw's vertices begin at a multiple of its stride, so that a number finds them.
  Staging verts;
  std::vector<uint32_t> indices;
  uint32_t AppendVertices(const void* vertices, uint32_t count, uint32_t stride);

  // These give the block's index. One that equals the last is not added again.
  std::vector<VsUniforms> vs_list;
  std::vector<FsUniforms> fs_list;
  uint32_t PushVs(const VsUniforms& block);
  uint32_t PushFs(const FsUniforms& block);

  bool Draws() const { return !cmds.empty() || clear_color || clear_depth || clear_stencil; }
  bool Samples(const SDL_GPUTexture* texture) const;
  bool UploadsTo(const SDL_GPUTexture* texture) const;
  void Reset();
};

}  // namespace recomp::gfx::gpu
