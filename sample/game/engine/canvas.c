/*
 * Clips rectangles and fills or blends 16-bit pixels for all the painting code. Callers give
 * positions on the screen; Drawable brings the canvas's clip to the screen and PixelAt takes
 * positions back to the surface. PixelAt does no clipping, so it is given positions inside what
 * Drawable returned.
 */
#include "game/engine/canvas.h"

// Rectangles that don't meet give one with its edges crossed, which Empty recognises and over
// which the painting loops don't run.
Rect Common(Rect a, Rect b) {
  return (Rect){Max(a.l, b.l), Max(a.t, b.t), Min(a.r, b.r), Min(a.b, b.b)};
}

Rect Around(Rect a, Rect b) {
  // An empty rectangle must not count, or its corner would stretch the result.
  if (Empty(a)) return b;
  if (Empty(b)) return a;
  return (Rect){Min(a.l, b.l), Min(a.t, b.t), Max(a.r, b.r), Max(a.b, b.b)};
}

Rect Drawable(const Canvas* canvas, Rect rect) {
  return Common(rect, Moved(canvas->clip, canvas->origin.x, canvas->origin.y));
}

WORD* PixelAt(const Canvas* canvas, int x, int y) {
  return canvas->pixels + (y - canvas->origin.y) * canvas->pitch + (x - canvas->origin.x);
}

static WORD Packed(DWORD colour) {
  // Drops the low bits of each channel: 0xFFF6DC becomes 0xFFBB.
  return (colour >> 8 & 0xF800) | (colour >> 5 & 0x07E0) | (colour >> 3 & 0x001F);
}

DWORD Mix(DWORD from, DWORD to, int part, int whole) {
  DWORD mixed = 0;
  for (int shift = 0; shift < 24; shift += 8) {
    const int a = from >> shift & 255, b = to >> shift & 255;
    // With `part` from 0 to `whole` a channel stays between its two ends and can't spill into the
    // next: from 200 to 100, 5 parts of 15 give 200 - 33 = 167.
    mixed |= (a + (b - a) * part / whole) << shift;
  }
  return mixed;
}

void Fill(const Canvas* canvas, Rect rect, DWORD colour) {
  const Rect area = Drawable(canvas, rect);
  const WORD packed = Packed(colour);
  for (int y = area.t; y < area.b; ++y) {
    WORD* const row = PixelAt(canvas, area.l, y);
    for (int x = 0; x < Width(area); ++x) row[x] = packed;
  }
}

void Blend(WORD* pixel, DWORD colour, int alpha) {
  if (alpha == 0) return;
  const DWORD below = (*pixel & 0xF800) << 8 | (*pixel & 0x07E0) << 5 | (*pixel & 0x001F) << 3;
  *pixel = Packed(alpha == 15 ? colour : Mix(below, colour, alpha, 15));
}

// Like a sine, from -height to height, made of parabolas.
static int Wave(int x, int period, int height) {
  const int half = period / 2, along = x % half;
  // The parabola peaks in the middle of each half: for period 760 and height 34, x = 190 gives 34
  // and x = 570 gives -34.
  const int value = 4 * height * along * (half - along) / (half * half);
  return x / half % 2 ? -value : value;
}

void PaintLandscape(const Canvas* canvas, Rect rect, DWORD sky, DWORD horizon, DWORD ground) {
  enum { kRanges = 3 };
  const Rect area = Drawable(canvas, rect);
  const int height = Height(rect);
  for (int y = area.t; y < area.b; ++y) {
    // Measured from the whole rectangle, not the clipped one, so a partial repaint gets the same
    // colours.
    const DWORD colour = Mix(sky, horizon, Min(y - rect.t, height / 2), height / 2);
    Fill(canvas, (Rect){area.l, y, area.r, y + 1}, colour);
  }
  for (int x = area.l; x < area.r; ++x) {
    // From the nearest range to the farthest; each one fills only down to the highest top so far,
    // so nothing covers a nearer hill.
    for (int range = kRanges, bottom = area.b; range > 0; --range) {
      const int along = x - rect.l + 470 * range;
      const int top = rect.t + height * (36 + 10 * range) / 100 +
                      Wave(along, 500 + 260 * range, 34) +
                      Wave(along, 190 + 70 * range, 16 - 4 * range);
      Fill(canvas, (Rect){x, top, x + 1, bottom}, Mix(horizon, ground, range, kRanges));
      bottom = Min(bottom, top);
    }
  }
}
