// The window on the land. It scrolls with the arrow keys, and a click sends the army there.
#pragma once

#include "game/engine/window.h"

void AddMapView(Window* frame, Rect rect);

// Gives it the rectangle's size, and puts the army into the middle.
void METHOD ResizeMapView(Window* view, const Rect* rect);

// A cell's worth of pixels from a place on the land. Harmless while no view is open.
void RepaintOnLand(Point at);
