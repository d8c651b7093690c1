/*
 * Moves the hero day by day and reports frames and display mode to the log, with the journey's
 * state in the one shared `game`.
 */
#include "journey/game.h"

#include "journey/text.h"

// The functions that places.s leads to bear its suffix.

Game game;

BOOL TimerPassItself(void) {
  if (game.steps == 0) return 0;
  ++game.day;
  if (--game.days > 0) return 1;
  // The way is stored from goal to start, so the next tile is the last one left. Arriving still
  // gives 1; only the call after it gives 0.
  game.hero = game.way[--game.steps];
  if (game.steps > 0) game.days = TravelDays(&game.map, game.way[game.steps - 1]);
  return 1;
}

void PaintPassItself(int rectangle) {
  (void)rectangle;
}

void PrepareFrameItself(void) {}

void ShowFrameItself(void) {
  if (game.day % 50 == 0) {
    Log("day %d: the hero stands at %d, %d\n", game.day, game.hero % kMapWidth,
        game.hero / kMapWidth);
  }
}

// Left and top stay 0, so right and bottom equal the width and height last set.
static int window[4];

void WindowRectItself(int* rectangle) {
  for (int side = 0; side < 4; ++side) rectangle[side] = window[side];
}

int SetDisplayModeItself(int width, int height, BOOL change, BOOL full_screen) {
  if (change) {
    window[2] = width;
    window[3] = height;
  }
  Log("display mode %d x %d, full screen %d\n", width, height, full_screen);
  return width * height;
}
