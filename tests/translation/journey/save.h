// The saved game: where the hero stands after how many days.
#pragma once

#include "journey/game.h"

enum { kSavedGame = 0x53565156 };

typedef struct SavedGame {
  DWORD signature;
  int hero;
  int day;
} SavedGame;

BOOL SaveGame(void);
// Null when there is none.
const SavedGame* ReadSavedGame(void);
void ForgetSavedGame(void);
