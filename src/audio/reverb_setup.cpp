// From a room's description to the reverb's taps and filters. The levels are balanced by energy:
// burst, tail and echo together carry what the late gain asks for, whatever the decay and
// diffusion.
#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>
#include <numeric>
#include <span>

#include "audio/low_pass.h"
#include "audio/numbers.h"
#include "audio/reverb.h"
#include "audio/reverb_taps.h"

namespace recomp::audio {
namespace {

using std::numbers::pi;
using Setup = Reverb::Setup;
using Tap = Reverb::Tap;

// The longest, with 4 ms of modulation, has to stay within kLineSeconds of the renderer. The first
// must remain the shortest, as the modulation limit goes by it.
constexpr Reverb::PerLine<double> kLineMs = {53.1, 58.7, 64.3, 69.9, 76.1, 82.9, 91.3, 100.7};
constexpr double kFirstLineSeconds = kLineMs[0] / 1000;
constexpr double kFullSize = 3;  // metres; smaller rooms have shorter lines

constexpr double kSpacingMs = 0.974, kSpacingPerDelay = 0.0951;
constexpr double kReflectionsEnergyDb = 2.45;
constexpr double kLaterDb = -11.6;
constexpr double kBurstEnergyDb = 4.45;
constexpr double kBurstSeconds = 0.044, kBurstHfSeconds = 0.08;
constexpr double kTailLevel = 0.43, kTailFrom = 0.03;
constexpr double kDiffusionDelay = 0.08;  // of the tail, in a room without diffusion
constexpr double kEchoShare = 0.5;
constexpr double kMaxHfRatio = 1;
constexpr double kLfCorner = 3, kLfExtra = 0.12, kLfExtraSeconds = 3;
constexpr double kModDeviation = 0.01, kMaxModSeconds = 0.004;
constexpr double kSpeedOfSound = 343.3;
// ln(10^6): after t seconds of a decay, e^(-kDecay * t / decay) of the energy is left.
constexpr double kDecay = 13.815510557964275;
// Burst and tail together, as a multiple of the burst, at the default decay of 1.49 s.
constexpr double kReferenceLateEnergy = 1.6441835124318303;
// A floor for divisors, for when the burst has no taps or its left side is empty.
constexpr double kNoEnergy = 1e-12;

// BuildReflections makes two taps from each row of kLater. If it came to make more, Build would
// allocate.
constexpr size_t kMaxReflections = std::size(kFirst) + 2 * std::size(kLater);
constexpr size_t kMaxOnsetTaps =
    std::size(kBurstL) + std::size(kBurstR) + std::size(kPrimaryL) + std::size(kPrimaryR);

// The comparison fails for what is not a number, so that gives 0 as well.
double AtLeastZero(double gain) {
  return gain > 0 ? gain : 0;
}

// `w` is in radians for each sample. The floor of -80 dB keeps a vanishing gain out of OnePole.
float LowPassPole(double gain, double w) {
  constexpr double kLeastGain = 1e-4;
  return static_cast<float>(OnePole(std::max(gain, kLeastGain), w));
}

// The squares of the two sides add up to 2 wherever the sound is placed: 1 and 1 in the middle, 0
// and about 1.414 at the right.
struct Pan {
  explicit Pan(double x)
      : left(std::sqrt(1 - Limit(x, -1, 1))), right(std::sqrt(1 + Limit(x, -1, 1))) {}
  double left, right;
};

double HfRatio(const ReverbParams& p, double decay) {
  double ratio = Limit(p.decay_hf_ratio, 0.1, 2);
  // A gain of 1 would mean no loss at all, and a division by zero below.
  if (p.decay_hf_limit && p.air_absorption_gain_hf > 0 && p.air_absorption_gain_hf < 1) {
    const double db_per_second = -20 * std::log10(double{p.air_absorption_gain_hf}) * kSpeedOfSound;
    ratio = std::min(ratio, 60 / db_per_second / decay);
  }
  return Limit(ratio, 0.1, kMaxHfRatio);
}

// The parameters within their ranges, and what several parts derive from them.
struct Room {
  // A reference, so a Room must not outlive the parameters it was made from. The members after it
  // are initialised in order and use earlier ones, so their order matters.
  const ReverbParams& p;
  double fs;

  // The cap at 0.45 of the rate keeps the reference below half the rate: at 22050 Hz it is 9922.5.
  double w_hf = 2 * pi * Limit(p.hf_reference, 1000, std::min(0.45 * fs, 20000.0)) / fs;
  double w_lf = 2 * pi * Limit(p.lf_reference, 20, 1000) / fs;
  double gain = AtLeastZero(p.gain);
  double reflections_ms = Limit(p.reflections_delay, 0, 0.3) * 1000;
  double late_ms = Limit(p.late_reverb_delay, 0, 0.1) * 1000;
  Pan late_pan{p.late_reverb_pan[0]};
  double decay = Limit(p.decay_time, 0.1, 20);
  double hf_ratio = HfRatio(p, decay);
  // Short decays get a little more bass: at 1.49 s the factor is about 1.073, and it approaches 1
  // as the decay grows.
  double lf_ratio =
      (1 + kLfExtra * std::exp(-decay / kLfExtraSeconds)) * Limit(p.decay_lf_ratio, 0.1, 2);
  double diffusion = Limit(p.diffusion, 0, 1);
  // From nothing at full diffusion to 80 ms at none.
  double tail_delay = (1 - diffusion) * kDiffusionDelay;
  double line_scale = Limit(p.size / kFullSize, 0.1, 1);
  double echo_share = Limit(p.echo_depth, 0, 1) * kEchoShare;

  int32_t Samples(double ms) const { return Nearest(ms * fs / 1000); }
  // Negative, and -60 after one decay time. A line of 53.1 ms at a decay of 1.49 s loses about
  // 2.14 dB a pass.
  double LossDb(double seconds) const { return -60 * seconds / decay; }
  double EnergyAfter(double seconds) const { return std::exp(-kDecay * seconds / decay); }
  // The low-pass for what high frequencies lose beyond the others in that time.
  float Damping(double seconds) const {
    // With a ratio of 0.5 high frequencies lose as much again as the others; with 1 the extra loss
    // is 0 dB.
    return LowPassPole(DbToGain((1 / hf_ratio - 1) * LossDb(seconds)), w_hf);
  }
  // As a multiple of the burst's.
  double TailEnergy() const {
    // At a decay of 1.49 s and full diffusion this is about 0.644, which with the burst's own 1
    // makes up kReferenceLateEnergy.
    return kTailLevel * decay / (kBurstSeconds * kDecay) *
           EnergyAfter(kFirstLineSeconds + tail_delay);
  }
};

// The a for which y = (1 + a) / 2 * (x - x1) + a * y1 has the low-frequency gain.
float HighPassPole(const Room& room) {
  constexpr int kBisections = 60;
  const double gain = Limit(room.p.gain_lf, 1e-5, 1);
  // TakeInput skips the filter when the pole is 1.
  if (gain == 1) return 1;
  const double c = std::cos(room.w_lf);
  double low = -1, high = 1;
  // The squared gain at `w_lf` rises steadily from 0 at a = -1 to 1 at a = 1, so halving the
  // interval closes in on the one solution.
  for (int round = 0; round < kBisections; ++round) {
    const double a = (low + high) / 2;
    const double squared = (1 + a) * (1 + a) / 2 * (1 - c) / (1 - 2 * a * c + a * a);
    (gain * gain <= squared ? high : low) = a;
  }
  return static_cast<float>((low + high) / 2);
}

void BuildReflections(const Room& room, Setup& s) {
  s.reflections.clear();
  const double gain =
      AtLeastZero(room.p.reflections_gain) * room.gain * DbToGain(kReflectionsEnergyDb);
  // Without a gain the list stays empty, and there is nothing to sum in rendering.
  if (!(gain > 0)) return;
  const Pan pan(room.p.reflections_pan[0]);
  // The tables' `x` counts in this unit, which widens with the late delay: 11 ms give about 2.02
  // ms.
  const double spacing = kSpacingMs + kSpacingPerDelay * room.late_ms;
  const auto add = [&](double ms, double x, double left, double right) {
    s.reflections.push_back({room.Samples(ms + room.reflections_ms + x * spacing),
                             static_cast<float>(gain * pan.left * left),
                             static_cast<float>(gain * pan.right * right)});
  };
  // kNone marks a side that the tap does not reach. Its gain of 0 makes AddTap skip it.
  const auto level = [](double db) { return db == kNone ? 0 : DbToGain(db); };
  for (const auto& row : kFirst) add(row.fixed_ms, row.x, level(row.l_db), level(row.r_db));
  for (const auto& row : kLater) {
    const double signed_level = row.sign * DbToGain(row.db + kLaterDb);
    add(row.l_ms, row.x, signed_level, 0);
    add(row.r_ms, row.x, 0, signed_level);
  }
}

// Taps that fall on the same sample become one.
void MergeTaps(const Room& room, std::span<const OnsetTap> table, double weight, float Tap::*side,
               std::vector<Tap>& taps) {
  // At full diffusion the primary taps drop out here, and at none the cluster does, so no silent
  // taps are stored.
  if (weight <= 0) return;
  for (const OnsetTap& entry : table) {
    const int32_t delay = room.Samples(entry.ms);
    // Searches what earlier tables added too, so a left and a right entry on one sample share a
    // tap.
    auto tap = std::ranges::find(taps, delay, &Tap::delay);
    if (tap == taps.end()) tap = taps.insert(tap, {.delay = delay});
    (*tap).*side += static_cast<float>(entry.sign * DbToGain(entry.db) * weight);
  }
}

double EnergyOf(std::span<const OnsetTap> table) {
  double energy = 0;
  // Doubling the decibels squares the gain, which gives energy; the sign does not matter.
  for (const OnsetTap& entry : table) energy += DbToGain(2 * entry.db);
  return energy;
}

// Returns the burst's energy as a multiple of the feed's, which is that of its left side.
double BuildOnset(const Room& room, Setup& s) {
  const double cluster = std::sqrt(room.diffusion);
  const double primary = std::sqrt(1 - room.diffusion * room.diffusion);
  s.burst.clear();
  MergeTaps(room, kBurstL, cluster, &Tap::l, s.burst);
  MergeTaps(room, kBurstR, cluster, &Tap::r, s.burst);
  MergeTaps(room, kPrimaryL, primary, &Tap::l, s.burst);
  MergeTaps(room, kPrimaryR, primary, &Tap::r, s.burst);
  double left = 0, right = 0;
  // Measured from the merged taps, because entries that meet on one sample add up or cancel, and
  // the tables alone would not show it.
  for (const Tap& tap : s.burst) {
    left += double{tap.l} * tap.l;
    right += double{tap.r} * tap.r;
  }
  const double energy = (left + right) / 2;

  const double reference = (EnergyOf(kBurstL) + EnergyOf(kBurstR)) / 2 * kReferenceLateEnergy;
  // Divides by the energy that this burst and its tail would have and multiplies by the reference,
  // so a longer decay or a different diffusion changes the character but not the loudness. The
  // root turns energy into a gain.
  const double gain =
      AtLeastZero(room.p.late_reverb_gain) * room.gain * DbToGain(kBurstEnergyDb) *
      std::sqrt(reference / (std::max(energy, kNoEnergy) * (room.TailEnergy() + 1)));
  const int32_t predelay = room.Samples(room.reflections_ms + room.late_ms);
  const int32_t tail_delay = Nearest(room.tail_delay * room.fs);
  s.feed.clear();
  for (Tap& tap : s.burst) {
    const double l = tap.l * gain, r = tap.r * gain;
    tap = {tap.delay + predelay, static_cast<float>(l * room.late_pan.left),
           static_cast<float>(r * room.late_pan.right)};
    // Fed with the left side before panning: RenderBus pans the tail and echo itself, and a room
    // panned hard to one side would otherwise starve them.
    if (l != 0) s.feed.push_back({tap.delay + tail_delay, static_cast<float>(l)});
  }
  s.burst_a = room.Damping(kBurstHfSeconds);
  return energy / std::max(left, kNoEnergy);
}

// The g for which x + (g - 1) * low_pass(x) has the gain `wanted` at w, or comes closest to it.
float ShelfGain(double pole, double w, double wanted) {
  const double real = 1 - std::cos(w) * pole, imaginary = std::sin(w) * pole;
  const double scale = (1 - pole) / (real * real + imaginary * imaginary);
  const double re = real * scale, im = imaginary * scale;
  const double m = re * re + im * im;
  // From |1 + (g - 1) * L|^2 = wanted^2, with L the low-pass at w. If this is negative no g
  // reaches the gain, and taking its root as 0 gives the nearest.
  const double discriminant = re * re - (1 - wanted * wanted) * m;
  return static_cast<float>(AtLeastZero(1 + (std::sqrt(AtLeastZero(discriminant)) - re) / m));
}

void BuildTail(const Room& room, double burst_per_feed, Setup& s) {
  constexpr int32_t kShortestLine = 2;
  s.lfs_a = static_cast<float>(std::exp(-(room.lf_ratio < 1 ? kLfCorner : 1) * room.w_lf));
  for (int i = 0; i < Reverb::kLines; ++i) {
    s.line_len[i] = std::max(kShortestLine, room.Samples(kLineMs[i] * room.line_scale));
    // Taken from the rounded length, so that the loss fits the delay that the line really has.
    const double seconds = s.line_len[i] / room.fs;
    const double loss = room.LossDb(seconds);
    // The loss goes by the line's length, so long and short lines die away at the same pace.
    s.line_g[i] = static_cast<float>(DbToGain(loss));
    s.hf_a[i] = room.Damping(seconds);
    // A ratio of 2 halves the loss at low frequencies: for a pass that loses 2 dB, the shelf gives
    // 1 back.
    s.lfs_gain[i] = ShelfGain(s.lfs_a, room.w_lf, DbToGain((1 / room.lf_ratio - 1) * loss));
  }
  // Without diffusion the angle is 0 and each line feeds itself alone; at full diffusion it is 45
  // degrees, which mixes the pairs evenly.
  s.rot_c = static_cast<float>(std::cos(room.diffusion * pi / 4));
  s.rot_s = static_cast<float>(std::sin(room.diffusion * pi / 4));

  const double mean_seconds =
      std::accumulate(s.line_len.begin(), s.line_len.end(), 0.0) / Reverb::kLines / room.fs;
  // Shorter lines answer sooner, and the level is taken at that earlier point of the decay.
  const double early = (1 - room.line_scale) * kFirstLineSeconds;
  s.tail_in = static_cast<float>(
      std::sqrt((1 - room.echo_share) * burst_per_feed * kTailLevel * mean_seconds / kBurstSeconds *
                room.EnergyAfter(room.tail_delay + kTailFrom - early)));
}

void BuildEcho(const Room& room, double burst_per_feed, Setup& s) {
  // The upper limit has to stay below kEchoSeconds, for which the echo line is allocated.
  const double seconds = Limit(room.p.echo_time, 0.075, 0.25);
  const double feedback = DbToGain(room.LossDb(seconds));
  s.echo_delay = std::max(1, Nearest(seconds * room.fs));
  s.echo_feedback = static_cast<float>(feedback);
  s.echo_a = room.Damping(seconds);
  // Repeats shrink by `feedback`, so their energies sum to 1 / (1 - feedback^2); the last factor
  // cancels that. With no echo depth the gain is 0.
  s.echo_gain = static_cast<float>(
      std::sqrt(burst_per_feed * room.TailEnergy() * room.echo_share * (1 - feedback * feedback)));
}

void BuildModulation(const Room& room, Setup& s) {
  const double period = Limit(room.p.modulation_time, 0.04, 4);
  // A delay that swings by this much over the period shifts the pitch by at most 1 %. A period of
  // 0.25 s gives about 0.4 ms, and one of 4 s would give 6.4, which is cut to 4.
  const double depth = Limit(room.p.modulation_depth, 0, 1) * kModDeviation * period / (2 * pi);
  // Half the shortest line is the other limit, so the read position stays behind the writing one.
  // This needs `line_len`, so BuildTail has to run first.
  s.mod_depth =
      static_cast<float>(std::min(s.line_len[0] * 0.5, std::min(kMaxModSeconds, depth) * room.fs));
  s.mod_step = static_cast<float>(2 * pi / (room.fs * period));
}

}  // namespace

void Reverb::Setup::Reserve() {
  reflections.reserve(kMaxReflections);
  burst.reserve(kMaxOnsetTaps);
  feed.reserve(kMaxOnsetTaps);
}

void Reverb::Setup::Build(const ReverbParams& params, int rate) {
  const Room room{params, static_cast<double>(rate)};
  lf_a = HighPassPole(room);
  BuildReflections(room, *this);
  // The tail and echo are levelled against the feed by this ratio, so the onset has to be built
  // before them.
  const double burst_per_feed = BuildOnset(room, *this);
  BuildTail(room, burst_per_feed, *this);
  BuildEcho(room, burst_per_feed, *this);
  BuildModulation(room, *this);
  late_l = static_cast<float>(room.late_pan.left);
  late_r = static_cast<float>(room.late_pan.right);
}

}  // namespace recomp::audio
