// The display mode, and the way of a frame: windows paint into the back surface, which begins at
// the top window's corner, and what has changed there is copied to the primary one.
#pragma once

#include "crt/ddraw.h"
#include "game/engine/window.h"

#define screen_width VARIABLE_AT(0x00AD2508, int)
#define primary_surface VARIABLE_AT(0x00AD2548, IDirectDrawSurface7*)
#define back_surface VARIABLE_AT(0x00AD254C, IDirectDrawSurface7*)
extern int screen_height;
extern IDirectDraw7* direct_draw;

void OpenScreen(HANDLE host_window);

// `chosen` is a byte that says that the player has just picked the mode.
BOOL SetMode(int width, int height, BYTE chosen, BYTE full_screen);
BOOL SetFirstMode(int width, int height, BYTE chosen, BYTE full_screen);

// The height of the title's mode of that width: 800, 1024 or 1280.
int ModeHeight(int width);

// What the screens are laid out for, and the top window put there.
void WINAPI GameRect(Rect* rect);
void WINAPI PlaceTopWindow(void);

// For a scene that brings surfaces of its own.
IDirectDrawSurface7* NewSurface(DDSURFACEDESC2 description);
void DropPrimarySurface(void);
void MakePrimarySurface(void);

// Paints the dirty area, and adds it to `changed`.
void WINAPI PaintPass(Rect* changed);
// True when there is something to show.
BOOL WINAPI PrepareFrame(void);
void WINAPI ShowFrame(void);
