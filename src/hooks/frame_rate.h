// Tells in the log how evenly the game's frames come, every QV_FPS_REPORT seconds.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <vector>

namespace recomp::gen {

void ReportFrameRate();  // for each frame

class FrameRate {
 public:
  using Time = std::chrono::steady_clock::time_point;

  explicit FrameRate(double period_s) : period_s_(period_s) {}

  // The report when this frame ends a period, else empty.
  std::string Frame(Time now);

 private:
  const double period_s_;
  std::optional<Time> start_;
  Time last_;
  std::vector<double> gaps_ms_;
};

}  // namespace recomp::gen
