// FSCALE, FXTRACT, FPREM and FPREM1, which work on exponents and integer significands.

#include "runtime/x87/arith.h"
#include "runtime/x87/convert.h"
#include "runtime/x87/stack.h"
#include "runtime/x87/state.h"

namespace recomp::x87 {
namespace {

Result ScaleOf(uint32_t cw, F80 a, F80 b) {
  if (const auto nan = NaNAnswer(a, b)) return *nan;
  if (IsInf(b) && (SignOf(b) ? IsInf(a) : IsZero(a))) return kInvalid;
  const uint16_t denormal = DenormalFlag(a, b);
  if (IsInf(a) || IsZero(a)) return {a, denormal, false};
  if (IsInf(b)) return {SignOf(b) ? Zero(SignOf(a)) : Inf(SignOf(a)), denormal, false};

  // Beyond 2^16 any scale overflows or underflows, whatever a is.
  constexpr int kFarScale = 1 << 16;
  const int eb = BiasedExp(b) - kBias;
  int scale = 0;
  if (eb >= 16) {
    scale = kFarScale;
  } else if (eb >= 0) {
    scale = static_cast<int>(b.sig >> (63 - eb));
  }
  if (SignOf(b)) scale = -scale;
  const Norm n = Normalize(a);
  return FromRounded(RoundPack(SignOf(a), n.exp + scale, Wide(n.sig, 0), 64, RcOf(cw)), denormal);
}

struct Remainder {
  Result r;
  uint64_t quotient;  // its low bits
  bool incomplete;    // only a part of the exponents' difference was worked off
};

// One step of the long division: doubles rem and takes b off where it fits.
bool Step(uint64_t& rem, uint64_t b) {
  const bool carry = rem >> 63;
  rem <<= 1;
  if (!carry && rem < b) return false;
  rem -= b;
  return true;
}

Remainder RemainderOf(F80 a, F80 b, bool ieee) {
  if (const auto nan = NaNAnswer(a, b)) return {*nan, 0, false};
  if (IsInf(a) || IsZero(b)) return {kInvalid, 0, false};
  Remainder out = {{Canonical(a), DenormalFlag(a, b), false}, 0, false};
  if (IsZero(a) || IsInf(b)) return out;

  const Norm na = Normalize(a), nb = Normalize(b);
  const int d = na.exp - nb.exp;
  bool sign = SignOf(a);
  uint64_t rem = na.sig, q = 0;
  int exp = nb.exp;
  if (d > 63) {
    // The processor's own choice of how far one instruction goes.
    const int steps = (d & 31) | 32;
    if (rem >= nb.sig) rem -= nb.sig;
    for (int i = 0; i < steps; ++i) Step(rem, nb.sig);
    exp = na.exp - steps;
    out.incomplete = true;
  } else if (d >= 0) {
    if (rem >= nb.sig) {
      rem -= nb.sig;
      q = 1;
    }
    for (int i = 0; i < d; ++i) q = q << 1 | Step(rem, nb.sig);
    const uint64_t left = nb.sig - rem;
    if (ieee && (left < rem || (left == rem && (q & 1)))) {
      rem = left;
      sign = !sign;
      ++q;
    }
  } else if (ieee && d == -1 && na.sig > nb.sig) {
    // More than half of b: the nearest multiple is b itself.
    rem = 2 * nb.sig - na.sig;
    exp = na.exp;
    sign = !sign;
    q = 1;
  } else {
    return out;
  }

  out.quotient = q;
  if (rem == 0) {
    out.r.v = Zero(SignOf(a));
  } else {
    const int lz = Clz(rem);
    // Remainders are exact, so the rounding control has no say.
    out.r.v = RoundPack(sign, exp - lz, Wide(rem << lz, 0), 64, kToNearest).v;
  }
  return out;
}

void PremImpl(State& s, bool ieee) {
  s.sw &= ~kC2;
  if (!CheckOperands(s, 1, 0)) return;
  const Remainder rem = RemainderOf(Get(s, 0), Get(s, 1), ieee);
  const uint64_t q = rem.quotient;
  const uint32_t cc = (q & 4 ? kC0 : 0) | (q & 2 ? kC3 : 0) | (q & 1 ? kC1 : 0);
  ReportCC(s, rem.r.flags, rem.incomplete ? uint32_t{kC2} : cc);
  Put(s, 0, rem.r.v);
}

}  // namespace

void Scale(State& s) {
  if (CheckOperands(s, 1, 0)) Commit(s, 0, ScaleOf(s.cw, Get(s, 0), Get(s, 1)));
}

void Prem(State& s) {
  PremImpl(s, false);
}
void Prem1(State& s) {
  PremImpl(s, true);
}

void Xtract(State& s) {
  if (!CheckReplaceAndPush(s)) return;
  const F80 v = Get(s, 0);
  Result exponent = {Zero(false), 0, false};
  F80 significand = v;
  if (const auto nan = NaNAnswer(v)) {
    exponent = *nan;
    significand = nan->v;
  } else if (IsInf(v)) {
    exponent.v = Inf(false);
  } else if (IsZero(v)) {
    exponent = {Inf(true), kZE, false};
  } else {
    const Norm n = Normalize(v);
    exponent = {FromInt(n.exp - kBias), DenormalFlag(v, v), false};
    significand = Make(SignOf(v), kBias, n.sig);
  }
  Commit(s, 0, exponent);
  PushRaw(s, significand);
}

}  // namespace recomp::x87
