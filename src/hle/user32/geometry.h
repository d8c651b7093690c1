// Frames, client areas and display modes as plain arithmetic. The way from a point in the host's
// window to a pixel of the game is in gfx/geometry.h.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "gfx/geometry.h"

namespace recomp {

struct ModeSize {
  int w = 0, h = 0;

  friend auto operator<=>(const ModeSize&, const ModeSize&) = default;
};

namespace hle::user32 {

using Size = ModeSize;
using gfx::Rect;  // laid out as the guest's RECT

// The guest may name any coordinates. Sums of them wrap around, as its own do.
constexpr int32_t Wrapped(int64_t value) {
  return static_cast<int32_t>(value);
}

// Laid out as the guest's POINT.
struct Point {
  int32_t x = 0, y = 0;

  friend bool operator==(const Point&, const Point&) = default;
  friend Point operator+(Point a, Point b) {
    return {Wrapped(int64_t{a.x} + b.x), Wrapped(int64_t{a.y} + b.y)};
  }
  friend Point operator-(Point a, Point b) {
    return {Wrapped(int64_t{a.x} - b.x), Wrapped(int64_t{a.y} - b.y)};
  }
};

// Two 16-bit halves of a message parameter.
constexpr uint32_t Halves(int32_t low, int32_t high) {
  return static_cast<uint32_t>(high) << 16 | static_cast<uint16_t>(low);
}

// Towards zero, for any number.
int32_t Truncated(float value);

Rect RectAt(Point corner, Size size);
Point ClampedInto(Point point, const Rect& rect);  // an empty one still has its corner

// Games scroll their map while the pointer stands at an edge of the picture, or this close to it.
inline constexpr int kScrollMargin = 32;
Point AwayFromEdges(Point pointer, Size picture);

// Where a pointer has gone over an edge, by where it was last seen and by the step that it had made
// then. The same place when no edge was near.
Point OverTheEdge(Point pointer, Point step, Size picture);

// A window's outer rectangle in screen pixels, and the style that decides on its frame.
struct Placement {
  uint32_t style = 0;
  int32_t x = 0, y = 0, w = 0, h = 0;
};

inline constexpr int kCaptionHeight = 19;

Size ClientSize(const Placement& window);
Point ClientOrigin(const Placement& window);
Rect WithFrame(const Rect& client, uint32_t style);
bool CoversScreen(const Placement& window, Size display);

// Window points for so many pixels: at least 1, and no more than a host can make a window of.
Size ToPoints(Size pixels, float density);

// The display modes that the game is offered on such a desktop, ascending.
std::vector<ModeSize> ModeSizesFor(Size desktop);

// The smallest of the host's modes that holds the game's screen at the desktop's shape.
std::optional<size_t> BestHostMode(std::span<const Size> modes, Size screen, Size desktop);

// A smaller size for a window that would take nearly all of the usable desktop, or more.
std::optional<Size> ShrunkToFit(Size window, Size usable);

}  // namespace hle::user32
}  // namespace recomp
