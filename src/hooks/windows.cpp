/*
 * Searches the game's window tree, moves windows and asks for repaints. The searches walk with
 * ForChildren and FirstChild and change nothing, while moves and invalidations go through Call
 * into the game's own functions, each with its rectangle placed in a scratch area. Callers give
 * areas in screen coordinates, and Within turns them into offsets from the window concerned.
 */
#include "hooks/windows.h"

#include "hooks/screen.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"

namespace recomp::gen {
namespace {

// Battle and town windows count by their vtable whatever their size; another window must match the
// layout exactly. The adventure frame is ruled out first, since unstretched it could pass the size
// test too.
bool IsCentredScreen(uint32_t window) {
  if (!IsVisible(window) || IsAdventureFrame(window)) return false;
  const uint32_t vtable = VtableOf(window);
  const Rect rect = RectOf(window);
  return vtable == kCombatWindowVtable || vtable == kTownWindowVtable ||
         (rect.width() == kLayoutW && rect.height() == kLayoutH);
}

// A bound for each list is not enough here: a damaged tree can be its own child many times over.
struct TreeWalk {
  const int deepest;
  const std::function<bool(uint32_t, int)>& visit;
  // One budget for the whole walk, shared by all branches, so that a tree with cycles ends too.
  int windows_left = 20'000;

  void From(uint32_t window, int depth) {
    // A window at the deepest level is still visited; just its children are left out.
    if (--windows_left < 0 || !visit(window, depth) || depth == deepest) return;
    ForChildren(window, [&](uint32_t child) { From(child, depth + 1); });
  }
};

}  // namespace

Rect Within(uint32_t window, const Rect& rect) {
  const Rect origin = window ? RectOf(window) : Rect{};
  return Moved(rect, -origin.left, -origin.top);
}

bool HasChild(uint32_t parent, uint32_t window) {
  return FirstChild(parent, [&](uint32_t child) { return child == window; }) != 0;
}

std::vector<uint32_t> ChildrenOf(uint32_t window) {
  std::vector<uint32_t> children;
  ForChildren(window, [&](uint32_t child) { children.push_back(child); });
  return children;
}

void ForTree(uint32_t window, int deepest, const std::function<bool(uint32_t, int)>& visit) {
  TreeWalk{deepest, visit}.From(window, 0);
}

uint32_t AdventureFrame(uint32_t top) {
  return FirstChild(top,
                    [](uint32_t child) { return IsVisible(child) && IsAdventureFrame(child); });
}

uint32_t CentredScreen(uint32_t top) {
  // Direct children of the top window win over a screen that came up inside the adventure frame.
  if (const uint32_t screen = FirstChild(top, IsCentredScreen)) return screen;
  const uint32_t frame = AdventureFrame(top);
  return frame ? FirstChild(frame, IsCentredScreen) : 0;
}

void MoveWindow(Ctx& c, uint32_t window, const Rect& rect) {
  // The game takes the rectangle relative to the parent: with the parent's left at 100, a wanted
  // left of 150 is passed as 50.
  Call(c, kSetRect, window, {Scratch(Area::kMove, Within(ParentOf(window), rect)), 1});
}

void MoveMapWindow(Ctx& c, uint32_t view, const Rect& rect) {
  Call(c, kMapResize, view, {Scratch(Area::kMapSize, Rect{})});
  // The map's size goes in with its corner at 0,0; the position follows with MoveWindow.
  Call(c, kMapResize, view, {Scratch(Area::kMapSize, Rect{0, 0, rect.width(), rect.height()})});
  MoveWindow(c, view, rect);
}

void InvalidateWhole(Ctx& c, uint32_t window, int width, int height) {
  Call(c, kInvalidate, window, {Scratch(Area::kWhole, Rect{0, 0, width, height})});
}

void InvalidateWhole(Ctx& c, uint32_t window) {
  const Rect rect = RectOf(window);
  InvalidateWhole(c, window, rect.width(), rect.height());
}

void InvalidateArea(Ctx& c, uint32_t top, const Rect& area) {
  Call(c, kInvalidate, top, {Scratch(Area::kPart, Within(top, area))});
}

bool DumpsWindows() {
  // The environment is read at the first call, so a later change to it has no effect.
  static const bool dumps = Env("DUMP_WINDOWS") != nullptr;
  return dumps;
}

void DumpTree(uint32_t window) {
  LogWindow("", window, 0);
  ForChildren(window, [](uint32_t child) { LogWindow("", child, 1); });
}

void LogWindow(const char* topic, uint32_t window, int depth) {
  const Rect r = RectOf(window);
  WarnF("qv: %s%*s%08X vt %08X rect %d,%d-%d,%d vis %u\n", topic, 2 * depth, "", window,
        VtableOf(window), r.left, r.top, r.right, r.bottom, Rd8(window + kVisible));
}

}  // namespace recomp::gen
