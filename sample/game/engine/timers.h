// Whatever moves by itself does so in steps.
#pragma once

#include "game/engine/fixed.h"

typedef union Mover Mover;

typedef struct MoverMethods {
  void(METHOD* step)(Mover* mover);
} MoverMethods;

union Mover {
  const MoverMethods* methods;
  AT(4, int interval);  // milliseconds; a step may change it
  AT(20, int due);
};

int WINAPI GameTime(void);

// The first step is made after the interval. To stop one that does not run is harmless.
void StartMover(void* mover, Class* type, int interval);
void StopMover(void* mover);

// Makes the steps that are due. Gives the time until the next, and 0 when nothing moves.
int WINAPI TimerPass(void);
