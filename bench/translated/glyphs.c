// Draws letters from their outlines, smoothly and in many sizes.
#include "work.h"

enum { kSize = 64, kCurves = 8 };

// Closed outlines on a square of 100: x and y of the start, then of the middle and the end of each
// curve. A straight line has its middle on the line.
static const float outlines[][2 + 4 * kCurves] = {
    // O, with its inside the other way round
    {50, 5,  70, 5,  82, 18, 95, 30, 95, 50, 95, 70, 82, 82, 70, 95, 50,
     95, 30, 95, 18, 82, 5,  70, 5,  50, 5,  30, 18, 18, 30, 5,  50, 5},
    {50, 20, 38, 20, 29, 29, 20, 38, 20, 50, 20, 62, 29, 71, 38, 80, 50,
     80, 62, 80, 71, 71, 80, 62, 80, 50, 80, 38, 71, 29, 62, 20, 50, 20},
    // D
    {10, 5,  30, 5,  50, 5,  95, 5,  95, 50, 95, 95, 50, 95, 30, 95, 10,
     95, 10, 80, 10, 70, 10, 60, 10, 50, 10, 40, 10, 30, 10, 20, 10, 5},
    {25, 20, 25, 30, 25, 40, 25, 45, 25, 50, 25, 60, 25, 70, 25, 75, 25,
     80, 35, 80, 50, 80, 80, 80, 80, 50, 80, 20, 50, 20, 35, 20, 25, 20},
    // S
    {85, 25, 50, -5, 20, 15, 0,   35, 30, 50,  80, 60, 65, 75, 45, 90, 15,
     70, 10, 78, 5,  85, 50, 110, 80, 85, 105, 55, 60, 45, 15, 35, 85, 25},
};
// Where each letter begins, and the last one ends.
static const int letters[] = {0, 2, 4, 5};

static float covered[kSize][kSize + 2];
static unsigned char bitmap[kSize][kSize];

// Adds how much of each pixel right of the line it covers, as the difference to the pixel before.
static void AddLine(double x0, double y0, double x1, double y1) {
  if (y0 == y1) return;
  const double sign = y0 < y1 ? 1 : -1, slope = (x1 - x0) / (y1 - y0);
  const double top = y0 < y1 ? y0 : y1, bottom = y0 < y1 ? y1 : y0;
  for (int row = Floor(top); row < bottom; ++row) {
    const double from = top > row ? top : row, to = bottom < row + 1 ? bottom : row + 1;
    const double a = x0 + (from - y0) * slope, b = x0 + (to - y0) * slope;
    const double left = a < b ? a : b, right = a < b ? b : a;
    for (int column = Floor(left); column <= right; ++column) {
      const double begin = left > column ? left : column;
      const double end = right < column + 1 ? right : column + 1;
      const double share = right > left ? (end - begin) / (right - left) : 1;
      const double height = sign * (to - from) * share;
      const double beyond = (begin + end) / 2 - column;
      covered[row][column] = (float)(covered[row][column] + height * (1 - beyond));
      covered[row][column + 1] = (float)(covered[row][column + 1] + height * beyond);
    }
  }
}

static void AddCurve(double x0, double y0, double x1, double y1, double x2, double y2) {
  const double dx = x0 - 2 * x1 + x2, dy = y0 - 2 * y1 + y2;
  if (dx * dx + dy * dy < 0.05) {
    AddLine(x0, y0, x2, y2);
    return;
  }
  const double ax = (x0 + x1) / 2, ay = (y0 + y1) / 2, bx = (x1 + x2) / 2, by = (y1 + y2) / 2;
  const double x = (ax + bx) / 2, y = (ay + by) / 2;
  AddCurve(x0, y0, ax, ay, x, y);
  AddCurve(x, y, bx, by, x2, y2);
}

static void Draw(int letter, double scale) {
  for (int i = 0; i < kSize * (kSize + 2); ++i) covered[i / (kSize + 2)][i % (kSize + 2)] = 0;
  for (int outline = letters[letter]; outline < letters[letter + 1]; ++outline) {
    const float* p = outlines[outline];
    for (int i = 0; i < kCurves; ++i, p += 4) {
      AddCurve(p[0] * scale, p[1] * scale, p[2] * scale, p[3] * scale, p[4] * scale, p[5] * scale);
    }
  }
  for (int y = 0; y < kSize; ++y) {
    double sum = 0;
    for (int x = 0; x < kSize; ++x) {
      sum += covered[y][x];
      const double part = sum < 0 ? -sum : sum;
      bitmap[y][x] = (unsigned char)(int)((part < 1 ? part : 1) * 255 + 0.5);
    }
  }
}

int DrawsLetters(void) {
  unsigned check = 0;
  for (int size = 8; size < kSize; ++size) {
    for (int letter = 0; letter < 3; ++letter) {
      Draw(letter, size / 100.0);
      for (int i = 0; i < kSize * kSize; ++i) check = check * 31 + bitmap[i / kSize][i % kSize];
    }
  }
  return (int)check;
}
