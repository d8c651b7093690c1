// Ownership of what SDL hands out, but for its GPU objects (gpu/owned.h).
#pragma once

#include <SDL3/SDL_render.h>
#include <SDL3/SDL_stdinc.h>
#include <SDL3/SDL_surface.h>
#include <SDL3/SDL_video.h>

#include <memory>

#include "platform/x11_server.h"

namespace recomp::gfx {

struct SdlDestroy {
  void operator()(SDL_Renderer* it) const { SDL_DestroyRenderer(it); }
  void operator()(SDL_Surface* it) const { SDL_DestroySurface(it); }
  void operator()(SDL_Texture* it) const { SDL_DestroyTexture(it); }
};

template <class T>
using SdlObject = std::unique_ptr<T, SdlDestroy>;

struct SdlFree {
  void operator()(void* memory) const { SDL_free(memory); }
};

// A list, a text or a file's contents that SDL has allocated for its caller.
template <class T>
using SdlArray = std::unique_ptr<T[], SdlFree>;

// Null when the program has no window.
inline SDL_Window* FirstWindow() {
  const SdlArray<SDL_Window*> windows(SDL_GetWindows(nullptr));
  return windows ? windows[0] : nullptr;
}

// Ends the program, as at a logout, when another one has destroyed this window.
inline void EndIfGone(SDL_Window* window) {
  const SDL_PropertiesID host = SDL_GetWindowProperties(window);
  platform::EndIfX11WindowIsGone(
      SDL_GetPointerProperty(host, SDL_PROP_WINDOW_X11_DISPLAY_POINTER, nullptr),
      SDL_GetNumberProperty(host, SDL_PROP_WINDOW_X11_WINDOW_NUMBER, 0));
}

}  // namespace recomp::gfx
