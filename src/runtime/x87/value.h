// The classes of 80-bit values, the ways to make them, and how the control word has them rounded.
#pragma once

#include <cstdint>

#include "runtime/x87/state.h"

namespace recomp::x87 {

inline constexpr uint64_t kJ = uint64_t{1} << 63;      // the explicit integer bit
inline constexpr uint64_t kQuiet = uint64_t{1} << 62;  // tells a quiet NaN from a signalling one
inline constexpr uint32_t kSignBit = 0x8000;
inline constexpr int kMaxExp = 0x7FFF;  // infinities and NaNs
inline constexpr int kBias = 0x3FFF;

inline constexpr F80 kIndefinite = {kJ | kQuiet, 0xFFFF};
inline constexpr F80 kOne = {kJ, kBias};

constexpr bool SignOf(F80 v) {
  return v.se >> 15;
}
constexpr int BiasedExp(F80 v) {
  return v.se & kMaxExp;
}
// Denormals have the scale of exponent 1.
constexpr int ExpOf(F80 v) {
  return BiasedExp(v) == 0 ? 1 : BiasedExp(v);
}

constexpr bool IsZero(F80 v) {
  return BiasedExp(v) == 0 && v.sig == 0;
}
// Pseudo-denormals, which have the integer bit set, count as denormals.
constexpr bool IsDenormal(F80 v) {
  return BiasedExp(v) == 0 && v.sig != 0;
}
constexpr bool IsNormal(F80 v) {
  return BiasedExp(v) != 0 && BiasedExp(v) != kMaxExp && (v.sig & kJ) != 0;
}
constexpr bool IsInf(F80 v) {
  return BiasedExp(v) == kMaxExp && v.sig == kJ;
}
constexpr bool IsNaN(F80 v) {
  return BiasedExp(v) == kMaxExp && v.sig > kJ;
}
constexpr bool IsSNaN(F80 v) {
  return IsNaN(v) && (v.sig & kQuiet) == 0;
}
// Unnormals, pseudo-infinities and pseudo-NaNs: invalid operands since the 387.
constexpr bool IsUnsupported(F80 v) {
  return BiasedExp(v) != 0 && (v.sig & kJ) == 0;
}
// All but NaNs and unsupported encodings.
constexpr bool IsNumber(F80 v) {
  return BiasedExp(v) == kMaxExp ? v.sig == kJ : BiasedExp(v) == 0 || (v.sig & kJ) != 0;
}

constexpr F80 Make(bool sign, int exp, uint64_t sig) {
  return {sig, static_cast<uint16_t>((sign ? kSignBit : 0) | exp)};
}
constexpr F80 Zero(bool sign) {
  return Make(sign, 0, 0);
}
constexpr F80 Inf(bool sign) {
  return Make(sign, kMaxExp, kJ);
}
constexpr F80 Quiet(F80 v) {
  return {v.sig | kQuiet, v.se};
}
// The same value with a pseudo-denormal written as the normal number that it equals.
constexpr F80 Canonical(F80 v) {
  return BiasedExp(v) == 0 && (v.sig & kJ) != 0 ? F80{v.sig, static_cast<uint16_t>(v.se | 1)} : v;
}
constexpr bool SameBits(F80 a, F80 b) {
  return a.sig == b.sig && a.se == b.se;
}

__extension__ using U128 = unsigned __int128;

constexpr U128 Wide(uint64_t hi, uint64_t lo) {
  return static_cast<U128>(hi) << 64 | lo;
}
// The leading zeros of a number that is not zero.
constexpr int Clz(uint64_t v) {
  return __builtin_clzll(v);
}
constexpr int Clz(U128 v) {
  const uint64_t hi = static_cast<uint64_t>(v >> 64);
  return hi != 0 ? Clz(hi) : 64 + Clz(static_cast<uint64_t>(v));
}

// A finite nonzero value with the integer bit set; the exponent of a denormal falls below 1.
struct Norm {
  int exp;
  uint64_t sig;
};
constexpr Norm Normalize(F80 v) {
  return {ExpOf(v) - Clz(v.sig), v.sig << Clz(v.sig)};
}

// -1, 0 or +1 as a is below, equal to or above b; neither is a NaN or unsupported.
constexpr int CompareValues(F80 a, F80 b) {
  // A whole number for each value. Without a branch, since signs come in any order.
  const auto key = [](F80 v) {
    const auto magnitude = static_cast<__int128>(Wide(BiasedExp(Canonical(v)), v.sig));
    const __int128 mask = -static_cast<__int128>(SignOf(v));
    return (magnitude ^ mask) - mask;
  };
  return (key(a) > key(b)) - (key(a) < key(b));
}
// The condition codes that tell it.
constexpr uint32_t CodesOf(int order) {
  return (order < 0) * kC0 | (order == 0) * kC3;
}

// The rounding control of the control word.
enum Rc : int { kToNearest = 0, kDown = 1, kUp = 2, kTowardZero = 3 };

constexpr int RcOf(uint32_t cw) {
  return cw >> 10 & 3;
}
// The precision control as significand bits. It never narrows the exponent range.
constexpr int PrecBits(uint32_t cw) {
  const int pc = cw >> 8 & 3;
  return pc == 0 ? 24 : pc == 2 ? 53 : 64;
}

}  // namespace recomp::x87
