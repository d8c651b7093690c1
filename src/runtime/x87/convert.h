// Conversions between the 80-bit format and the formats of memory operands, and the built-in
// constants. All are pure functions.
#pragma once

#include <cstdint>

#include "runtime/x87/arith.h"
#include "runtime/x87/run.h"
#include "runtime/x87/state.h"

namespace recomp::x87 {

// An exact widening. A denormal of the narrower format has become a normal number.
struct Widened {
  F80 v;
  bool denormal;
};
Widened FromF32(uint32_t bits);
Widened FromF64(uint64_t bits);
F80 FromInt(int64_t n);

// The magnitude of a finite value below 2^64, rounded to a whole number.
struct Whole {
  uint64_t n;
  bool inexact;
  bool up;
};
Whole ToWhole(F80 v, int rc);
F80 FromWhole(bool sign, uint64_t n);

run::SV StoreFloat(uint32_t cw, F80 v, bool single);
// Values outside lo..hi, infinities and NaNs give lo, the integer indefinite.
run::SV StoreIntValue(uint32_t cw, F80 v, int64_t lo, int64_t hi);

// A constant of FLDPI and its kin, rounded by the rounding control alone.
F80 ConstOf(uint32_t cw, Const k);

// The multiples of pi that FPATAN answers special operands with.
enum PiMultiple : int { kQuarterPi = 0, kHalfPi = 1, kWholePi = 2, kThreeQuarterPi = 3 };
Rounded PiConst(bool sign, PiMultiple which, int rc);

}  // namespace recomp::x87
