#include "hle/ddraw/present.h"

#include <SDL3/SDL.h>

#include <atomic>
#include <string_view>

#include "hle/user32/host.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"
#include "runtime/threads/chores.h"

namespace recomp::hle {
namespace {

using gfx::Backend;

std::atomic<gfx::Device*> g_pending_show = nullptr;
std::atomic<SDL_Window*> g_device_window = nullptr;

Backend ReadBackend() {
  const char* setting = Env("GFX");
  const std::string_view name = setting ? setting : "";
  if (name.empty() || name == "gpu") return Backend::Gpu;
  if (name == "soft") return Backend::Soft;
  if (name == "d3d9") FatalF("graphics backend d3d9 is not in this build (no dxvk-native)");
  FatalF("unknown graphics backend '%s' (d3d9, gpu or soft)", setting);
}

bool HasVulkan() {
  EnsureSdlVideo();  // until then SDL says no
  return SDL_GPUSupportsShaderFormats(SDL_GPU_SHADERFORMAT_SPIRV, nullptr);
}

// The software device shows its frames on the main thread only, and holds some back. That thread
// may load for seconds without asking for a message.
bool ShowOnMainThread() {
  if (!OnMainThread()) return false;
  ShowPending();
  return true;
}

void ApplySettings(gfx::Device& device) {
  if (const char* filter = Env("FILTER")) device.SetPresentFilter(filter);
  if (const char* stops = Env("SHARPNESS")) {
    device.SetPresentSharpness(static_cast<float>(SDL_atof(stops)));
  }
  if (Env("DEBAND")) device.SetPresentDeband(EnvInt("DEBAND") != 0);
  const int bound = Env("MAX_FPS") ? EnvInt("MAX_FPS") : static_cast<int>(Game().max_frame_rate);
  if (bound > 0) device.SetMaxShowRate(bound);
}

}  // namespace

Backend GfxBackend() {
  static const Backend backend = ReadBackend();
  return backend;
}

uint64_t GfxWindowFlags() {
  static const uint64_t flags = [] {
    // Only making the device tells whether the GPU can be used. When another thread does that, the
    // main one may be in a wait that lasts until the end.
    g_chores = ShowOnMainThread;
    // Without Vulkan, a window that asks for it cannot be made at all.
    return GfxBackend() == Backend::Gpu && HasVulkan() ? SDL_WINDOW_VULKAN : 0;
  }();
  return flags;
}

std::unique_ptr<gfx::Device> CreateGfxDevice(SDL_Window* window) {
  Backend backend = GfxBackend();
  std::unique_ptr<gfx::Device> device = gfx::CreateDevice(backend, window);
  if (!device && backend == Backend::Gpu) {
    WarnF("gfx: no usable GPU; falling back to the software device (no 3-D, no filters)\n");
    device = gfx::CreateDevice(backend = Backend::Soft, window);
  }
  if (!device) FatalF("cannot create the graphics device");
  // The GPU device would take each of the game's calls for the end of its picture.
  g_chores = backend == Backend::Soft ? ShowOnMainThread : nullptr;
  ApplySettings(*device);
  g_device_window = window;
  return device;
}

void DestroyHostWindow(SDL_Window* window) {
  // Destroying a full-screen window that is shown can cause an error of X11's: SDL asks about the
  // window manager's frame while that goes away.
  SDL_HideWindow(window);
  if (window != g_device_window) SDL_DestroyWindow(window);
}

void SetPendingShow(gfx::Device* device) {
  g_pending_show = device;
}

void ShowPending() {
  if (gfx::Device* device = g_pending_show) device->ShowPending();
}

void PresentAgain() {
  if (gfx::Device* device = g_pending_show) device->PresentFront();
}

void PresentAtOnce() {
  if (gfx::Device* device = g_pending_show) device->PresentAtOnce();
}

uint64_t ShownFrames() {
  gfx::Device* device = g_pending_show;
  return device ? device->ShownFrames() : 0;
}

}  // namespace recomp::hle
