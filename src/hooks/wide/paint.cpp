// The game's paint pass on a wide screen.
#include <set>
#include <vector>

#include "base/scope_exit.h"
#include "hooks/screen.h"
#include "hooks/wide/wide.h"
#include "hooks/windows.h"
#include "hooks/wings/wings.h"

namespace recomp::gen {
namespace {

// A centred screen that has come up inside the adventure frame, and what the frame held then.
uint32_t under_screen = 0;
std::set<uint32_t> under;

// The next screen may get the address of the last.
void ForgetClosedScreen(uint32_t top) {
  const auto holds_it = [](uint32_t child) { return HasChild(child, under_screen); };
  if (under_screen && !FirstChild(top, holds_it)) under_screen = 0;
}

// What was opened over the screen since is painted with it.
void PaintScreenInFrame(Ctx& c, uint32_t frame, uint32_t screen) {
  if (screen != under_screen) {
    under_screen = screen;
    under.clear();
    ForChildren(frame, [&](uint32_t child) {
      if (child != screen) under.insert(child);
    });
  }
  std::vector<uint32_t> hidden;
  const ScopeExit show_again([&] {
    for (const uint32_t child : hidden) {
      if (Readable(child + kVisible, 1)) Wr8(child + kVisible, 1);
    }
  });
  ForChildren(frame, [&](uint32_t child) {
    if (!IsVisible(child) || !under.contains(child)) return;
    hidden.push_back(child);
    Wr8(child + kVisible, 0);
  });
  const ScopedField narrow(frame + kRect, Layout());
  f_00720530_lifted(c);
}

// The adventure screen would show beside the centred one, where the side pictures belong.
void PaintWithoutAdventure(Ctx& c, uint32_t top) {
  const uint32_t frame = AdventureFrame(top);
  if (!frame) return f_00720530_lifted(c);
  const uint32_t screen = CentredScreen(top);
  if (screen && ParentOf(screen) == frame) return PaintScreenInFrame(c, frame, screen);
  const ScopedField<uint8_t> hidden(frame + kVisible, 0);
  f_00720530_lifted(c);
}

void PaintBetweenWings(Ctx& c, uint32_t top) {
  const uint32_t changed_at = Rd32(ArgAt(c, 0));
  PaintWithoutAdventure(c, top);
  if (!changed_at) return;
  const auto changed = Rd<Rect>(changed_at);
  const Rect layout = Layout();
  if (changed.width() <= 0 || (changed.left >= layout.left && changed.right <= layout.right))
    return;

  // The game has painted its pointer on black.
  const uint32_t pointer = LastChild(top, IsPointer);
  const Rect origin = RectOf(top);
  PaintWingsOn(c, Rd32(kBackSurface), origin.left, origin.top, pointer ? RectOf(pointer) : Rect{});
}

}  // namespace

void PaintDirty(Ctx& c) {
  if (const uint32_t top = TopWindow()) {
    ForgetClosedScreen(top);
    if (WingsShown()) return PaintBetweenWings(c, top);
  }
  f_00720530_lifted(c);
  const uint32_t top = WideTop(), frame = Widened();
  if (top && frame && AdventureFrame(top) == frame) ExtendBorders(top, frame);
}

}  // namespace recomp::gen
