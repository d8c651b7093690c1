// FSCALE, FXTRACT, FPREM and FPREM1, which work on exponents and integer significands.

#include "runtime/x87/arith.h"
#include "runtime/x87/convert.h"
#include "runtime/x87/stack.h"
#include "runtime/x87/state.h"

namespace recomp::x87 {
namespace {

// A finite nonzero value with the integer bit set; the exponent of a denormal falls below 1.
struct Norm {
  explicit Norm(F80 v) {
    const int lz = __builtin_clzll(v.sig);
    exp = ExpOf(v) - lz;
    sig = v.sig << lz;
  }

  int exp;
  uint64_t sig;
};

// The first steps of an instruction on ST(0) and ST(1).
bool Begin(State& s) {
  Wait(s);
  SetC1(s, false);
  if (!Empty(s, 0) && !Empty(s, 1)) return true;
  Underflow(s);
  Put(s, 0, kIndefinite);
  return false;
}

uint16_t DenormalFlag(F80 a, F80 b) {
  return IsDenormal(a) || IsDenormal(b) ? kDE : 0;
}

Result ScaleOf(uint32_t cw, F80 a, F80 b) {
  Result r = {a, 0, false};
  if (IsUnsupported(a) || IsUnsupported(b)) return {kIndefinite, kIE, false};
  if (IsNaN(a) || IsNaN(b)) {
    r.v = PropagateNaN(a, b, r.flags);
    return r;
  }
  if (IsInf(b) && (SignOf(b) ? IsInf(a) : IsZero(a))) return {kIndefinite, kIE, false};
  r.flags = DenormalFlag(a, b);
  if (IsInf(a) || IsZero(a)) return r;
  if (IsInf(b)) {
    r.v = SignOf(b) ? Zero(SignOf(a)) : Inf(SignOf(a));
    return r;
  }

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
  const Norm n(a);
  return FromRounded(RoundPack(SignOf(a), n.exp + scale, n.sig, 0, 64, RcOf(cw)), r.flags);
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
  Remainder out = {{a, 0, false}, 0, false};
  const bool nan = IsNaN(a) || IsNaN(b);
  if (IsUnsupported(a) || IsUnsupported(b) || (!nan && (IsInf(a) || IsZero(b)))) {
    out.r = {kIndefinite, kIE, false};
    return out;
  }
  if (nan) {
    out.r.v = PropagateNaN(a, b, out.r.flags);
    return out;
  }
  out.r.v = Canonical(a);
  out.r.flags = DenormalFlag(a, b);
  if (IsZero(a) || IsInf(b)) return out;

  const Norm na(a), nb(b);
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
    const int lz = __builtin_clzll(rem);
    // Remainders are exact, so the rounding control has no say.
    out.r.v = RoundPack(sign, exp - lz, rem << lz, 0, 64, kToNearest).v;
  }
  return out;
}

void PremImpl(State& s, bool ieee) {
  s.sw &= ~kC2;
  if (!Begin(s)) return;
  const Remainder rem = RemainderOf(Get(s, 0), Get(s, 1), ieee);
  Raise(s, rem.r.flags);
  const uint64_t q = rem.quotient;
  const int cc = (q & 4 ? kC0 : 0) | (q & 2 ? kC3 : 0) | (q & 1 ? kC1 : 0);
  SetCC(s, static_cast<uint16_t>(rem.incomplete ? kC2 : cc));
  Put(s, 0, rem.r.v);
}

}  // namespace

void Scale(State& s) {
  if (Begin(s)) Commit(s, 0, ScaleOf(s.cw, Get(s, 0), Get(s, 1)));
}

void Prem(State& s) {
  PremImpl(s, false);
}
void Prem1(State& s) {
  PremImpl(s, true);
}

void Xtract(State& s) {
  Wait(s);
  SetC1(s, false);
  F80 exponent = kIndefinite, significand = kIndefinite;
  uint16_t flags = 0;
  if (Empty(s, 0) || PushSlotFull(s)) {
    flags = kIE | kSF;
    SetC1(s, !Empty(s, 0));
  } else if (const F80 v = Get(s, 0); IsUnsupported(v)) {
    flags = kIE;
  } else if (IsNaN(v)) {
    exponent = significand = PropagateNaN1(v, flags);
  } else if (IsInf(v)) {
    exponent = Inf(false);
    significand = v;
  } else if (IsZero(v)) {
    flags = kZE;
    exponent = Inf(true);
    significand = v;
  } else {
    if (IsDenormal(v)) flags = kDE;
    const Norm n(v);
    exponent = FromInt(n.exp - kBias);
    significand = Make(SignOf(v), kBias, n.sig);
  }
  Raise(s, flags);
  Put(s, 0, exponent);
  PushRaw(s, significand);
}

}  // namespace recomp::x87
