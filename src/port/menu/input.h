// Takes the events that are meant for the menu away from the game, and keeps what they ask for
// until the next frame. Positions are frame pixels. For the main thread.
#pragma once

#include <SDL3/SDL_events.h>

#include <bitset>
#include <cstdint>
#include <optional>

#include "gfx/geometry.h"
#include "port/ui/view.h"

namespace qv::menu {

class Input {
 public:
  // What the last frame has shown. An open panel takes everything but motions; the icon row takes
  // the buttons that are pressed on it.
  void SetShown(const recomp::gfx::Rect& area, bool panel_open);

  // True takes the event. A release goes the way that its press went.
  bool Take(const SDL_Event& event);

  struct Pending {
    bool back = false;
    std::optional<FramePoint> press, drag, click;
    bool right_click = false;
  };
  Pending TakePending();

  // Where the pointer has rested long enough for a tooltip.
  std::optional<FramePoint> RestingPointer() const;

 private:
  void Move(const SDL_MouseMotionEvent& motion);
  bool TakeButton(const SDL_MouseButtonEvent& button);
  bool TakeKey(const SDL_KeyboardEvent& key);

  recomp::gfx::Rect area_;
  bool panel_open_ = false;

  std::optional<FramePoint> pointer_;
  std::optional<uint64_t> moved_ms_;  // nothing after a click
  std::bitset<UINT8_MAX + 1> taken_buttons_;
  std::bitset<SDL_SCANCODE_COUNT> taken_keys_;
  Pending pending_;
};

}  // namespace qv::menu
