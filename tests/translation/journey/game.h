// The pieces of a frame. They lie at the addresses at which the port looks for them, and it may put
// functions of its own in their place: places.s.
#pragma once

#include "journey/map.h"

typedef struct Game {
  Map map;
  int hero;   // the tile on which he stands
  int days;   // until he reaches the next one
  int steps;  // tiles left of his way
  WORD way[kMapTiles];
  int day;
  int frames;
} Game;

extern Game game;

// Moves what has to move by one day; false once nothing does.
BOOL TimerPass(void);
// Draws what has changed.
void PaintPass(int rectangle);
void PrepareFrame(void);
void ShowFrame(void);
// Fills {left, top, right, bottom}.
void WindowRect(int* rectangle);
// Gives the mode's number of pixels.
int SetDisplayMode(int width, int height, BOOL change, BOOL full_screen);
