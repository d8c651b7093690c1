// The armies that walk over the land: the player's, and that of a second player over the LAN.
#pragma once

#include "game/engine/timers.h"
#include "game/world/army.h"

typedef union Sprite {
  AT(100, Point offset);  // pixels from the land's corner
} Sprite;
void METHOD SetOffset(Sprite* sprite, const Point* offset);

typedef struct Party Party;

typedef union ArmyMover {
  Mover mover;
  AT(28, Party* party);
  AT(52, char* in_sprite);  // 12 bytes into it
  AT(64, Point movement);   // of a step, times the divisor
  AT(80, int divisor);
  AT(88, int steps_left);  // to the next cell
  AT(95, BYTE moving);
} ArmyMover;
void METHOD ArmyStep(ArmyMover* mover);

struct Party {
  const char* name;
  BOOL present;
  Sprite sprite;
  ArmyMover walk;
  Point next;  // the cell on which it stands, or into which it is walking
  Point goal;
};

extern Party own_party, other_party;

// All that a saved game holds beside the land and the party's place.
typedef struct Journey {
  Army army;
  int days;     // one for each cell
  DWORD trail;  // a sum over every place at which anything has stood after a step
} Journey;
extern Journey journey;
void AddToTrail(int x, int y, int z);

// Takes the land that is loaded.
void BeginJourney(void);
void EndJourney(void);

void PutParty(Party* party, Point cell);
void RemoveParty(Party* party);
void WalkTo(Party* party, Point goal);

BOOL SaveGame(const char* name);
BOOL LoadGame(const char* name);
