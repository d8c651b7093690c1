// Arithmetic on significands in plain integers, small enough to be expanded inline. Both the
// exact unit and translated code try it before anything slower. A fast operation either gives
// the unit's exact result (value, flags, C1) or declines and leaves `out` alone.
#pragma once

#include <cstdint>

#include "runtime/x87/state.h"
#include "runtime/x87/value.h"

namespace recomp::x87::run {

// A stack value held in two host registers: the fields of an F80, `se` with zeros above.
struct V {
  uint64_t sig;
  uint64_t se;
};

// The result of an operation: sign and exponent in bits 0-15 of `meta`, the exceptions that it
// raises in bits 16-31, the new C1 in bit 32.
struct RV {
  uint64_t sig;
  uint64_t meta;
};

// The operation once the operands are in order. Not numbered like Op.
enum class FOp : uint32_t { Add = 0, Sub = 1, Mul = 2, Div = 3 };

constexpr bool IsReversed(Op op) {
  return op == Op::SubR || op == Op::DivR;
}

constexpr V ToV(F80 f) {
  return {f.sig, f.se};
}
constexpr F80 ToF80(V v) {
  return {v.sig, static_cast<uint16_t>(v.se)};
}
constexpr V Val(RV r) {
  return {r.sig, r.meta & 0xFFFF};
}
constexpr uint32_t Flags(RV r) {
  return r.meta >> 16 & 0xFFFF;
}
constexpr bool Up(RV r) {
  return r.meta >> 32 & 1;
}

// `rc` is the rounding control, bits 10-11 of the control word.
// Operands of at most 24 significant bits, rounded to 24 bits.
bool Fast24(FOp op, int rc, V a, V b, RV* out);
// Operands of at most 53 significant bits, rounded to kPrec (24 or 53) bits.
template <int kPrec>
bool FastWide(FOp op, int rc, V a, V b, RV* out);
// Operands of which one or both are zeros, as za and zb say. The other is passed through.
bool ZeroOp(FOp op, int rc, V a, V b, bool za, bool zb, RV* out);
// What guests nearly always ask for: the precision of floats or doubles, rounded to nearest.
[[gnu::always_inline]] inline bool FastToNearest(uint32_t cw, FOp op, V a, V b, RV* out);

namespace internal {

constexpr bool IsZero(V v) {
  return v.sig == 0 && (v.se & kMaxExp) == 0;
}
// The addition carries exponent 0x7FFF out of the tested bits and lifts 0 to 1, just below them.
constexpr bool IsNormal(V v) {
  return (v.sig & kJ) != 0 && ((v.se + 1) & 0x7FFE) != 0;
}

constexpr bool IsNormalOrZero(V v) {
  return IsNormal(v) || IsZero(v);
}

// An exact zero from operands that are not both zeros of one sign.
constexpr RV CancelledZero(int rc) {
  return {0, rc == kDown ? kSignBit : 0};
}

// What to add to a significand so that clearing the bits of `below` then rounds it. `odd` is the
// lowest bit that stays.
template <class U>
constexpr U RoundingIncrement(int rc, bool sign, U below, U odd) {
  if (rc == kToNearest) return (below >> 1) + odd;
  return rc == (sign ? kDown : kUp) ? below : 0;
}

// hi:lo / d for hi < d. The compiler would call a library function that divides twice.
inline uint64_t Divide(uint64_t hi, uint64_t lo, uint64_t d, uint64_t* rem) {
  uint64_t q;
  __asm__("divq %4" : "=a"(q), "=d"(*rem) : "0"(lo), "1"(hi), "r"(d) : "cc");
  return q;
}

// An exact result before rounding: the significand with its top bit set. In 64 bits the lowest one
// tells whether anything lies below; up to 53 bits of precision rounding needs no more.
template <class U>
struct Unrounded {
  U sig;
  uint32_t exp;
  uint32_t sign;  // 0 or 0x8000
};

template <class U>
inline Unrounded<U> Product(V a, V b) {
  const U128 p = static_cast<U128>(a.sig) * b.sig;
  const uint64_t hi = static_cast<uint64_t>(p >> 64), lo = static_cast<uint64_t>(p);
  const uint32_t shift = hi >> 63 ^ 1;
  const uint32_t exp = (a.se & kMaxExp) + (b.se & kMaxExp) - 0x3FFE - shift;
  const uint32_t sign = static_cast<uint32_t>(a.se ^ b.se) & kSignBit;
  if constexpr (sizeof(U) == 8) return {hi << shift | (lo != 0), exp, sign};
  return {static_cast<U>(p << shift), exp, sign};
}

template <class U>
inline Unrounded<U> Quotient(V a, V b) {
  const uint32_t less = a.sig < b.sig;
  uint64_t rem;
  const uint64_t q = Divide(a.sig >> (1 - less), less ? 0 : a.sig << 63, b.sig, &rem);
  const uint32_t exp = (a.se & kMaxExp) - (b.se & kMaxExp) + 0x3FFF - less;
  const uint32_t sign = static_cast<uint32_t>(a.se ^ b.se) & kSignBit;
  if constexpr (sizeof(U) == 8) return {q | (rem != 0), exp, sign};
  // No quotient of 64-bit numbers ends in exactly one half, so more or less is all that counts.
  const uint64_t below = rem == 0 ? 0 : rem > b.sig - rem ? ~uint64_t{0} : 1;
  return {static_cast<U>(Wide(q, below)), exp, sign};
}

// Whether the exponents differ by at most `reach`.
constexpr bool AreClose(V a, V b, uint32_t reach) {
  return (a.se & kMaxExp) - (b.se & kMaxExp) + reach <= 2 * reach;
}

// Sets the lowest bit if a one is shifted out.
constexpr U128 ShiftRightJam128(U128 v, uint32_t n) {
  const U128 shifted = n < 128 ? v >> n : 0;
  return shifted | (n < 128 ? shifted << n != v : v != 0);
}

// sig / 2^(1 + n), with the upper bit free for a carry.
template <class U>
inline U Halve(uint64_t sig, uint32_t n) {
  if (n > 63) [[unlikely]] {
    return sizeof(U) == 8 ? 1 : static_cast<U>(ShiftRightJam128(Wide(sig, 0), n + 1));
  }
  const uint64_t hi = sig >> 1 >> n, lo = sig << (63 - n);
  if constexpr (sizeof(U) == 8) return hi | (lo != 0);
  return static_cast<U>(Wide(hi, lo));
}

// a + b. A zero `sig` is an exact zero. Written without branches where a
// program's data would decide them: signs and magnitudes come in any order.
template <class U>
inline Unrounded<U> Sum(V a, V b) {
  const uint64_t ea = a.se & kMaxExp, eb = b.se & kMaxExp;
  const bool less = (static_cast<U128>(ea) << 64 | a.sig) < (static_cast<U128>(eb) << 64 | b.sig);
  const uint64_t swap = -uint64_t{less};
  const uint64_t sigs = (a.sig ^ b.sig) & swap, ses = (a.se ^ b.se) & swap;
  const uint64_t se = a.se ^ ses;  // of the larger
  const uint32_t d = ((ea - eb) ^ swap) - swap;
  const U x = Halve<U>(a.sig ^ sigs, 0), y = Halve<U>(b.sig ^ sigs, d);
  const U negate = -static_cast<U>((a.se ^ b.se) >> 15 & 1);
  const U sum = x + ((y ^ negate) - negate);
  if (sum == 0) return {};
  const int lz = Clz(sum);
  return {sum << lz, static_cast<uint32_t>((se & kMaxExp) + 1 - lz),
          static_cast<uint32_t>(se & kSignBit)};
}

template <class U>
inline bool RoundTo(const Unrounded<U>& x, int prec, int rc, RV* out) {
  constexpr int kBits = 8 * sizeof(U);
  const U below = ~U{0} >> prec;
  const U odd = x.sig >> (kBits - prec) & 1;
  const U sig = (x.sig + RoundingIncrement(rc, x.sign != 0, below, odd)) & ~below;
  const uint32_t exp = x.exp + (sig == 0);
  if (exp - 1 >= kMaxExp - 1) return false;
  const uint64_t inexact = (x.sig & below) != 0;
  const uint64_t up = static_cast<uint64_t>((sig ^ x.sig) >> (kBits - prec)) & 1;
  *out = {static_cast<uint64_t>(sig >> (kBits - 64)) | kJ,
          x.sign | exp | inexact * kPE << 16 | up << 32};
  return true;
}

// Of two normal numbers. In 64 bits they have at most 53 significant ones.
template <class U>
inline Unrounded<U> Exactly(FOp op, V a, V b) {
  if (op == FOp::Mul) return Product<U>(a, b);
  if (op == FOp::Div) return Quotient<U>(a, b);
  if (op == FOp::Sub) b.se ^= kSignBit;
  return Sum<U>(a, b);
}

// Declines a sum of numbers whose exponents differ by more than `reach`, and a zero beside a number
// that needs rounding.
template <class U>
inline bool Fast(FOp op, int prec, uint32_t reach, int rc, V a, V b, RV* out) {
  if (IsNormal(a) && IsNormal(b)) {
    const bool sum = op == FOp::Add || op == FOp::Sub;
    if (sum && !AreClose(a, b, reach)) return false;
    const Unrounded<U> exact = Exactly<U>(op, a, b);
    if (!sum || exact.sig != 0) return RoundTo(exact, prec, rc, out);
    *out = CancelledZero(rc);
    return true;
  }
  if (!IsNormalOrZero(a) || !IsNormalOrZero(b)) return false;
  const uint64_t below = prec == 64 ? 0 : ~uint64_t{0} >> prec;
  return ((a.sig | b.sig) & below) == 0 && ZeroOp(op, rc, a, b, IsZero(a), IsZero(b), out);
}

// Whether both have at most kBits significant bits.
template <int kBits>
constexpr bool Fit(V a, V b) {
  return ((a.sig | b.sig) & ~uint64_t{0} >> kBits) == 0;
}

}  // namespace internal

inline bool Fast24(FOp op, int rc, V a, V b, RV* out) {
  return internal::Fit<24>(a, b) && internal::Fast<uint64_t>(op, 24, 39, rc, a, b, out);
}

template <int kPrec>
inline bool FastWide(FOp op, int rc, V a, V b, RV* out) {
  static_assert(kPrec == 24 || kPrec == 53);
  return internal::Fit<53>(a, b) && internal::Fast<uint64_t>(op, kPrec, 64, rc, a, b, out);
}

inline bool FastToNearest(uint32_t cw, FOp op, V a, V b, RV* out) {
  const uint32_t control = cw & 0xF00;
  if (control == 0x000) return FastWide<24>(op, kToNearest, a, b, out);
  return control == 0x200 && FastWide<53>(op, kToNearest, a, b, out);
}

inline bool ZeroOp(FOp op, int rc, V a, V b, bool za, bool zb, RV* out) {
  const uint64_t sa = a.se & kSignBit, sb = b.se & kSignBit;
  if (op == FOp::Mul || op == FOp::Div) {
    if (op == FOp::Div && zb) return false;
    *out = {0, sa ^ sb};
    return true;
  }
  const uint64_t flip = op == FOp::Sub ? kSignBit : 0;
  if (za && zb) {
    *out = sa == (sb ^ flip) ? RV{0, sa} : internal::CancelledZero(rc);
  } else {
    *out = za ? RV{b.sig, (b.se ^ flip) & 0xFFFF} : RV{a.sig, a.se & 0xFFFF};
  }
  return true;
}

}  // namespace recomp::x87::run
