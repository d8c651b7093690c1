// The surface of a map file: its ground, and a little of what stands on it.
#pragma once

#include "game/engine/canvas.h"

#define MAPS_FOLDER "C:\\Varnholt\\maps\\"

enum { kMaxLandSize = 304, kTile = 32 };

enum { kWater = 0, kTerrains = 12, kBeyond = 255 };
typedef enum Thing { kNothing, kTree, kRock, kTown, kHouse, kThings } Thing;

typedef struct Cell {
  BYTE terrain, road, rock, thing;
} Cell;

typedef struct Land {
  char path[260];
  int size;
  Point start;                             // of the first army
  Cell cells[kMaxLandSize][kMaxLandSize];  // row by row
} Land;

extern Land land;

// On failure the land stays as it was.
BOOL LoadLand(const char* path);

BOOL Walkable(Point cell);

// The neighbour of `from` on a shortest way to `goal`; `from` itself when there is none.
Point NextCell(Point from, Point goal);
