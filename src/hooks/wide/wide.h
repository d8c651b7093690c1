// Two views of one screen. The game reckons as if it had the layout's size: wherever it lays
// windows out, the wide ones are narrowed for it. The player sees all of it: between those calls
// the adventure screen is stretched over the whole width, and every other screen is centred.
#pragma once

#include <cstdint>

#include "hooks/hook.h"

namespace recomp::gen {

// Narrowing.

inline int g_narrowed = 0;       // how deep; meanwhile nothing is widened or centred
inline uint32_t g_presents = 0;  // counts the game's frames

// The town whose screen the game is building, and that screen.
inline uint32_t g_building_town = 0, g_building_town_window = 0;

// Runs one of the game's functions with the top window and its children no wider than the layout.
void Narrowed(Ctx& c, GuestFn function);

// Widening.

// The adventure screen's frame while it is stretched, else 0.
uint32_t Widened();
void Unwiden(Ctx& c, uint32_t frame);

// Whether this is one of its stretched border strips.
bool IsTiled(uint32_t window);

// Steps of the per-frame pass.
void WideAdventure(Ctx& c, uint32_t top);
void CentreScreens(Ctx& c, uint32_t top);

// Painting.

// The game's paint pass, in the state of its call, and what a wide screen needs around it.
void PaintDirty(Ctx& c);

// Draws the part of the stretched strips for which the game has no picture.
void ExtendBorders(uint32_t top, uint32_t frame);

}  // namespace recomp::gen
