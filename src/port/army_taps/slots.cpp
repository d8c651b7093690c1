#include "port/army_taps/slots.h"

#include "port/game/windows.h"
#include "runtime/process/process.h"

namespace qv::army_taps {
namespace {

using namespace recomp;
using namespace recomp::gen;

constexpr size_t kDeepestPath = 16;
constexpr uint32_t kWord = 4;
constexpr int64_t kLargestSlot = 400;  // pixels; a larger window is the one around the slot

// Nothing tells which words of a slot's block are windows, so each has to look like one.
bool IsSlotWindowAt(uint32_t word, int x, int y) {
  if (!Readable(word, kVisible + kWord)) return false;
  if (!InImage(VtableOf(word)) || !Readable(VtableOf(word), kWord)) return false;
  const gfx::Rect rect = RectOf(word);
  return rect.Holds(x, y) && int64_t{rect.right} - rect.left <= kLargestSlot &&
         int64_t{rect.bottom} - rect.top <= kLargestSlot;
}

int SlotIndex(uint32_t row, int x, int y) {
  for (int index = 0; index < kSlotCount; ++index) {
    const gaddr block = gaddr{row} + kSlots + index * kSlotSize;
    for (gaddr at = block; at < block + kSlotSize; at += kWord) {
      if (!Readable(at, kWord)) return -1;
      if (IsSlotWindowAt(Rd32(at), x, y)) return index;
    }
  }
  return -1;
}

bool Filled(uint32_t army, int index) {
  const gaddr stacks = gaddr{army} + kArraySlots;
  if (!Readable(stacks, kStackSlots * kWord)) return false;
  const gaddr kind = gaddr{Rd32(stacks + index * kWord)} + kStackKind;
  if (!Readable(kind, kWord)) return false;
  return Rd32(kind) == kCreatureStackVtable || Rd32(kind) == kHeroStackVtable;
}

}  // namespace

Slot SlotAt(int x, int y) {
  uint32_t row = 0;
  for (const uint32_t window : PathAt(x, y)) {
    if (VtableOf(window) == kCreatureArrayWindowVtable) row = window;
  }
  const int index = row ? SlotIndex(row, x, y) : -1;
  if (index < 0) return {};
  const uint32_t army = Rd32(row + kArmy);
  return {army, index, Filled(army, index)};
}

std::vector<uint32_t> PathAt(int x, int y) {
  std::vector<uint32_t> path;
  for (uint32_t window = g_proc ? TopWindow() : 0; window && path.size() < kDeepestPath;) {
    path.push_back(window);
    window = LastChild(window, [=](uint32_t child) {
      // The game's pointer is a window too, and lies over whatever it points at.
      return VtableOf(child) != kCursorWindowVtable && IsVisible(child) &&
             RectOf(child).Holds(x, y);
    });
  }
  return path;
}

}  // namespace qv::army_taps
