// What the archives hold: pictures, fonts and phrases. Whatever is missing ends the program.
#pragma once

#include "game/engine/canvas.h"

enum { kInk = 0x3C2410, kPale = 0xFFF6DC, kGold = 0xD9A84A };

void OpenArchives(void);

typedef struct Layer {
  Rect box;  // its place in its sheet
  const BYTE *palette, *rows, *pixels, *alpha;
} Layer;

// A layer of "layers.SHEET.qvd".
Layer FindLayer(const char* sheet, const char* name);
void PaintLayer(const Canvas* canvas, const Layer* layer, int x, int y);

// The phrase in the language of the archives.
const char* Phrase(const char* english);

// The size is that of a font: 16, or an even one from 20 to 36.
void PaintText(const Canvas* canvas, Point at, const char* text, int size, DWORD colour);
void PaintCentred(const Canvas* canvas, Rect rect, const char* text, int size, DWORD colour);
int TextWidth(const char* text, int size);
