// What the environment effects mean to the mixer.
#include "audio/eax.h"

#include <algorithm>
#include <cmath>

#include "audio/numbers.h"

namespace recomp::audio::eax {
namespace {

// 2000 millibels make a factor of ten in amplitude: -2000 is a gain of 0.1 and -602 about 0.5.
constexpr double kMbPerDecade = 2000;
constexpr double kEax1RoomBoost = 300;
constexpr double kAirScale = 0.025, kAirPower = 1.5;
constexpr double kRoomDistanceMbPerMetre = -12;
// What the thickest air, at an AirDensity of 1, does to the room.
constexpr double kThickAirMbPerMetre = 100;
constexpr double kThickAirRoomMb = -300, kThickAirRoomHfMb = -500;
constexpr double kThickAirDecay = 0.6, kThickAirLfRatio = 1.3;
constexpr double kMaxLfRatio = 2;

// Has no floor of its own: -10000 gives 0.00001 rather than an exact zero.
float Gain(double millibels) {
  return static_cast<float>(std::pow(10.0, millibels / kMbPerDecade));
}

// The absorption is negative millibels per metre. The default -5 gives 0.05 to the power 1.5,
// about 0.011, and -100 gives 1; nothing caps it above that. Positive values count as 0, since a
// negative base with this power would give NaN.
double AirDensity(const Listener& listener) {
  return std::pow(std::max(-listener.air_absorption_hf, 0.0f) / kThickAirMbPerMetre, kAirPower);
}

// How much of an occlusion reaches the low frequencies of a path.
double LowShare(double path_ratio, double lf_ratio) {
  // The sum wins only when one ratio is above 1 and the other below: 1.5 and 0.25 give 0.75, not
  // 0.375. With 0.5 and 0.25 the sum would be negative, so the product, 0.125, is taken.
  return std::max(path_ratio + lf_ratio - 1, path_ratio * lf_ratio);
}

// What both room levels lose by the distance and the reverb mix.
double RoomLoss(const Source& source, const Listener& listener, double distance,
                double min_distance) {
  const double beyond = std::max(distance - min_distance, 0.0);
  double level = kRoomDistanceMbPerMetre * beyond;
  const double rolloff = double{listener.room_rolloff_factor} + source.room_rolloff_factor;
  // The last two tests keep the logarithm's argument above zero and at most 1, so this can only
  // lower the level. With a minimum distance of 1, a distance of 10 and a rolloff of 1 it is 1 /
  // (9 + 1), which costs 2000.
  if ((source.flags & kRoomAuto) && rolloff > 0 && beyond > 0 && min_distance > 0) {
    level += kMbPerDecade * std::log10(min_distance / (beyond * rolloff + min_distance));
  }
  // A mix of 0 needs its own line because its logarithm is infinite; a negative one means none set
  // and changes nothing.
  if (source.reverb_mix > 0) level += kMixMbPerDecade * std::log10(double{source.reverb_mix});
  if (source.reverb_mix == 0) level += kSilentMb;
  return level;
}

}  // namespace

float MbToGain(float millibels) {
  return Gain(millibels);
}

// The negated test sends NaN to silence along with zero and negative gains.
int32_t GainToMb(float gain) {
  if (!(gain > 0)) return kSilentMb;
  return std::clamp(Nearest(kMbPerDecade * std::log10(double{gain})), kSilentMb, -kSilentMb);
}

// The listener's room_hf is not used here: SourceLevels adds it to each sound's room_hf, and
// applying it here too would count it twice.
ReverbParams ToReverb(const Listener& l, int version) {
  const double air = AirDensity(l);
  return {
      .size = l.environment_size,
      .gain = Gain(l.room + (version == 1 ? kEax1RoomBoost : 0) + kThickAirRoomMb * air),
      .gain_lf = Gain(l.room_lf),
      .decay_time = static_cast<float>(l.decay_time * std::pow(kThickAirDecay, air)),
      .decay_hf_ratio = l.decay_hf_ratio,
      .decay_lf_ratio = static_cast<float>(
          std::min(kMaxLfRatio, l.decay_lf_ratio * std::pow(kThickAirLfRatio, air))),
      .reflections_gain = Gain(l.reflections),
      .reflections_delay = l.reflections_delay,
      .reflections_pan = l.reflections_pan,
      .late_reverb_gain = Gain(l.reverb),
      .late_reverb_delay = l.reverb_delay,
      .late_reverb_pan = l.reverb_pan,
      .diffusion = l.environment_diffusion,
      .echo_time = l.echo_time,
      .echo_depth = l.echo_depth,
      .modulation_time = l.modulation_time,
      .modulation_depth = l.modulation_depth,
      .air_absorption_gain_hf = Gain(l.air_absorption_hf),
      .hf_reference = l.hf_reference,
      .lf_reference = l.lf_reference,
      .decay_hf_limit = (l.flags & kDecayHfLimit) != 0,
  };
}

Levels SourceLevels(const Source& s, const Listener& listener, float distance, float min_distance,
                    int version) {
  const double beyond = std::max(double{distance} - min_distance, 0.0);
  // Turns the listener's negative absorption into a positive amount. At -5 per metre, a factor of
  // 1 and 100 metres beyond the minimum distance it is 500, and the next line makes about -280 of
  // it.
  const double absorbed = double{s.air_absorption_factor} * -listener.air_absorption_hf * beyond;
  const double air = absorbed > 0 ? -kAirScale * std::pow(absorbed, kAirPower) : 0;
  // EAX 2 counts the room's occlusion on top of the direct path's.
  const double room_ratio = s.occlusion_room_ratio + (version == 2 ? 1.0 : 0.0);
  // With the default ratios an occlusion of -1000 takes 1000 from the direct highs and 250 from
  // the lows; from the room it takes 1500 and 750, or 2500 and 1750 in version 2.
  const double direct_ratio = s.occlusion_direct_ratio;
  const double direct = s.direct;
  const double room = s.room + RoomLoss(s, listener, distance, min_distance);

  // Limits the finished sum, not its parts, so a raised room level can still make up for losses
  // elsewhere.
  const auto at_most_unity = [](double millibels) { return Gain(std::min(millibels, 0.0)); };
  return {
      .direct_lf = at_most_unity(direct + s.obstruction * double{s.obstruction_lf_ratio} +
                                 LowShare(direct_ratio, s.occlusion_lf_ratio) * s.occlusion),
      .direct_hf = at_most_unity(direct + s.direct_hf + s.obstruction + direct_ratio * s.occlusion +
                                 (s.flags & kDirectHfAuto ? air : 0)),
      .room_lf = at_most_unity(room + s.exclusion * double{s.exclusion_lf_ratio} +
                               LowShare(room_ratio, s.occlusion_lf_ratio) * s.occlusion),
      .room_hf = at_most_unity(room + s.room_hf + s.exclusion + listener.room_hf +
                               room_ratio * s.occlusion + kThickAirRoomHfMb * AirDensity(listener) +
                               (s.flags & kRoomHfAuto ? air : 0)),
  };
}

}  // namespace recomp::audio::eax
