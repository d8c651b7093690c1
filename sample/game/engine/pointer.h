// The title paints its own pointer, as a window over all others.
#pragma once

#include "game/engine/art.h"

typedef enum Look { kArrow = 1, kFlag } Look;

void OpenPointer(void);
void MovePointer(Point at);
void SetLook(Look look);

// While something is dragged, a window with its picture takes the pointer's place.
void BeginDrag(const Layer* picture);
void EndDrag(void);
