#include <algorithm>
#include <utility>
#include <vector>

#include "base/scoped_value.h"
#include "hooks/screen.h"
#include "hooks/wide/wide.h"
#include "hooks/windows.h"
#include "hooks/wings/wings.h"
#include "runtime/process/log.h"

namespace recomp::gen {
namespace {

class NarrowWindows {
 public:
  NarrowWindows() : top_(WideTop()), frame_(Widened()) {
    if (!top_) return;
    Narrow(top_);
    ForChildren(top_, [this](uint32_t child) { Narrow(child); });
  }

  // Meanwhile the game may have closed a window, or laid the adventure screen out anew.
  ~NarrowWindows() {
    if (TopWindow() != top_) return;
    for (const auto& [window, rect] : before_) {
      if (window == frame_ && Widened() != frame_) continue;
      if (window == top_ || HasChild(top_, window)) SetRectRaw(window, rect);
    }
  }

  NarrowWindows(const NarrowWindows&) = delete;
  NarrowWindows& operator=(const NarrowWindows&) = delete;

  bool any() const { return !before_.empty(); }

 private:
  void Narrow(uint32_t window) {
    const Rect rect = RectOf(window);
    if (rect.width() <= kLayoutW) return;
    before_.emplace_back(window, rect);
    SetRectRaw(window, Layout());
  }

  const uint32_t top_, frame_;
  std::vector<std::pair<uint32_t, Rect>> before_;
};

}  // namespace

void Narrowed(Ctx& c, GuestFn function) {
  const uint32_t presents = g_presents;
  {
    const NarrowWindows narrow;
    const ScopedValue depth(g_narrowed, g_narrowed + 1);
    function(c);
    if (!narrow.any()) return;
  }
  if (g_narrowed != 0 || g_presents == presents) return;
  if (const uint32_t top = TopWindow()) InvalidateWhole(c, top);
  RepaintWings();
  WarnF("qv: shown while narrowed: the screen painted again\n");
}

// The game's functions that lay windows out or measure them.

void f_004A3450(Ctx& c) {
  Narrowed(c, f_004A3450_lifted);
}
void f_004A37C0(Ctx& c) {
  Narrowed(c, f_004A37C0_lifted);
}
void f_0062B6A0(Ctx& c) {
  Narrowed(c, f_0062B6A0_lifted);
}
void f_0069FB50(Ctx& c) {
  Narrowed(c, f_0069FB50_lifted);
}
void f_0076DEB0(Ctx& c) {
  Narrowed(c, f_0076DEB0_lifted);
}

// This one is told a width.
void f_0076D9B0(Ctx& c) {
  const uint32_t width = ArgAt(c, 0);
  Wr(width, std::min(RdInt(width), kLayoutW));
  Narrowed(c, f_0076D9B0_lifted);
}

// This one only where it concerns the top window.
void f_0071E6D0(Ctx& c) {
  const uint32_t top = TopWindow();
  if (Rd32(ArgAt(c, 0)) == 0 && top && Rd32(ArgAt(c, 1)) == top) {
    return Narrowed(c, f_0071E6D0_lifted);
  }
  f_0071E6D0_lifted(c);
}

// Builds the screen of a town.
void f_008AC0C0(Ctx& c) {
  const ScopedValue window(g_building_town_window, c.ecx);
  const ScopedValue town(g_building_town, Rd32(ArgAt(c, 0)));
  Narrowed(c, f_008AC0C0_lifted);
}

}  // namespace recomp::gen
