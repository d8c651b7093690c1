// Armies, and the factions that their stacks belong to.
#pragma once

#include "game/engine/art.h"

enum { kFactions = 6, kSlots = 7 };
extern const char* const kFactionNames[kFactions];

// What a slot holds, as a saved game has it: a creature's type, which is its faction, or one of
// these.
enum { kEmpty = -1, kHero = 100 };

typedef union Stack {
  AT(8, void* kind);  // a virtual table
  AT(156, int creature_type);
  AT(168, int hero_faction);
  char whole[256];
} Stack;

typedef union Army {
  AT(16, Stack* slots[kSlots]);
} Army;

void Muster(Army* army, const int contents[kSlots]);
int ContentOf(const Stack* stack);
Layer PictureOf(int content);

// What the player starts with, and an army of one faction.
extern const int kFirstArmy[kSlots];
void MusterFaction(Army* army, int faction);
