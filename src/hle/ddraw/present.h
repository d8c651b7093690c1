// The drawing device as the rest of the program sees it: which kind it is, and how to make it show
// a frame without going through DirectDraw.
#pragma once

#include <cstdint>
#include <memory>

#include "gfx/device.h"

namespace recomp::hle {

// The kind that the player asks for.
gfx::Backend GfxBackend();

// The SDL window flags that the device will need. Finding out may start SDL's video.
uint64_t GfxWindowFlags();

// With the player's settings. Where there is no GPU it is the software device; where there is not
// even that, the program ends.
std::unique_ptr<gfx::Device> CreateGfxDevice(SDL_Window* window);

// Ends a window that the game is done with. The device's is only hidden: the game's surfaces, and
// with them the device, may well outlive it.
void DestroyHostWindow(SDL_Window* window);

// The device that the following speak to. Without one they do nothing.
void SetPendingShow(gfx::Device* device);

void ShowPending();    // a frame that was held back, if its time has come
void PresentAgain();   // the last frame, after the view or our pictures over it have changed
void PresentAtOnce();  // the same before the desktop holds the main thread up
uint64_t ShownFrames();

}  // namespace recomp::hle
