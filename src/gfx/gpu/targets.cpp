// What is drawn into.
#include <algorithm>

#include "gfx/gpu/device_impl.h"

namespace recomp::gfx::gpu {

// Only the colour targets are searched, so a depth buffer in use is not reported.
bool GpuDevice::Targets::Has(const SDL_GPUTexture* texture) const {
  return std::ranges::count(colors, texture, &Region::tex) > 0;
}

// The count is both the number of slots in use and the next free one, so targets lie without gaps.
// The first one added decides the alpha of the whole set.
void GpuDevice::Targets::Add(const Tex& color, int level) {
  if (!color.tex) return;  // no frame size has been set yet
  if (formats.count == 0) formats.alpha = HasAlpha(color.fmt);
  colors[formats.count] = {color.get(), color.Bounds(level), level};
  formats.color[formats.count++] = color.gpu_format;
}

// Null unless it names a level of a texture that can be drawn into.
const GpuDevice::Tex* GpuDevice::RenderTarget(ColorTarget target) const {
  const Tex* texture = Find(target.tex);
  return texture && texture->rt && target.level >= 0 && target.level < texture->levels ? texture
                                                                                       : nullptr;
}

// Uploads do not care for the target, and stay queued.
void GpuDevice::Bind(const Targets& targets) {
  // Draws in the batch were meant for the targets in pass_, so they go out before it changes. With
  // equal targets the batch goes on growing.
  const bool same = targets.depth == pass_.depth && targets.colors == pass_.colors;
  if (!same && batch_.Draws()) Flush();
  pass_ = targets;
}

void GpuDevice::BindTarget() {
  Targets targets;
  const Tex* first = RenderTarget(current_colors_[0]);
  // A first slot that names nothing drawable stands for the back buffer.
  targets.Add(first ? *first : backbuffer_, first ? current_colors_[0].level : 0);
  // It holds an alpha all the same, which must stay that of an opaque picture, as it may be
  // sampled.
  if (first && !targets.formats.alpha) targets.formats.write_mask = d3d::kWriteRgb;
  // The first slot that cannot be drawn into ends the list: with slots 0, 1 and 3 set, only 0 and
  // 1 are bound.
  for (int i = 1; i < kColorTargets && RenderTarget(current_colors_[i]); ++i) {
    targets.Add(*RenderTarget(current_colors_[i]), current_colors_[i].level);
  }
  // An id that is not in the map, such as the 0 left by DestroyDepth, gives a pass without depth.
  if (const auto depth = depths_.find(current_depth_); depth != depths_.end()) {
    targets.depth = depth->second.get();
    targets.formats.depth = depth->second.gpu_format;
  }
  Bind(targets);
  rebind_ = false;
}

// current_colors_ and current_depth_ are left alone, so that Rebind can return to them.
void GpuDevice::BindFront() {
  Targets targets;
  targets.Add(front_, 0);
  Bind(targets);
  rebind_ = true;
}

void GpuDevice::Rebind() {
  if (rebind_) BindTarget();
}

void GpuDevice::SetRenderTarget(TextureId color, DepthId depth) {
  const ColorTarget colors[kColorTargets] = {{color}};
  SetRenderTargets(colors, depth);
}

void GpuDevice::SetRenderTargets(const ColorTarget* color, DepthId depth) {
  const Lock lock(mu_);
  // The caller has to pass kColorTargets entries, as all of them are read.
  std::copy_n(color, kColorTargets, current_colors_.begin());
  current_depth_ = depth;
  BindTarget();
}

void GpuDevice::StretchRect(ColorTarget src, const Rect& sr, ColorTarget dst, const Rect& dr,
                            bool linear) {
  const Lock lock(mu_);
  const auto clipped = [&](ColorTarget target, const Rect& r) -> Region {
    // Id 0 means the back buffer, but an unusable texture gives an empty region and the copy is
    // dropped.
    if (!target.tex) return {backbuffer_.get(), Intersection(r, backbuffer_.Bounds())};
    const Tex* texture = RenderTarget(target);
    if (!texture) return {};
    return {texture->get(), Intersection(r, texture->Bounds(target.level)), target.level};
  };
  const Region from = clipped(src, sr), to = clipped(dst, dr);
  if (from.rect.empty() || to.rect.empty()) return;

  const SDL_GPUBlitInfo blit{.source = from.ForBlit(),
                             .destination = to.ForBlit(),
                             .load_op = SDL_GPU_LOADOP_LOAD,
                             .filter = linear ? SDL_GPU_FILTER_LINEAR : SDL_GPU_FILTER_NEAREST};
  const Recording commands = Commands();
  // What is queued goes in first, so the blit reads its results and is not drawn over by older
  // draws.
  FlushInto(commands);
  SDL_BlitGPUTexture(commands, &blit);
  Submit(commands);
}

}  // namespace recomp::gfx::gpu
