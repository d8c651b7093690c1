/*
 * Spaces frames by keeping the time at which the next one is due.
 */
#include "runtime/process/pacing.h"

#include <algorithm>
#include <cmath>

#include "platform/clock.h"

namespace recomp {

void FramePacer::Wait(double frames_per_second) {
  platform::SleepUntilNs(Due(platform::MonotonicNs(), frames_per_second));
}

uint64_t FramePacer::Due(uint64_t now, double frames_per_second) {
  if (frames_per_second <= 0) {
    next_ = 0;
    return now;
  }
  const auto period = static_cast<uint64_t>(std::llround(1e9 / frames_per_second));
  // At 50 frames per second the period is 20 ms: a call 5 ms after the first is due 15 ms later.
  if (next_ == 0 || period_ != period || now >= next_ + period) {
    next_ = now;
    period_ = period;
  }
  const uint64_t due = std::max(now, next_);
  next_ += period;
  return due;
}

}  // namespace recomp
