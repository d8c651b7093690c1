/*
 * Arithmetic for windows, pointers and display modes, worked out from the arguments and constants
 * alone, with no shared state. FrameOfStyle is the common base of the window functions: ClientSize
 * takes the frame off, ClientOrigin places what is left, and WithFrame adds it back. The rest
 * keeps points inside a picture or pushes them to its edge, and chooses sizes that suit a desktop.
 */
#include "hle/user32/geometry.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "hle/user32/constants.h"

namespace recomp::hle::user32 {
namespace {

constexpr ModeSize kSizes[] = {{640, 480},   {800, 600},   {1024, 768},  {1152, 864},
                               {1280, 960},  {1280, 1024}, {1600, 1200}, {1280, 720},
                               {1366, 768},  {1600, 900},  {1920, 1080}, {1920, 1200},
                               {2560, 1080}, {2560, 1440}, {3440, 1440}, {3840, 2160}};
constexpr ModeSize kAlwaysOffered{1024, 768};

constexpr float kLargestWindow = 16384;
constexpr Size kSmallestShrunk{320, 240};
constexpr double kShrunkShare = 0.85;

// The bottom of a frame is as thick as its sides.
struct Frame {
  int side = 0, caption = 0;
};

Frame FrameOfStyle(uint32_t style) {
  constexpr int kSizingFrame = 4, kFixedFrame = 3;
  if (!(style & (kWsCaption | kWsThickFrame))) return {};
  // A caption needs all bits of kWsCaption. With just some of them, the window gets the fixed
  // frame and no caption.
  return {style & kWsThickFrame ? kSizingFrame : kFixedFrame,
          (style & kWsCaption) == kWsCaption ? kCaptionHeight : 0};
}

int Less(int length, int frame) {
  return length > frame ? length - frame : 0;
}

// For a of zero or more and b above zero: 7 and 2 give 4.
int64_t DivideUp(int64_t a, int64_t b) {
  return (a + b - 1) / b;
}

}  // namespace

int32_t Truncated(float value) {
  // NaN has to go first, since clamp would let it through and casting it to an integer is
  // undefined.
  if (std::isnan(value)) return 0;
  using Limits = std::numeric_limits<int32_t>;
  // Clamped as double, because a float can't hold 2147483647: it would round up to 2147483648,
  // which doesn't fit the result.
  return static_cast<int32_t>(std::clamp<double>(value, Limits::min(), Limits::max()));
}

Rect RectAt(Point corner, Size size) {
  const Point end = corner + Point{size.w, size.h};
  return {corner.x, corner.y, end.x, end.y};
}

Point ClampedInto(Point point, const Rect& rect) {
  const auto clamp = [](int32_t value, int32_t begin, int32_t end) {
    // The right and bottom edges are outside the rectangle. An empty or reversed one gives its
    // left or top, which also keeps clamp's bounds in order.
    return std::clamp(value, begin, end > begin ? end - 1 : begin);
  };
  return {clamp(point.x, rect.left, rect.right), clamp(point.y, rect.top, rect.bottom)};
}

Point AwayFromEdges(Point pointer, Size picture) {
  return ClampedInto(pointer, {kScrollMargin, kScrollMargin, picture.w - kScrollMargin,
                               picture.h - kScrollMargin});
}

// Moves the pointer onto the edge that its next step would reach. In an 800x600 picture, (797,
// 300) with step (5, 0) would land at 802, three past the last column, and gives (799, 300). If
// the step ends further than kScrollMargin from every edge, the pointer comes back unchanged.
Point OverTheEdge(Point pointer, Point step, Size picture) {
  const Point last{picture.w - 1, picture.h - 1}, next = pointer + step;
  const int nearest = std::min({next.x, next.y, last.x - next.x, last.y - next.y});
  // All edges that it has passed, which are two at a corner, or else the nearest.
  const int reached = std::clamp(nearest, -1, kScrollMargin);
  const auto touch = [reached](int at, int next, int last) {
    if (next <= reached) return 0;
    return last - next <= reached ? last : at;
  };
  return {touch(pointer.x, next.x, last.x), touch(pointer.y, next.y, last.y)};
}

Size ClientSize(const Placement& window) {
  const Frame frame = window.style & kWsChild ? Frame{} : FrameOfStyle(window.style);
  return {Less(window.w, 2 * frame.side), Less(window.h, 2 * frame.side + frame.caption)};
}

Point ClientOrigin(const Placement& window) {
  const Size client = ClientSize(window);
  // Half the difference in width, not the frame's own thickness, so it also holds for a window
  // narrower than its frame, whose client width is 0. The caption then falls to the top, as y is
  // counted up from the bottom. The sums are 64-bit, so they can't overflow before Wrapped.
  const int64_t side = (int64_t{window.w} - client.w) / 2;
  return {Wrapped(window.x + side), Wrapped(int64_t{window.y} + window.h - client.h - side)};
}

Rect WithFrame(const Rect& client, uint32_t style) {
  const auto [side, caption] = FrameOfStyle(style);
  const Point from = Point{client.left, client.top} - Point{side, side + caption};
  const Point to = Point{client.right, client.bottom} + Point{side, side};
  return {from.x, from.y, to.x, to.y};
}

bool CoversScreen(const Placement& window, Size display) {
  const Point origin = ClientOrigin(window);
  const Size client = ClientSize(window);
  return origin.x <= 0 && origin.y <= 0 && origin.x + client.w >= display.w &&
         origin.y + client.h >= display.h;
}

Size ToPoints(Size pixels, float density) {
  // A density of zero, below zero or NaN counts as 1. The result stays between 1 and
  // kLargestWindow: 2560 pixels at density 2 make 1280.
  const auto points = [d = density > 0 ? density : 1](int length) {
    return static_cast<int>(
        std::lround(std::clamp(static_cast<float>(length) / d, 1.f, kLargestWindow)));
  };
  return {points(pixels.w), points(pixels.h)};
}

std::vector<ModeSize> ModeSizesFor(Size desktop) {
  // The limit is raised to kAlwaysOffered on each side, so a desktop of 800x600 gets 640x480,
  // 800x600 and 1024x768.
  const Size most{std::max(desktop.w, kAlwaysOffered.w), std::max(desktop.h, kAlwaysOffered.h)};
  std::vector<ModeSize> sizes{desktop};
  for (const ModeSize size : kSizes) {
    // The desktop is in the list from the start, so its own size is skipped to avoid a duplicate.
    if (size != desktop && size.w <= most.w && size.h <= most.h) sizes.push_back(size);
  }
  std::ranges::sort(sizes);
  return sizes;
}

std::optional<size_t> BestHostMode(std::span<const Size> modes, Size screen, Size desktop) {
  if (desktop.w < 1 || desktop.h < 1) return std::nullopt;
  // Cross products compare the two shapes without fractions. The smallest area of the desktop's
  // shape that holds the screen follows: for 1024x768 on a 1920x1080 desktop the height stays 768
  // and the width is rounded up to 1366.
  const int64_t across = int64_t{screen.w} * desktop.h, down = int64_t{screen.h} * desktop.w;
  const int64_t least_w = across < down ? DivideUp(down, desktop.h) : screen.w;
  const int64_t least_h = across < down ? screen.h : DivideUp(across, desktop.w);
  const auto area = [&](size_t i) { return int64_t{modes[i].w} * modes[i].h; };
  std::optional<size_t> best;
  for (size_t i = 0; i < modes.size(); ++i) {
    // The smallest mode that is large enough wins, the earlier one on a tie. If none is, the
    // result is empty.
    if (modes[i].w >= least_w && modes[i].h >= least_h && (!best || area(i) < area(*best))) {
      best = i;
    }
  }
  return best;
}

std::optional<Size> ShrunkToFit(Size window, Size usable) {
  if (usable.w < 1 || usable.h < 1) return std::nullopt;
  // A window within nine tenths of the usable area both ways is left alone, which an empty result
  // says.
  if (window.w <= 9 * usable.w / 10 && window.h <= 9 * usable.h / 10) return std::nullopt;
  // One factor for both sides keeps the shape: 1600x1200 in a usable 1920x1000 gives about 0.708,
  // so the width becomes 1133. The minimum is then applied to each side separately and may change
  // the shape.
  const double k = std::min(kShrunkShare * usable.h / window.h, kShrunkShare * usable.w / window.w);
  return Size{std::max(kSmallestShrunk.w, static_cast<int>(window.w * k)),
              std::max(kSmallestShrunk.h, static_cast<int>(window.h * k))};
}

}  // namespace recomp::hle::user32
