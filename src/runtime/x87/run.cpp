/*
 * Converts and compares a run's values, each a register image in two integers. Loads, float stores
 * and comparisons with memory floats first try inline integer code, which takes only normal
 * numbers and zeros, then fall back to the general conversions. A fast path that declines has
 * written nothing, so the fallback starts from the untouched input.
 */
#include "runtime/x87/run.h"

#include "runtime/x87/arith.h"
#include "runtime/x87/convert.h"

// The arithmetic with two operands is part of the core, in arith.cpp.
namespace recomp::x87::run {

bool g_enabled = true;
bool g_doubles = true;

namespace {

// What a load makes of the floats that WidenF32 and WidenF64 decline.
RV Loaded(Widened from) {
  const auto [v, denormal] = from;
  // A signaling NaN is made quiet as it is loaded and raises IE, shifted to where Flags(RV) reads
  // it.
  if (IsSNaN(v)) return {v.sig | kQuiet, v.se | uint64_t{kIE} << 16};
  return {v.sig, v.se | uint64_t{denormal} * kDE << 16};
}

}  // namespace

RV LoadF32(uint32_t bits) {
  V v;
  return WidenF32(bits, &v) ? RV{v.sig, v.se} : Loaded(FromF32(bits));
}

RV LoadF64(uint64_t bits) {
  V v;
  return WidenF64(bits, &v) ? RV{v.sig, v.se} : Loaded(FromF64(bits));
}

V FromInt(int64_t n) {
  return ToV(x87::FromInt(n));
}
V ConstValue(uint32_t cw, Const k) {
  return ToV(ConstOf(cw, k));
}

SV StoreF32(uint32_t cw, V v) {
  SV out;
  // For 2^-130 the rebiased exponent is -130 + 127 = -3, below 1, so StoreFloat takes over.
  if (!g_softfloat_only && StoreCore(cw, v, 23, 127, 254, &out)) return out;
  return StoreFloat(cw, ToF80(v), true);
}

SV StoreF64(uint32_t cw, V v) {
  SV out;
  if (!g_softfloat_only && StoreCore(cw, v, 52, 1023, 2046, &out)) return out;
  return StoreFloat(cw, ToF80(v), false);
}

SV StoreI16(uint32_t cw, V v) {
  return StoreIntValue(cw, ToF80(v), INT16_MIN, INT16_MAX);
}
SV StoreI32(uint32_t cw, V v) {
  return StoreIntValue(cw, ToF80(v), INT32_MIN, INT32_MAX);
}
SV StoreI64(uint32_t cw, V v) {
  return StoreIntValue(cw, ToF80(v), INT64_MIN, INT64_MAX);
}

uint32_t Compare(V a, V b, bool quiet) {
  return CompareCC(ToF80(a), ToF80(b), quiet, false);
}

uint32_t CompareF32(V a, uint32_t bits) {
  V b;
  if (WidenF32(bits, &b)) return CompareCC(ToF80(a), ToF80(b), false, false);
  const auto [widened, denormal] = FromF32(bits);
  // Widening hides that the float was denormal, so that fact is passed separately.
  return CompareCC(ToF80(a), widened, false, denormal);
}

uint32_t CompareF64(V a, uint64_t bits) {
  V b;
  if (WidenF64(bits, &b)) return CompareCC(ToF80(a), ToF80(b), false, false);
  const auto [widened, denormal] = FromF64(bits);
  return CompareCC(ToF80(a), widened, false, denormal);
}

}  // namespace recomp::x87::run
