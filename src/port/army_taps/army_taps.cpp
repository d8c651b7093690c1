#include "port/army_taps/army_taps.h"

#include <cmath>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "hle/user32/input.h"
#include "port/army_taps/drag.h"
#include "port/army_taps/slots.h"
#include "port/game/windows.h"
#include "port/ui/clicks.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"

namespace qv {
namespace {

using namespace army_taps;
using recomp::WarnF;

constexpr float kMostSlide = 12;  // window points; any further, and the player is dragging

struct Tap {
  Slot slot;
  int x = 0, y = 0;               // in the frame
  recomp::gfx::PointF in_window;  // as the event told it
};

std::optional<Tap> g_down;  // on a filled slot, and not released yet
std::optional<Tap> g_selected;
bool g_swallow = false;            // the release of the tap that has started a drag
recomp::gfx::PointF g_drop;        // where in the window that tap was
std::vector<SDL_Event> g_waiting;  // for a drag's end: the player's own motions and clicks

bool Slid(recomp::gfx::PointF from, float x, float y) {
  return std::abs(x - from.x) > kMostSlide || std::abs(y - from.y) > kMostSlide;
}

void LogPress(int x, int y, const Slot& slot) {
  static const bool wanted = recomp::EnvSwitch("ARMY_TAP_LOG");
  if (!wanted) return;
  std::string path;
  for (const uint32_t window : PathAt(x, y))
    path.append(" > ").append(recomp::gen::ClassOf(window));
  WarnF("army tap: at %d,%d%s: slot %d%s\n", x, y, path.c_str(), slot.index,
        slot.filled ? " (filled)" : "");
}

// Behind them in the queue are only later ones.
void GiveBackWaiting() {
  for (SDL_Event later; SDL_PeepEvents(&later, 1, SDL_GETEVENT, SDL_EVENT_MOUSE_MOTION,
                                       SDL_EVENT_MOUSE_BUTTON_UP) > 0;) {
    g_waiting.push_back(later);
  }
  for (SDL_Event& event : std::exchange(g_waiting, {})) {
    event.common.timestamp = 0;  // they happen now
    SDL_PushEvent(&event);
  }
}

void OnMotion(const SDL_MouseMotionEvent& motion) {
  if (g_down && Slid(g_down->in_window, motion.x, motion.y)) g_down.reset();
}

bool OnPress(const SDL_MouseButtonEvent& press, int x, int y) {
  Slot slot;
  if (x >= 0 && y >= 0) {
    slot = SlotAt(x, y);
    LogPress(x, y, slot);
  }
  if (slot.filled && !(g_selected && g_selected->slot.SamePlaceAs(slot))) {
    g_down = Tap{slot, x, y, {press.x, press.y}};
    return false;
  }

  g_down.reset();
  const std::optional<Tap> from = std::exchange(g_selected, std::nullopt);
  if (!from || slot.index < 0 || slot.filled) return false;
  // Its screen may have closed meanwhile, or the stack gone elsewhere.
  if (const Slot now = SlotAt(from->x, from->y); !now.filled || !now.SamePlaceAs(from->slot)) {
    return false;
  }
  WarnF("army tap: a stack moved from %d,%d to %d,%d\n", from->x, from->y, x, y);
  GiveDrag(press.windowID, from->x, from->y, x, y);
  g_drop = {press.x, press.y};
  g_swallow = true;
  return true;
}

void OnRelease() {
  if (g_down) {
    g_selected = std::exchange(g_down, std::nullopt);
    WarnF("army tap: slot %d at %d,%d picked\n", g_selected->slot.index, g_selected->x,
          g_selected->y);
  }
}

}  // namespace

bool ArmyTapInput(const SDL_Event& event, int x, int y) {
  const bool motion = event.type == SDL_EVENT_MOUSE_MOTION;
  const bool down = event.type == SDL_EVENT_MOUSE_BUTTON_DOWN;
  if (!motion && !down && event.type != SDL_EVENT_MOUSE_BUTTON_UP) return false;
  const bool made_up = IsMadeUp(event);
  const bool left = !motion && !made_up && event.button.button == SDL_BUTTON_LEFT;
  if (left && !down && std::exchange(g_swallow, false)) return true;

  // A drag has the pointer to itself. The stack would land wherever the player's hand has gone.
  const bool dragging = ComesAmidDrag(event);
  if (dragging || !g_waiting.empty()) {
    // The second half of a double click would pick the stack again.
    if (left && down && !Slid(g_drop, event.button.x, event.button.y)) return g_swallow = true;
    if (!made_up) g_waiting.push_back(event);
    if (!dragging) GiveBackWaiting();
    return !made_up;
  }

  if (motion) {
    OnMotion(event.motion);
  } else if (!left) {
    g_selected.reset();
  } else if (down) {
    return OnPress(event.button, x, y);
  } else {
    OnRelease();
  }
  return false;
}

}  // namespace qv
