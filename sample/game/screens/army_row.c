// The seven slots of an army. A stack is moved by dragging it.
#include "game/engine/pointer.h"
#include "game/engine/text.h"
#include "game/screens/screens.h"

enum { kSlotSize = 34, kNone = -1 };

typedef union SlotBlock {
  AT(8, Window* window);
  char whole[60];
} SlotBlock;

typedef union Row {
  Window window;
  AT(208, Army* army; int held; BOOL dragging);
  AT(284, SlotBlock slots[kSlots]);
} Row;

static void METHOD Paint(Row* row, Canvas* canvas) {
  for (int slot = 0; slot < kSlots; ++slot) {
    const Rect rect = row->slots[slot].window->rect;
    Fill(canvas, rect, kInk);
    Fill(canvas, Inset(rect, 1), 0xEADAB4);
    // The dragged stack is left out of its slot, as its picture goes with the pointer.
    if (!row->army->slots[slot] || (row->dragging && slot == row->held)) continue;
    const Layer picture = PictureOf(ContentOf(row->army->slots[slot]));
    PaintLayer(canvas, &picture, rect.l + 1, rect.t + 1);
  }
}

static int SlotAt(const Row* row, Point at) {
  for (int slot = 0; slot < kSlots; ++slot) {
    if (Holds(row->slots[slot].window->rect, at)) return slot;
  }
  return kNone;
}

// Outside the slots, as after the release that Deliver makes up at (-1, -1), the stack stays where
// it was. Else the two slots swap their pointers, which also serves for an empty goal and for the
// slot it came from.
static void Drop(Row* row, int slot) {
  EndDrag();
  row->dragging = 0;
  Repaint(row);
  if (slot == kNone) return;
  Stack* const there = row->army->slots[slot];
  row->army->slots[slot] = row->army->slots[row->held];
  row->army->slots[row->held] = there;
  Log("a stack moves from slot %d to slot %d", row->held, slot);
}

// Taking the press makes Deliver send the moves and the release here, even from outside the row. A
// drag begins when the pointer leaves the pressed slot, so a plain click moves nothing.
static BOOL Takes(Row* row, const Event* event) {
  const int slot = SlotAt(row, event->at);
  if (event->kind == kPress) {
    // A press on an empty slot holds nothing, so no drag can follow.
    row->held = slot != kNone && row->army->slots[slot] ? slot : kNone;
    return 1;
  }
  if (event->kind == kMove && row->held != kNone && slot != row->held && !row->dragging) {
    const Layer picture = PictureOf(ContentOf(row->army->slots[row->held]));
    BeginDrag(&picture);
    row->dragging = 1;
    Repaint(row);
  }
  if (event->kind == kRelease) {
    if (row->dragging) Drop(row, slot);
    // Only after Drop, which still needs it.
    row->held = kNone;
  }
  return 0;
}

static void End(Row* row) {
  // The row may be closed in the middle of a drag, and then no release reaches it.
  if (row->dragging) EndDrag();
}

static Class row_class = {0x00984CA8, ".?AVt_creature_array_window@@", {Paint, Takes, End}, NULL};
// Slots neither paint nor take input; they supply the rectangles for Paint and SlotAt, and names
// for LogWindows.
static Class slot_class = {0, ".?AVt_slot@@", {NULL}, NULL};

void AddArmyRow(void* parent, Point at, Army* army) {
  static const char* const kNames[kSlots] = {"slot 0", "slot 1", "slot 2", "slot 3",
                                             "slot 4", "slot 5", "slot 6"};
  Row* const row = NEW_WINDOW(Row, &row_class, NULL, kSlots * kSlotSize, kSlotSize);
  row->army = army;
  row->held = kNone;
  OpenAt(row, at.x, at.y, parent);
  for (int slot = 0; slot < kSlots; ++slot) {
    row->slots[slot].window = NEW_WINDOW(Window, &slot_class, kNames[slot], kSlotSize, kSlotSize);
    OpenAt(row->slots[slot].window, slot * kSlotSize, 0, row);
  }
}
