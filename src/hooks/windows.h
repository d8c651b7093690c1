// Finds the game's screens among its windows, moves windows and has them painted again.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "hooks/hook.h"

namespace recomp::gen {

constexpr Rect Moved(const Rect& r, int dx, int dy) {
  return {r.left + dx, r.top + dy, r.right + dx, r.bottom + dy};
}
constexpr Rect Stretched(const Rect& r, int each_side) {
  return {r.left - each_side, r.top, r.right + each_side, r.bottom};
}

inline bool IsAdventureFrame(uint32_t window) {
  return VtableOf(window) == kAdventureFrameVtable;
}
inline bool IsAdventureMap(uint32_t window) {
  return VtableOf(window) == kAdventureMapVtable;
}
inline bool IsPointer(uint32_t window) {
  return VtableOf(window) == kCursorWindowVtable;
}
inline uint32_t ParentOf(uint32_t window) {
  return Rd32(window + kParent);
}

// A part of the screen, reckoned from the window's corner; as it is for window 0.
Rect Within(uint32_t window, const Rect& rect);

// Only compares: `window` may be long gone.
bool HasChild(uint32_t parent, uint32_t window);

// For a walk that calls the game, which may change the list.
std::vector<uint32_t> ChildrenOf(uint32_t window);

// Calls visit(window, depth) for the window and those under it, down to the depth `deepest`. False
// from it leaves that window's children out.
void ForTree(uint32_t window, int deepest, const std::function<bool(uint32_t, int)>& visit);

// The visible adventure screen, or 0.
uint32_t AdventureFrame(uint32_t top);

// The visible battle, town or other screen that fills the layout and no more, or 0.
uint32_t CentredScreen(uint32_t top);

// Behind the game's back: its children stay, and nothing is painted.
inline void SetRectRaw(uint32_t window, const Rect& rect) {
  Wr(window + kRect, rect);
}

// Through the game, which reckons from where the parent is now.
void MoveWindow(Ctx& c, uint32_t window, const Rect& rect);
void MoveMapWindow(Ctx& c, uint32_t view, const Rect& rect);

void InvalidateWhole(Ctx& c, uint32_t window, int width, int height);
void InvalidateWhole(Ctx& c, uint32_t window);
void InvalidateArea(Ctx& c, uint32_t top, const Rect& area);

// QV_DUMP_WINDOWS asks for more about them in the log.
bool DumpsWindows();
void DumpTree(uint32_t window);  // with its children

// One line for the log, indented by its depth in the tree.
void LogWindow(const char* topic, uint32_t window, int depth);

}  // namespace recomp::gen
