// Gradient noise in several octaves, from which games make clouds and landscapes.
#include "work.h"

enum { kSize = 160, kOctaves = 5 };

static float picture[kSize][kSize];
static unsigned char shuffled[256];

// Starts again from the identity table and the same seed, so each run of DrawsNoise gets the same
// permutation and the same check value, however often it is called.
static void Shuffle(void) {
  unsigned random = 2026;
  for (int i = 0; i < 256; ++i) shuffled[i] = (unsigned char)i;
  for (int i = 255; i > 0; --i) {
    random = random * 1664525 + 1013904223;
    // The shift drops the lowest bits, which repeat after short periods in such a generator. The
    // divisor is i + 1, so an entry may also stay where it is.
    const int other = (int)((random >> 8) % (unsigned)(i + 1));
    const unsigned char swapped = shuffled[i];
    shuffled[i] = shuffled[other];
    shuffled[other] = swapped;
  }
}

static double Fade(double t) {
  // Goes from 0 to 1 with no slope or curvature at either end, so neighbouring cells join without
  // a visible edge. At t = 0.5 it gives 0.125 * (0.5 * (3 - 15) + 10) = 0.5.
  return t * t * t * (t * (t * 6 - 15) + 10);
}

static double Mix(double a, double b, double t) {
  return a + t * (b - a);
}

// What the corner of a cell adds at x, y, z from it.
static double Corner(int i, int j, int k, double x, double y, double z) {
  static const float directions[16][3] = {{1, 1, 0}, {-1, 1, 0}, {1, -1, 0}, {-1, -1, 0},
                                          {1, 0, 1}, {-1, 0, 1}, {1, 0, -1}, {-1, 0, -1},
                                          {0, 1, 1}, {0, -1, 1}, {0, 1, -1}, {0, -1, -1},
                                          {1, 1, 0}, {0, -1, 1}, {-1, 1, 0}, {0, -1, -1}};
  // Each mask keeps the index within the table, for negative cells as well: -1 & 255 is 255. The
  // pattern therefore repeats every 256 cells along each axis.
  const int place = shuffled[(shuffled[(shuffled[i & 255] + j) & 255] + k) & 255];
  const float* const to = directions[place & 15];
  return to[0] * x + to[1] * y + to[2] * z;
}

static double Noise(double x, double y, double z) {
  const int i = Floor(x), j = Floor(y), k = Floor(z);
  x -= i;
  y -= j;
  z -= k;
  const double u = Fade(x), v = Fade(y), w = Fade(z);
  const double near =
      Mix(Mix(Corner(i, j, k, x, y, z), Corner(i + 1, j, k, x - 1, y, z), u),
          Mix(Corner(i, j + 1, k, x, y - 1, z), Corner(i + 1, j + 1, k, x - 1, y - 1, z), u), v);
  const double far =
      Mix(Mix(Corner(i, j, k + 1, x, y, z - 1), Corner(i + 1, j, k + 1, x - 1, y, z - 1), u),
          Mix(Corner(i, j + 1, k + 1, x, y - 1, z - 1),
              Corner(i + 1, j + 1, k + 1, x - 1, y - 1, z - 1), u),
          v);
  return Mix(near, far, w);
}

int DrawsNoise(void) {
  Shuffle();
  for (int y = 0; y < kSize; ++y) {
    for (int x = 0; x < kSize; ++x) {
      double sum = 0, share = 0.5, scale = 0.03;
      for (int octave = 0; octave < kOctaves; ++octave) {
        // With scale 0.03 the picture spans 4.8 cells, and 76.8 in the fifth octave. The shares
        // add up to 0.96875.
        sum += Noise(x * scale, y * scale, octave + 0.4) * share;
        share *= 0.5;
        scale *= 2;
      }
      picture[y][x] = (float)sum;
    }
  }
  unsigned check = 0;
  for (int i = 0; i < kSize * kSize; ++i) {
    // Moves -1..1 to 1..255 before the fraction is cut off, so tiny rounding differences rarely
    // reach the check.
    check = check * 31 + (unsigned)(int)(picture[i / kSize][i % kSize] * 127 + 128);
  }
  return (int)check;
}
