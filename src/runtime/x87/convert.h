#pragma once

#include <cstdint>

#include "runtime/x87/arith.h"
#include "runtime/x87/state.h"

// Between the 80-bit format and the formats of memory operands, and the built-in constants.
// All are pure functions.
namespace recomp::x87 {

// Exact widening. `denormal` tells whether the source was a denormal of its own format; the
// result is a normal value then.
inline F80 FromF32(uint32_t bits, bool& denormal);
inline F80 FromF64(uint64_t bits, bool& denormal);
inline F80 FromInt(int64_t n);

// What a load makes of a widened float: signalling NaNs become quiet.
F80 Converted(F80 v, bool denormal, uint16_t& flags);

struct Stored {
  uint64_t bits;   // the memory image, an integer sign-extended
  uint16_t flags;  // exceptions to raise
  bool up;         // rounded up in magnitude: the new C1
};

Stored StoreFloat(uint32_t cw, F80 v, bool single);
// Values outside lo..hi, infinities and NaNs give lo, the integer indefinite.
Stored StoreIntValue(uint32_t cw, F80 v, int64_t lo, int64_t hi);

// A constant of FLDPI and its kin, rounded by the rounding control alone.
F80 ConstOf(uint32_t cw, Const k);

// The multiples of pi that FPATAN answers special operands with.
enum PiMultiple : int { kQuarterPi = 0, kHalfPi = 1, kWholePi = 2, kThreeQuarterPi = 3 };
Rounded PiConst(bool sign, int which, int rc);

namespace internal {

// A float of kMant fraction bits behind exponents of kExpBits bits.
template <int kMant, int kExpBits>
F80 Widen(uint64_t bits, bool& denormal) {
  constexpr int kMax = (1 << kExpBits) - 1;
  const bool sign = bits >> (kMant + kExpBits) & 1;
  const int exp = static_cast<int>(bits >> kMant) & kMax;
  const uint64_t fraction = bits << (63 - kMant) & ~kJ;
  denormal = false;
  if (exp == 0) {
    if (fraction == 0) return Zero(sign);
    denormal = true;
    const int lz = __builtin_clzll(fraction);
    return Make(sign, kBias - kMax / 2 + 1 - lz, fraction << lz);
  }
  return Make(sign, exp == kMax ? kMaxExp : exp + kBias - kMax / 2, fraction | kJ);
}

}  // namespace internal

inline F80 FromF32(uint32_t bits, bool& denormal) {
  return internal::Widen<23, 8>(bits, denormal);
}
inline F80 FromF64(uint64_t bits, bool& denormal) {
  return internal::Widen<52, 11>(bits, denormal);
}

inline F80 FromInt(int64_t n) {
  if (n == 0) return Zero(false);
  const uint64_t magnitude = n < 0 ? -static_cast<uint64_t>(n) : static_cast<uint64_t>(n);
  const int lz = __builtin_clzll(magnitude);
  return Make(n < 0, kBias + 63 - lz, magnitude << lz);
}

}  // namespace recomp::x87
