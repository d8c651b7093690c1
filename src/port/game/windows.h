// Looks at the running game's objects and at its tree of windows, on the main thread. An object is
// its guest address, and 0 is none. Nothing here calls the game or allocates, and a damaged list
// only ends a walk early.
#pragma once

#include <cstdint>
#include <string_view>

#include "gfx/geometry.h"
#include "port/game/insides.h"
#include "runtime/memory/guest.h"

namespace recomp::gen {

using gfx::Rect;  // in pixels of the game's screen, unless a name says otherwise

// Whether all of these bytes are there. None below 64 KiB is.
bool Readable(gaddr address, uint32_t size);

constexpr bool InImage(uint32_t address) {
  return address >= kImageFirst && address <= kImageLast;
}

inline uint32_t VtableOf(uint32_t object) {
  return Rd32(object);
}

// The decorated name of the object's class, in the game's own memory; "?" without type data.
std::string_view ClassOf(uint32_t object);

// 0 until the game has made it.
uint32_t TopWindow();

inline Rect RectOf(uint32_t window) {
  return Rd<Rect>(window + kRect);
}
inline bool IsVisible(uint32_t window) {
  return Rd8(window + kVisible) != 0;
}

// Visits what the first `most` nodes of one of the game's lists hold.
template <class Visit>
void ForItems(uint32_t head, int most, Visit visit) {
  if (!Readable(head + kNodeNext, 4)) return;
  uint32_t node = Rd32(head + kNodeNext);
  for (; most > 0 && node != head && Readable(node, kNodeItem + 4); --most) {
    visit(Rd32(node + kNodeItem));
    node = Rd32(node + kNodeNext);
  }
}

// Visits the window's children in the order in which they are painted. The fields that every window
// has can be read of each.
template <class Visit>
void ForChildren(uint32_t window, Visit visit) {
  constexpr int kMostChildren = 1000;
  ForItems(Rd32(window + kChildren), kMostChildren, [&](uint32_t child) {
    if (Readable(child, kVisible + 1)) visit(child);
  });
}

template <class Test>
uint32_t FirstChild(uint32_t window, Test test) {
  uint32_t found = 0;
  ForChildren(window, [&](uint32_t child) {
    if (!found && test(child)) found = child;
  });
  return found;
}

template <class Test>
uint32_t LastChild(uint32_t window, Test test) {
  uint32_t found = 0;
  ForChildren(window, [&](uint32_t child) {
    if (test(child)) found = child;
  });
  return found;
}

}  // namespace recomp::gen
