/*
 * Makes a land out of smoothed noise and finds the quickest way across it. MakeMap adds up broad
 * and small hills and sorts the height into a terrain, TravelDays gives that terrain's cost, and
 * FindWay adds the costs up. Nothing is kept between calls, so the result depends on the arguments
 * alone.
 */
#include "journey/map.h"

// A number between 0 and 1 that depends on the place alone.
static double Noise(DWORD seed, int x, int y) {
  DWORD bits = seed + (DWORD)x * 374761393u + (DWORD)y * 668265263u;
  bits = (bits ^ bits >> 13) * 1274126177u;
  // 24 bits are kept and divided by 2 to the 24th, so 1 itself is never reached.
  return (double)(int)((bits ^ bits >> 16) & 0xFFFFFF) / 16777216.0;
}

static double Between(double a, double b, double part) {
  // Gives `a` for part 0, `b` for 1 and the middle for 0.5. The curve is level at both ends, so
  // neighbouring hills join without a crease.
  return a + (b - a) * part * part * (3 - 2 * part);
}

// Hills of the given width.
static double Height(DWORD seed, int x, int y, int width) {
  const int left = x / width, top = y / width;
  const double right = (double)(x % width) / width, down = (double)(y % width) / width;
  return Between(Between(Noise(seed, left, top), Noise(seed, left + 1, top), right),
                 Between(Noise(seed, left, top + 1), Noise(seed, left + 1, top + 1), right), down);
}

void MakeMap(Map* map, DWORD seed) {
  static const double limits[] = {0.34, 0.40, 0.56, 0.68};
  for (int y = 0; y < kMapHeight; ++y) {
    for (int x = 0; x < kMapWidth; ++x) {
      // The weights add up to 1, which keeps the height in the range the limits divide. A height
      // of 0.5 passes 0.34 and 0.40 but not 0.56 and becomes grass.
      const double height = 0.7 * Height(seed, x, y, 11) + 0.3 * Height(seed + 1, x, y, 4);
      int terrain = kWater;
      while (terrain < kMountain && height > limits[terrain]) ++terrain;
      map->terrain[y * kMapWidth + x] = (BYTE)terrain;
    }
  }
}

int TravelDays(const Map* map, int tile) {
  switch ((Terrain)map->terrain[tile]) {
    case kSand:
      return 3;
    case kGrass:
      return 1;
    case kForest:
      return 2;
    case kMountain:
      return 5;
    default:
      return 0;
  }
}

int FindWay(const Map* map, int from, int to, WORD* way) {
  static const int steps[] = {1, -1, kMapWidth, -kMapWidth};
  WORD days[kMapTiles], before[kMapTiles];
  // 0xFFFF marks tiles not reached yet. Real sums stay far below: 3072 tiles of at most 5 days
  // make 15360.
  for (int tile = 0; tile < kMapTiles; ++tile) days[tile] = 0xFFFF;
  days[from] = 0;
  // Small maps forgive it that the whole land is looked at until nothing gets better.
  for (BOOL better = 1; better;) {
    better = 0;
    for (int tile = kMapWidth; tile < kMapTiles - kMapWidth; ++tile) {
      // Tiles on the edge can be reached but not left again, so `next` stays inside the map and
      // never slips into a neighbouring row.
      if (days[tile] == 0xFFFF || tile % kMapWidth == 0 || tile % kMapWidth == kMapWidth - 1) {
        continue;
      }
      for (int i = 0; i < 4; ++i) {
        const int next = tile + steps[i], cost = TravelDays(map, next);
        if (cost == 0 || days[tile] + cost >= days[next]) continue;
        days[next] = (WORD)(days[tile] + cost);
        before[next] = (WORD)tile;
        better = 1;
      }
    }
  }
  if (days[to] == 0xFFFF) return 0;
  int length = 0;
  // `before` is set only for tiles that were reached, hence the test above. If `from` and `to` are
  // the same, the length is 0 as well.
  for (int tile = to; tile != from; tile = before[tile]) way[length++] = (WORD)tile;
  return length;
}
