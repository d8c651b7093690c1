// What the tests measure of a signal, and the second opinion of plain_reverbs.py.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>
#include <span>
#include <string>

#include "file_contents.h"
#include "run_command.h"
#include "temp_folder.h"
#include "voices.h"

namespace recomp::audio {

inline double Energy(std::span<const float> signal) {
  double sum = 0;
  for (const double x : signal) sum += x * x;
  return sum;
}

// `sounding` values of noise, then silence.
inline Signal Noise(size_t sounding, size_t size) {
  std::minstd_rand random;
  Signal noise(size);
  std::generate_n(noise.begin(), sounding, [&] { return (random() % 2049) / 2048.0f - 0.5f; });
  return noise;
}

// The time to fall by 60 dB, from the slope between -10 and -40 dB of the energy still to come
// (Schroeder's backward integration).
inline double DecaySeconds(const Signal& response, int values_per_second) {
  const double total = Energy(response);
  double left = 0;
  int between = 0;
  for (auto x = response.rbegin(); x != response.rend(); ++x) {
    left += double{*x} * *x;
    between += left > total * 1e-4 && left < total * 1e-1;
  }
  return 2.0 * between / values_per_second;
}

// Whether the plain implementation makes `ours` of the input too, but for -80 dB of rounding.
inline testing::AssertionResult PlainReverbAgrees(const std::string& arguments, const Signal& input,
                                                  const Signal& ours) {
  const test::TempFolder folder;
  test::PutContents(folder / "in", {reinterpret_cast<const char*>(input.data()), 4 * input.size()});
  const std::string bytes =
      test::RunCommand(PLAIN_REVERBS " " + arguments + " <'" + folder / "in" + "'").output;
  if (bytes.size() != 4 * ours.size()) return testing::AssertionFailure() << "no answer";
  Signal difference(ours.size());
  std::memcpy(difference.data(), bytes.data(), bytes.size());
  for (size_t i = 0; i < ours.size(); ++i) difference[i] -= ours[i];
  const double decibels = 10 * std::log10(Energy(difference) / Energy(ours));
  if (decibels < -80) return testing::AssertionSuccess();
  return testing::AssertionFailure() << "they differ by " << decibels << " dB for " << arguments;
}

}  // namespace recomp::audio
