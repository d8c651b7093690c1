// Drawing into the locked back surface. Positions are on the screen; colours are 0xRRGGBB.
#pragma once

#include "game/engine/fixed.h"

typedef struct Point {
  int x, y;
} Point;

typedef struct Rect {
  int l, t, r, b;
} Rect;

static inline int Min(int a, int b) {
  return a < b ? a : b;
}
static inline int Max(int a, int b) {
  return a > b ? a : b;
}
static inline int Width(Rect r) {
  return r.r - r.l;
}
static inline int Height(Rect r) {
  return r.b - r.t;
}
static inline BOOL Empty(Rect r) {
  return r.l >= r.r || r.t >= r.b;
}
static inline BOOL Holds(Rect r, Point p) {
  return p.x >= r.l && p.x < r.r && p.y >= r.t && p.y < r.b;
}
static inline Rect Sized(int x, int y, int width, int height) {
  return (Rect){x, y, x + width, y + height};
}
static inline Rect Moved(Rect r, int dx, int dy) {
  return Sized(r.l + dx, r.t + dy, Width(r), Height(r));
}
static inline Rect Inset(Rect r, int by) {
  return (Rect){r.l + by, r.t + by, r.r - by, r.b - by};
}
Rect Common(Rect a, Rect b);
Rect Around(Rect a, Rect b);

typedef union Canvas {
  struct {
    WORD* pixels;  // 5-6-5
    int pitch;     // in pixels
    Point origin;  // where the surface begins on the screen
  };
  AT(28, Rect clip);  // in the surface
} Canvas;

// The part of a rectangle that may be drawn, and a pixel in it.
Rect Drawable(const Canvas* canvas, Rect rect);
WORD* PixelAt(const Canvas* canvas, int x, int y);

DWORD Mix(DWORD from, DWORD to, int part, int whole);
void Fill(const Canvas* canvas, Rect rect, DWORD colour);
void Blend(WORD* pixel, DWORD colour, int alpha);  // alpha from 0 to 15

// A sky over three ranges of hills, the backdrop of whole screens.
void PaintLandscape(const Canvas* canvas, Rect rect, DWORD sky, DWORD horizon, DWORD ground);
