// Ownership of SDL's GPU objects.
#pragma once

#include <SDL3/SDL_gpu.h>

#include <memory>
#include <mutex>

namespace recomp::gfx::gpu {

// SDL keeps an object until the GPU has done with it, but only for work that it has been told of.
struct Release {
  SDL_GPUDevice* device = nullptr;
  std::mutex* queue_mu = nullptr;

  void operator()(SDL_GPUDevice* it) const { SDL_DestroyGPUDevice(it); }
  void operator()(SDL_Window* claimed) const { SDL_ReleaseWindowFromGPUDevice(device, claimed); }
  void operator()(SDL_GPUTexture* it) const { SDL_ReleaseGPUTexture(device, it); }
  void operator()(SDL_GPUSampler* it) const { SDL_ReleaseGPUSampler(device, it); }
  void operator()(SDL_GPUShader* it) const { SDL_ReleaseGPUShader(device, it); }
  void operator()(SDL_GPUGraphicsPipeline* it) const { SDL_ReleaseGPUGraphicsPipeline(device, it); }
  void operator()(SDL_GPUBuffer* it) const { SDL_ReleaseGPUBuffer(device, it); }
  void operator()(SDL_GPUTransferBuffer* it) const { SDL_ReleaseGPUTransferBuffer(device, it); }

  // Waits: SDL would hand the fence out again while the GPU has yet to signal it.
  void operator()(SDL_GPUFence* it) const {
    const std::lock_guard lock(*queue_mu);
    SDL_WaitForGPUFences(device, true, &it, 1);
    SDL_ReleaseGPUFence(device, it);
  }
};

template <class T>
using Owned = std::unique_ptr<T, Release>;

}  // namespace recomp::gfx::gpu
