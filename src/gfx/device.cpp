/*
 * Chooses between the GPU and the software implementation, so that callers need only the Device
 * interface.
 */
#include "gfx/device.h"

#include "gfx/gpu/gpu_device.h"
#include "gfx/soft/soft_device.h"

namespace recomp::gfx {

std::unique_ptr<Device> CreateDevice(Backend b, SDL_Window* window) {
  if (b == Backend::Gpu) return CreateGpuDevice(window);
  if (b == Backend::Soft) return CreateSoftDevice(window);
  return nullptr;
}

}  // namespace recomp::gfx
