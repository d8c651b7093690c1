/*
 * Sorts events between the menu and the game by what the last frame showed. Positions and clicks
 * gather in `pending_` until the frame collects them with TakePending, while two bit sets remember
 * which presses were taken, so that each release can follow its press.
 */
#include "port/menu/input.h"

#include <SDL3/SDL_timer.h>

#include <utility>

#include "hle/user32/input.h"
#include "port/ui/clicks.h"
#include "port/worker.h"

namespace qv::menu {
namespace {

constexpr uint64_t kTipDelayMs = 400;

}  // namespace

void Input::SetShown(const recomp::gfx::Rect& area, bool panel_open) {
  area_ = area;
  panel_open_ = panel_open;
}

bool Input::Take(const SDL_Event& event) {
  switch (event.type) {
    case SDL_EVENT_MOUSE_MOTION:
      Move(event.motion);
      return false;
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP:
      return TakeButton(event.button);
    case SDL_EVENT_KEY_DOWN:
    case SDL_EVENT_KEY_UP:
      return TakeKey(event.key);
    case SDL_EVENT_TEXT_INPUT:
    case SDL_EVENT_MOUSE_WHEEL:
      return panel_open_;
  }
  return false;
}

void Input::Move(const SDL_MouseMotionEvent& motion) {
  if (motion.which == recomp::kTestRelative) return;
  const FramePoint to = ToFrame(motion);
  if (pointer_ && pointer_->x == to.x && pointer_->y == to.y) return;  // only a wake-up
  pointer_ = to;
  moved_ms_ = SDL_GetTicks();
  // After a click the button is up again, so later motion in the same frame is no drag.
  if (panel_open_ && !pending_.click) pending_.drag = to;
}

bool Input::TakeButton(const SDL_MouseButtonEvent& button) {
  const FramePoint at =
      pointer_ ? *pointer_ : ToFrame({.windowID = button.windowID, .x = button.x, .y = button.y});
  const bool counts = Lasting<Clicks>().Count();
  const bool left = button.button == SDL_BUTTON_LEFT, right = button.button == SDL_BUTTON_RIGHT;
  // A bitset's element proxy, not a bool: assigning to it below changes `taken_buttons_` itself.
  auto taken = taken_buttons_[button.button];
  if (button.type == SDL_EVENT_MOUSE_BUTTON_DOWN) {
    if (left && panel_open_ && counts) pending_.press = at;
    return taken = panel_open_ || area_.Holds(at.x, at.y);
  }
  if (left || right) moved_ms_.reset();
  // The game saw this press, so it gets the release too, even if a panel has opened in between.
  if (!taken) return false;
  taken = false;
  // On the icon row a right click is taken from the game but asks for nothing.
  if (counts && (left || (right && panel_open_))) {
    pending_.click = at;
    pending_.right_click = right;
  }
  return true;
}

bool Input::TakeKey(const SDL_KeyboardEvent& key) {
  if (static_cast<size_t>(key.scancode) >= taken_keys_.size()) return panel_open_;
  auto taken = taken_keys_[key.scancode];
  if (key.type == SDL_EVENT_KEY_UP) {
    const bool press_taken = taken;
    taken = false;
    return press_taken;
  }
  if (panel_open_ && key.scancode == SDL_SCANCODE_ESCAPE) pending_.back = true;
  // Repeats leave the mark alone. If a key went down before the panel opened, its repeats are
  // withheld, but its release still reaches the game.
  if (!key.repeat) taken = panel_open_;
  return taken || panel_open_;
}

Input::Pending Input::TakePending() {
  return std::exchange(pending_, {});
}

std::optional<FramePoint> Input::RestingPointer() const {
  return moved_ms_ && SDL_GetTicks() - *moved_ms_ >= kTipDelayMs ? pointer_ : std::nullopt;
}

}  // namespace qv::menu
