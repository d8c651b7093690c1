/*
 * Turns narrower floats, integers and built-in constants into 80-bit values, and such values back
 * into bits to store. Floats try the inline widening first and are finished here when it declines.
 * Whole numbers pass through ToWhole, which rounds a magnitude in 128-bit fixed point, and
 * FromWhole, which normalises one. Stores hand back the bits, exceptions and C1 packed into one SV
 * and leave it to the caller to act on them.
 */
#include "runtime/x87/convert.h"

#include "runtime/x87/run.h"
#include "runtime/x87/soft.h"

namespace recomp::x87 {
namespace {

// A constant as the 64 leading bits of its significand, and whether the next bit is a one.
struct Truncated {
  uint64_t sig;
  uint16_t exp;
  bool next;
};

constexpr Truncated kL2T = {0xD49A784BCD1B8AFE, 0x4000, false};
constexpr Truncated kL2E = {0xB8AA3B295C17F0BB, 0x3FFF, true};
constexpr Truncated kPi = {0xC90FDAA22168C234, 0x4000, true};
constexpr Truncated kLG2 = {0x9A209A84FBCFF798, 0x3FFD, true};
constexpr Truncated kLN2 = {0xB17217F7D1CF79AB, 0x3FFE, true};
constexpr Truncated kThreeQuarters = {0x96CBE3F9990E91A7, 0x4000, true};

// A float of kMant fraction bits behind exponents of kExpBits bits.
template <int kMant, int kExpBits>
Widened Widen(uint64_t bits) {
  run::V v;
  if (run::internal::Widen<kMant, kExpBits>(bits, &v)) return {run::ToF80(v), false};
  constexpr int kMax = (1 << kExpBits) - 1;
  const bool sign = bits >> (kMant + kExpBits) & 1;
  const uint64_t fraction = bits << (63 - kMant) & ~kJ;
  if ((bits >> kMant & kMax) == kMax) return {Make(sign, kMaxExp, fraction | kJ), false};
  const int lz = Clz(fraction);
  // The smallest float, bits 1, has its fraction at bit 40, so lz is 23 and the exponent becomes
  // kBias - 149.
  return {Make(sign, kBias - kMax / 2 + 1 - lz, fraction << lz), true};
}

constexpr run::SV MakeSV(uint64_t bits, uint32_t flags, bool up) {
  return {bits, flags | uint64_t{up} << 16};
}

// The stored bits are cut off, never exact, so a directed mode steps away from zero whenever it
// points that way.
bool RoundsUp(const Truncated& k, bool sign, int rc) {
  return rc == kToNearest ? k.next : rc == (sign ? kDown : kUp);
}

}  // namespace

Widened FromF32(uint32_t bits) {
  return Widen<23, 8>(bits);
}

Widened FromF64(uint64_t bits) {
  return Widen<52, 11>(bits);
}

Whole ToWhole(F80 v, int rc) {
  // The whole number in the upper half, what is beyond the point in the lower one.
  const int shift = kBias + 63 - BiasedExp(v);
  // For 2.5 the shift is 62, leaving 2 above and one half below. From 128 on, a single low bit
  // keeps the result inexact. The exponent must not exceed kBias + 63, or the shift would be
  // negative.
  const U128 exact = shift < 128 ? Wide(v.sig, 0) >> shift : v.sig != 0;
  const auto n = static_cast<uint64_t>(exact >> 64);
  const U128 below = ~uint64_t{0};
  const U128 rounded =
      exact + run::internal::RoundingIncrement(rc, SignOf(v), below, exact >> 64 & 1);
  const auto result = static_cast<uint64_t>(rounded >> 64);
  return {result, (exact & below) != 0, result != n};
}

F80 FromWhole(bool sign, uint64_t n) {
  if (n == 0) return Zero(sign);
  const int lz = Clz(n);
  return Make(sign, kBias + 63 - lz, n << lz);
}

F80 FromInt(int64_t n) {
  // Negating as unsigned gives the lowest int64_t its magnitude 2^63 without overflow.
  return FromWhole(n < 0, n < 0 ? -static_cast<uint64_t>(n) : static_cast<uint64_t>(n));
}

F80 ConstOf(uint32_t cw, Const k) {
  if (k == Const::One) return kOne;
  if (k == Const::Zero) return Zero(false);
  constexpr Truncated kConstants[] = {kL2T, kL2E, kPi, kLG2, kLN2};
  // The table must follow the order of Const from L2T on.
  const Truncated& t = kConstants[static_cast<int>(k) - static_cast<int>(Const::L2T)];
  return Make(false, t.exp, t.sig + RoundsUp(t, false, RcOf(cw)));
}

Rounded PiConst(bool sign, PiMultiple which, int rc) {
  const Truncated& k = which == kThreeQuarterPi ? kThreeQuarters : kPi;
  // The enum value serves as a power of 2: kQuarterPi is 0, so the exponent drops by 2.
  const int exp = which == kThreeQuarterPi ? k.exp : k.exp - kWholePi + which;
  const bool up = RoundsUp(k, sign, rc);
  return {Make(sign, exp, k.sig + up), kPE, up, false};
}

run::SV StoreFloat(uint32_t cw, F80 v, bool single) {
  if (IsUnsupported(v)) return MakeSV(single ? 0xFFC00000 : 0xFFF8000000000000, kIE, false);
  const int rc = RcOf(cw);
  const auto convert = [x = ToSf(v), single]() -> uint64_t {
    return single ? extF80_to_f32(x).v : extF80_to_f64(x).v;
  };
  SfBegin(SfMode(rc), 80);
  const uint64_t bits = convert();
  // The flags are read before RoundedUp gets the chance to convert again.
  const uint32_t flags = FromSfFlags(softfloat_exceptionFlags);
  const bool up = (flags & kPE) && RoundedUp(rc, SignOf(v), [&] { return convert() != bits; });
  return MakeSV(bits, flags, up);
}

run::SV StoreIntValue(uint32_t cw, F80 v, int64_t lo, int64_t hi) {
  const run::SV invalid = MakeSV(static_cast<uint64_t>(lo), kIE, false);
  if (BiasedExp(v) > kBias + 63 || IsUnsupported(v)) return invalid;
  const Whole whole = ToWhole(v, RcOf(cw));
  const bool negative = SignOf(v);
  // The range is checked after rounding: with hi 32767, 32767.5 rounded to nearest becomes 32768
  // and is invalid, and its kPE is dropped.
  if (whole.n > (negative ? -static_cast<uint64_t>(lo) : static_cast<uint64_t>(hi))) return invalid;
  return MakeSV(negative ? -whole.n : whole.n, whole.inexact ? kPE : 0, whole.up);
}

}  // namespace recomp::x87
