// A GPU device in a window at the top left of an X server of its own, on a machine whose answers
// can be chosen. For tests and benchmarks.
#pragma once

#include <SDL3/SDL.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <random>
#include <stdexcept>
#include <vector>

#include "display.h"
#include "gfx/gpu/gpu_device.h"

namespace recomp::test {

using Pixels = std::vector<uint32_t>;

// The generator is started from the seed, so the same arguments give the same pixels on every run.
// All 32 bits are random, alpha included; a test that needs opaque pixels has to set the alpha
// itself.
inline Pixels Noise(size_t count, uint32_t seed) {
  std::mt19937 random(seed);
  Pixels pixels(count);
  for (uint32_t& pixel : pixels) pixel = static_cast<uint32_t>(random());
  return pixels;
}

// The fields replace what the machine would answer, while the calls that do real work are counted
// or noted and then passed on to GpuHost.
struct ChosenHost : gfx::GpuHost {
  bool mailbox = true, depth24 = true;
  float refresh_rate = 0;
  std::atomic<bool> hidden = false;
  SDL_GPUPresentMode mode = SDL_GPU_PRESENTMODE_IMMEDIATE;
  std::atomic<int> submissions = 0, drawables = 0;

  float RefreshRate(SDL_Window*) override { return refresh_rate; }
  // Setting hidden can only take visibility away: while it is false, the real host still decides.
  bool CanBeSeen(SDL_Window* window) override { return !hidden && GpuHost::CanBeSeen(window); }
  bool OffersMailbox(SDL_GPUDevice*, SDL_Window*) override { return mailbox; }
  bool OffersDepth(SDL_GPUDevice*, SDL_GPUTextureFormat) override { return depth24; }
  void SetPresentMode(SDL_GPUDevice* device, SDL_Window* window, SDL_GPUPresentMode to) override {
    GpuHost::SetPresentMode(device, window, mode = to);
  }
  Drawable WaitForDrawable(SDL_GPUCommandBuffer* commands, SDL_Window* window) override {
    ++drawables;
    return GpuHost::WaitForDrawable(commands, window);
  }
  SDL_GPUCommandBuffer* AcquireCommands(SDL_GPUDevice* device) override {
    ++submissions;
    return GpuHost::AcquireCommands(device);
  }
};

// The display is the first member, so it is destroyed last, after the destructor body has closed
// what was using the X server.
struct Rig {
  Display display;
  SDL_Window* window = nullptr;
  std::unique_ptr<gfx::Device> device;

  // A failed SDL_Init and a failed SDL_CreateWindow both leave the window null and end in the same
  // exception. The hint has to be set before SDL_Init reads it.
  void Open(gfx::GpuHost& host, int w, int h, SDL_WindowFlags flags = SDL_WINDOW_BORDERLESS) {
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    if (SDL_Init(SDL_INIT_VIDEO)) window = SDL_CreateWindow("test", w, h, flags);
    if (!window) throw std::runtime_error(SDL_GetError());
    SDL_SetWindowPosition(window, 0, 0);
    SDL_SyncWindow(window);
    device = gfx::CreateGpuDevice(window, host);
    if (!device) throw std::runtime_error("no GPU device");
  }
  // Each step needs what the next one takes away: the device goes before its window, and the
  // window before SDL.
  ~Rig() {
    device.reset();
    if (window) SDL_DestroyWindow(window);
    SDL_Quit();
  }
};

}  // namespace recomp::test
