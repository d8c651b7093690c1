// Draws the adventure screen's upper and lower border where it was stretched. All places here are
// pixels of the back surface.
#include <algorithm>
#include <vector>

#include "hle/ddraw/surface.h"
#include "hooks/surfaces.h"
#include "hooks/wide/frame_parts.h"
#include "hooks/wide/wide.h"
#include "hooks/windows.h"
#include "port/game_art/game_art.h"

namespace recomp::gen {
namespace {

using qv::random_map::Image;

constexpr int kPattern = 8;  // so many columns are repeated

// In the largest layout the panel's border is translucent where it lies over the top strip's end.
constexpr int kTopStripWidth = 934, kCornerRows = 16;

using Covers = std::vector<Rect>;

// The windows that lie over the borders.
void FindCovers(uint32_t top, uint32_t frame, Covers& covers) {
  covers.clear();
  for (const uint32_t parent : {top, frame}) {
    ForChildren(parent, [&](uint32_t window) {
      if (!IsVisible(window) || window == frame || IsTiled(window)) return;
      covers.push_back(Within(top, RectOf(window)));
    });
  }
}

// Calls visit(x) for the columns of a row, from `left` up to `right`, that nothing covers.
template <class Visit>
void ForUncovered(const Covers& covers, int y, int left, int right, Visit visit) {
  for (int x = left; x < right;) {
    int covered_to = x, free_to = right;
    for (const Rect& cover : covers) {
      if (y < cover.top || y >= cover.bottom || cover.right <= x) continue;
      if (cover.left <= x) covered_to = std::max(covered_to, cover.right);
      free_to = std::min(free_to, cover.left);
    }
    x = covered_to;
    for (; x < free_to; ++x) visit(x);
  }
}

void TileRow(const SurfacePixels& back, const Covers& covers, int y, int left, int right) {
  if (y < 0 || y >= back.bounds.bottom) return;
  const Rect source = {left - kPattern, y, left, y + 1};
  const auto hides_source = [&](const Rect& cover) { return !Intersection(cover, source).empty(); };
  if (std::ranges::any_of(covers, hides_source)) return;
  ForUncovered(covers, y, left, right, [&](int x) {
    Wr16(back.At(x, y), Rd16(back.At(source.left + (x - left) % kPattern, y)));
  });
}

// As the game blends: after both have become 16-bit pixels.
uint16_t Blend(uint32_t over, uint32_t under) {
  const uint32_t alpha = over >> 24;
  const auto mix = [&](uint32_t a, uint32_t b) {
    return (a * alpha + b * (255 - alpha) + 127) / 255;
  };
  const Channels565 a(Pack565(over)), b(Pack565(under));
  return static_cast<uint16_t>(mix(a.red, b.red) << 11 | mix(a.green, b.green) << 5 |
                               mix(a.blue, b.blue));
}

// `panel` is where the panel begins now.
void RebuildCorner(const SurfacePixels& back, const Covers& covers, int top_row, int panel) {
  const Image* const border = qv::AdventureRightBorder();
  const Image* const strip = qv::AdventureTopStrip();
  if (!border || !strip || strip->w != kTopStripWidth || strip->h < kCornerRows) return;
  const int columns = std::min(kTopStripWidth - kFrame1280.panel, border->w);
  const int right = std::min(panel + columns, back.bounds.right);
  for (int row = 0; row < std::min(kCornerRows, border->h); ++row) {
    const int y = top_row + row;
    if (y < 0 || y >= back.bounds.bottom) continue;
    ForUncovered(covers, y, panel, right, [&](int x) {
      const uint32_t over = border->At(x - panel, row);
      if (over >> 24 == 0xFF) return;
      Wr16(back.At(x, y), Blend(over, strip->At(kFrame1280.panel + x - panel, row)));
    });
  }
}

}  // namespace

void ExtendBorders(uint32_t top, uint32_t frame) {
  // No other kind's memory may be touched without a lock.
  const auto* const surface = com::As<ddraw::Surface>(Rd32(kBackSurface));
  if (!surface || surface->kind != ddraw::Surface::Kind::Offscreen || !surface->mem ||
      surface->fmt != gfx::Format::R5G6B5) {
    return;
  }
  const SurfacePixels back{surface->mem, surface->pitch, 16, surface->bounds()};

  const FrameParts& parts = PartsOfLayout();
  const Rect area = Within(top, RectOf(frame));
  const int left = area.left + kStripDrawn;
  const int right = std::min(surface->width, area.right - kLayoutW + parts.panel);
  if (area.width() <= kLayoutW || left >= right || left < kPattern) return;

  static Covers covers;  // keeps its room from pass to pass
  FindCovers(top, frame, covers);
  for (int i = 0; i < parts.top_rows; ++i) TileRow(back, covers, area.top + i, left, right);
  for (int i = 1; i <= parts.bottom_rows; ++i) TileRow(back, covers, area.bottom - i, left, right);
  if (&parts == &kFrame1280) RebuildCorner(back, covers, area.top, right);
}

}  // namespace recomp::gen
