// The title's screens, a file for each. They are laid out for its three modes, and know of no
// others.
#pragma once

#include "game/engine/controls.h"
#include "game/world/army.h"

// These three take the place of whatever is shown.
void WINAPI OpenIntro(int width);
void WINAPI OpenMainMenu(void);
void WINAPI OpenAdventure(void);

// These lie over it.
void WINAPI OpenNewGame(void);
void OpenOptions(Button* from);
void OpenSaving(Button* from);
void OpenLoading(Button* from);
void WINAPI OpenBattle(int enemy_faction);
void OpenScene(Button* from);
void OpenTown(Window* adventure_frame, int faction);

void AddArmyRow(void* parent, Point at, Army* army);

// After a change of the display mode: the adventure screen, or else the main menu.
void LayOutAgain(void);
