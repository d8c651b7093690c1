// Draws the front image into the window, scaled by the chosen filter.
//
// Only render passes write into the window, never a blit. When SDL 3.2.10 rebuilds the swap chain
// while it acquires a texture, it gives the old one's size. A pass keeps inside the real texture
// whatever its viewport is; a blit would write past the end.
#include <SDL3/SDL_keyboard.h>
#include <algorithm>
#include <cmath>
#include <string_view>

#include "gfx/gpu/device_impl.h"
#include "runtime/process/log.h"

namespace recomp::gfx::gpu {
namespace {

// The pass that draws into the window.
Pass LastPass(PresentFilter filter) {
  switch (filter) {
    case kNearest:
    case kBilinear:
      return Pass::Plain;
    case kSharp:
      return Pass::Sharp;
    case kBicubic:
      return Pass::Bicubic;
    case kLanczos:
      return Pass::Lanczos;
    case kBicubicSharp:
      return Pass::BicubicSharp;
    default:
      return Pass::Rcas;
  }
}

// In whole pixels: x, y, width, height. Rounding may carry it past the frame's edge.
Vec4 ViewedPart(const Rect& frame, const View& view) {
  const auto pixels = [](float fraction, int size) {
    return static_cast<int>(std::lround(fraction * static_cast<float>(size)));
  };
  const int w = std::max(1, pixels(view.w, frame.right)),
            h = std::max(1, pixels(view.h, frame.bottom));
  const int x = std::min(pixels(view.x, frame.right), frame.right - w);
  const int y = std::min(pixels(view.y, frame.bottom), frame.bottom - h);
  const SDL_GPUViewport part = ViewportOf({x, y, x + w, y + h});
  return {part.x, part.y, part.w, part.h};
}

}  // namespace

void GpuDevice::SetPresentFilter(const char* name) {
  const Lock lock(mu_);
  if (const auto filter = FilterNamed(name)) {
    filter_ = *filter;
  } else {
    WarnF(
        "gfx: unknown filter '%s' (nearest, bilinear, sharp, bicubic, lanczos, bicubic-sharp, "
        "fsr)\n",
        name);
  }
}

void GpuDevice::SetPresentSharpness(float stops) {
  constexpr float kSoftest = 2;
  const Lock lock(mu_);
  sharpness_ = stops > 0 ? std::min(stops, kSoftest) : 0;
}

void GpuDevice::SetPresentDeband(bool on) {
  const Lock lock(mu_);
  deband_ = on;
}

void GpuDevice::ChangeFilter(PresentFilter filter) {
  filter_ = filter;
  WarnF("gfx: filter %s\n", kFilterNames[filter]);
  if (const PresentFilterHook hook = GetPresentFilterHook()) hook(kFilterNames[filter]);
}

// Not while a command buffer is open: the hook may present.
void GpuDevice::PollFilterKey() {
  const bool* keys = SDL_GetKeyboardState(nullptr);
  const bool down = keys && keys[SDL_SCANCODE_F10];
  const bool pressed = down && !filter_key_down_;
  filter_key_down_ = down;
  if (TakeNextPresentFilterRequest() || pressed)
    ChangeFilter(static_cast<PresentFilter>((filter_ + 1) % kFilterCount));
  if (const auto filter = FilterNamed(TakePresentFilterRequest())) ChangeFilter(*filter);
}

void GpuDevice::Present(SDL_GPUCommandBuffer* commands, const GpuHost::Drawable& drawable) {
  const auto format = SDL_GetGPUSwapchainTextureFormat(dev_.get(), window_);
  if (format != present_fmt_) {
    present_fmt_ = format;
    pass_pipelines_ = {};
    fsr_tex_ = {};
    deband_tex_ = {};
  }

  const auto out_w = static_cast<int>(drawable.w), out_h = static_cast<int>(drawable.h);
  const Canvas canvas{commands, drawable.texture, {0, 0, out_w, out_h}};
  const Rect fit = FitRect(front_.w, front_.h, out_w, out_h);
  const View view = GetView();
  if (!front_.tex || fit.empty())
    return SDL_EndGPURenderPass(BeginPass(canvas, SDL_GPU_LOADOP_CLEAR));

  if (deband_) DrawBetween(commands, Pass::Deband, front_, deband_tex_, front_.Bounds());
  FilterFrame(canvas, deband_ ? deband_tex_ : front_, view, fit);

  if (!view.Zoomed()) DrawOverlays(canvas, fit);
  // The pointer may reach over a black bar. What is zoomed out of view must not show up there.
  const Canvas shown{commands, drawable.texture, view.Zoomed() ? fit : canvas.bounds};
  for (const auto slot : {present_state::kBadge, present_state::kNotice, present_state::kCursor}) {
    DrawPicture(shown, slot, ZoomedRect(fit, view));
  }
  NotePresentation({front_.w, front_.h, out_w, out_h, fit});
}

// The filter that draws this frame: the costly ones are for the whole frame at another size.
PresentFilter GpuDevice::FilterFor(const View& view, const Rect& fit) const {
  if (view.Zoomed()) return filter_ == kNearest ? kNearest : kBilinear;
  return fit.width() == front_.w && fit.height() == front_.h ? kNearest : filter_;
}

void GpuDevice::FilterFrame(const Canvas& canvas, const Tex& frame, const View& view,
                            const Rect& fit) {
  const PresentFilter filter = FilterFor(view, fit);
  if (filter == kFsr) DrawBetween(canvas.commands, Pass::Easu, frame, fsr_tex_, fit);
  SDL_GPURenderPass* render = BeginPass(canvas, SDL_GPU_LOADOP_CLEAR);
  DrawPass(canvas, render, LastPass(filter), filter == kFsr ? fsr_tex_ : frame, ViewportOf(fit),
           {.sharpness = sharpness_, .rect = ViewedPart(frame.Bounds(), view)},
           filter == kNearest ? kNearestSampler : kLinearSampler);
  SDL_EndGPURenderPass(render);
}

// A pass whose result another one reads: `to` is made as large as `size`.
void GpuDevice::DrawBetween(SDL_GPUCommandBuffer* commands, Pass pass, const Tex& src, Tex& to,
                            const Rect& size) {
  if (to.w != size.width() || to.h != size.height()) {
    to = {.w = size.width(), .h = size.height(), .gpu_format = present_fmt_, .rt = true};
    if (!Allocate(to, SDL_GPU_TEXTUREUSAGE_SAMPLER)) {
      FatalF("gfx: %s texture %dx%d: %s", pass == Pass::Easu ? "FSR" : "deband", to.w, to.h,
             SDL_GetError());
    }
  }
  const Canvas canvas{commands, to.get(), to.Bounds()};
  SDL_GPURenderPass* render = BeginPass(canvas, SDL_GPU_LOADOP_DONT_CARE);
  DrawPass(canvas, render, pass, src, ViewportOf(canvas.bounds));
  SDL_EndGPURenderPass(render);
}

// Clearing is to black.
SDL_GPURenderPass* GpuDevice::BeginPass(const Canvas& canvas, SDL_GPULoadOp load) {
  const SDL_GPUColorTargetInfo target{.texture = canvas.tex,
                                      .clear_color = kBlack,
                                      .load_op = load,
                                      .store_op = SDL_GPU_STOREOP_STORE};
  return SDL_BeginGPURenderPass(canvas.commands, &target, 1, nullptr);
}

// Adds the two sizes to `params`.
void GpuDevice::DrawPass(const Canvas& canvas, SDL_GPURenderPass* render, Pass pass, const Tex& src,
                         const SDL_GPUViewport& where, PresentParams params,
                         const SamplerKey& sampler) {
  const auto w = static_cast<float>(src.w), h = static_cast<float>(src.h);
  params.size = {w, h, 1 / w, 1 / h};
  params.dst_w = where.w;
  params.dst_h = where.h;
  const SDL_GPUTextureSamplerBinding binding{src.get(), Sampler(sampler)};
  SDL_BindGPUGraphicsPipeline(render, PresentPipeline(pass));
  SDL_BindGPUFragmentSamplers(render, 0, &binding, 1);
  SDL_PushGPUFragmentUniformData(canvas.commands, 0, &params, sizeof params);
  SDL_SetGPUViewport(render, &where);
  SDL_DrawGPUPrimitives(render, 3, 1, 0, 0);
}

}  // namespace recomp::gfx::gpu
