// The screen that the game is given, and the layout within it. The game lays its windows out for
// three fixed modes. It gets a screen as wide as the display's shape asks, while its windows keep
// the size of one of those modes, the layout, and are centred.
#pragma once

#include "port/game/windows.h"

namespace recomp::gen {

// 800 x 600, 1024 x 768 or 1280 x 1024. Set along with the screen.
inline int kLayoutW = 1280, kLayoutH = 1024;

struct Screen {
  int w = 0, h = 0;      // both 0: the game sets its own modes
  bool wide = false;     // wider than the layout
  bool layouts = false;  // it follows the layout that the player picks in the game's options
};

// Made at the first call, from QV_LAYOUT and QV_RESOLUTION.
const Screen& TheScreen();

// Whether the screen is wide and the game has set it by now.
bool Wide();

// The top window while Wide, else 0.
uint32_t WideTop();

Rect Layout();
void LayoutRect(int* left, int* top);  // its corner

bool IsLayoutWidth(int width);

// To the layout of this width. False when nothing has changed.
bool SwitchLayout(int width);

// Whether the screen fills the display. This is the port's setting, whatever the game has saved.
bool AppFullscreen();
void SetAppFullscreen(bool on);

}  // namespace recomp::gen
