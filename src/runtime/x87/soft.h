// Berkeley SoftFloat as the unit uses it. Its rounding mode, precision and exception flags
// belong to the host thread and hold nothing between instructions: whoever computes with it
// calls SfBegin() first.
#pragma once

#include <cstdint>

#include "runtime/x87/arith.h"
#include "runtime/x87/value.h"

extern "C" {
#include "softfloat.h"
}

namespace recomp::x87 {

constexpr uint8_t SfMode(int rc) {
  constexpr uint8_t kModes[] = {softfloat_round_near_even, softfloat_round_min, softfloat_round_max,
                                softfloat_round_minMag};
  return kModes[rc];
}
// SoftFloat names precisions by the size of the format: 32, 64 or 80.
constexpr uint8_t SfPrecision(uint32_t cw) {
  const int bits = PrecBits(cw);
  return bits == 24 ? 32 : bits == 53 ? 64 : 80;
}
inline void SfBegin(uint8_t mode, uint8_t precision) {
  softfloat_roundingMode = mode;
  extF80_roundingPrecision = precision;
  softfloat_exceptionFlags = 0;
}

constexpr uint16_t FromSfFlags(uint8_t sf) {
  return static_cast<uint16_t>(
      (sf & softfloat_flag_invalid ? kIE : 0) | (sf & softfloat_flag_infinite ? kZE : 0) |
      (sf & softfloat_flag_overflow ? kOE : 0) | (sf & softfloat_flag_underflow ? kUE : 0) |
      (sf & softfloat_flag_inexact ? kPE : 0));
}

// Whether an inexact result was rounded up in magnitude. `recompute` repeats the operation,
// which now truncates, and tells whether the outcome differs.
template <class Recompute>
bool RoundedUp(int rc, bool sign, Recompute recompute) {
  if (rc != kToNearest) return rc == kDown ? sign : rc == kUp && !sign;
  softfloat_roundingMode = softfloat_round_minMag;
  softfloat_exceptionFlags = 0;
  return recompute();
}

// Pseudo-denormals are handed over as the normal numbers that they equal.
inline extFloat80_t ToSf(F80 v) {
  const F80 c = Canonical(v);
  extFloat80_t sf;
  sf.signif = c.sig;
  sf.signExp = c.se;
  return sf;
}
inline F80 FromSf(extFloat80_t v) {
  return {v.signif, v.signExp};
}

}  // namespace recomp::x87
