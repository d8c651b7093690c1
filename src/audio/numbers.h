// The arithmetic that the gain laws, filters and reverbs share. Their inputs come from the game
// unchecked, so none of these lets a value that is not a number through.
#pragma once

#include <cmath>
#include <cstdint>
#include <limits>

namespace recomp::audio {

inline constexpr float kFullScale16 = 32768;  // of a 16-bit sample

// As std::clamp, but what is not a number gives `low`.
constexpr double Limit(double value, double low, double high) {
  return value > low ? (value < high ? value : high) : low;
}

// A whole number as an int32_t: the nearest one that there is, and 0 for what is not a number.
inline int32_t Saturated(double whole) {
  using Limits = std::numeric_limits<int32_t>;
  return std::isnan(whole) ? 0 : static_cast<int32_t>(Limit(whole, Limits::min(), Limits::max()));
}

// Halves go away from zero.
inline int32_t Nearest(double value) {
  return Saturated(std::round(value));
}

// Halves go to the even neighbour.
inline int32_t NearestEven(double value) {
  return Saturated(std::rint(value));
}

// The sound libraries round through a 64-bit integer, and take what does not fit into one as 0.
inline int32_t NearestEvenOrZero(double value) {
  return std::abs(value) < 0x1p63 ? NearestEven(value) : 0;
}

inline double DbToGain(double decibels) {
  return std::pow(10.0, decibels / 20);
}

// For a filter's memory between chunks. Left alone, it would fade into the denormal numbers and
// stay there, where arithmetic is many times slower; and after an overflow it would never recover.
inline void Settle(float& memory) {
  constexpr float kInaudible = 1e-20f;
  if (!std::isfinite(memory) || std::abs(memory) < kInaudible) memory = 0;
}

}  // namespace recomp::audio
