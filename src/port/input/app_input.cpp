#include "port/input/app_input.h"

#include <atomic>

#include "hle/user32/input.h"
#include "port/army_taps/army_taps.h"
#include "port/game/wake.h"
#include "port/map_screens/map_screens.h"
#include "port/ui/clicks.h"
#include "port/ui/view.h"
#include "port/worker.h"

namespace qv {
namespace {

std::atomic<recomp::InputHook> g_menu_input = nullptr;
FramePoint g_pointer;
bool g_press_taken = false;  // the last one, or the first of a double click

bool IsButton(const SDL_Event& event) {
  return event.type == SDL_EVENT_MOUSE_BUTTON_DOWN || event.type == SDL_EVENT_MOUSE_BUTTON_UP;
}

bool MenuOrMapScreens(const SDL_Event& event) {
  const recomp::InputHook menu = g_menu_input;
  return (menu && menu(event)) || RandomMapInput(event, g_pointer);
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
  // The game does not get the rest of a click, or of a double click, that has closed a screen.
  if (!OfferToScreens(event, MenuOrMapScreens) && !(IsButton(event) && g_press_taken)) {
    // The drag of a tap wakes the game by itself, and one more motion would lead it astray.
    return ArmyTapInput(event, g_pointer.x, g_pointer.y);
  }
  // The game hears nothing of the event, and would not draw what it has changed.
  if (event.type == SDL_EVENT_KEY_DOWN) WakeGame(event.key.windowID, 0);
  if (IsButton(event) && event.button.which != recomp::kTestPointer) {
    WakeGame(event.button.windowID, event.button.which);
  }
  return true;
}

bool OfferToScreens(const SDL_Event& event, bool (*screens)(const SDL_Event&)) {
  const bool press = event.type == SDL_EVENT_MOUSE_BUTTON_DOWN;
  Clicks& clicks = Lasting<Clicks>();
  if (event.type == SDL_EVENT_MOUSE_MOTION) g_pointer = ToFrame(event.motion);
  if (press) clicks.NotePress(event, g_pointer);
  const bool taken = screens(event);
  if (press && !clicks.second()) g_press_taken = taken;
  return taken;
}

}  // namespace qv
