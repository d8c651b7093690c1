// Makes our own screens look like the game's dialogs, with pieces of the game's pictures. Nothing
// here writes outside the canvas.
#pragma once

#include <cstdint>

#include "game_data/image.h"

namespace qv::random_map {

// Makes the canvas w x h pixels of parchment: `back` in lightened tiles, or plain without it.
void DrawParchment(Image& canvas, int32_t w, int32_t h, const Image* back);

// A frame along the canvas's edges, `border` pixels of the game's 800 x 600 dialog. Without that
// picture it is a plain one of six pixels.
void DrawDialogFrame(Image& canvas, const Image* dialog, int32_t border);

// The dialog's upright bar over the whole height, from the column `x0`. False without the picture.
bool DrawDialogDivider(Image& canvas, const Image* dialog, int32_t border, int32_t x0);

// The button's picture at (x0, y0), its middle repeated to the width `w`. At the very top of the
// canvas it is copied with its alpha, for a canvas that is laid over the game's frame; anywhere
// else only its more opaque pixels are drawn.
void DrawButtonArt(Image& canvas, int32_t x0, int32_t w, const Image& art, int32_t y0);

// Scaled smoothly by `k`, to a pixel at least. No picture gives no picture.
Image ScaleImage(const Image& src, float k);

}  // namespace qv::random_map
