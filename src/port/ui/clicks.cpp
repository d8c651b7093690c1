/*
 * Tells a second click from a new one by its distance from the last counted press and its time
 * after the change that NoteNewButtons reported.
 */
#include "port/ui/clicks.h"

#include <SDL3/SDL_timer.h>

#include <algorithm>
#include <cstdlib>

#include "hle/user32/constants.h"

namespace qv {

using recomp::hle::user32::kDoubleClickMs;
using recomp::hle::user32::kDoubleClickPixels;

uint64_t TimeOf(const SDL_Event& event) {
  return event.common.timestamp ? event.common.timestamp : SDL_GetTicksNS();
}

void Clicks::NotePress(const SDL_Event& press, FramePoint at) {
  const int apart = std::max(std::abs(at.x - last_.x), std::abs(at.y - last_.y));
  // A finger is slower, and its second tap has a count of its own.
  second_ =
      new_since_ns_ && apart <= kDoubleClickPixels &&
      (press.button.clicks == 2 || TimeOf(press) < *new_since_ns_ + SDL_MS_TO_NS(kDoubleClickMs));
  // Place and time stay, so a third quick press is measured against the first too.
  if (second_) return;
  last_ = at;
  new_since_ns_.reset();
}

void Clicks::NoteNewButtons() {
  if (!new_since_ns_) new_since_ns_ = SDL_GetTicksNS();
}

}  // namespace qv
