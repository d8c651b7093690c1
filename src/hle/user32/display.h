// The screen that the game believes in, and whether its windows fill the real one. The game's
// choice of a display mode does not switch the host's: its picture is fitted into whatever window
// there is.
#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "hle/user32/geometry.h"

namespace recomp {

// In pixels, and 1024 by 768 until SDL's video is up: the host's desktop, and the guest's screen.
inline std::atomic<int> g_desktop_w = 1024, g_desktop_h = 768;
inline std::atomic<int> g_display_w = 1024, g_display_h = 768;
inline std::atomic<float> g_desktop_density = 1;  // pixels to a window point

inline ModeSize DisplaySize() {
  return {g_display_w, g_display_h};
}

// Starts SDL's video when the main thread asks.
void DesktopSize(int* w, int* h);

// The sizes that the game may choose from, ascending. Starts SDL's video.
std::vector<ModeSize> DisplayModeSizes();

// The game has chosen a display mode for this window; width 0 takes it back.
void SetExclusiveMode(uint32_t hwnd, int w, int h);

// The player's choice between window and full screen, which holds at once.
void SetWindowed(bool windowed);
bool Windowed();

}  // namespace recomp
