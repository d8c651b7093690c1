// The land on which the hero travels.
#pragma once

#include "crt/win32.h"

enum { kMapWidth = 64, kMapHeight = 48, kMapTiles = kMapWidth * kMapHeight };

typedef enum Terrain { kWater, kSand, kGrass, kForest, kMountain, kTerrains } Terrain;

typedef struct Map {
  BYTE terrain[kMapTiles];
} Map;

// The same seed always gives the same land.
void MakeMap(Map* map, DWORD seed);

// Days that a hero needs to enter a tile; 0 for tiles that he cannot enter.
int TravelDays(const Map* map, int tile);

// The quickest way between two tiles, written from its last tile to its first. Gives its length, or
// 0 when there is none.
int FindWay(const Map* map, int from, int to, WORD* way);
