/*
 * Hands the state of the game's dialog, the time and the input events to the lasting MapScreens,
 * each under one mutex.
 */
#include "port/map_screens/map_screens.h"

#include <SDL3/SDL_timer.h>

#include <mutex>
#include <optional>

#include "port/game/wake.h"
#include "port/map_screens/host.h"
#include "port/worker.h"

namespace qv {
namespace {

std::mutex g_mu;

}  // namespace

bool RandomMapPass(bool shown, int l, int t, int r, int b, const std::string& folder,
                   const std::string& selected, std::string* open) {
  static std::optional<MapScreens::Dialog> dialog;  // its texts keep their room
  if (shown) {
    if (!dialog) dialog.emplace();
    dialog->area = {l, t, r, b};
    dialog->folder = folder;
    dialog->selected = selected;
  } else {
    // An empty dialog tells Pass that it is hidden.
    dialog.reset();
  }

  const std::lock_guard lock(g_mu);
  const MapScreens::Outcome outcome = Lasting<MapScreens>().Pass(dialog, SDL_GetTicks());
  // Left untouched when no map was made, so the caller's value stays.
  if (open && !outcome.made_folder.empty()) *open = outcome.made_folder;
  return outcome.written;
}

bool RandomMapTyping() {
  const std::lock_guard lock(g_mu);
  return Lasting<MapScreens>().typing();
}

bool RandomMapInput(const SDL_Event& event, FramePoint pointer) {
  const std::lock_guard lock(g_mu);
  if (!Lasting<MapScreens>().Input(event, pointer)) return false;
  // Only an event that was taken can have changed the picture.
  RequestRedraw();
  return true;
}

}  // namespace qv
