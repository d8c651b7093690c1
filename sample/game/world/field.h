// A battlefield, on which a walker, a flyer and a missile move by timed steps.
#pragma once

#include "game/engine/timers.h"
#include "game/engine/window.h"
#include "game/world/army.h"

typedef struct Place3 {
  int x, y, z;  // pixels from the field's corner, and above its plane
} Place3;

// A creature, a shadow or a missile.
typedef union Figure {
  AT(8, void* body);  // the virtual table of a part that knows its size
  AT(12, Place3 at; Layer picture; BOOL shown, flat);
  AT(104, int state, facing, frame);
} Figure;

enum { kWalker, kFlyer, kShadow, kMissile, kEnemy, kFigures };

typedef struct Field {
  Window* window;
  Point corner;  // in the window
  Figure figures[kFigures];
  int moving;  // how many of them
} Field;

void SetUpField(Field* field, Window* window, int own_faction, int enemy_faction);
void PaintField(const Field* field, Canvas* canvas);

// Puts everybody where a round begins.
void LineUp(Field* field);

// Sets all three off, unless a round is going on.
void StartRound(Field* field);
void EndRound(Field* field);

void METHOD Place(Field* field, Figure* figure, const Place3* at);
void METHOD SetFrame(Field* field, Figure* figure, int frame);
int METHOD FrameCount(Figure* figure);
int METHOD GroundHeight(Field* field, Figure* figure, const Point* at);
const Point* WINAPI Direction(int facing);
int METHOD BodySize(void* body);
