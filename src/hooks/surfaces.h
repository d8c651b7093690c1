// The pixels of the game's two surfaces. It paints into the back surface, which begins at the top
// window's corner, and copies what has changed to the primary one, which is the screen.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "hooks/hook.h"

namespace recomp::gen {

constexpr uint16_t Pack565(uint32_t argb) {
  return static_cast<uint16_t>((argb >> 8 & 0xF800) | (argb >> 5 & 0x07E0) | (argb >> 3 & 0x001F));
}

struct Channels565 {
  static constexpr uint32_t kMostRed = 31, kMostGreen = 63, kMostBlue = 31;

  explicit constexpr Channels565(uint32_t pixel)
      : red(pixel >> 11), green(pixel >> 5 & kMostGreen), blue(pixel & kMostBlue) {}

  uint32_t red, green, blue;
};

struct SurfacePixels {
  uint32_t memory = 0, pitch = 0, bits = 0;
  Rect bounds;

  uint32_t At(int x, int y) const { return memory + y * pitch + x * (bits / 8); }
};

using UsePixels = std::function<void(const SurfacePixels&)>;

// Locks the surface for `use`. False, without having called it, when the surface is none, cannot be
// locked or is locked by the game.
bool WithPixels(Ctx& c, uint32_t surface, const UsePixels& use);

// As much of this part of the screen as the back surface has 16-bit pixels for.
Rect OnOffscreen(const Rect& area);

// The pixels of such a part, row by row; none when they cannot be read. It does not wait for the
// game to unlock the surface: that may be so in every paint pass, and there would never be a
// pointer.
std::vector<uint16_t> ReadOffscreen(Ctx& c, const Rect& area);

}  // namespace recomp::gen
