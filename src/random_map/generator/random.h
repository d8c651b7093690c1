// Chance and trigonometry that give the same map on every machine.
#pragma once

#include <cstddef>
#include <cstdint>
#include <random>
#include <utility>
#include <vector>

namespace qv::random_map {

inline constexpr double kPi = 3.141592653589793;

// The generator's own sine and cosine: those of the platform's library differ in the last bits from
// one version to the next, and with them a map's zones would.
double Sin(double x);
double Cos(double x);

// The generator's only source of chance. The engine's output is fixed by the language standard; the
// standard's distributions are not, so that none of them may be used.
//
// Maps are repeatable only while every draw is made in the same order: make one draw a statement,
// never two in one expression or among the arguments of one call.
class Rng {
 public:
  explicit Rng(uint32_t seed) : e_(seed) {}

  uint32_t Bits() { return static_cast<uint32_t>(e_()); }
  int32_t Coin() { return static_cast<int32_t>(Bits() & 1); }
  double Real();  // In [0, 1), from two engine outputs.
  double Uniform(double lo, double hi) { return lo + (hi - lo) * Real(); }
  int32_t Below(uint32_t n);  // In [0, n); no draw is made for an n of 0 or 1.

  template <typename List>
  const typename List::value_type& Choice(const List& list) {
    return list[Below(static_cast<uint32_t>(list.size()))];
  }

  template <typename List>
  void Shuffle(List& list) {
    for (size_t i = list.size(); i-- > 1;) {
      const size_t j = Below(static_cast<uint32_t>(i + 1));
      std::swap(list[i], list[j]);
    }
  }

 private:
  std::mt19937 e_;
};

// What the settings leave to chance is drawn from the settings' own seed with a salt for each
// question, so that it stays the same in every attempt.
uint32_t ChoiceHash(uint32_t seed, uint32_t salt);

}  // namespace qv::random_map
