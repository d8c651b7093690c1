// From a voice's volume, pan and position to its left and right gain. Each sound interface has its
// own arithmetic, and the game's mix was balanced by ear with it, integer steps and all.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "audio/mixer.h"
#include "audio/numbers.h"

namespace recomp::audio {
namespace {

using std::numbers::pi;

// Closer than this, a sound is at the listener.
constexpr double kNoDistance = 1e-4;

// A sound as the listener finds it.
struct Bearing {
  double distance, side, front;
};

Bearing BearingOf(const Vec3& offset, const Vec3& face, const Vec3& up) {
  return {Length(offset), Dot(offset, Cross(up, face)), Dot(offset, face)};
}

// Miles 6.1 counts volume and pan in 7 bits, and gains in 11.
constexpr int kFull7 = 127;
constexpr int kSteps7 = 128;
constexpr float kSteps11 = 2048;
constexpr int kFirstCentrePan = 63, kLastCentrePan = 64;
constexpr int kPanTableHalf = 1024;
constexpr int kBehindPercent = 71;
constexpr double kDbPerDoubling = 6;

int SevenBits(float value) {
  return Nearest(static_cast<float>(Limit(value, 0, 1)) * kFull7);
}

Stereo Miles61Flat(float gain, float pan) {
  const int p = SevenBits(pan);
  const auto share = [gain](int steps) { return static_cast<float>(2 * steps) * gain / kSteps7; };
  return {p > kLastCentrePan ? share(kFull7 - p) : gain, p < kFirstCentrePan ? share(p) : gain};
}

// The library looks the angle up, in 2049 steps of its cosine from the left (-1) to the right.
int PanOf(double sideways) {
  const int index = std::clamp(NearestEven((sideways + 1) * kPanTableHalf), 0, 2 * kPanTableHalf);
  const double angle = std::acos(static_cast<double>(index) / kPanTableHalf - 1);
  return std::min(kFull7, static_cast<int>(kFull7 * (1 - angle / pi)) + 1);
}

Stereo Miles61Positional(const Voice& v, const Bearing& at, float master) {
  const int vol7 = SevenBits(v.volume);
  if (!(at.distance <= v.max_dist) || vol7 == 0) return {};
  const double near = std::max<double>(kNoDistance, v.min_dist);
  const double loss = (at.distance <= near ? 0 : kDbPerDoubling * std::log2(at.distance / near)) -
                      20 * std::log10(static_cast<double>(vol7) / kFull7);
  int volume = std::min(NearestEven(kFull7 / std::pow(10.0, loss * 0.05)), kFull7);
  if (at.front < 0) volume = volume * kBehindPercent / 100;

  const auto level = static_cast<int>(
      std::clamp<int64_t>(int64_t{volume} * Nearest(kFull7 * master) / kFull7, 0, kFull7));
  const float full =
      level == kFull7 ? (kSteps11 - 1) / kSteps11 : static_cast<float>(level) / kSteps7;
  if (at.distance <= kNoDistance) return {full, full};
  const int pan = PanOf(at.side / at.distance);
  const auto share = [level](int steps) {
    return static_cast<float>(steps * level * 2 / 8) / kSteps11;
  };
  return {pan > kLastCentrePan ? share(kFull7 - pan) : full,
          pan < kFirstCentrePan ? share(pan) : full};
}

Stereo DirectSoundPositional(const Voice& v, const Bearing& at, double gain, float rolloff) {
  const double near = std::max<double>(kNoDistance, v.min_dist);
  const double distance = std::min(std::max<double>(near, v.max_dist), at.distance);
  if (near < distance) gain *= std::pow(near / distance, rolloff);
  gain *= std::numbers::sqrt2_v<float>;

  // 0 straight ahead, straight behind and at the listener.
  const double angle = std::atan2(std::abs(at.side), std::abs(at.front));
  const bool both_ears = angle <= pi / 4;
  const auto louder =
      static_cast<float>(gain * (both_ears ? (1 + std::tan(angle)) / 2 : std::cos(angle - pi / 4)));
  const auto softer = static_cast<float>(gain * (both_ears ? (1 - std::tan(angle)) / 2 : 0));
  return at.side < 0 ? Stereo{louder, softer} : Stereo{softer, louder};
}

// The pan only turns the other side down, by hundredths of a decibel.
Stereo DirectSoundFlat(float gain, float pan) {
  const auto softer = static_cast<float>(gain * DbToGain(-std::abs(pan) / 100.0));
  return {pan > 0 ? softer : gain, pan < 0 ? softer : gain};
}

}  // namespace

Mixer::Gains Mixer::TargetGains(const Voice& v) const {
  if (v.miles == Voice::Miles::k65) {
    const miles65::Levels levels =
        v.positional ? miles65::Fast2D({v.pos, v.volume, v.min_dist, v.max_dist}, listener65_)
                     : miles65::FromVolumePan(v.volume, v.pan);
    const auto gain = [&](float level) {
      return static_cast<float>(miles65::DirectGain(level, master_, digital_.dry(), v.dry)) /
             miles65::kGainScale;
    };
    return {gain(levels.left), gain(levels.right), levels.volume};
  }

  const float gain = v.volume * master_;
  Stereo sides;
  if (v.positional && v.ds3d) {
    const Bearing at = v.head_relative ? Bearing{Length(v.pos), v.pos.x, v.pos.z}
                                       : BearingOf(v.pos - lpos_, lface_, lup_);
    sides = DirectSoundPositional(v, at, gain, rolloff_);
  } else if (v.dsound) {
    sides = DirectSoundFlat(gain, v.pan);
  } else if (v.positional) {
    sides = Miles61Positional(v, BearingOf(v.pos - lpos_, lface_, lup_), master_);
  } else {
    sides = Miles61Flat(gain, v.pan);
  }
  return {sides[0], sides[1], v.volume};
}

}  // namespace recomp::audio
