/*
 * Keeps the player's mode in g_full and in a file, and passes it to the window layer. The test
 * feeds the time since its first call to one WindowModeSwitches, which changes the window layer
 * alone and logs the windows after each switch has had time to settle.
 */
#include "port/options/window_mode.h"

#include <SDL3/SDL_video.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>

#include "gfx/sdl.h"
#include "hle/user32/display.h"
#include "platform/host_process.h"
#include "port/small_files.h"

namespace qv {
namespace {

using Clock = std::chrono::steady_clock;

constexpr int kTestSwitches = 4;
constexpr double kSettleSeconds = 1.5;  // what the window manager gets for a switch

std::string g_path;
bool g_full = true;

const char* ModeName() {
  return g_full ? "fullscreen" : "in a window";
}

void LogWindows() {
  int count = 0;
  const recomp::gfx::SdlArray<SDL_Window*> windows(SDL_GetWindows(&count));
  for (int i = 0; i < count; ++i) {
    int x = 0, y = 0, w = 0, h = 0;
    SDL_GetWindowPosition(windows[i], &x, &y);
    SDL_GetWindowSize(windows[i], &w, &h);
    const bool full = SDL_GetWindowFlags(windows[i]) & SDL_WINDOW_FULLSCREEN;
    std::fprintf(stderr, "qv: test: window %d: %s, %dx%d at %d,%d, Windowed() %d\n", i,
                 full ? "fullscreen" : "a window", w, h, x, y, recomp::Windowed());
  }
}

}  // namespace

void LoadWindowMode(const std::string& path) {
  g_path = path;
  // Only a leading "1" means a window, so an empty file gives fullscreen.
  g_full = !ReadFile(path).starts_with('1');
  recomp::SetWindowed(!g_full);
  std::printf("qv: %s (settings)\n", ModeName());
}

bool Fullscreen() {
  return g_full;
}

void SetFullscreen(bool on) {
  g_full = on;
  SaveSetting(g_path, on ? "0" : "1");
  recomp::SetWindowed(!on);
  std::fprintf(stderr, "qv: %s now\n", ModeName());
}

void TestWindowMode() {
  static const double every = std::atof(recomp::platform::Variable("QV_TEST_WINDOWED").c_str());
  // Unset or not a number gives 0, and so no test. In this form the condition turns NaN away too.
  if (!(every > 0)) return;
  static const Clock::time_point start = Clock::now();
  static WindowModeSwitches switches(every);
  switches.At(std::chrono::duration<double>(Clock::now() - start).count());
}

void WindowModeSwitches::At(double seconds) {
  // With 5 seconds a switch, 5 s gives step 1, a window, and 10 s step 2, fullscreen; from 25 s on
  // nothing switches. A late call skips steps: 17 s goes straight to 3.
  if (const double step = seconds / every_; step >= done_ + 1 && step < kTestSwitches + 1) {
    done_ = static_cast<int>(step);
    const bool windowed = done_ % 2 == 1;
    recomp::SetWindowed(windowed);
    std::fprintf(stderr, "qv: test: %s\n", windowed ? "to a window" : "to fullscreen");
    logged_ = false;
  }
  // At 5 seconds a switch, the first log comes at 6.5 s. At a pace below 1.5 s, the next switch
  // comes first and puts the log off.
  if (logged_ || seconds < done_ * every_ + kSettleSeconds) return;
  logged_ = true;
  LogWindows();
}

}  // namespace qv
