#include <SDL3/SDL_timer.h>
#include <SDL3/SDL_video.h>

#include "gfx/gpu/gpu_device.h"
#include "gfx/sdl.h"

namespace recomp::gfx {

uint64_t GpuHost::NowNs() {
  return SDL_GetTicksNS();
}

// An ordinary sleep may last too long, and a precise one keeps the processor busy.
void GpuHost::SleepUntilNs(uint64_t deadline) {
  constexpr uint64_t kMargin = SDL_NS_PER_MS;
  if (const uint64_t now = NowNs(); now + kMargin < deadline) SDL_DelayNS(deadline - kMargin - now);
  if (const uint64_t now = NowNs(); now < deadline) SDL_DelayPrecise(deadline - now);
}

float GpuHost::RefreshRate(SDL_Window* window) {
  const SDL_DisplayMode* mode = SDL_GetCurrentDisplayMode(SDL_GetDisplayForWindow(window));
  return mode ? mode->refresh_rate : 0;
}

bool GpuHost::CanBeSeen(SDL_Window* window) {
  return !(SDL_GetWindowFlags(window) &
           (SDL_WINDOW_HIDDEN | SDL_WINDOW_MINIMIZED | SDL_WINDOW_OCCLUDED));
}

bool GpuHost::OffersMailbox(SDL_GPUDevice* device, SDL_Window* window) {
  return SDL_WindowSupportsGPUPresentMode(device, window, SDL_GPU_PRESENTMODE_MAILBOX);
}

bool GpuHost::OffersDepth(SDL_GPUDevice* device, SDL_GPUTextureFormat format) {
  return SDL_GPUTextureSupportsFormat(device, format, SDL_GPU_TEXTURETYPE_2D,
                                      SDL_GPU_TEXTUREUSAGE_DEPTH_STENCIL_TARGET);
}

// A window that is gone leaves SDL without a swap chain, and the driver crashes when it is next
// asked for a drawable.
void GpuHost::SetPresentMode(SDL_GPUDevice* device, SDL_Window* window, SDL_GPUPresentMode mode) {
  const bool rebuilt =
      SDL_SetGPUSwapchainParameters(device, window, SDL_GPU_SWAPCHAINCOMPOSITION_SDR, mode);
  if (!rebuilt) EndIfGone(window);
}

void GpuHost::WaitForDisplay(SDL_GPUDevice* device, SDL_Window* window) {
  SDL_WaitForGPUSwapchain(device, window);
}

GpuHost::Drawable GpuHost::WaitForDrawable(SDL_GPUCommandBuffer* commands, SDL_Window* window) {
  Drawable out;
  const bool had =
      SDL_WaitAndAcquireGPUSwapchainTexture(commands, window, &out.texture, &out.w, &out.h);
  if (had) return out;
  EndIfGone(window);
  return {};
}

SDL_GPUCommandBuffer* GpuHost::AcquireCommands(SDL_GPUDevice* device) {
  return SDL_AcquireGPUCommandBuffer(device);
}

}  // namespace recomp::gfx
