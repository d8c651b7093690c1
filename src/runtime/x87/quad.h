// The 128-bit floating point in which the transcendental instructions compute. It has 49 bits more
// than their results, so that rounding once, at the end, gives what exact arithmetic would.
//
// An evaluation starts with QBegin() and does its last operation under Odd(). Only normal numbers
// and zeros occur.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "runtime/x87/arith.h"
#include "runtime/x87/soft.h"
#include "runtime/x87/value.h"

namespace recomp::x87 {

using Q = float128_t;

inline void QBegin() {
  SfBegin(softfloat_round_near_even, 80);
}

constexpr U128 BitsOf(Q a) {
  return Wide(a.v[1], a.v[0]);
}
constexpr Q FromBits(U128 bits) {
  return {{static_cast<uint64_t>(bits), static_cast<uint64_t>(bits >> 64)}};
}

inline Q operator+(Q a, Q b) {
  return f128_add(a, b);
}
inline Q operator-(Q a, Q b) {
  return f128_sub(a, b);
}
inline Q operator*(Q a, Q b) {
  return f128_mul(a, b);
}
inline Q operator/(Q a, Q b) {
  return f128_div(a, b);
}
constexpr Q operator-(Q a) {
  return {{a.v[0], a.v[1] ^ kJ}};
}
constexpr Q NegateIf(bool negative, Q a) {
  return negative ? -a : a;
}

// v * 2^scale, cut off after 113 significant bits.
constexpr Q QFrom(U128 v, int scale) {
  if (v == 0) return {};
  const int lz = Clz(v);
  const U128 exp = static_cast<U128>(kBias + 127 - lz + scale);
  return FromBits(exp << 112 | v << lz << 1 >> 16);
}
// The significand of a value as a number from 1 to below 2.
constexpr Q QFromSig(uint64_t sig) {
  return QFrom(sig, -63);
}
// a * 2^n.
constexpr Q QScale(Q a, int n) {
  return BitsOf(a) << 1 == 0 ? a : FromBits(BitsOf(a) + (static_cast<U128>(n) << 112));
}
inline constexpr Q kQOne = QFrom(1, 0);

// Pi as the processors know it, with 64 fraction bits. Large angles show the difference.
inline constexpr U128 kPi66 = Wide(3, 0x243F6A8885A308D3);

constexpr int UnbiasedExp(Q a) {
  return static_cast<int>(a.v[1] >> 48 & kMaxExp) - kBias;
}
// The leading one in the top bit, the other 112 bits below it.
constexpr U128 TopAligned(Q a) {
  return U128{1} << 127 | BitsOf(a) << 16 >> 1;
}

inline Q QInt(int n) {
  return i32_to_f128(n);
}
inline int NearestInt(Q a) {
  return static_cast<int>(f128_to_i32(a, softfloat_round_near_even, false));
}

// The coefficients of a series: 1/n, or 1/n! if `factorial`, for n = first, first + step and so on,
// as fixed-point numbers with 127 fraction bits.
template <size_t kCount>
consteval std::array<U128, kCount> Reciprocals(int first, int step, bool factorial) {
  std::array<U128, kCount> c = {};
  U128 product = 1;
  for (int n = 1, k = 0; k < static_cast<int>(kCount); ++n) {
    product = factorial ? product * static_cast<U128>(n) : static_cast<U128>(n);
    if (n == first + k * step) c[k++] = (U128{1} << 127) / product;
  }
  return c;
}

// The magnitude of a number below 2, cut off after 127 fraction bits.
constexpr U128 FixFromQ(Q a) {
  const int exp = UnbiasedExp(a);
  return exp < -127 ? 0 : TopAligned(a) >> -exp;
}

// c[0] + c[1] z + c[2] z^2 + ... in fixed point, for a small z given as sign and magnitude.
template <size_t kCount>
U128 PolyFix(const std::array<U128, kCount>& c, bool negative, U128 magnitude) {
  U128 sum = c[kCount - 1];
  for (size_t k = kCount - 1; k-- != 0;) {
    const U128 rest = MulFix(sum, magnitude);
    sum = negative ? c[k] - rest : c[k] + rest;
  }
  return sum;
}

// The same of a Q. Series of which the first terms are added to this one are exact enough in fixed
// point, and that is several times faster.
template <size_t kCount>
Q Poly(const std::array<U128, kCount>& c, Q z) {
  return QFrom(PolyFix(c, z.v[1] >> 63, FixFromQ(z)), -127);
}

// Rounds one operation to odd: an inexact result never looks like one that lies on a boundary or
// in the middle between two shorter numbers.
template <class Operation>
Q Odd(Operation operation) {
  softfloat_roundingMode = softfloat_round_odd;
  const Q result = operation();
  softfloat_roundingMode = softfloat_round_near_even;
  return result;
}

// a * 2^scale in the format of the registers, whatever the precision control says.
inline Rounded RoundQ(Q a, int scale, int rc) {
  return RoundPack(a.v[1] >> 63, UnbiasedExp(a) + kBias + scale, TopAligned(a), 64, rc);
}

// Computed results count as inexact, even the few that are exact.
constexpr Result Transcendental(const Rounded& r, uint16_t denormal) {
  return FromRounded(r, denormal | kPE | (r.tiny ? kUE : 0));
}

}  // namespace recomp::x87
