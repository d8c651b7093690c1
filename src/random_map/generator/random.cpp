/*
 * Computes sine and cosine by range reduction and a power series, and shapes raw engine outputs
 * into fractions and bounded integers, with no call to the library's own sine or distributions.
 */
#include "random_map/generator/random.h"

#include <cmath>

namespace qv::random_map {
namespace {

constexpr double kTwoPi = 6.283185307179586;
constexpr double kHalfPi = 1.5707963267948966;

}  // namespace

double Sin(double x) {
  double r = std::fmod(x, kTwoPi);
  if (r > kPi) {
    r = r - kTwoPi;
  } else if (r < -kPi) {
    r = r + kTwoPi;
  }
  if (r > kHalfPi) {
    r = kPi - r;
  } else if (r < -kHalfPi) {
    r = -kPi - r;
  }
  double sum = r;
  double term = r;
  const double r2 = r * r;
  for (int k = 1; k <= 10; ++k) {
    // Each term comes from the one before: k = 1 divides by 6 and k = 2 by 20, which gives the
    // fifth power over 120.
    term = (-term * r2) / static_cast<double>(2 * k * (2 * k + 1));
    sum = sum + term;
  }
  return sum;
}

double Cos(double x) {
  return Sin(kHalfPi + x);
}

double Rng::Real() {
  const uint32_t a = Bits();
  const uint32_t b = Bits();
  // Joins 27 bits of `a` and 26 of `b` into 53, the precision of a double.
  return ((a >> 5) * 67108864.0 + (b >> 6)) * 0x1p-53;
}

int32_t Rng::Below(uint32_t n) {
  if (n <= 1) return 0;
  // Values below the limit would make the low results come more often.
  const uint32_t limit = (0u - n) % n;
  // For n = 6 the limit is 4: the values 0 to 3 are drawn again, and the count of those left is a
  // multiple of 6.
  uint32_t value = Bits();
  while (value < limit) value = Bits();
  return static_cast<int32_t>(value % n);
}

uint32_t ChoiceHash(uint32_t seed, uint32_t salt) {
  uint32_t h = seed * 0x9E3779B1u;
  h ^= salt;
  h ^= h >> 15;
  h *= 0x85EBCA77u;
  h ^= h >> 13;
  return h;
}

}  // namespace qv::random_map
