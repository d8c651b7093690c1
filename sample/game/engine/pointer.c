/*
 * Shows the pointer as a floating window with a child that paints its look, and swaps it for a
 * picture during a drag. OpenPointer must come after the top window exists and before the other
 * calls. The last position is kept on the screen, so whichever window is opened next appears
 * there.
 */
#include "game/engine/pointer.h"

#include "game/engine/controls.h"

typedef union Shape {
  Window window;
  AT(216, Look look; Layer layer);
} Shape;

static Window* pointer;
static Shape* shape;
static Picture* dragged;
static Point position;

static void METHOD PaintShape(Shape* self, Canvas* canvas) {
  PaintLayer(canvas, &self->layer, self->window.rect.l, self->window.rect.t);
}

static Class pointer_class = {0x0098D174, ".?AVt_mouse_window@@", {NULL}, NULL};
static Class shape_class = {0, ".?AVt_mouse_shape@@", {PaintShape}, NULL};
static Class drag_class = {0x009880FC, ".?AVt_drag_window@@", {PaintPicture}, NULL};

static void OpenAtPosition(Window* window) {
  /* Set ahead of opening, unlike the help balloon's, which must stay below. */
  window->floats = 1;
  OpenAt(window, position.x - top_window->rect.l, position.y - top_window->rect.t, top_window);
}

void OpenPointer(void) {
  enum { kSize = 24 };
  pointer = NEW_WINDOW(Window, &pointer_class, "pointer", kSize, kSize);
  shape = NEW_WINDOW(Shape, &shape_class, NULL, kSize, kSize);
  OpenAt(shape, 0, 0, pointer);
  OpenAtPosition(pointer);
  /* kArrow is 1, so it differs from the zero of a new shape and SetLook doesn't return early. */
  SetLook(kArrow);
}

void MovePointer(Point at) {
  position = at;
  /* Only the window now in use follows; EndDrag opens the pointer at the position noted here. */
  Window* const window = dragged ? &dragged->window : pointer;
  const Rect rect = Sized(at.x - top_window->rect.l, at.y - top_window->rect.t, Width(window->rect),
                          Height(window->rect));
  MoveTo(window, &rect, 1);
}

void SetLook(Look look) {
  if (shape->look == look) return;
  shape->look = look;
  shape->layer = FindLayer("pointer", look == kArrow ? "arrow" : "flag");
  Repaint(shape);
}

void BeginDrag(const Layer* picture) {
  /* Detached, not closed, because EndDrag opens the same window again. */
  Detach(pointer);
  dragged = NEW_WINDOW(Picture, &drag_class, "dragged", Width(picture->box), Height(picture->box));
  dragged->layer = *picture;
  OpenAtPosition(&dragged->window);
}

void EndDrag(void) {
  Close(dragged);
  /* From here on MovePointer moves the pointer again instead of the closed window. */
  dragged = NULL;
  OpenAtPosition(pointer);
}
