// The arithmetic of the unit as pure functions: the control word and the operands go in, the
// value, the exception flags and C1 come out. The instructions on State, the fast runs and the
// transcendental instructions all stand on these. Exceptions always get the masked response.
#pragma once

#include <cstdint>
#include <optional>

#include "runtime/x87/state.h"
#include "runtime/x87/value.h"

namespace recomp::x87 {

struct Result {
  F80 v;
  uint16_t flags;  // exceptions to raise, as in the status word
  bool up;         // rounded up in magnitude: the new C1
};
inline constexpr Result kInvalid = {kIndefinite, kIE, false};

struct Rounded {
  F80 v;
  uint16_t flags;
  bool up;
  bool tiny;  // below the normal range after rounding, exact or not
};

constexpr Result FromRounded(const Rounded& r, uint16_t extra) {
  return {r.v, static_cast<uint16_t>(r.flags | extra), r.up};
}

// Rounds sig * 2^(exp - 0x3FFF - 127) to `prec` (24, 53 or 64) bits. The top bit of sig is set; exp
// may lie outside the format's range, above or below.
Rounded RoundPack(bool sign, int32_t exp, U128 sig, int prec, int rc);

// The 64-bit rounding of a value that lies infinitesimally above (dir 1) or below (dir -1) the
// magnitude of Make(sign, exp, sig).
Rounded Nudge(bool sign, int32_t exp, uint64_t sig, int dir, int rc);

// The answer to operands of which one is a NaN or unsupported. Nothing when both are numbers.
std::optional<Result> NaNAnswer(F80 a, F80 b);
inline std::optional<Result> NaNAnswer(F80 v) {
  return NaNAnswer(v, v);
}
constexpr uint16_t DenormalFlag(F80 a, F80 b) {
  return IsDenormal(a) || IsDenormal(b) ? kDE : 0;
}

// a compared with b: the condition codes in bits 0-15, the exceptions above.
uint32_t CompareCC(F80 a, F80 b, bool quiet, bool b_denormal);

// floor(a * b / 2^127): the product of two fixed-point numbers with 127 fraction bits.
U128 MulFix(U128 a, U128 b);

// Makes the arithmetic core compute everything through SoftFloat, with the same results. Only
// tests and benchmarks set it.
extern bool g_softfloat_only;

}  // namespace recomp::x87
