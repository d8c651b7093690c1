/*
 * Computes the x87 add, subtract, multiply, divide and square root on 80-bit values, giving the
 * result bits together with the exception flags and whether rounding went up. run::Arith picks the
 * operation and operand order, then tries the quick paths; what they decline goes to FastArith,
 * which forms an exact or sticky 128-bit significand and lets RoundPack round it once. NaNs,
 * infinities, denormals and zero divisors go to ArithSpecial, which settles the fixed answers
 * itself and leaves the rest to SoftFloat. SoftFloat keeps its mode and flags in global state, so
 * SoftResult sets the mode before computing and reads the flags right after.
 */
#include "runtime/x87/arith.h"

#include <cmath>

#include "runtime/x87/convert.h"
#include "runtime/x87/run.h"
#include "runtime/x87/soft.h"

namespace recomp::x87 {

// When set, Arith, ArithAny and Sqrt skip their quick paths, and ordinary numbers are computed by
// SoftFloat alone.
bool g_softfloat_only = false;

namespace {

// v rounded to `prec` leading bits; 0 when that carries out of the top.
U128 RoundTop(U128 v, int prec, int rc, bool sign) {
  // The bits that get dropped. With prec 64 these are the low 64, and `odd` is bit 64, the last
  // one kept, which settles a tie to even.
  const U128 below = ~U128{0} >> prec;
  const U128 odd = v >> (128 - prec) & 1;
  return (v + run::internal::RoundingIncrement(rc, sign, below, odd)) & ~below;
}

}  // namespace

// Takes a significand with its top bit set and a biased exponent that may lie outside the
// encodable range. The lowest bits may be sticky: they need only tell on which side of a tie the
// true value lies.
Rounded RoundPack(bool sign, int32_t exp, U128 exact, int prec, int rc) {
  const bool denormal = exp <= 0;
  Rounded out = {};
  if (denormal) {
    // Tiny is what stays below the normal range when the exponent is unbounded.
    out.tiny = exp < 0 || RoundTop(exact, prec, rc, sign) != 0;
    // Brings the significand to the scale of exponent 1, which denormals share: exp 0 shifts by
    // one, exp -3 by four. The bits shifted out are jammed into the lowest one, so that the result
    // still counts as inexact.
    exact = run::internal::ShiftRightJam128(exact, static_cast<uint32_t>(1 - exp));
    exp = 1;
  }

  const U128 rounded = RoundTop(exact, prec, rc, sign);
  uint64_t sig = static_cast<uint64_t>(rounded >> 64);
  // A tiny result that is exact raises no underflow here; out.tiny still tells of it.
  if (rounded != exact) out.flags = out.tiny ? kPE | kUE : kPE;
  out.up = static_cast<__int128>(rounded - exact) > 0;  // also right when the sum has wrapped
  if (denormal) {
    // Rounding may carry a denormal up into bit 63. It is then the smallest normal number, and
    // that bit serves as its exponent of 1.
    out.v = Make(sign, sig >> 63, sig);
    return out;
  }
  // The carry left the top, as when all ones round up: the significand becomes 1.0 at the next
  // exponent.
  if (sig == 0) {
    sig = kJ;
    ++exp;
  }
  if (exp < kMaxExp) {
    out.v = Make(sign, exp, sig);
    return out;
  }
  out.flags |= kOE | kPE;
  // Overflow gives infinity to nearest or when rounding away from zero, else the largest finite
  // number of this precision. For prec 53 that has the significand 0xFFFFFFFFFFFFF800.
  out.up = rc == kToNearest || rc == (sign ? kDown : kUp);
  out.v = out.up ? Inf(sign) : Make(sign, kMaxExp - 1, ~uint64_t{0} << (64 - prec));
  return out;
}

// Rounds a value that lies a trifle above `sig` when dir is positive, else a trifle below, always
// to 64 bits. Just below a power of two the significand is all ones at the exponent before; a
// plain subtraction from kJ would clear the top bit that RoundPack relies on.
Rounded Nudge(bool sign, int32_t exp, uint64_t sig, int dir, int rc) {
  if (dir > 0) return RoundPack(sign, exp, Wide(sig, 1), 64, rc);
  if (sig == kJ) return RoundPack(sign, exp - 1, ~U128{0}, 64, rc);
  return RoundPack(sign, exp, Wide(sig, 0) - 1, 64, rc);
}

// Multiplies fixed-point numbers with one integer bit and 127 fraction bits, where 1.0 is 2^127,
// and cuts off the rest. The product must stay below 2, or its top bit is lost in the final shift.
U128 MulFix(U128 a, U128 b) {
  const uint64_t a1 = static_cast<uint64_t>(a >> 64), a0 = static_cast<uint64_t>(a);
  const uint64_t b1 = static_cast<uint64_t>(b >> 64), b0 = static_cast<uint64_t>(b);
  const U128 low = static_cast<U128>(a0) * b0;
  const U128 mid1 = static_cast<U128>(a1) * b0 + (low >> 64);
  const U128 mid0 = static_cast<U128>(a0) * b1 + static_cast<uint64_t>(mid1);
  const U128 high = static_cast<U128>(a1) * b1 + (mid1 >> 64) + (mid0 >> 64);
  return high << 1 | (static_cast<uint64_t>(mid0) >> 63);
}

namespace {

// At least one operand must be a NaN. A quiet one wins over a signaling one; two of a kind go by
// the larger significand, and if those are equal, the result is negative only when both are.
F80 PropagateNaN(F80 a, F80 b) {
  if (!IsNaN(b)) return Quiet(a);
  if (!IsNaN(a)) return Quiet(b);
  if (IsSNaN(a) != IsSNaN(b)) return IsSNaN(a) ? b : a;
  if (a.sig != b.sig) return Quiet(a.sig > b.sig ? a : b);
  return Make(SignOf(a) && SignOf(b), kMaxExp, a.sig | kQuiet);
}

}  // namespace

// Empty when neither operand is a NaN or an unsupported encoding, and the caller then goes on. A
// quiet NaN passes without a flag; a signaling one raises kIE.
std::optional<Result> NaNAnswer(F80 a, F80 b) {
  if (IsUnsupported(a) || IsUnsupported(b)) return kInvalid;
  if (!IsNaN(a) && !IsNaN(b)) return {};
  return Result{PropagateNaN(a, b), IsSNaN(a) || IsSNaN(b) ? kIE : uint16_t{0}, false};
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

// One operation of SoftFloat.
template <class Compute>
Result SoftResult(uint32_t cw, uint16_t denormal, Compute compute) {
  const int rc = RcOf(cw);
  SfBegin(SfMode(rc), SfPrecision(cw));
  const F80 v = FromSf(compute());
  // Read before `compute` can run a second time below, which would touch the same global flags.
  // SoftFloat has no flag for denormal operands, so the caller passes that in.
  const uint16_t flags = FromSfFlags(softfloat_exceptionFlags) | denormal;
  const bool up =
      (flags & kPE) && RoundedUp(rc, SignOf(v), [&] { return !SameBits(FromSf(compute()), v); });
  return {v, flags, up};
}

// Everything that is not two normal numbers or zeros.
[[gnu::cold]] Result ArithSpecial(uint32_t cw, FOp op, F80 a, F80 b) {
  if (const auto nan = NaNAnswer(a, b)) return *nan;
  if (IsInvalid(op, a, b)) return kInvalid;
  // Zero over zero was already taken as invalid above. Infinity over zero is no zero divide and
  // goes on to give a plain infinity.
  if (op == FOp::Div && IsZero(b) && !IsInf(a)) {
    return {Inf(SignOf(a) != SignOf(b)), kZE, false};
  }

  const extFloat80_t x = ToSf(a), y = ToSf(b);
  return SoftResult(cw, DenormalFlag(a, b), [&] { return SoftCompute(op, x, y); });
}

// In meta, bits 0 to 15 hold sign and exponent, the flags start at bit 16, and bit 32 tells of
// rounding up. FastArith and ArithMemory rely on these places.
RV Pack(const Result& r) {
  return {r.v.sig, r.v.se | uint64_t{r.flags} << 16 | uint64_t{r.up} << 32};
}

// The root of a positive normal number. The host's unit gives 64 bits of it, and what they leave of
// the number tells how the exact root goes on. No branch depends on the number.
run::internal::Unrounded<U128> Root(V v) {
  static constexpr long double kScale[] = {0x1p64L, 0x1p63L};
  const uint32_t exp = v.se & kMaxExp;
  const uint32_t halve = exp & 1;  // leaves an even power of two, since the bias is odd
  // The significand times 2^64, halved for an odd exponent; the bit that the halving pushes out
  // moves to the top of the low word. For 4.0, with exponent 0x4001, this is 2^126, its root 2^63
  // and the new exponent 0x4000, which makes 2.0.
  const U128 square = Wide(v.sig >> halve, v.sig << 63 & -uint64_t{halve});
  // The host's unit only converts signed numbers quickly.
  const long double sig = static_cast<long double>(static_cast<int64_t>(v.sig)) + 0x1p64L;
  const long double near = std::sqrt(sig * kScale[halve]);
  uint64_t root = kJ + static_cast<uint64_t>(std::llrint(near - 0x1p63L));
  // The host's root may have been rounded up past the exact one. It has to be the floor, or the
  // rest would be negative.
  root -= (root == 0) | (static_cast<U128>(root) * root > square);
  const U128 rest = square - static_cast<U128>(root) * root;
  // The exact root lies more than half a unit above `root` just when the rest exceeds `root`. All
  // ones then stand for more than half, 1 for less than half and 0 for an exact root; a tie cannot
  // occur.
  const uint64_t below = -uint64_t{rest > root} | (rest != 0);
  return {Wide(root, below), (exp + kBias) >> 1, 0};
}

// Any two normal numbers or zeros, but for a division by zero.
RV FastArith(uint32_t cw, FOp op, V a, V b) {
  const int prec = PrecBits(cw), rc = RcOf(cw);
  RV out;
  if (prec == 24 && (run::Fast24(op, rc, a, b, &out) || run::FastWide<24>(op, rc, a, b, &out))) {
    return out;
  }
  if (prec == 53 && run::FastWide<53>(op, rc, a, b, &out)) return out;

  const bool za = run::internal::IsZero(a), zb = run::internal::IsZero(b);
  run::internal::Unrounded<U128> exact;
  if ((za || zb) && run::ZeroOp(op, rc, a, b, za, zb, &out)) {
    // A zero needs no rounding. Any other result is an operand with up to 64 significant bits,
    // which a precision of 24 or 53 still has to round.
    if (out.sig == 0) return out;
    const auto se = static_cast<uint32_t>(out.meta);
    exact = {Wide(out.sig, 0), se & kMaxExp, se & kSignBit};
  } else {
    exact = run::internal::Exactly<U128>(op, a, b);
    // The operands cancelled out. The sign of such a zero depends on the rounding mode: negative
    // when rounding down, else positive.
    if (exact.sig == 0) return run::internal::CancelledZero(rc);
  }
  const auto exp = static_cast<int32_t>(exact.exp);
  return Pack(FromRounded(RoundPack(exact.sign != 0, exp, exact.sig, prec, rc), 0));
}

template <FOp kOp>
[[gnu::noinline]] RV ArithAny(uint32_t cw, V a, V b) {
  using run::internal::IsNormal, run::internal::IsNormalOrZero;
  // A zero divisor is kept from FastArith, since ArithSpecial has the invalid or zero-divide
  // answer for it.
  if (!g_softfloat_only && IsNormalOrZero(a) &&
      (kOp == FOp::Div ? IsNormal(b) : IsNormalOrZero(b))) {
    return FastArith(cw, kOp, a, b);
  }
  return Pack(ArithSpecial(cw, kOp, ToF80(a), ToF80(b)));
}

template <FOp kOp>
[[gnu::noinline, gnu::flatten]] RV Arith(uint32_t cw, V a, V b) {
  if (!g_softfloat_only) {
    RV out;
    if (run::FastToNearest(cw, kOp, a, b, &out)) return out;
    // Precision control at 64 bits and rounding to nearest: a control word of 0x37F passes, 0x27F
    // with its 53 bits does not.
    if ((cw & 0xF00) == 0x300 && run::internal::Fast<U128>(kOp, 64, 63, kToNearest, a, b, &out)) {
      return out;
    }
  }
  return ArithAny<kOp>(cw, a, b);
}

// A memory operand that is neither normal nor a zero. A denormal looks normal once it is widened,
// but has kDE to report, unless the answer is that to a NaN or to a division by zero.
template <class Bits>
[[gnu::cold, gnu::noinline]] RV ArithMemory(uint32_t cw, Op op, V st0, Bits bits) {
  const auto [m, denormal] = sizeof(Bits) == 4 ? FromF32(bits) : FromF64(bits);
  RV r = run::Arith(cw, op, st0, run::ToV(m));
  // A denormal operand is itself a number, so only st0 can bring in a NaN. The zero divide arises
  // when DivR divides by an st0 of zero.
  if (denormal && IsNumber(ToF80(st0)) && (Flags(r) & kZE) == 0) r.meta |= kDE << 16;
  return r;
}

}  // namespace

namespace run {

// The reversed forms swap the operands: with dst 2 and src 6, Div gives 1/3 and DivR gives 3.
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

// Widening is exact, so only the operation itself rounds. Operands that WidenF32 declines take the
// slower way through ArithMemory.
RV ArithF32(uint32_t cw, Op op, V st0, uint32_t bits) {
  V m;
  if (WidenF32(bits, &m)) return Arith(cw, op, st0, m);
  return ArithMemory(cw, op, st0, bits);
}

RV ArithF64(uint32_t cw, Op op, V st0, uint64_t bits) {
  V m;
  if (WidenF64(bits, &m)) return Arith(cw, op, st0, m);
  return ArithMemory(cw, op, st0, bits);
}

// An integer becomes a normal number or a zero, so there is no denormal to report as with
// ArithMemory.
RV ArithI16(uint32_t cw, Op op, V st0, int16_t n) {
  return Arith(cw, op, st0, FromInt(n));
}

RV ArithI32(uint32_t cw, Op op, V st0, int32_t n) {
  return Arith(cw, op, st0, FromInt(n));
}

// Positive normal numbers take the host's root, unless RoundTo declines it. The test for zero must
// precede the one for the sign, since the root of -0 is -0 and not invalid.
RV Sqrt(uint32_t cw, V v) {
  if (RV out; internal::IsNormal(v) && !(v.se & kSignBit) && !g_softfloat_only &&
              internal::RoundTo(Root(v), PrecBits(cw), RcOf(cw), &out)) {
    return out;
  }
  const F80 x = ToF80(v);
  if (const auto nan = NaNAnswer(x)) return Pack(*nan);
  if (x87::IsZero(x)) return Pack({x, 0, false});
  if (SignOf(x)) return Pack(kInvalid);
  if (IsInf(x)) return Pack({x, 0, false});
  return Pack(SoftResult(cw, DenormalFlag(x, x), [x = ToSf(x)] { return extF80_sqrt(x); }));
}

}  // namespace run
}  // namespace recomp::x87
