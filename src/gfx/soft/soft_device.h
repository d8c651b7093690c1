// The drawing device for machines without a GPU. It does all 2-D work on the processor and draws
// nothing in 3-D; it has no present filters and shows neither overlays nor the notice.
//
// Any thread may draw, but SDL's renderer is for the main one. Only there do PresentFront and
// ShowPending show the frame; from another they leave it pending.
#pragma once

#include <memory>

#include "gfx/device.h"

namespace recomp::gfx {

// Null when SDL has no renderer for the window.
std::unique_ptr<Device> CreateSoftDevice(SDL_Window* window);

}  // namespace recomp::gfx
