#include "hle/binkw32/frame_clock.h"

#include <algorithm>

namespace recomp::hle::bink {

bool FrameClock::IsDue(uint32_t frame, Time now) {
  if (paused()) return false;
  if (!start_) start_ = now - TimeOf(first_frame_);
  return now >= *start_ + TimeOf(frame);
}

void FrameClock::JumpTo(uint32_t frame, Time now) {
  first_frame_ = frame;
  if (start_) start_ = paused_at_.value_or(now) - TimeOf(frame);
}

void FrameClock::SetPaused(bool pause, Time now) {
  if (pause == paused()) return;
  if (!pause && start_) *start_ += now - *paused_at_;
  paused_at_ = pause ? std::optional(now) : std::nullopt;
}

std::chrono::nanoseconds FrameClock::TimeOf(uint32_t frame) const {
  // A damaged header's rate must not make the clock overflow.
  constexpr double kLongestSeconds = 1e9;
  const std::chrono::duration<double> time(std::min((frame - 1) / fps_, kLongestSeconds));
  return std::chrono::duration_cast<std::chrono::nanoseconds>(time);
}

}  // namespace recomp::hle::bink
