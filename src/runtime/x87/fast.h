#pragma once

#include <cstdint>

#include "runtime/x87/state.h"
#include "runtime/x87/value.h"

// Arithmetic on significands in plain integers, small enough to be expanded inline. Both the
// exact unit and translated code try it before anything slower. A fast operation either gives
// the unit's exact result (value, flags, C1) or declines and leaves `out` alone.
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

// An exact result before rounding: sign (0 or 0x8000), biased exponent, which may lie outside the
// format, and 128 significand bits with the top one set. What lies below them is only known to
// be there: it sets the lowest bit.
struct Unrounded {
  uint64_t hi;
  uint64_t lo;
  int32_t exp;
  uint32_t sign;
};

// Operands are normal numbers here: integer bit set, exponent 1 to 0x7FFE.
Unrounded Product(V a, V b);
Unrounded Quotient(V a, V b);

// Rounds to kPrec bits. Declines when the result leaves the normal range.
template <int kPrec>
bool RoundTo(const Unrounded& x, int rc, RV* out);

// The fast operations. `rc` is the rounding control, bits 10-11 of the control word.
// ZeroOp answers when a or b is a zero, as za and zb say, and passes the other operand through.
bool ZeroOp(FOp op, int rc, V a, V b, bool za, bool zb, RV* out);
// Operands of at most 24 significant bits, rounded to 24 bits.
bool Fast24(FOp op, int rc, V a, V b, RV* out);
// Operands of at most 53 significant bits, rounded to kPrec (24 or 53) bits.
template <int kPrec>
bool FastWide(FOp op, int rc, V a, V b, RV* out);

namespace internal {

inline constexpr uint64_t kLow40 = (uint64_t{1} << 40) - 1;
inline constexpr uint64_t kLow11 = (uint64_t{1} << 11) - 1;

constexpr bool IsZero(V v) {
  return v.sig == 0 && (v.se & kMaxExp) == 0;
}
// The addition carries exponent 0x7FFF out of the tested bits and lifts 0 to 1, just below them.
constexpr bool IsNormal(V v) {
  return (v.sig & kJ) != 0 && ((v.se + 1) & 0x7FFE) != 0;
}

// An exact zero from operands that are not both zeros of one sign.
constexpr RV CancelledZero(int rc) {
  return {0, rc == kDown ? kSignBit : 0};
}

// What the dropped bits must exceed for the kept ones to be incremented; half is 2^63.
constexpr uint64_t RoundingBound(int rc, uint32_t sign, uint64_t keep) {
  if (rc == kToNearest) return kJ - (keep & 1);
  const bool away = sign ? rc == kDown : rc == kUp;
  return away ? 0 : ~uint64_t{0};
}

// hi:lo / d for hi < d. The compiler would call a library function that divides twice.
inline uint64_t Divide(uint64_t hi, uint64_t lo, uint64_t d, uint64_t* rem) {
#if defined(__x86_64__)
  uint64_t q;
  __asm__("divq %4" : "=a"(q), "=d"(*rem) : "0"(lo), "1"(hi), "r"(d) : "cc");
  return q;
#else
  const unsigned __int128 n = static_cast<unsigned __int128>(hi) << 64 | lo;
  *rem = static_cast<uint64_t>(n % d);
  return static_cast<uint64_t>(n / d);
#endif
}

// Sums of at most 53-bit operands fit 64 bits: bits that the shift loses are jammed into the
// lowest one, far enough below the 53rd that rounding still sees less than, exactly or more than
// one half. False when the sum is an exact zero.
inline bool Sum53(V a, V b, uint32_t sign_b, Unrounded* out) {
  const uint32_t ea = a.se & kMaxExp, eb = b.se & kMaxExp;
  const bool swap = eb > ea || (eb == ea && b.sig > a.sig);
  const uint64_t x = (swap ? b.sig : a.sig) >> 1;
  const uint64_t y = (swap ? a.sig : b.sig) >> 1;
  const uint32_t sign_a = a.se & kSignBit;
  const int32_t exp = swap ? eb : ea;
  const uint32_t d = swap ? eb - ea : ea - eb;
  const uint32_t shift = d < 63 ? d : 63;  // y has 63 bits
  const uint64_t ys = y >> shift | ((y >> shift << shift) != y);
  const uint64_t sum = sign_a == sign_b ? x + ys : x - ys;
  if (sum == 0) return false;
  const int lz = __builtin_clzll(sum);
  *out = {sum << lz, 0, exp + 1 - lz, swap ? sign_b : sign_a};
  return true;
}

}  // namespace internal

inline Unrounded Product(V a, V b) {
  using namespace internal;
  const unsigned __int128 p = static_cast<unsigned __int128>(a.sig) * b.sig;
  const uint64_t hi = static_cast<uint64_t>(p >> 64), lo = static_cast<uint64_t>(p);
  const int32_t exp = static_cast<int32_t>((a.se & kMaxExp) + (b.se & kMaxExp)) - 0x3FFE;
  const uint32_t sign = (a.se ^ b.se) & kSignBit;
  if (hi & kJ) return {hi, lo, exp, sign};
  return {hi << 1 | lo >> 63, lo << 1, exp - 1, sign};
}

inline Unrounded Quotient(V a, V b) {
  using namespace internal;
  const bool less = a.sig < b.sig;
  uint64_t rem;
  const uint64_t q = Divide(less ? a.sig : a.sig >> 1, less ? 0 : a.sig << 63, b.sig, &rem);
  // A quotient of two 64-bit numbers never ends in exactly one half.
  const uint64_t lo = rem == 0 ? 0 : rem > b.sig - rem ? ~uint64_t{0} : 1;
  const int32_t exp = static_cast<int32_t>(a.se & kMaxExp) - static_cast<int32_t>(b.se & kMaxExp);
  return {q, lo, exp + 0x3FFF - less, static_cast<uint32_t>((a.se ^ b.se) & kSignBit)};
}

template <int kPrec>
inline bool RoundTo(const Unrounded& x, int rc, RV* out) {
  using namespace internal;
  constexpr int kDrop = 64 - kPrec;
  uint64_t keep = x.hi, rest = x.lo;
  if constexpr (kDrop != 0) {
    keep = x.hi >> kDrop;
    rest = x.hi << kPrec | (x.lo != 0);
  }
  const bool inc = rest > RoundingBound(rc, x.sign, keep);
  uint64_t sig = (keep + inc) << kDrop;
  int32_t exp = x.exp;
  if (sig == 0) {  // carried out of the top
    sig = kJ;
    exp += 1;
  }
  // A tiny value that rounds up to the smallest normal is the general rounding's business.
  if (x.exp <= 0 || exp >= static_cast<int32_t>(kMaxExp)) return false;
  const uint64_t inexact = rest != 0;
  *out = {sig, x.sign | static_cast<uint32_t>(exp) | inexact * kPE << 16 | uint64_t{inc} << 32};
  return true;
}

inline bool ZeroOp(FOp op, int rc, V a, V b, bool za, bool zb, RV* out) {
  using namespace internal;
  const uint64_t sa = a.se & kSignBit, sb = b.se & kSignBit;
  if (op == FOp::Mul || op == FOp::Div) {
    if (op == FOp::Div && zb) return false;
    *out = {0, sa ^ sb};
    return true;
  }
  const uint64_t flip = op == FOp::Sub ? kSignBit : 0;
  if (za && zb) {
    *out = sa == (sb ^ flip) ? RV{0, sa} : CancelledZero(rc);
  } else {
    *out = za ? RV{b.sig, (b.se ^ flip) & 0xFFFF} : RV{a.sig, a.se & 0xFFFF};
  }
  return true;
}

inline bool Fast24(FOp op, int rc, V a, V b, RV* out) {
  using namespace internal;
  if ((a.sig | b.sig) & kLow40) return false;
  if (!IsNormal(a) || !IsNormal(b)) {
    const bool za = IsZero(a), zb = IsZero(b);
    if ((!za && !IsNormal(a)) || (!zb && !IsNormal(b))) return false;
    return ZeroOp(op, rc, a, b, za, zb, out);
  }
  const int32_t ea = a.se & kMaxExp, eb = b.se & kMaxExp;
  const uint64_t ma = a.sig >> 40, mb = b.sig >> 40;
  uint32_t sign = (a.se ^ b.se) & kSignBit;
  uint64_t v, sticky = 0;
  int32_t exp;
  if (op == FOp::Mul) {
    v = ma * mb;
    exp = ea + eb - 0x3FEE;
  } else if (op == FOp::Div) {
    v = (ma << 40) / mb;
    sticky = (ma << 40) % mb != 0;
    exp = ea - eb + 0x4016;
  } else {
    if ((ea > eb ? ea - eb : eb - ea) > 39) return false;
    Unrounded sum;
    const uint32_t sign_b = (b.se & kSignBit) ^ (op == FOp::Sub ? kSignBit : 0);
    if (!Sum53(a, b, sign_b, &sum)) {
      *out = CancelledZero(rc);
      return true;
    }
    return RoundTo<24>(sum, rc, out);
  }
  const int lz = __builtin_clzll(v);
  return RoundTo<24>({v << lz, sticky, exp - lz, sign}, rc, out);
}

template <int kPrec>
inline bool FastWide(FOp op, int rc, V a, V b, RV* out) {
  using namespace internal;
  static_assert(kPrec == 24 || kPrec == 53);
  if ((a.sig | b.sig) & kLow11) return false;
  if (!IsNormal(a) || !IsNormal(b)) {
    const bool za = IsZero(a), zb = IsZero(b);
    if ((!za && !IsNormal(a)) || (!zb && !IsNormal(b))) return false;
    // ZeroOp does not round the other operand.
    if ((a.sig | b.sig) << kPrec) return false;
    return ZeroOp(op, rc, a, b, za, zb, out);
  }
  if (op == FOp::Mul) return RoundTo<kPrec>(Product(a, b), rc, out);
  if (op == FOp::Div) return RoundTo<kPrec>(Quotient(a, b), rc, out);
  const int32_t d = static_cast<int32_t>(a.se & kMaxExp) - static_cast<int32_t>(b.se & kMaxExp);
  if (d > 64 || d < -64) return false;
  Unrounded sum;
  const uint32_t sign_b = (b.se & kSignBit) ^ (op == FOp::Sub ? kSignBit : 0);
  if (!Sum53(a, b, sign_b, &sum)) {
    *out = CancelledZero(rc);
    return true;
  }
  return RoundTo<kPrec>(sum, rc, out);
}

}  // namespace recomp::x87::run
