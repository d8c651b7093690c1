/*
 * Saves screenshots and logs frame times, both switched on by environment variables. A picture is
 * read from the drawing device, back or front, into an SDL surface and written as a BMP. Frame
 * times come from a clock reading per frame: long frames are logged at once, and the rest are
 * gathered into windows that end in a line of rates and percentiles.
 */
#include "hle/ddraw/frame_reports.h"

#include <SDL3/SDL.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "gfx/sdl.h"
#include "hle/ddraw/state.h"
#include "hle/shots.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"

namespace recomp::ddraw {
namespace {

using ReadFn = void (gfx::Device::*)(const gfx::Rect&, void*, uint32_t, gfx::Format);

// Zero or a negative setting turns the pictures off, and testing that first also keeps zero out of
// the remainder. With 10, frames 10, 20 and 30 are due.
bool ShotIsDue(int frame) {
  static const int every = EnvInt("SHOT_EVERY");
  return every > 0 && frame % every == 0;
}

void Shoot(const char* kind, int frame, const gfx::Rect& bounds, ReadFn read) {
  const gfx::SdlObject<SDL_Surface> shot(
      SDL_CreateSurface(bounds.width(), bounds.height(), SDL_PIXELFORMAT_XRGB8888));
  // A picture that cannot be allocated is skipped and the game runs on.
  if (!shot) return;
  (Gfx().*read)(bounds, shot->pixels, static_cast<uint32_t>(shot->pitch), gfx::Format::X8R8G8B8);
  SDL_SaveBMP(shot.get(), hle::ShotPath(kind, frame).c_str());
}

}  // namespace

void ShootBackBuffer(int frame, const gfx::Rect& bounds) {
  static const int from = EnvInt("SHOT_FROM");
  if (frame < from || !ShotIsDue(frame)) return;
  // Held until the end of the function, so it covers the reading in Shoot.
  const BorrowedTarget back_buffer;
  Shoot("frame", frame, bounds, &gfx::Device::ReadBack);
}

// From the device's memory: the primary surface's holds only what the game has touched.
void ShotFromMemory(const gfx::Rect& bounds) {
  static int frame = 0;
  if (ShotIsDue(++frame)) Shoot("front", frame, bounds, &gfx::Device::ReadBackFront);
}

void ReportFrameTime(int frame) {
  const auto setting = [](const char* name) { return Env(name) ? SDL_atof(Env(name)) : 0; };
  // Made once, on the first call, and never deleted, so it needs no destructor at exit. An unset
  // variable gives 0, which turns that report off.
  static FrameTimes& times = *new FrameTimes(setting("HITCH"), setting("FPS_REPORT"));
  times.Note(frame, SDL_GetTicksNS());
}

void FrameTimes::Note(int frame, uint64_t now_ns) {
  // The first call has no earlier frame to measure from and only starts the clocks.
  if (!first_ns_) {
    first_ns_ = previous_ns_ = window_start_ns_ = now_ns;
    return;
  }
  const auto seconds_since = [&](uint64_t then) {
    return static_cast<double>(now_ns - then) / 1e9;
  };
  // The exchange stores the new time and returns the old one in a single step, so each interval
  // begins where the last one ended.
  const double took_ms = 1e3 * seconds_since(std::exchange(previous_ns_, now_ns));
  if (hitch_ms_ > 0 && took_ms > hitch_ms_) {
    WarnF("hitch: frame %d took %.1f ms (t=%.2f s)\n", frame, took_ms, seconds_since(*first_ns_));
  }
  if (report_s_ <= 0) return;
  intervals_ms_.push_back(took_ms);
  if (seconds_since(window_start_ns_) < report_s_) return;
  ReportRate(seconds_since(window_start_ns_), seconds_since(*first_ns_));
  intervals_ms_.clear();
  window_start_ns_ = now_ns;
}

// Note adds an interval before it calls this, so the list is never empty. Sorting loses the order
// of the frames, which is harmless as the list is cleared afterwards.
void FrameTimes::ReportRate(double window_s, double since_first_s) {
  std::ranges::sort(intervals_ms_);
  const auto count = static_cast<double>(intervals_ms_.size());
  // Picks the nearest entry of the sorted list: with 101 intervals, p1 is index 1, the median 50
  // and p99 index 99.
  const auto at = [&](double share) { return intervals_ms_[std::lround((count - 1) * share)]; };
  WarnF("fps: %.2f at t=%.1f s (interval ms: min %.3f p1 %.3f median %.3f p99 %.3f max %.3f)\n",
        count / window_s, since_first_s, at(0), at(0.01), at(0.5), at(0.99), at(1));
}

}  // namespace recomp::ddraw
