/*
 * Works out left and right levels from a volume and pan or from a position, and turns levels into
 * whole-number gains. Fast2D reduces a position to two levels and passes them to FromLevels, which
 * runs the law of FromVolumePan backwards to find the volume and pan that belong to them.
 */
#include "audio/miles65.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "audio/numbers.h"

namespace recomp::audio::miles65 {
namespace {

constexpr double kVolumePower = 5.0 / 3;
constexpr double kPanPower = 0.3f;  // the float's value
constexpr double kRatioPower = 10.0 / 3;
constexpr double kReportPower = 0.6;
constexpr double kFloor = 1e-4;
constexpr double kInvPi = std::numbers::inv_pi;
constexpr double kBehind = 0.75;

int32_t WholeGain(double gain) {
  return std::clamp(NearestEvenOrZero(gain * kGainScale), 0, kMaxGain);
}

}  // namespace

Levels FromVolumePan(float volume, float pan) {
  const double linear = std::pow(volume, kVolumePower);
  return {.left = static_cast<float>(std::pow(1.0 - pan, kPanPower) * linear),
          .right = static_cast<float>(std::pow(pan, kPanPower) * linear),
          .volume = static_cast<float>(linear),
          .pan = pan};
}

Levels FromLevels(float left, float right) {
  if (left <= kFloor) return {.left = left, .right = right, .volume = right, .pan = 0};
  // right / left is (pan / (1 - pan)) to the power 0.3, so the power 10/3 undoes it: equal sides
  // give ratio 1 and pan 0.5.
  const double ratio = std::pow(double{right} / left, kRatioPower);
  const double pan = ratio / (1 + ratio);
  return {.left = left,
          .right = right,
          .volume = pan < kFloor ? left : static_cast<float>(std::pow(pan, -kPanPower) * right),
          .pan = static_cast<float>(pan)};
}

float ReportedVolume(const Levels& levels) {
  // 0.6 is the inverse of the power 5/3: a set volume of 0.5, kept as 0.31, is reported as 0.5
  // again.
  return static_cast<float>(std::pow(levels.volume, kReportPower));
}

int32_t DirectGain(float level, float master, float driver_dry, float dry) {
  return WholeGain(double{level} * master * (double{driver_dry} * dry));
}

int32_t WetGain(float volume, float master, float driver_wet, float wet) {
  return WholeGain(double{driver_wet} * wet * volume * master);
}

Listener MakeListener(const Vec3& pos, const Vec3& face, const Vec3& up) {
  return {.pos = pos, .face = face, .right = Cross(up, face)};
}

Levels Fast2D(const Source& source, const Listener& listener) {
  const Vec3 offset = source.pos - listener.pos;
  const double distance = Length(offset);
  if (distance > source.max_dist) return FromVolumePan(0, 0.5f);

  double gain = std::pow(source.volume, kVolumePower);
  const double near = std::max<double>(kFloor, source.min_dist);
  // With min_dist 1 and rolloff 1, distance 4 leaves 1 / (3 + 1), a quarter. The floor under
  // `near` keeps the divisor above zero.
  if (distance > near + kFloor) gain = gain * near / (listener.rolloff * (distance - near) + near);

  const auto towards = [&](const Vec3& axis) {
    // At distance 0 there is no direction to divide out, so the axis's own x stands in.
    return distance == 0 ? axis.x : Dot(axis, offset) / distance;
  };
  if (towards(listener.face) < 0) gain *= kBehind;
  // Rounding may take the cosine of a sound that lies exactly to one side just past 1.
  const double left =
      distance <= kFloor ? 0.5 : std::acos(std::clamp(towards(listener.right), -1.0, 1.0)) * kInvPi;
  // The left share grows evenly with the angle from the right axis: 0 at the right, a half
  // straight ahead or behind, 1 at the left.
  return FromLevels(static_cast<float>(left * gain), static_cast<float>((1 - left) * gain));
}

}  // namespace recomp::audio::miles65
