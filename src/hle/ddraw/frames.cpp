#include "hle/ddraw/frames.h"

#include <SDL3/SDL.h>

#include <cstdio>
#include <mutex>
#include <optional>

#include "hle/ddraw/frame_reports.h"
#include "hle/ddraw/present.h"
#include "hle/ddraw/state.h"
#include "hle/ddraw/surface.h"
#include "hle/user32/host.h"
#include "runtime/process/environment.h"

namespace recomp::ddraw {
namespace {

constexpr uint64_t kQuietAfter3dMs = 50;

std::mutex g_held_back_mu;  // guards the next three
std::optional<uint64_t> g_last_3d_ms;
bool g_held_back = false;  // a 2-D frame, until 3-D frames have stopped or shown it
SDL_TimerID g_timer = 0;   // that looks after it

// For how long the last 3-D frame still counts as one of several.
uint32_t MsOf3dLeft() {
  const uint64_t since = g_last_3d_ms ? g_frame_clock() - *g_last_3d_ms : kQuietAfter3dMs + 1;
  return since > kQuietAfter3dMs ? 0 : static_cast<uint32_t>(kQuietAfter3dMs + 1 - since);
}

// Gives when to be called again. A thread of its own calls it, for the game may do anything now.
uint32_t ShowHeldBack(void*, SDL_TimerID, uint32_t) {
  const std::lock_guard lock(g_held_back_mu);
  if (g_held_back) {
    if (const uint32_t left = MsOf3dLeft()) return left;
    hle::PresentAgain();
  }
  g_held_back = false;
  return g_timer = 0;
}

bool HoldBack() {
  const std::lock_guard lock(g_held_back_mu);
  const uint32_t left = MsOf3dLeft();
  g_held_back = left > 0;
  if (g_held_back && !g_timer) g_timer = SDL_AddTimer(left, ShowHeldBack, nullptr);
  return g_held_back;
}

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
  if (!HoldBack()) Gfx().PresentFront();
}

void PresentPrimary() {
  PresentFrame(Gfx(), St().frame());
  const std::lock_guard lock(g_held_back_mu);
  g_last_3d_ms = g_frame_clock();
  g_held_back = false;
}

void DropHeldBack() {
  const std::lock_guard lock(g_held_back_mu);
  g_held_back = false;
}

}  // namespace recomp::ddraw
