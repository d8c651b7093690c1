// People double-click buttons. The second click must not act on what the first has brought up under
// the pointer, or has uncovered there.
#pragma once

#include <SDL3/SDL_events.h>

#include <cstdint>
#include <optional>

#include "port/ui/view.h"

namespace qv {

// When it happened. An event that we have made up tells no time, and happens now.
uint64_t TimeOf(const SDL_Event& event);

// For the main thread. The screens over the game share one; the frame's pixels are its places.
class Clicks {
 public:
  // Each press, before any button answers it.
  void NotePress(const SDL_Event& press, FramePoint at);
  FramePoint last() const { return last_; }
  // Whatever the last press was on, something else may be there from now on. The first such change
  // is taken for what that click has done.
  void NoteNewButtons();

  // Whether the press, and later its release, is one on what is there now.
  bool Count() const { return !second_ && !new_since_ns_; }
  bool second() const { return second_; }

 private:
  FramePoint last_;                       // the last press that was no such second one
  std::optional<uint64_t> new_since_ns_;  // after that press
  bool second_ = false;
};

}  // namespace qv
