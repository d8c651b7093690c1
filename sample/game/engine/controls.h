// The windows that all screens are made of.
#pragma once

#include "game/engine/art.h"
#include "game/engine/window.h"

typedef union Button Button;
typedef void Action(Button* button);

union Button {
  Window window;
  AT(228, BYTE disabled, down, chosen; int key, value; Action * action);
};

enum { kButtonHeight = 40 };

// The English text is also its name. `key` is a virtual key that presses it, or 0.
Button* AddButton(void* parent, Rect rect, const char* text, int key, Action* action);
void METHOD UpdateButton(Button* button);  // after a change of its state
void CloseParent(Button* button);

typedef struct Controls {
  int count;
  Button* buttons[4];
} Controls;
void METHOD AddControl(Controls* controls, Button* button);

typedef union TextField {
  Window window;
  AT(256, char text[32]);
  AT(311, BYTE editable, focused);
} TextField;
TextField* AddTextField(void* parent, Rect rect, const char* name);

// A layer of a sheet, at the place that it has there.
typedef union Picture {
  Window window;
  AT(208, Layer layer);
} Picture;
Picture* AddPicture(void* parent, Point sheet_at, const char* sheet, const char* layer,
                    Class* type);
void METHOD PaintPicture(Picture* picture, Canvas* canvas);
extern Class picture_class;

// Paints a window as a dialog, with its name as the heading.
void METHOD PaintDialog(Window* window, Canvas* canvas);

// Shown for as long as the right button is down.
void ShowHelp(const char* text, Point at);
void HideHelp(void);
