#include "runtime/x87/arith.h"

#include "runtime/x87/convert.h"
#include "runtime/x87/run.h"
#include "runtime/x87/soft.h"

namespace recomp::x87 {

bool g_softfloat_only = false;

namespace {

// Shifts hi:lo right and sets the lowest bit if a one was lost.
void ShiftRightJam(uint64_t& hi, uint64_t& lo, uint32_t n) {
  const U128 v = static_cast<U128>(hi) << 64 | lo;
  U128 shifted = n < 128 ? v >> n : 0;
  if (n >= 128 ? v != 0 : shifted << n != v) shifted |= 1;
  hi = static_cast<uint64_t>(shifted >> 64);
  lo = static_cast<uint64_t>(shifted);
}

// The bits that are kept, and those that are dropped with one half at 2^63.
struct Split {
  Split(uint64_t hi, uint64_t lo, int prec)
      : keep(prec == 64 ? hi : hi >> (64 - prec)), rest(prec == 64 ? lo : hi << prec | (lo != 0)) {}
  bool RoundsUp(int rc, bool sign) const {
    return rest > run::internal::RoundingBound(rc, sign, keep);
  }

  uint64_t keep;
  uint64_t rest;
};

}  // namespace

Rounded RoundPack(bool sign, int32_t exp, uint64_t hi, uint64_t lo, int prec, int rc) {
  const int drop = 64 - prec;
  const uint64_t keep_max = ~uint64_t{0} >> drop;
  Rounded out = {};

  const bool denormal = exp <= 0;
  if (denormal) {
    // Tiny is what stays below the normal range when the exponent is unbounded.
    const Split s(hi, lo, prec);
    out.tiny = exp < 0 || s.keep != keep_max || !s.RoundsUp(rc, sign);
    ShiftRightJam(hi, lo, static_cast<uint32_t>(1 - exp));
    exp = 1;
  }

  Split s(hi, lo, prec);
  out.up = s.RoundsUp(rc, sign);
  if (s.rest != 0) out.flags = out.tiny ? kPE | kUE : kPE;
  if (out.up) {
    if (s.keep == keep_max) {
      s.keep = uint64_t{1} << (prec - 1);
      ++exp;
    } else {
      ++s.keep;
    }
  }
  const uint64_t sig = s.keep << drop;
  if (denormal) {
    out.v = Make(sign, sig >> 63, sig);
  } else if (exp >= kMaxExp) {
    out.flags |= kOE | kPE;
    out.up = rc == kToNearest || rc == (sign ? kDown : kUp);
    out.v = out.up ? Inf(sign) : Make(sign, kMaxExp - 1, keep_max << drop);
  } else {
    out.v = Make(sign, exp, sig);
  }
  return out;
}

Rounded Nudge(bool sign, int32_t exp, uint64_t sig, int dir, int rc) {
  if (dir > 0) return RoundPack(sign, exp, sig, 1, 64, rc);
  if (sig == kJ) return RoundPack(sign, exp - 1, ~uint64_t{0}, ~uint64_t{0}, 64, rc);
  return RoundPack(sign, exp, sig - 1, ~uint64_t{0}, 64, rc);
}

U128 MulFix(U128 a, U128 b) {
  const uint64_t a1 = static_cast<uint64_t>(a >> 64), a0 = static_cast<uint64_t>(a);
  const uint64_t b1 = static_cast<uint64_t>(b >> 64), b0 = static_cast<uint64_t>(b);
  const U128 low = static_cast<U128>(a0) * b0;
  const U128 mid1 = static_cast<U128>(a1) * b0 + (low >> 64);
  const U128 mid0 = static_cast<U128>(a0) * b1 + static_cast<uint64_t>(mid1);
  const U128 high = static_cast<U128>(a1) * b1 + (mid1 >> 64) + (mid0 >> 64);
  return high << 1 | (static_cast<uint64_t>(mid0) >> 63);
}

F80 PropagateNaN(F80 a, F80 b, uint16_t& flags) {
  if (IsSNaN(a) || IsSNaN(b)) flags |= kIE;
  if (!IsNaN(b)) return Quiet(a);
  if (!IsNaN(a)) return Quiet(b);
  if (IsSNaN(a) != IsSNaN(b)) return IsSNaN(a) ? b : a;
  if (a.sig != b.sig) return Quiet(a.sig > b.sig ? a : b);
  return Make(SignOf(a) && SignOf(b), kMaxExp, a.sig | kQuiet);
}

F80 PropagateNaN1(F80 a, uint16_t& flags) {
  if (IsSNaN(a)) flags |= kIE;
  return Quiet(a);
}

namespace {

using run::FOp;
using run::RV;
using run::V;

bool IsInvalid(FOp op, F80 a, F80 b) {
  switch (op) {
    case FOp::Add:
      return IsInf(a) && IsInf(b) && SignOf(a) != SignOf(b);
    case FOp::Sub:
      return IsInf(a) && IsInf(b) && SignOf(a) == SignOf(b);
    case FOp::Mul:
      return (IsInf(a) && IsZero(b)) || (IsZero(a) && IsInf(b));
    case FOp::Div:
      return (IsZero(a) && IsZero(b)) || (IsInf(a) && IsInf(b));
  }
  return false;
}

extFloat80_t SoftCompute(FOp op, extFloat80_t x, extFloat80_t y) {
  switch (op) {
    case FOp::Add:
      return extF80_add(x, y);
    case FOp::Sub:
      return extF80_sub(x, y);
    case FOp::Mul:
      return extF80_mul(x, y);
    case FOp::Div:
      break;
  }
  return extF80_div(x, y);
}

// Everything that is not two normal numbers or zeros.
[[gnu::cold]] Result ArithSpecial(uint32_t cw, FOp op, F80 a, F80 b, bool mem_denormal) {
  Result r = {};
  if (IsUnsupported(a) || IsUnsupported(b) || IsInvalid(op, a, b)) return {kIndefinite, kIE, false};
  if (IsNaN(a) || IsNaN(b)) {
    r.v = PropagateNaN(a, b, r.flags);
    return r;
  }
  if (op == FOp::Div && IsZero(b) && !IsInf(a)) {
    return {Inf(SignOf(a) != SignOf(b)), kZE, false};
  }
  if (mem_denormal || IsDenormal(a) || IsDenormal(b)) r.flags = kDE;

  const int rc = RcOf(cw);
  const extFloat80_t x = ToSf(a), y = ToSf(b);
  SfBegin(SfMode(rc), SfPrecision(cw));
  r.v = FromSf(SoftCompute(op, x, y));
  r.flags |= FromSfFlags(softfloat_exceptionFlags);
  if (r.flags & kPE) {
    r.up =
        RoundedUp(rc, SignOf(r.v), [&] { return !SameBits(FromSf(SoftCompute(op, x, y)), r.v); });
  }
  return r;
}

RV Pack(const Result& r) {
  return {r.v.sig, r.v.se | uint64_t{r.flags} << 16 | uint64_t{r.up} << 32};
}

// The sum of two normal numbers, b with the sign given, in 128 bits. False when it is zero.
bool Sum(V a, V b, uint32_t sign_b, run::Unrounded* out) {
  const uint32_t ea = a.se & kMaxExp, eb = b.se & kMaxExp;
  const bool swap = eb > ea || (eb == ea && b.sig > a.sig);
  const uint32_t sign_a = a.se & kSignBit;
  const uint32_t d = swap ? eb - ea : ea - eb;
  // The highest bit stays free for a carry.
  const U128 x = static_cast<U128>(swap ? b.sig : a.sig) << 63;
  U128 y = static_cast<U128>(swap ? a.sig : b.sig) << 63;
  if (d < 64) {
    y >>= d;
  } else {
    const U128 shifted = d < 128 ? y >> d : 0;
    y = shifted | (d >= 128 || shifted << d != y);
  }
  const U128 sum = sign_a == sign_b ? x + y : x - y;
  if (sum == 0) return false;
  uint64_t hi = static_cast<uint64_t>(sum >> 64), lo = static_cast<uint64_t>(sum);
  int32_t exp = static_cast<int32_t>(swap ? eb : ea) + 1;
  if (hi == 0) {
    hi = lo;
    lo = 0;
    exp -= 64;
  }
  const int lz = __builtin_clzll(hi);
  if (lz != 0) {
    hi = hi << lz | lo >> (64 - lz);
    lo <<= lz;
  }
  *out = {hi, lo, exp - lz, swap ? sign_b : sign_a};
  return true;
}

RV Round(const run::Unrounded& x, uint32_t cw) {
  const int prec = PrecBits(cw), rc = RcOf(cw);
  RV out;
  if (prec == 64 && run::RoundTo<64>(x, rc, &out)) return out;
  return Pack(FromRounded(RoundPack(x.sign != 0, x.exp, x.hi, x.lo, prec, rc), 0));
}

// Two normal numbers or zeros, whatever their width. Declines all else and a zero divisor.
template <FOp kOp>
bool ArithOrdinary(uint32_t cw, V a, V b, RV* out) {
  using namespace run::internal;
  const int rc = RcOf(cw);
  const uint32_t sign_b = (b.se ^ (kOp == FOp::Sub ? kSignBit : 0)) & kSignBit;
  if (!IsNormal(a) || !IsNormal(b)) {
    const bool za = IsZero(a), zb = IsZero(b);
    if ((!za && !IsNormal(a)) || (!zb && !IsNormal(b))) return false;
    if (!run::ZeroOp(kOp, rc, a, b, za, zb, out)) return false;
    // What remains of a sum with one zero may be too wide for the precision.
    const V v = Val(*out);
    if (v.sig != 0) {
      *out = Round(
          {v.sig, 0, static_cast<int32_t>(v.se & kMaxExp), static_cast<uint32_t>(v.se & kSignBit)},
          cw);
    }
    return true;
  }
  run::Unrounded x;
  if constexpr (kOp == FOp::Mul) {
    x = run::Product(a, b);
  } else if constexpr (kOp == FOp::Div) {
    x = run::Quotient(a, b);
  } else if (!Sum(a, b, sign_b, &x)) {
    *out = CancelledZero(rc);
    return true;
  }
  *out = Round(x, cw);
  return true;
}

template <FOp kOp>
RV Arith(uint32_t cw, V a, V b) {
  if (!g_softfloat_only) {
    const int rc = RcOf(cw), prec = PrecBits(cw);
    RV out;
    if (prec == 53 && run::FastWide<53>(kOp, rc, a, b, &out)) return out;
    if (prec == 24 &&
        (run::Fast24(kOp, rc, a, b, &out) || run::FastWide<24>(kOp, rc, a, b, &out))) {
      return out;
    }
    if (ArithOrdinary<kOp>(cw, a, b, &out)) return out;
  }
  return Pack(ArithSpecial(cw, kOp, ToF80(a), ToF80(b), false));
}

// An operand that was a denormal in memory looks normal by now, but has kDE to report.
RV ArithMemory(uint32_t cw, Op op, V st0, F80 m, bool denormal) {
  if (!denormal) return run::Arith(cw, op, st0, run::ToV(m));
  const F80 v = ToF80(st0);
  switch (op) {
    case Op::Add:
      return Pack(ArithSpecial(cw, FOp::Add, v, m, true));
    case Op::Mul:
      return Pack(ArithSpecial(cw, FOp::Mul, v, m, true));
    case Op::Sub:
      return Pack(ArithSpecial(cw, FOp::Sub, v, m, true));
    case Op::SubR:
      return Pack(ArithSpecial(cw, FOp::Sub, m, v, true));
    case Op::Div:
      return Pack(ArithSpecial(cw, FOp::Div, v, m, true));
    case Op::DivR:
      return Pack(ArithSpecial(cw, FOp::Div, m, v, true));
  }
  return {};
}

}  // namespace

Result SqrtOf(uint32_t cw, F80 v) {
  Result r = {v, 0, false};
  if (IsUnsupported(v)) return {kIndefinite, kIE, false};
  if (IsNaN(v)) {
    r.v = PropagateNaN1(v, r.flags);
    return r;
  }
  if (IsZero(v)) return r;
  if (SignOf(v)) return {kIndefinite, kIE, false};
  if (IsInf(v)) return r;
  if (IsDenormal(v)) r.flags = kDE;

  const int rc = RcOf(cw);
  const extFloat80_t x = ToSf(v);
  SfBegin(SfMode(rc), SfPrecision(cw));
  r.v = FromSf(extF80_sqrt(x));
  r.flags |= FromSfFlags(softfloat_exceptionFlags);
  if (r.flags & kPE) {
    r.up = RoundedUp(rc, false, [&] { return !SameBits(FromSf(extF80_sqrt(x)), r.v); });
  }
  return r;
}

namespace run {

RV Arith(uint32_t cw, Op op, V dst, V src) {
  switch (op) {
    case Op::Add:
      return x87::Arith<FOp::Add>(cw, dst, src);
    case Op::Mul:
      return x87::Arith<FOp::Mul>(cw, dst, src);
    case Op::Sub:
      return x87::Arith<FOp::Sub>(cw, dst, src);
    case Op::SubR:
      return x87::Arith<FOp::Sub>(cw, src, dst);
    case Op::Div:
      return x87::Arith<FOp::Div>(cw, dst, src);
    case Op::DivR:
      return x87::Arith<FOp::Div>(cw, src, dst);
  }
  return {};
}

RV ArithF32(uint32_t cw, Op op, V st0, uint32_t bits) {
  bool denormal;
  const F80 m = FromF32(bits, denormal);
  return ArithMemory(cw, op, st0, m, denormal);
}

RV ArithF64(uint32_t cw, Op op, V st0, uint64_t bits) {
  bool denormal;
  const F80 m = FromF64(bits, denormal);
  return ArithMemory(cw, op, st0, m, denormal);
}

RV ArithI16(uint32_t cw, Op op, V st0, int16_t n) {
  return Arith(cw, op, st0, FromInt(n));
}
RV ArithI32(uint32_t cw, Op op, V st0, int32_t n) {
  return Arith(cw, op, st0, FromInt(n));
}

}  // namespace run
}  // namespace recomp::x87
