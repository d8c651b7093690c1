#include "hle/ddraw/frames.h"

#include <SDL3/SDL.h>

#include <cstdio>
#include <optional>

#include "hle/ddraw/frame_reports.h"
#include "hle/ddraw/state.h"
#include "hle/ddraw/surface.h"
#include "hle/user32/host.h"
#include "runtime/process/environment.h"

namespace recomp::ddraw {
namespace {

constexpr uint64_t kQuietAfter3dMs = 50;

std::optional<uint64_t> g_last_present_ms;

// QV_TEST_SLOW_PRESENT="delay in ms,from second" plays a slow machine.
void DelayIfAsked() {
  struct Setting {
    int delay_ms = 0, from_s = 0;
  };
  static const Setting slow = [] {
    Setting read;
    if (const char* text = Env("TEST_SLOW_PRESENT")) {
      std::sscanf(text, "%d,%d", &read.delay_ms, &read.from_s);
    }
    return read;
  }();
  if (slow.delay_ms > 0 && static_cast<int64_t>(g_frame_clock()) >= slow.from_s * int64_t{1000}) {
    SDL_Delay(static_cast<uint32_t>(slow.delay_ms));
  }
}

void PresentFrame(gfx::Device& device, const gfx::Rect& bounds) {
  static int frame = 0;
  ShootBackBuffer(++frame, bounds);
  device.Present();
  PumpHostEvents();
  ReportFrameTime(frame);
}

}  // namespace

uint64_t (*g_frame_clock)() = SDL_GetTicks;

void PushFront(const Surface& primary, const gfx::Rect& changed) {
  DelayIfAsked();
  Gfx().BlitFront(GPtr(primary.mem), primary.pitch, primary.fmt, changed, changed);
  ShotFromMemory(primary.bounds());
  if (g_last_present_ms && g_frame_clock() - *g_last_present_ms <= kQuietAfter3dMs) return;
  Gfx().PresentFront();
}

void PresentPrimary() {
  PresentFrame(Gfx(), St().frame());
  g_last_present_ms = g_frame_clock();
}

}  // namespace recomp::ddraw
