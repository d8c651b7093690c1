// The objects of a map have no lengths, and to know all their kinds is the real game's business. So
// the tiles are found by trying where they fit, and objects by the look of their heads.
#include "game/world/land.h"

#include "game/engine/text.h"

Land land;

enum { kFileHead = 15, kSizeAt = 4, kLevelsAt = 6 };
enum { kTileHead = 9, kObjectHead = 13 };

// The cells form a diamond.
static int RowWidth(int size, int row) {
  return row >= 0 && row < size ? 2 * Min(row, size - 1 - row) + 2 : 0;
}

// Whether tiles fill exactly the bytes from `at` to `end`. `keep` puts the first level's into the
// land.
static BOOL ReadTiles(const BYTE* at, const BYTE* end, int size, int levels, BOOL keep) {
  for (int row = 0; row < levels * size; ++row) {
    const int width = RowWidth(size, row % size);
    for (int column = (size - width) / 2; column < (size + width) / 2; ++column) {
      if (at + kTileHead >= end || U32(at + 5) >> 18 != 2) return 0;
      if (keep && row < size) land.cells[row][column] = (Cell){at[0] % kTerrains, at[2], at[3], 0};
      at += kTileHead;
      at += 1 + 5 * *at;  // pieces of other terrain
      if (at >= end) return 0;
      at += 1 + 4 * *at;  // pieces of roads
    }
  }
  return at == end;
}

static Thing ThingOf(const char* model) {
  if (StartsWith(model, "trees.")) return kTree;
  if (StartsWith(model, "rocks.") || StartsWith(model, "mountains.")) return kRock;
  if (StartsWith(model, "castle.")) return kTown;
  return StartsWith(model, "mine.") || StartsWith(model, "creature ") ? kHouse : kNothing;
}

static void FindObjects(const BYTE* at, const BYTE* end) {
  enum { kArmyVersion = 9 };
  BOOL has_start = 0;
  for (; at + kObjectHead < end; ++at) {
    const DWORD row = U32(at), column = U32(at + 4), level = U32(at + 8), is_army = at[12];
    if (row >= (DWORD)land.size || column >= (DWORD)land.size || level != 0) continue;
    const Point cell = {column, row};
    if (is_army == 1 && U16(at + kObjectHead) == kArmyVersion && !has_start && Walkable(cell)) {
      land.start = cell;
      has_start = 1;
    }
    const Thing thing = is_army == 0 ? ThingOf((const char*)at + kObjectHead + 2) : kNothing;
    if (thing != kNothing) land.cells[row][column].thing = thing;
  }
}

static BOOL ReadLand(Bytes map) {
  if (map.size <= kLevelsAt) return 0;
  const int size = U16(map.data + kSizeAt), levels = map.data[kLevelsAt];
  if (size == 0 || size > kMaxLandSize || levels == 0) return 0;
  int heights = 0;
  for (int row = 0; row <= size; ++row) {
    heights += levels * (Max(RowWidth(size, row - 1), RowWidth(size, row)) + 1);
  }
  if ((DWORD)heights > map.size) return 0;
  const BYTE* const end = map.data + map.size - heights;
  for (const BYTE* tiles = map.data; tiles < end; ++tiles) {
    if (!ReadTiles(tiles, end, size, levels, 0)) continue;
    __builtin_memset(land.cells, kBeyond, sizeof land.cells);
    land.size = size;
    land.start = (Point){size / 2, size / 2};
    ReadTiles(tiles, end, size, levels, 1);
    FindObjects(map.data, tiles);
    return 1;
  }
  return 0;
}

BOOL LoadLand(const char* path) {
  const Bytes file = ReadWhole(path);
  const Bytes map =
      file.size > kFileHead ? Gunzip(file.data + kFileHead, file.size - kFileHead) : (Bytes){0};
  const BOOL read = Length(path) < (int)sizeof land.path && ReadLand(map);
  Free(file.data);
  Free(map.data);
  if (!read) {
    Log("%s is no map", path);
    return 0;
  }
  Print(land.path, "%s", path);
  Log("map %s of size %d", path, land.size);
  return 1;
}

BOOL Walkable(Point at) {
  if (!Holds(Sized(0, 0, land.size, land.size), at)) return 0;
  const Cell cell = land.cells[at.y][at.x];
  return cell.terrain != kWater && cell.terrain != kBeyond;
}

// Searches outwards from the goal, so that the cell which reaches `from` is the answer.
Point NextCell(Point from, Point goal) {
  static const Point kAround[] = {{1, 0}, {0, 1},  {-1, 0},  {0, -1},
                                  {1, 1}, {-1, 1}, {-1, -1}, {1, -1}};
  static Point queue[kMaxLandSize * kMaxLandSize];
  static BYTE seen[kMaxLandSize][kMaxLandSize];
  if (!Walkable(goal) || (from.x == goal.x && from.y == goal.y)) return from;
  __builtin_memset(seen, 0, sizeof seen);
  seen[goal.y][goal.x] = 1;
  queue[0] = goal;
  for (int taken = 0, queued = 1; taken < queued; ++taken) {
    for (int i = 0; i < 8; ++i) {
      const Point next = {queue[taken].x + kAround[i].x, queue[taken].y + kAround[i].y};
      if (next.x == from.x && next.y == from.y) return queue[taken];
      if (!Walkable(next) || seen[next.y][next.x]) continue;
      seen[next.y][next.x] = 1;
      queue[queued++] = next;
    }
  }
  return from;
}
