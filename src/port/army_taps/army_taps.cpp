#include "port/army_taps/army_taps.h"

#include <cmath>
#include <optional>
#include <string>
#include <utility>

#include "hle/user32/input.h"
#include "port/army_taps/drag.h"
#include "port/army_taps/slots.h"
#include "port/game/windows.h"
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
bool g_swallow = false;  // the rest of the tap that started a drag, which it would disturb

void LogPress(int x, int y, const Slot& slot) {
  static const bool wanted = recomp::EnvSwitch("ARMY_TAP_LOG");
  if (!wanted) return;
  std::string path;
  for (const uint32_t window : PathAt(x, y))
    path.append(" > ").append(recomp::gen::ClassOf(window));
  WarnF("army tap: at %d,%d%s: slot %d%s\n", x, y, path.c_str(), slot.index,
        slot.filled ? " (filled)" : "");
}

bool OnMotion(const SDL_MouseMotionEvent& motion) {
  if (motion.which == recomp::kTestPointer && Dragging()) return false;
  if (g_swallow) return true;
  if (g_down && (std::abs(motion.x - g_down->in_window.x) > kMostSlide ||
                 std::abs(motion.y - g_down->in_window.y) > kMostSlide)) {
    g_down.reset();
  }
  return false;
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
  if (!from || slot.index < 0 || slot.filled || Dragging()) return false;
  // Its screen may have closed meanwhile, or the stack gone elsewhere.
  if (const Slot now = SlotAt(from->x, from->y); !now.filled || !now.SamePlaceAs(from->slot)) {
    return false;
  }
  WarnF("army tap: a stack moved from %d,%d to %d,%d\n", from->x, from->y, x, y);
  GiveDrag(press.windowID, from->x, from->y, x, y);
  g_swallow = true;
  return true;
}

bool OnRelease() {
  if (std::exchange(g_swallow, false)) return true;
  if (g_down) {
    g_selected = std::exchange(g_down, std::nullopt);
    WarnF("army tap: slot %d at %d,%d picked\n", g_selected->slot.index, g_selected->x,
          g_selected->y);
  }
  return false;
}

}  // namespace

bool ArmyTapInput(const SDL_Event& event, int x, int y) {
  if (event.type == SDL_EVENT_MOUSE_MOTION) return OnMotion(event.motion);
  const bool down = event.type == SDL_EVENT_MOUSE_BUTTON_DOWN;
  if (!down && event.type != SDL_EVENT_MOUSE_BUTTON_UP) return false;
  if (event.button.which == kTapDragMouse) return false;
  if (event.button.button != SDL_BUTTON_LEFT) {
    g_selected.reset();
    return false;
  }
  return down ? OnPress(event.button, x, y) : OnRelease();
}

}  // namespace qv
