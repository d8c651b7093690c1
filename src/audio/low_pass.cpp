/*
 * Designs filters by the gain they leave at one reference frequency and tabulates them by loss.
 * The direct table searches for the cutoff of a two-pole filter, the send table solves two
 * one-pole filters in closed form, and LowPass blends neighbouring entries of either. A table
 * holds only for the rate it was built with.
 */
#include "audio/low_pass.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "audio/numbers.h"

namespace recomp::audio {
namespace {

constexpr int kLastEntry = 1000;
constexpr double kEntriesPerDb = 10;
constexpr double kReferenceHz = 5000;
constexpr double kDirectLossShare = 0.94;
constexpr double kLowestCutoffHz = 124;
constexpr double kHighestCutoffPerRate = 0.4;
constexpr int kBisections = 50;
constexpr double kFirstSendPoleDb = 15;

double Angular(double hz, int rate) {
  return 2 * std::numbers::pi * hz / rate;
}

// The resonance rises as the cutoff falls below 3000 Hz.
Poles PolePair(double cutoff, int rate) {
  // At 0.6 or more, q keeps 1 - 1 / (4 * q * q) above 0.3, so the root below is real.
  const double q = 0.6 * std::pow(std::max(3000 / cutoff, 1.0), 0.39);
  const double w = Angular(cutoff, rate);
  const double r = std::exp(-w / (2 * q));
  return {static_cast<float>(-2 * r * std::cos(w * std::sqrt(1 - 1 / (4 * q * q)))),
          static_cast<float>(r * r)};
}

double GainAt(const Poles& poles, int rate) {
  const double v = Angular(kReferenceHz, rate);
  const double a1 = poles[0], a2 = poles[1];
  const double re = 1 + a1 * std::cos(v) + a2 * std::cos(2 * v);
  const double im = a1 * std::sin(v) + a2 * std::sin(2 * v);
  return (1 + a1 + a2) / std::sqrt(re * re + im * im);
}

Poles PolesForGain(double gain, int rate) {
  const Poles lowest = PolePair(kLowestCutoffHz, rate);
  // The lowest cutoff limits the loss: a smaller gain than it leaves gets this same filter.
  if (GainAt(lowest, rate) >= gain) return lowest;
  // Halving in octaves relies on the gain rising with the cutoff.
  double low = std::log2(kLowestCutoffHz), high = std::log2(kHighestCutoffPerRate * rate);
  for (int round = 0; round < kBisections; ++round) {
    const double middle = (low + high) / 2;
    (GainAt(PolePair(std::exp2(middle), rate), rate) < gain ? low : high) = middle;
  }
  return PolePair(std::exp2((low + high) / 2), rate);
}

}  // namespace

LowPassTable DirectLowPassTable(int rate) {
  LowPassTable table(kLastEntry + 1);
  // Entry 0 stays two zeros, so no loss means no filter.
  for (int i = 1; i <= kLastEntry; ++i) {
    table[i] = PolesForGain(DbToGain(-kDirectLossShare * i / kEntriesPerDb), rate);
  }
  return table;
}

LowPassTable SendLowPassTable(int rate) {
  const double v = Angular(kReferenceHz, rate);
  LowPassTable table(kLastEntry + 1);
  for (int i = 1; i <= kLastEntry; ++i) {
    const double loss = i / kEntriesPerDb;
    // A loss of 20 dB is split into 15 and 5; up to 15 dB the second filter is asked for none.
    const double p1 = OnePole(DbToGain(-std::min(loss, kFirstSendPoleDb)), v);
    const double p2 = OnePole(DbToGain(-std::max(loss - kFirstSendPoleDb, 0.0)), v);
    table[i] = {static_cast<float>(-(p1 + p2)), static_cast<float>(p1 * p2)};
  }
  return table;
}

Poles LowPass(const LowPassTable& table, float lf, float hf) {
  // Put this way round, the test also sends a NaN to no filter.
  if (!(lf > 0 && hf < lf) || table.empty()) return {};
  // From 1 to 0.5 is a loss of 6.02 dB, so index 60.2: entry 60 moved a fifth of the way to 61.
  const double index =
      hf > 0 ? Limit(-20 * kEntriesPerDb * std::log10(double{hf} / lf), 0, kLastEntry) : kLastEntry;
  // Stopping at 999 keeps `below + 1` inside the table; index 1000 then gives part 1, the last
  // entry itself.
  const int below = std::min(static_cast<int>(index), kLastEntry - 1);
  const auto part = static_cast<float>(index - below);
  const Poles &from = table[below], &to = table[below + 1];
  return {from[0] + (to[0] - from[0]) * part, from[1] + (to[1] - from[1]) * part};
}

double OnePole(double gain, double w) {
  if (gain >= 1) return 0;
  const double e = 1 - gain * gain * std::cos(w);
  const double d = 1 - gain * gain;
  // The smaller root of d * p * p - 2 * e * p + d = 0. The two roots multiply to 1, so this is the
  // stable one.
  return (e - std::sqrt(std::max(e * e - d * d, 0.0))) / d;
}

}  // namespace recomp::audio
