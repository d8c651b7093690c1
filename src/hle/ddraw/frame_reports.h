// Screenshots and frame times, for those who set the variables. Otherwise they do nothing.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "gfx/geometry.h"

namespace recomp::ddraw {

// Every QV_SHOT_EVERY-th frame goes into QV_SHOT_DIR; 3-D frames only from QV_SHOT_FROM on.
void ShootBackBuffer(int frame, const gfx::Rect& bounds);
void ShotFromMemory(const gfx::Rect& bounds);

// Logs frames that took longer than QV_HITCH milliseconds, and the rate every QV_FPS_REPORT
// seconds.
void ReportFrameTime(int frame);

class FrameTimes {
 public:
  // 0 switches a report off.
  FrameTimes(double hitch_ms, double report_s) : hitch_ms_(hitch_ms), report_s_(report_s) {}

  void Note(int frame, uint64_t now_ns);

 private:
  void ReportRate(double window_s, double since_first_s);

  const double hitch_ms_;
  const double report_s_;
  std::optional<uint64_t> first_ns_;
  uint64_t previous_ns_ = 0;
  uint64_t window_start_ns_ = 0;
  std::vector<double> intervals_ms_;
};

}  // namespace recomp::ddraw
