// When a movie's frames are due. It goes by the host's clock and not by the sound, so a movie plays
// the same without a sound card. Frames count from 1.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

namespace recomp::hle::bink {

class FrameClock {
 public:
  using Time = std::chrono::steady_clock::time_point;

  explicit FrameClock(double fps) : fps_(fps) {}

  // Never during a pause. The first question starts the clock.
  bool IsDue(uint32_t frame, Time now);
  // Makes this frame the one that is due now; or when the clock starts, or goes on.
  void JumpTo(uint32_t frame, Time now);

  bool paused() const { return paused_at_.has_value(); }
  void SetPaused(bool paused, Time now);

  // From the movie's start.
  std::chrono::nanoseconds TimeOf(uint32_t frame) const;

 private:
  const double fps_;
  uint32_t first_frame_ = 1;
  std::optional<Time> start_;  // when frame 1 is due
  std::optional<Time> paused_at_;
};

}  // namespace recomp::hle::bink
