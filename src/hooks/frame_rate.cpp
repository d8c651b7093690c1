#include "hooks/frame_rate.h"

#include <SDL3/SDL_stdinc.h>

#include <algorithm>
#include <cstdio>

#include "base/format.h"
#include "platform/host_process.h"

namespace recomp::gen {

void ReportFrameRate() {
  static const double period_s = SDL_atof(platform::Variable("QV_FPS_REPORT").c_str());
  static FrameRate rate(period_s);
  if (period_s > 0) std::fputs(rate.Frame(std::chrono::steady_clock::now()).c_str(), stderr);
}

std::string FrameRate::Frame(Time now) {
  if (start_) {
    gaps_ms_.push_back(std::chrono::duration<double, std::milli>(now - last_).count());
  } else {
    start_ = now;
  }
  last_ = now;
  const double elapsed_s = std::chrono::duration<double>(now - *start_).count();
  if (elapsed_s < period_s_ || gaps_ms_.empty()) return {};

  std::ranges::sort(gaps_ms_);
  const auto count = static_cast<double>(gaps_ms_.size());
  const auto gap = [&](double share) {
    return gaps_ms_[static_cast<size_t>(share * (count - 1) + 0.5)];
  };
  std::string report =
      FormatText("fps: %.1f (frame ms: median %.1f p90 %.1f p99 %.1f max %.1f)\n",
                 count / elapsed_s, gap(0.5), gap(0.9), gap(0.99), gaps_ms_.back());
  gaps_ms_.clear();
  start_ = now;
  return report;
}

}  // namespace recomp::gen
