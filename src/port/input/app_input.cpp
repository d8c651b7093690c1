#include "port/input/app_input.h"

#include <SDL3/SDL_video.h>

#include <atomic>

#include "gfx/present_state.h"
#include "gfx/sdl.h"
#include "hle/user32/input.h"
#include "port/army_taps/army_taps.h"
#include "port/game/wake.h"
#include "port/map_screens/map_screens.h"

namespace qv {
namespace {

namespace gfx = recomp::gfx;

std::atomic<recomp::InputHook> g_menu_input = nullptr;
FramePoint g_pointer;

SDL_Window* WindowOrFirst(SDL_WindowID id) {
  if (SDL_Window* const window = SDL_GetWindowFromID(id)) return window;
  return gfx::FirstWindow();
}

bool IsButton(const SDL_Event& event) {
  return event.type == SDL_EVENT_MOUSE_BUTTON_DOWN || event.type == SDL_EVENT_MOUSE_BUTTON_UP;
}

bool Offer(const SDL_Event& event) {
  if (const recomp::InputHook menu = g_menu_input; menu && menu(event)) return true;
  if (event.type == SDL_EVENT_MOUSE_MOTION) g_pointer = ToFrame(event.motion);
  return RandomMapInput(event, g_pointer);
}

}  // namespace

void InstallAppInput() {
  recomp::SetAppInputHook(OnAppInput);
}

void SetMenuInputHook(bool (*hook)(const SDL_Event&)) {
  g_menu_input = hook;
  InstallAppInput();
}

bool OnAppInput(const SDL_Event& event) {
  if (event.type == SDL_EVENT_MOUSE_MOTION) NotePointer(event.motion);
  // The drag of a tap wakes the game by itself, and one more motion would lead it astray.
  if (!Offer(event)) return ArmyTapInput(event, g_pointer.x, g_pointer.y);
  // The game hears nothing of the event, and would not draw what it has changed.
  if (event.type == SDL_EVENT_KEY_DOWN) WakeGame(event.key.windowID, 0);
  if (IsButton(event) && event.button.which != recomp::kTestPointer) {
    WakeGame(event.button.windowID, event.button.which);
  }
  return true;
}

FramePoint ToFrame(const SDL_MouseMotionEvent& motion) {
  gfx::PointF point = {motion.x, motion.y};
  if (motion.which != recomp::kTestPointer) {
    const gfx::Presentation frame = gfx::LastPresentation();
    int w = 0, h = 0;
    if (SDL_Window* const window = WindowOrFirst(motion.windowID))
      SDL_GetWindowSize(window, &w, &h);
    if (frame.src_w < 1 || frame.src_h < 1 || w < 1 || h < 1) return {};
    const gfx::RectF shown = gfx::ZoomedRect(gfx::FitRect(frame.src_w, frame.src_h, w, h));
    if (shown.l >= shown.r || shown.t >= shown.b) return {};
    point = gfx::MapOfFrame(frame.src_w, frame.src_h, shown).ToFrame(point);
  }
  return {static_cast<int>(point.x), static_cast<int>(point.y)};
}

}  // namespace qv
