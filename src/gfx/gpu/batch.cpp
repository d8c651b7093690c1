/*
 * Collects uploads, clears and draws until a flush, and keeps them few. Draws refer to vertices
 * and uniform blocks by index, so those lists only grow until Reset empties everything together.
 * Bytes lie in Staging buffers, whose growth can move them: a pointer from ReserveUpload or
 * OutdatedUpload holds only until the next reservation.
 */
#include "gfx/gpu/batch.h"

#include <algorithm>
#include <cstring>

namespace recomp::gfx::gpu {
namespace {

template <class Block>
uint32_t Push(std::vector<Block>& list, const Block& block) {
  // Compares with the last block only, which is cheap; an equal one further back is stored again.
  if (list.empty() || !SameBytes(list.back(), block)) list.push_back(block);
  return static_cast<uint32_t>(list.size() - 1);
}

// Whether `next` only adds triangles to `last`, as a run of blits does.
bool Continues(const Cmd& last, const Cmd& next) {
  // Only plain triangle lists can be joined by adding up their counts; a joined strip would grow
  // triangles between its parts. `base` is not compared, since it matters to indexed draws alone.
  return next.key.prim == SDL_GPU_PRIMITIVETYPE_TRIANGLELIST && !last.indexed && !next.indexed &&
         next.first == last.first + last.count && next.vs == last.vs && next.fs == last.fs &&
         next.scissor == last.scissor && next.stencil_ref == last.stencil_ref &&
         SameBytes(next.key, last.key) && SameBytes(next.stages, last.stages) &&
         SameBytes(next.viewport, last.viewport);
}

}  // namespace

uint32_t Staging::Reserve(size_t size, size_t alignment) {
  // Divides instead of masking because a vertex stride need not be a power of two: 100 bytes in
  // use and an alignment of 24 give offset 120.
  const size_t offset = (size_ + alignment - 1) / alignment * alignment;
  size_ = offset + size;
  // The room never shrinks, so later frames seldom allocate.
  if (size_ > room_.size()) room_.resize(size_);
  return static_cast<uint32_t>(offset);
}

SDL_GPUTextureRegion Region::ForCopy() const {
  const SDL_GPUBlitRegion r = ForBlit();
  return {tex, r.mip_level, r.layer_or_depth_plane, r.x, r.y, 0, r.w, r.h, 1};
}

SDL_GPUBlitRegion Region::ForBlit() const {
  const auto u = [](int value) { return static_cast<uint32_t>(value); };
  return {tex, u(level), u(layer), u(rect.left), u(rect.top), u(rect.width()), u(rect.height())};
}

uint32_t* Batch::ReserveUpload(const Region& to, size_t size, bool cycle) {
  // The bytes of an A32B32G32R32F pixel, and of the larger DXT blocks.
  constexpr size_t kLargestTexel = 16;
  uploads.push_back({to, upload_bytes.Reserve(size, kLargestTexel), cycle});
  return reinterpret_cast<uint32_t*>(upload_bytes.at(uploads.back().offset));
}

uint32_t* Batch::OutdatedUpload(const Region& to) {
  constexpr ptrdiff_t kMostCompared = 64;
  const auto overlaps = [&](const Upload& upload) {
    const Region& other = upload.to;
    return other.tex == to.tex && other.level == to.level && other.layer == to.layer &&
           !Intersection(other.rect, to.rect).empty();
  };
  // Searches from the newest upload back, and only so far, to bound the cost when many are
  // waiting.
  const auto end = uploads.rbegin() + std::min(std::ssize(uploads), kMostCompared);
  const auto last = std::find_if(uploads.rbegin(), end, overlaps);
  // Only the newest overlapping upload may be rewritten, and only if it covers exactly the same
  // region. Behind a partly overlapping one, new pixels put into an older upload would be
  // overwritten again.
  if (last == end || last->to != to) return nullptr;
  return reinterpret_cast<uint32_t*>(upload_bytes.at(last->offset));
}

void Batch::Record(const Cmd& cmd) {
  if (!cmds.empty() && Continues(cmds.back(), cmd)) {
    cmds.back().count += cmd.count;
  } else {
    cmds.push_back(cmd);
  }
}

uint32_t Batch::AppendVertices(const void* vertices, uint32_t count, uint32_t stride) {
  const size_t size = size_t{count} * stride;
  const uint32_t offset = verts.Reserve(size, stride);
  // The address is taken after Reserve, which may have moved the room. For the same reason
  // `vertices` must not point into `verts`.
  std::memcpy(verts.at(offset), vertices, size);
  // Divides evenly, as the offset is a multiple of the stride: 120 / 24 is vertex 5. A stride of 0
  // is not allowed.
  return offset / stride;
}

uint32_t Batch::PushVs(const VsUniforms& block) {
  return Push(vs_list, block);
}

uint32_t Batch::PushFs(const FsUniforms& block) {
  return Push(fs_list, block);
}

bool Batch::Samples(const SDL_GPUTexture* texture) const {
  return std::ranges::any_of(cmds, [&](const Cmd& cmd) {
    return std::ranges::count(cmd.stages, texture, &SDL_GPUTextureSamplerBinding::texture) > 0;
  });
}

bool Batch::UploadsTo(const SDL_GPUTexture* texture) const {
  return std::ranges::any_of(uploads,
                             [&](const Upload& upload) { return upload.to.tex == texture; });
}

void Batch::Reset() {
  uploads.clear();
  upload_bytes.clear();
  clear_color.reset();
  clear_depth.reset();
  clear_stencil.reset();
  cmds.clear();
  verts.clear();
  indices.clear();
  vs_list.clear();
  fs_list.clear();
}

}  // namespace recomp::gfx::gpu
