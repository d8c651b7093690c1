// Keeps the game's dialogs in the middle of a wide screen, and off the side pictures.
#include <cstdlib>
#include <set>
#include <utility>
#include <vector>

#include "hooks/screen.h"
#include "hooks/wide/wide.h"
#include "hooks/windows.h"
#include "hooks/wings/wings.h"
#include "runtime/process/log.h"

namespace recomp::gen {
namespace {

constexpr int kNarrowestDialog = 300;

// Moves each of the top window's children to the right by what `shift` says.
template <class Shift>
void ShiftWindows(Ctx& c, uint32_t top, Shift shift) {
  std::vector<std::pair<uint32_t, int>> moves;
  ForChildren(top, [&](uint32_t window) {
    if (!IsVisible(window) || IsPointer(window) || IsAdventureFrame(window)) return;
    if (const int dx = shift(window)) moves.emplace_back(window, dx);
  });
  for (const auto& [window, dx] : moves) {
    MoveWindow(c, window, Moved(RectOf(window), dx, 0));
    InvalidateWhole(c, window);
  }
}

// The game centres some windows as if the layout began at the screen's left edge.
int ShiftToCentre(uint32_t window) {
  static std::set<uint32_t> logged;
  const Rect r = RectOf(window);
  if (r.width() < kNarrowestDialog) return 0;
  const int side = Layout().left;
  const int off_centre = (r.left + r.right) / 2 - TheScreen().w / 2;
  if (side != 0 && std::abs(off_centre + side) <= 1) {
    WarnF("qv: window %08X (vt %08X) at x %d, %d wide: moved right by %d\n", window,
          VtableOf(window), r.left, r.width(), side);
    return side;
  }
  if (DumpsWindows() && std::abs(off_centre) > 1 && logged.insert(window).second) {
    WarnF("qv: off-centre window %08X (vt %08X) %d,%d-%d,%d\n", window, VtableOf(window), r.left,
          r.top, r.right, r.bottom);
  }
  return 0;
}

int ShiftIntoLayout(uint32_t window) {
  const Rect r = RectOf(window), layout = Layout();
  if (r.width() > kLayoutW) return 0;
  if (r.left < layout.left) return layout.left - r.left;
  return r.right > layout.right ? layout.right - r.right : 0;
}

}  // namespace

void CentreScreens(Ctx& c, uint32_t top) {
  ShiftWindows(c, top, ShiftToCentre);
  if (!WingsShown()) return;
  const uint32_t screen = CentredScreen(top);
  ShiftWindows(c, top,
               [&](uint32_t window) { return window == screen ? 0 : ShiftIntoLayout(window); });
}

}  // namespace recomp::gen
