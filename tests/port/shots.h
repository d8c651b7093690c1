// Pictures of our screens, to be looked at: they are written only where QV_SHOT_DIR names a folder.
#pragma once

#include <SDL3/SDL_surface.h>

#include <string>

#include "game_data/image.h"
#include "gfx/sdl.h"
#include "platform/host_process.h"

namespace qv::test {

inline void SaveShot(random_map::Image image, const std::string& name) {
  const std::string folder = recomp::platform::Variable("QV_SHOT_DIR");
  if (folder.empty()) return;
  const recomp::gfx::SdlObject<SDL_Surface> surface(SDL_CreateSurfaceFrom(
      image.w, image.h, SDL_PIXELFORMAT_ARGB8888, image.argb.data(), image.w * 4));
  SDL_SaveBMP(surface.get(), (folder + "/" + name + ".bmp").c_str());
}

}  // namespace qv::test
