/*
 * Turns the place of a mouse motion in its window into a pixel of the game's frame, using the last
 * presentation and the window's present size.
 */
#include "port/ui/view.h"

#include <SDL3/SDL_video.h>

#include "gfx/sdl.h"
#include "hle/user32/input.h"

namespace qv {
namespace {

namespace gfx = recomp::gfx;

SDL_Window* WindowOrFirst(SDL_WindowID id) {
  if (SDL_Window* const window = SDL_GetWindowFromID(id)) return window;
  return gfx::FirstWindow();
}

}  // namespace

FramePoint ToFrame(const SDL_MouseMotionEvent& motion) {
  gfx::PointF point = {motion.x, motion.y};
  // The test pointer's coordinates are taken as frame pixels already, so they skip the mapping and
  // need no presented frame.
  if (motion.which != recomp::kTestPointer) {
    const gfx::Presentation frame = gfx::LastPresentation();
    int w = 0, h = 0;
    if (SDL_Window* const window = WindowOrFirst(motion.windowID))
      SDL_GetWindowSize(window, &w, &h);
    if (frame.src_w < 1 || frame.src_h < 1 || w < 1 || h < 1) return {};
    point = gfx::MapOfWindow(frame.src_w, frame.src_h, w, h).ToFrame(point);
  }
  return {static_cast<int>(point.x), static_cast<int>(point.y)};
}

}  // namespace qv
