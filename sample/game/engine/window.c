/*
 * Keeps the window tree, hands input to it and paints it. Places passed in are relative to the
 * parent, but stored rectangles are on the screen, so a move shifts the whole subtree. Asking for
 * a repaint only widens dirty_area. Close takes a window out of the tree and runs the end handlers
 * at once, while its memory stays until FreeClosedWindows, which must not be called from a
 * handler.
 */
#include "game/engine/window.h"

#include "game/engine/text.h"

Rect dirty_area;
static Node* closed;
// The window that took the last press, or null when none holds the pointer. End clears it, so that
// it does not outlive its window.
static Window* pressed;

void* NewWindow(Class* type, DWORD size, const char* name, int width, int height) {
  Window* const window = NewObject(type, size);
  window->name = name;
  window->children = NewList();
  window->rect = Sized(0, 0, width, height);
  return window;
}

static void Shift(Window* window, int dx, int dy) {
  window->rect = Moved(window->rect, dx, dy);
  FOR_EACH(node, window->children) Shift(node->item, dx, dy);
}

static void RepaintTree(Window* window) {
  if (!window->visible) return;
  Repaint(window);
  FOR_EACH(node, window->children) RepaintTree(node->item);
}

void METHOD OpenItself(Window* window, const Point* at, Window* parent) {
  const int width = Width(window->rect), height = Height(window->rect);
  const Point middle = {(Width(parent->rect) - width) / 2, (Height(parent->rect) - height) / 2};
  if (!at) at = &middle;

  // A new window goes last, thus on top, but under floating ones: with children A, B and a
  // floating F, it lands between B and F. The null item of the list's head stops the walk.
  Node* place = parent->children;
  while (!window->floats && place->previous->item && ((Window*)place->previous->item)->floats) {
    place = place->previous;
  }
  InsertBefore(place, window);
  window->parent = parent;
  const Rect rect = Sized(at->x, at->y, width, height);
  MoveTo(window, &rect, 0);
  window->visible = 1;
  RepaintTree(window);
}

void Detach(Window* window) {
  // Done while the window is still visible, since a hidden one adds nothing to the dirty area.
  RepaintTree(window);
  Remove(window->parent->children, window);
  window->parent = NULL;
  window->visible = 0;
}

static void End(Window* window) {
  if (pressed == window) pressed = NULL;
  if (window->methods->end) window->methods->end(window);
  FOR_EACH(node, window->children) End(node->item);
}

void Close(void* window) {
  Detach(window);
  End(window);
  if (!closed) closed = NewList();
  InsertBefore(closed, window);
}

static Window* UppermostChild(const Window* window) {
  Window* uppermost = NULL;
  // Children run from the lowest to the uppermost, so the last one that does not float wins.
  FOR_EACH(node, window->children) {
    if (!((Window*)node->item)->floats) uppermost = node->item;
  }
  return uppermost;
}

// The end of one may close others, so the list is searched anew each time.
void CloseChildren(Window* window) {
  for (Window* child; (child = UppermostChild(window));) Close(child);
}

static void FreeAll(Node* windows) {
  for (Window* window; (window = windows->next->item);) {
    Remove(windows, window);
    FreeAll(window->children);
    Free(window->children);
    Free(window);
  }
}

void FreeClosedWindows(void) {
  if (closed) FreeAll(closed);
}

void METHOD MoveToItself(Window* window, const Rect* rect, BOOL repaint) {
  const Window* const parent = window->parent;
  const Rect goal = parent ? Moved(*rect, parent->rect.l, parent->rect.t) : *rect;
  if (repaint) RepaintTree(window);
  // The screens keep their places when the window around them changes.
  if (parent) Shift(window, goal.l - window->rect.l, goal.t - window->rect.t);
  // Shift has moved a child to its place already, but the size may be new, and a window without a
  // parent was not shifted.
  window->rect = goal;
  if (repaint) RepaintTree(window);
}

void METHOD InvalidateItself(Window* window, const Rect* rect) {
  if (window->visible)
    dirty_area = Around(dirty_area, Moved(*rect, window->rect.l, window->rect.t));
}

void Repaint(void* any) {
  Window* const window = any;
  const Rect whole = Sized(0, 0, Width(window->rect), Height(window->rect));
  Invalidate(window, &whole);
}

void PaintTree(Window* window, Canvas* canvas) {
  if (!window->visible) return;
  Canvas own = *canvas;
  // The clip is made relative to the canvas's origin. Children get the caller's canvas, not this
  // narrowed copy, as they may reach out of the parent.
  own.clip = Moved(Drawable(canvas, window->rect), -canvas->origin.x, -canvas->origin.y);
  if (window->methods->paint && !Empty(own.clip)) window->methods->paint(window, &own);
  FOR_EACH(node, window->children) PaintTree(node->item, canvas);
}

static BOOL Takes(Window* window, const Event* event) {
  return window->methods->take && window->methods->take(window, event);
}

// A window that takes an event may close itself and others, so nothing is touched after that.
static BOOL Offer(Window* window, const Event* event) {
  // The kinds before kKeyDown need the pointer inside the window. As the parent is tested first, a
  // child gets no press where it reaches out of its parent.
  const BOOL of_pointer = event->kind < kKeyDown;
  if (!window->visible || (of_pointer && !Holds(window->rect, event->at))) return 0;
  for (Node* node = window->children->previous; node != window->children; node = node->previous) {
    if (Offer(node->item, event)) return 1;
  }
  if (event->kind != kPress) return Takes(window, event);
  // Set before the handler runs: should that close the window, End clears it again and no stale
  // pointer is left.
  pressed = window;
  if (Takes(window, event)) return 1;
  pressed = NULL;
  return 0;
}

static void Release(Point at) {
  Window* const window = pressed;
  // Cleared first, so that input delivered from within the handler finds no press under way.
  pressed = NULL;
  Takes(window, &(Event){kRelease, at, 0});
}

void Deliver(const Event* event) {
  static const Point kNowhere = {-1, -1};
  // Else a button could still be clicked under the dialog that a key has opened meanwhile.
  if (pressed && (event->kind == kKeyDown || event->kind == kPress)) Release(kNowhere);

  if (pressed && event->kind == kRelease) {
    Release(event->at);
  } else if (pressed && event->kind == kMove) {
    Takes(pressed, event);
  } else if (event->kind == kKeyUp) {
    FOR_EACH(node, top_window->children) Offer(node->item, event);
  } else if (UppermostChild(top_window)) {
    Offer(UppermostChild(top_window), event);
  }
}

static void LogTree(const Window* window) {
  const Rect r = window->rect;
  if (window->name) Log("window \"%s\" %d %d %d %d", window->name, r.l, r.t, r.r, r.b);
  FOR_EACH(node, window->children) LogTree(node->item);
}

void LogWindows(void) {
  LogTree(top_window);
  Log("those are all windows");
}
