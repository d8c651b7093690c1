// Stretches the adventure screen over the whole width: the map view and the borders above and below
// it grow, and everything else moves outwards.
#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "base/scoped_value.h"
#include "hooks/wide/frame_parts.h"
#include "hooks/wide/wide.h"
#include "hooks/windows.h"
#include "runtime/process/log.h"

namespace recomp::gen {
namespace {

constexpr int kRefreshMapAfter = 3;

uint32_t g_widened = 0;
std::map<uint32_t, Rect> g_layout_rects;  // where its children were
std::map<uint32_t, int> g_stretched;      // those that grew, with their new widths
std::set<uint32_t> g_tiled;
int g_refresh_map = 0;  // passes until the map view is painted again

void ForgetWidened() {
  g_widened = 0;
  g_layout_rects.clear();
  g_stretched.clear();
  g_tiled.clear();
}

// Nobody tells us when the game ends the frame, and its heap likes to give the next one the same
// address. The frame's own width does not settle it, since we narrow it ourselves at times.
bool StillWidened(uint32_t frame) {
  if (!Readable(frame, kVisible + 1) || !IsAdventureFrame(frame)) return false;
  if (RectOf(frame).width() != kLayoutW || g_stretched.empty()) return true;
  return FirstChild(frame, [](uint32_t child) {
           const auto stretched = g_stretched.find(child);
           return stretched != g_stretched.end() && RectOf(child).width() == stretched->second;
         }) != 0;
}

Rect FullWidth() {
  const Rect layout = Layout();
  return {0, layout.top, TheScreen().w, layout.bottom};
}

// `part` is a child's rectangle from the frame's corner.
bool IsStrip(const Rect& part) {
  const FrameParts& parts = PartsOfLayout();
  return std::ranges::count(parts.strips, FrameParts::Strip{part.left, part.top, part.bottom}) &&
         part.right <= parts.panel + kStripOverhang;
}

Rect WideMapView(const Rect& rect, const Rect& frame) {
  const FrameParts& parts = PartsOfLayout();
  Rect wide = Stretched(rect, Layout().left);
  if (parts.map_top) wide.top = std::max(wide.top, frame.top + parts.map_top);
  if (parts.map_bottom) wide.bottom = std::min(wide.bottom, frame.top + parts.map_bottom);
  return wide;
}

// `frame` is where the frame was.
void WidenChild(Ctx& c, uint32_t child, const Rect& frame) {
  const FrameParts& parts = PartsOfLayout();
  const int side = Layout().left;
  const Rect rect = RectOf(child), part = Moved(rect, -frame.left, -frame.top);
  g_layout_rects[child] = rect;
  if (DumpsWindows()) {
    WarnF("qv: widen %08X vt %08X %d,%d-%d,%d vis %u\n", child, VtableOf(child), part.left,
          rect.top, part.right, rect.bottom, Rd8(child + kVisible));
  }

  if (IsAdventureMap(child)) {
    MoveMapWindow(c, child, WideMapView(rect, frame));
  } else if (part.left >= parts.panel) {
    MoveWindow(c, child, Moved(rect, side, 0));
  } else if (part.right <= parts.left) {
    MoveWindow(c, child, Moved(rect, -side, 0));
  } else if (IsStrip(part)) {
    g_tiled.insert(child);
    MoveWindow(c, child, Stretched(rect, side));
  } else {
    MoveWindow(c, child, Moved(rect, parts.inner_left ? -side : side, 0));
  }
  if (const int width = RectOf(child).width(); width > rect.width()) g_stretched[child] = width;
}

void Widen(Ctx& c, uint32_t top, uint32_t frame) {
  const ScopedValue no_pass_meanwhile(g_narrowed, g_narrowed + 1);
  const Rect before = RectOf(frame);
  ForgetWidened();
  SetRectRaw(top, FullWidth());
  SetRectRaw(frame, FullWidth());
  for (const uint32_t child : ChildrenOf(frame)) WidenChild(c, child, before);
  g_widened = frame;
  g_refresh_map = kRefreshMapAfter;
  InvalidateWhole(c, frame);
}

// True when it had lost its width.
bool KeepFullWidth(uint32_t top) {
  const Rect rect = RectOf(top);
  if (rect.left == 0 && rect.right == TheScreen().w) return false;
  SetRectRaw(top, FullWidth());
  return true;
}

void KeepWidened(Ctx& c, uint32_t top, uint32_t frame) {
  if (KeepFullWidth(top)) {
    g_refresh_map = 1;
    InvalidateWhole(c, frame, TheScreen().w, kLayoutH);
  }
  if (g_refresh_map == 0 || --g_refresh_map != 0) return;
  for (const uint32_t child : ChildrenOf(frame)) {
    if (IsAdventureMap(child)) InvalidateWhole(c, child);
  }
}

}  // namespace

uint32_t Widened() {
  if (g_widened && !StillWidened(g_widened)) ForgetWidened();
  return g_widened;
}

bool IsTiled(uint32_t window) {
  return g_tiled.contains(window) && Widened() && ParentOf(window) == g_widened;
}

void Unwiden(Ctx& c, uint32_t frame) {
  const ScopedValue no_pass_meanwhile(g_narrowed, g_narrowed + 1);
  const std::map<uint32_t, Rect> before = g_layout_rects;
  if (const uint32_t top = TopWindow()) SetRectRaw(top, Layout());
  SetRectRaw(frame, Layout());
  for (const uint32_t child : ChildrenOf(frame)) {
    const auto rect = before.find(child);
    if (rect == before.end()) continue;
    (IsAdventureMap(child) ? MoveMapWindow : MoveWindow)(c, child, rect->second);
  }
  ForgetWidened();
}

void WideAdventure(Ctx& c, uint32_t top) {
  const uint32_t frame = AdventureFrame(top), widened = Widened();
  if (!frame) {
    if (KeepFullWidth(top)) InvalidateWhole(c, top);
  } else if (frame == widened) {
    KeepWidened(c, top, frame);
  } else if (RectOf(frame).width() == kLayoutW) {
    Widen(c, top, frame);
  } else {
    g_tiled.clear();  // the game has yet to lay this one out
  }
}

// Lays a frame out for a width.
void f_004ACBB0(Ctx& c) {
  if (const uint32_t top = WideTop()) {
    const uint32_t frame = c.ecx;
    Wr(ArgAt(c, 0), kLayoutW);
    if (frame == Widened()) {
      Unwiden(c, frame);
    } else {
      SetRectRaw(top, Layout());
      SetRectRaw(frame, Layout());
    }
  }
  f_004ACBB0_lifted(c);
}

// Draws a window's picture. That of a stretched strip is too short for it.
void f_00598170(Ctx& c) {
  const uint32_t top = IsTiled(c.ecx) ? TopWindow() : 0;
  if (!top || RectOf(g_widened).width() <= kLayoutW) return f_00598170_lifted(c);

  const int limit = RectOf(g_widened).left - RectOf(top).left + kStripDrawn;
  const uint32_t drawing = Rd32(ArgAt(c, 0));
  if (RdInt(drawing + kDrawingLeft) >= limit) return Return(c, 1);
  const uint32_t right = drawing + kDrawingRight;
  const ScopedField shorter(right, std::min(RdInt(right), limit));
  f_00598170_lifted(c);
}

}  // namespace recomp::gen
