// The beginning and the end of the GPU device.
#include <cstdio>
#include <utility>

#include "gfx/gpu/device_impl.h"
#include "runtime/process/log.h"

namespace recomp::gfx {
namespace gpu {

// Returns false where there is no usable GPU device or the window cannot be claimed, so that the
// caller gets no device. Failures after that point are fatal.
bool GpuDevice::Init() {
  dev_ = Own(SDL_CreateGPUDevice(SDL_GPU_SHADERFORMAT_SPIRV, false, nullptr));
  if (!dev_) {
    WarnF("gfx: SDL_CreateGPUDevice: %s\n", SDL_GetError());
    return false;
  }
  if (!SDL_ClaimWindowForGPUDevice(dev_.get(), window_)) {
    WarnF("gfx: SDL_ClaimWindowForGPUDevice: %s\n", SDL_GetError());
    return false;
  }
  // Taken only once the claim has succeeded, because its release gives the window back to SDL.
  claim_ = Own(window_);
  SDL_AddEventWatch(NoteExposure, this);

  vs_ = CreateShader(kFfVert);
  fs_ = CreateShader(kFfFrag);
  if (!vs_ || !fs_) FatalF("gfx: compiling the fixed-function shaders: %s", SDL_GetError());

  // A missing DXT format only brings a warning; the device is still created.
  for (const Format dxt : {Format::DXT1, Format::DXT3, Format::DXT5}) {
    if (!SDL_GPUTextureSupportsFormat(dev_.get(), GpuFormat(dxt), SDL_GPU_TEXTURETYPE_2D,
                                      SDL_GPU_TEXTUREUSAGE_SAMPLER)) {
      WarnF("gfx: this GPU cannot sample format %u (DXT)\n", static_cast<unsigned>(dxt));
    }
  }
  // Replaces the format chosen beforehand only if the host offers the preferred one.
  const auto prefer = [&](SDL_GPUTextureFormat& choice, SDL_GPUTextureFormat format) {
    if (host_.OffersDepth(dev_.get(), format)) choice = format;
  };
  prefer(depth24_, SDL_GPU_TEXTUREFORMAT_D24_UNORM);
  prefer(depth24s8_, SDL_GPU_TEXTUREFORMAT_D24_UNORM_S8_UINT);

  // A single opaque white pixel.
  dummy_ = {.w = 1, .h = 1};
  if (!Allocate(dummy_, SDL_GPU_TEXTUREUSAGE_SAMPLER))
    FatalF("gfx: dummy texture: %s", SDL_GetError());
  *QueueUpload({dummy_.get(), dummy_.Bounds()}, sizeof(uint32_t)) = 0xFFFFFFFF;

  std::fprintf(stderr, "gfx: SDL_GPU (%s)\n", SDL_GetGPUDeviceDriver(dev_.get()));
  return true;
}

// Also runs after a failed Init, hence the test of dev_. The event watch and the presenter thread
// both use this object, so they end before its members are destroyed.
GpuDevice::~GpuDevice() {
  SDL_RemoveEventWatch(NoteExposure, this);
  StopPresenter();
  if (dev_) SDL_WaitForGPUIdle(dev_.get());
}

}  // namespace gpu

// `host` must outlive the device, which goes on calling it.
std::unique_ptr<Device> CreateGpuDevice(SDL_Window* window, GpuHost& host) {
  auto device = std::make_unique<gpu::GpuDevice>(window, host);
  return device->Init() ? std::move(device) : nullptr;
}

std::unique_ptr<Device> CreateGpuDevice(SDL_Window* window) {
  static GpuHost& real = *new GpuHost;  // a device in a static object may ask it until the very end
  return CreateGpuDevice(window, real);
}

}  // namespace recomp::gfx
