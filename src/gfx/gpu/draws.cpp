// Direct3D's state, and its draws.
#include <algorithm>
#include <cstring>

#include "base/little_endian.h"
#include "gfx/gpu/device_impl.h"

namespace recomp::gfx::gpu {
namespace {

// Keeps the Direct3D state that the setters store and turns each draw into one recorded command.
// Setters only save values and mark the shader blocks as out of date. Draw rebuilds those blocks
// when needed, fits them to the vertex layout and target, then appends vertices, indices and the
// command to the batch. MapDraw lends out buffers that DrawMapped later passes through the same
// path.
struct Topology {
  SDL_GPUPrimitiveType type;
  uint32_t vertices;
};

// The GPU knows no fans; they become lists.
Topology TopologyOf(uint32_t prim, uint32_t count) {
  switch (prim) {
    case kPointList:
      return {SDL_GPU_PRIMITIVETYPE_POINTLIST, count};
    case kLineList:
      return {SDL_GPU_PRIMITIVETYPE_LINELIST, 2 * count};
    case kLineStrip:
      return {SDL_GPU_PRIMITIVETYPE_LINESTRIP, count + 1};
    case kTriangleStrip:
      return {SDL_GPU_PRIMITIVETYPE_TRIANGLESTRIP, count + 2};
    default:
      return {SDL_GPU_PRIMITIVETYPE_TRIANGLELIST, 3 * count};
  }
}

// The corner of a fan that stands at place `i` of its list: 0 1 2, 0 2 3, 0 3 4 and so on.
uint32_t FanCorner(uint32_t i) {
  // In the third triangle, i = 6, 7, 8 gives 0, 2 + 1 = 3 and 2 + 2 = 4.
  return i % 3 == 0 ? 0 : i / 3 + i % 3;
}

Rect AreaOf(const Viewport& v) {
  // The sums are made in 64 bits and then capped. With x = 16 and width = 0xFFFFFFFF, a 32-bit sum
  // would wrap to 15 and put the right edge left of the left one.
  const auto edge = [](uint64_t x) {
    return static_cast<int32_t>(std::min<uint64_t>(x, INT32_MAX));
  };
  return {edge(v.x), edge(v.y), edge(uint64_t{v.x} + v.width), edge(uint64_t{v.y} + v.height)};
}

}  // namespace

void GpuDevice::SetRenderState(uint32_t s, uint32_t v) {
  const Lock lock(mu_);
  // Setting a value again leaves the blocks valid, so the next draw need not rebuild them.
  if (s >= rs::kCount || state_.render[s] == v) return;
  state_.render[s] = v;
  vs_dirty_ = fs_dirty_ = true;
}

void GpuDevice::SetTextureStageState(uint32_t stage, uint32_t type, uint32_t v) {
  const Lock lock(mu_);
  if (stage >= kStages || type >= tss::kCount || state_.stages[stage][type] == v) return;
  state_.stages[stage][type] = v;
  vs_dirty_ = fs_dirty_ = true;
}

void GpuDevice::SetTexture(uint32_t stage, TextureId t) {
  const Lock lock(mu_);
  if (stage < kStages) stage_tex_[stage] = t;
  fs_dirty_ = true;
}

void GpuDevice::SetTransform(uint32_t type, const float* m) {
  const Lock lock(mu_);
  if (Mat* matrix = state_.Transform(type)) std::memcpy(matrix, m, sizeof(Mat));
  vs_dirty_ = true;
}

void GpuDevice::SetViewport(const Viewport& v) {
  const Lock lock(mu_);
  state_.viewport = v;
  vs_dirty_ = true;
}

void GpuDevice::SetScissor(const Rect& r) {
  const Lock lock(mu_);
  // No block goes stale here: DrawableArea reads the scissor afresh for each draw.
  scissor_ = r;
}

void GpuDevice::SetMaterial(const Material& m) {
  const Lock lock(mu_);
  state_.material = m;
  vs_dirty_ = true;
}

void GpuDevice::SetLight(uint32_t i, const Light& li) {
  const Lock lock(mu_);
  state_.lights[i].light = li;
  vs_dirty_ = true;
}

void GpuDevice::LightEnable(uint32_t i, bool e) {
  const Lock lock(mu_);
  state_.lights[i].on = e;
  vs_dirty_ = true;
}

void GpuDevice::SetClipPlane(uint32_t i, const float* p) {
  const Lock lock(mu_);
  if (i < kClipPlanes) std::memcpy(&state_.clip[i], p, sizeof(Vec4));
  vs_dirty_ = true;
}

void GpuDevice::ResetStates() {
  const Lock lock(mu_);
  state_ = {};
  stage_tex_ = {};
  scissor_ = {};
  vs_dirty_ = fs_dirty_ = true;
}

void GpuDevice::BuildUniforms() {
  if (vs_dirty_) vs_cur_ = state_.VertexUniforms();
  if (fs_dirty_) {
    fs_cur_ = state_.FragmentUniforms();
    for (uint32_t s = 0; s < kStages; ++s) {
      const Tex* texture = Find(stage_tex_[s]);
      PatchTexture(fs_cur_, s, texture != nullptr);
      // Each stage needs a binding, so a missing texture or a cube gives way to the white dummy.
      stages_cur_[s] = {texture && !texture->cube ? texture->get() : dummy_.get(),
                        Sampler(state_.StageSampler(s))};
    }
  }
  vs_dirty_ = fs_dirty_ = false;
}

Rect GpuDevice::DrawableArea(bool within_viewport) const {
  Rect area = pass_.bounds();
  if (state_.render[rs::kScissorTestEnable]) area = Intersection(area, scissor_);
  return within_viewport ? Intersection(area, AreaOf(state_.viewport)) : area;
}

// The beginning of a draw with these blocks that may cover the whole target.
Cmd GpuDevice::TargetCmd(VsUniforms& vs, const FsUniforms& fs) {
  const SDL_GPUViewport whole = ViewportOf(pass_.bounds());
  // The size has to be in the block before PushVs takes it below.
  vs.target_w = whole.w;
  vs.target_h = whole.h;
  return {.key = pass_.formats.BaseKey(),
          .vs = batch_.PushVs(vs),
          .fs = batch_.PushFs(fs),
          .viewport = whole,
          .scissor = pass_.bounds()};
}

void GpuDevice::Draw(uint32_t prim, uint32_t fvf, const void* vertices, uint32_t nv,
                     uint32_t stride, const uint16_t* indices, uint32_t ni) {
  const Lock lock(mu_);
  // After a front blit pass_ may still be the front image, and the area, key and texture check
  // below all depend on it.
  Rebind();
  const uint32_t primitives = PrimitiveCountFromVertices(prim, indices ? ni : nv);
  // A zero nv must not get past here, as nv - 1 would wrap around when indices are clamped below.
  if (!vertices || !nv || !stride || stride % sizeof(float) || !primitives) return;
  const FvfLayout layout = DecodeFvf(fvf, stride);
  const bool pretransformed = layout.pos_kind == FvfLayout::kPretransformed;
  // Pretransformed vertices keep the whole target as their GPU viewport, so the caller's viewport
  // has to limit them through the scissor.
  const Rect area = DrawableArea(pretransformed);
  if (area.empty()) return;

  BuildUniforms();
  // The layout belongs to this draw and not to the cached state, so it is patched in even when
  // nothing was dirty, and before TargetCmd pushes the block.
  PatchLayout(vs_cur_, layout);
  const Topology topology = TopologyOf(prim, primitives);
  Cmd cmd = TargetCmd(vs_cur_, fs_cur_);
  cmd.key = state_.DrawKey(topology.type, pass_.formats);
  cmd.scissor = area;
  cmd.stencil_ref = static_cast<uint8_t>(state_.render[rs::kStencilRef]);
  if (!pretransformed) {
    const auto [x, y, w, h] = vs_cur_.viewport;
    cmd.viewport = {
        x, y, w, h, ValidDepth(state_.viewport.min_z), ValidDepth(state_.viewport.max_z)};
  }
  // A game may leave a texture in a stage while it draws into it. No GPU may be given it as both.
  cmd.stages = stages_cur_;
  // Only the command's copy changes; stages_cur_ keeps the real texture for later draws into
  // another target.
  for (auto& stage : cmd.stages) {
    if (pass_.Has(stage.texture)) stage.texture = dummy_.get();
  }

  cmd.count = topology.vertices;
  cmd.first = batch_.AppendVertices(vertices, nv, stride);
  // Indexed draws use first for the place in the index list, so the vertex start moves to base
  // before first is overwritten. A fan without indices gets generated ones.
  if (indices || prim == kTriangleFan) {
    cmd.indexed = true;
    cmd.base = static_cast<int32_t>(cmd.first);
    cmd.first = static_cast<uint32_t>(batch_.indices.size());
    for (uint32_t i = 0; i < cmd.count; ++i) {
      const uint32_t at = prim == kTriangleFan ? FanCorner(i) : i;
      const uint32_t index =
          indices ? le::ReadU16(reinterpret_cast<const uint8_t*>(indices + at)) : at;
      // Clamping keeps a bad index within this draw's own vertices: with nv = 4, index 9 becomes
      // 3.
      batch_.indices.push_back(std::min(index, nv - 1));
    }
  }
  batch_.Record(cmd);
}

Device::Mapped GpuDevice::MapDraw(uint32_t nv, uint32_t stride, uint32_t ni) {
  const Lock lock(mu_);
  mapped_.nv = nv;
  mapped_.stride = stride;
  // The storage is reused, so the pointers returned hold only until the next MapDraw.
  mapped_.vertices.resize(size_t{nv} * stride);
  mapped_.indices.resize(ni);
  return {mapped_.vertices.data(), mapped_.indices.data()};
}

void GpuDevice::DrawMapped(uint32_t prim, uint32_t fvf) {
  const Lock lock(mu_);
  const auto ni = static_cast<uint32_t>(mapped_.indices.size());
  // Draw locks mu_ again, which works because the mutex is recursive. A null index pointer selects
  // the path without indices.
  Draw(prim, fvf, mapped_.vertices.data(), mapped_.nv, mapped_.stride,
       ni ? mapped_.indices.data() : nullptr, ni);
}

}  // namespace recomp::gfx::gpu
