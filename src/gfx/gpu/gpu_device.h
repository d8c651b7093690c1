// The drawing device on the graphics card, through SDL's GPU interface.
#pragma once

#include <SDL3/SDL_gpu.h>

#include <cstdint>
#include <memory>

#include "gfx/device.h"

namespace recomp::gfx {

// Where machines differ. As it stands it asks SDL; tests answer for machines that they do not have.
// The presenter thread calls it too.
class GpuHost {
 public:
  virtual ~GpuHost() = default;

  virtual uint64_t NowNs();
  virtual void SleepUntilNs(uint64_t deadline);

  virtual float RefreshRate(SDL_Window* window);  // 0 when unknown
  virtual bool CanBeSeen(SDL_Window* window);
  virtual bool OffersMailbox(SDL_GPUDevice* device, SDL_Window* window);
  virtual bool OffersDepth(SDL_GPUDevice* device, SDL_GPUTextureFormat format);

  struct Drawable {
    SDL_GPUTexture* texture = nullptr;  // null when there is none to be had
    uint32_t w = 0, h = 0;
  };
  virtual void SetPresentMode(SDL_GPUDevice* device, SDL_Window* window, SDL_GPUPresentMode mode);
  virtual void WaitForDisplay(SDL_GPUDevice* device, SDL_Window* window);
  virtual Drawable WaitForDrawable(SDL_GPUCommandBuffer* commands, SDL_Window* window);
  virtual SDL_GPUCommandBuffer* AcquireCommands(SDL_GPUDevice* device);  // one for each submission
};

// Null, after a warning, when there is no GPU for the window. Window and host outlive the device.
std::unique_ptr<Device> CreateGpuDevice(SDL_Window* window);
std::unique_ptr<Device> CreateGpuDevice(SDL_Window* window, GpuHost& host);

}  // namespace recomp::gfx
