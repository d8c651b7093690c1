// Everything on the screen is a window in one tree. Later children lie over earlier ones, and a
// child may reach out of its parent.
#pragma once

#include "game/engine/canvas.h"

typedef union Window Window;

typedef enum Input { kPress, kRelease, kMove, kAskForHelp, kKeyDown, kKeyUp, kLetter } Input;
typedef struct Event {
  Input kind;
  Point at;  // the pointer
  int key;   // a virtual key, or the letter
} Event;

// In the order of a Class's methods. Each may be null.
typedef struct WindowMethods {
  void(METHOD* paint)(Window* window, Canvas* canvas);
  BOOL (*take)(Window* window, const Event* event);  // false leaves it to others
  void (*end)(Window* window);
} WindowMethods;

union Window {
  struct {
    const WindowMethods* methods;
    const char* name;  // under which LogWindows tells of it
    BOOL floats;       // lies over everything, and takes no input
  };
  AT(52, Node* children);
  AT(124, Window* parent);
  AT(144, Rect rect);  // on the screen
  AT(160, BYTE visible);
};

#define top_window VARIABLE_AT(0x00ABACF4, Window*)

void* NewWindow(Class* type, DWORD size, const char* name, int width, int height);
#define NEW_WINDOW(Type, type, name, width, height) \
  ((Type*)NewWindow(type, sizeof(Type), name, width, height))

// Shows the window at a place in the parent; without one, in its middle.
void METHOD Open(Window* window, const Point* at, Window* parent);
static inline void OpenAt(void* window, int x, int y, void* parent) {
  Open(window, &(Point){x, y}, parent);
}

// Takes it off the screen. A closed one is freed with its children when no handler runs any more.
void Detach(Window* window);
void Close(void* window);
void CloseChildren(Window* window);
void FreeClosedWindows(void);

// The rectangle is in the parent. Children move along.
void METHOD MoveTo(Window* window, const Rect* rect, BOOL repaint);

// Asks for a part of the window, or all of it, to be painted again.
void METHOD Invalidate(Window* window, const Rect* rect);
void Repaint(void* window);
extern Rect dirty_area;

void PaintTree(Window* window, Canvas* canvas);

// Only the uppermost screen or dialog gets input: the pointer's from the window under it upwards,
// keys at all its windows until one takes them. The window that took a press gets what follows,
// until the release or a key. That a key has come up is told to the screens below as well.
void Deliver(const Event* event);

// A line for each named window with its rectangle, so that tests can find what to click.
void LogWindows(void);
