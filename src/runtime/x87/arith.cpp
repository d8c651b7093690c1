#include "runtime/x87/arith.h"

#include "runtime/x87/convert.h"
#include "runtime/x87/run.h"
#include "runtime/x87/soft.h"

namespace recomp::x87 {

bool g_softfloat_only = false;

namespace {

constexpr U128 Wide(uint64_t hi, uint64_t lo) {
  return static_cast<U128>(hi) << 64 | lo;
}

// Sets the lowest bit if a one is shifted out.
U128 ShiftRightJam(U128 v, uint32_t n) {
  const U128 shifted = n < 128 ? v >> n : 0;
  return shifted | (n < 128 ? shifted << n != v : v != 0);
}

// v rounded to `prec` leading bits; 0 when that carries out of the top.
U128 RoundTop(U128 v, int prec, int rc, bool sign) {
  const U128 below = ~U128{0} >> prec;
  const U128 odd = v >> (128 - prec) & 1;
  return (v + run::internal::RoundingIncrement(rc, sign, below, odd)) & ~below;
}

}  // namespace

Rounded RoundPack(bool sign, int32_t exp, uint64_t hi, uint64_t lo, int prec, int rc) {
  U128 exact = Wide(hi, lo);
  const bool denormal = exp <= 0;
  Rounded out = {};
  if (denormal) {
    // Tiny is what stays below the normal range when the exponent is unbounded.
    out.tiny = exp < 0 || RoundTop(exact, prec, rc, sign) != 0;
    exact = ShiftRightJam(exact, static_cast<uint32_t>(1 - exp));
    exp = 1;
  }

  const U128 rounded = RoundTop(exact, prec, rc, sign);
  uint64_t sig = static_cast<uint64_t>(rounded >> 64);
  if (rounded != exact) out.flags = out.tiny ? kPE | kUE : kPE;
  out.up = static_cast<__int128>(rounded - exact) > 0;  // also right when the sum has wrapped
  if (denormal) {
    out.v = Make(sign, sig >> 63, sig);
    return out;
  }
  if (sig == 0) {
    sig = kJ;
    ++exp;
  }
  if (exp < kMaxExp) {
    out.v = Make(sign, exp, sig);
    return out;
  }
  out.flags |= kOE | kPE;
  out.up = rc == kToNearest || rc == (sign ? kDown : kUp);
  out.v = out.up ? Inf(sign) : Make(sign, kMaxExp - 1, ~uint64_t{0} << (64 - prec));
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

// The exact sum of two normal numbers in 128 bits, with the lowest one standing for all below.
struct WideSum {
  WideSum(V a, V b) {
    const uint32_t ea = a.se & kMaxExp, eb = b.se & kMaxExp;
    const bool swap = eb > ea || (eb == ea && b.sig > a.sig);
    sign = (swap ? b.se : a.se) & kSignBit;
    // The highest bit stays free for a carry.
    const U128 x = Wide(swap ? b.sig : a.sig, 0) >> 1;
    U128 y = Wide(swap ? a.sig : b.sig, 0) >> 1;
    const uint32_t d = swap ? eb - ea : ea - eb;
    y = d < 64 ? y >> d : ShiftRightJam(y, d);  // Up to 63 places no bit is lost.
    sig = ((a.se ^ b.se) & kSignBit) == 0 ? x + y : x - y;
    if (sig == 0) return;
    const uint64_t high = static_cast<uint64_t>(sig >> 64);
    const int lz =
        high != 0 ? __builtin_clzll(high) : 64 + __builtin_clzll(static_cast<uint64_t>(sig));
    sig <<= lz;
    exp = static_cast<int32_t>(swap ? eb : ea) + 1 - lz;
  }

  U128 sig;
  int32_t exp = 0;
  bool sign;
};

RV Round(uint32_t cw, bool sign, int32_t exp, U128 exact) {
  const uint64_t hi = static_cast<uint64_t>(exact >> 64), lo = static_cast<uint64_t>(exact);
  // What most programs ask for that want more than doubles.
  if ((cw & 0xF00) == 0x300 && exp > 0 && exp < kMaxExp - 1) {
    const bool up = lo > kJ - (hi & 1);
    const bool carry = up && hi == ~uint64_t{0};
    const F80 v = Make(sign, exp + carry, carry ? kJ : hi + up);
    return Pack({v, static_cast<uint16_t>(lo != 0 ? kPE : 0), up});
  }
  return Pack(FromRounded(RoundPack(sign, exp, hi, lo, PrecBits(cw), RcOf(cw)), 0));
}

// Two normal numbers or zeros, whatever their width. Declines all else and a zero divisor.
template <FOp kOp>
bool ArithOrdinary(uint32_t cw, V a, V b, RV* out) {
  using namespace run::internal;
  const int rc = RcOf(cw);
  if (!IsNormal(a) || !IsNormal(b)) {
    const bool za = IsZero(a), zb = IsZero(b);
    if ((!za && !IsNormal(a)) || (!zb && !IsNormal(b))) return false;
    if (!run::ZeroOp(kOp, rc, a, b, za, zb, out)) return false;
    // What remains of a sum with one zero may be too wide for the precision.
    const F80 v = ToF80(Val(*out));
    if (v.sig != 0) *out = Round(cw, SignOf(v), BiasedExp(v), Wide(v.sig, 0));
    return true;
  }
  const int32_t ea = a.se & kMaxExp, eb = b.se & kMaxExp;
  const bool sign = ((a.se ^ b.se) & kSignBit) != 0;
  if constexpr (kOp == FOp::Mul) {
    const U128 p = static_cast<U128>(a.sig) * b.sig;
    const int shift = p >> 127 ? 0 : 1;
    *out = Round(cw, sign, ea + eb - 0x3FFE - shift, p << shift);
  } else if constexpr (kOp == FOp::Div) {
    const bool less = a.sig < b.sig;
    uint64_t rem;
    const uint64_t q = Divide(less ? a.sig : a.sig >> 1, less ? 0 : a.sig << 63, b.sig, &rem);
    // No quotient of 64-bit numbers ends in exactly one half, so more or less is all that counts.
    const uint64_t below = rem == 0 ? 0 : rem > b.sig - rem ? ~uint64_t{0} : 1;
    *out = Round(cw, sign, ea - eb + 0x3FFF - less, Wide(q, below));
  } else {
    if (kOp == FOp::Sub) b.se ^= kSignBit;
    const WideSum sum(a, b);
    *out = sum.sig == 0 ? CancelledZero(rc) : Round(cw, sum.sign, sum.exp, sum.sig);
  }
  return true;
}

template <FOp kOp>
[[gnu::noinline]] RV ArithAny(uint32_t cw, V a, V b) {
  RV out;
  if (!g_softfloat_only && ArithOrdinary<kOp>(cw, a, b, &out)) return out;
  return Pack(ArithSpecial(cw, kOp, ToF80(a), ToF80(b), false));
}

template <FOp kOp>
[[gnu::noinline, gnu::flatten]] RV Arith(uint32_t cw, V a, V b) {
  using namespace run::internal;
  const bool fits = ((a.sig | b.sig) & ~uint64_t{0} >> 53) == 0 && IsNormal(a) && IsNormal(b);
  if (fits && !g_softfloat_only) {
    // Guests nearly always round to nearest, at the precision of a float or a double.
    RV out;
    const uint32_t control = cw & 0xF00;
    if (control == 0x200 && FastNormal<53>(kOp, kToNearest, a, b, &out)) return out;
    if (control == 0x000 && FastNormal<24>(kOp, kToNearest, a, b, &out)) return out;
  }
  return ArithAny<kOp>(cw, a, b);
}

// A memory operand that is neither normal nor a zero. A denormal looks normal once it is widened,
// but has kDE to report.
[[gnu::cold]] RV ArithMemory(uint32_t cw, Op op, V st0, F80 m, bool denormal) {
  if (!denormal) return run::Arith(cw, op, st0, run::ToV(m));
  if (op > Op::DivR) return {};
  constexpr FOp kOps[] = {FOp::Add, FOp::Mul, FOp::Sub, FOp::Sub, FOp::Div, FOp::Div};
  const bool reversed = op == Op::SubR || op == Op::DivR;
  const F80 v = ToF80(st0);
  return Pack(
      ArithSpecial(cw, kOps[static_cast<int>(op)], reversed ? m : v, reversed ? v : m, true));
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
  V m;
  if (WidenF32(bits, &m)) return Arith(cw, op, st0, m);
  bool denormal;
  const F80 widened = FromF32(bits, denormal);
  return ArithMemory(cw, op, st0, widened, denormal);
}

RV ArithF64(uint32_t cw, Op op, V st0, uint64_t bits) {
  V m;
  if (WidenF64(bits, &m)) return Arith(cw, op, st0, m);
  bool denormal;
  const F80 widened = FromF64(bits, denormal);
  return ArithMemory(cw, op, st0, widened, denormal);
}

RV ArithI16(uint32_t cw, Op op, V st0, int16_t n) {
  return Arith(cw, op, st0, FromInt(n));
}

RV ArithI32(uint32_t cw, Op op, V st0, int32_t n) {
  return Arith(cw, op, st0, FromInt(n));
}

RV Sqrt(uint32_t cw, V v) {
  return Pack(SqrtOf(cw, ToF80(v)));
}

}  // namespace run
}  // namespace recomp::x87
