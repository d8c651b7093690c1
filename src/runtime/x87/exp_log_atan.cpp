// F2XM1, FYL2X, FYL2XP1 and FPATAN.

#include <algorithm>
#include <optional>

#include "runtime/x87/arith.h"
#include "runtime/x87/convert.h"
#include "runtime/x87/quad.h"
#include "runtime/x87/stack.h"
#include "runtime/x87/state.h"
#include "runtime/x87/tables.h"

namespace recomp::x87 {
namespace {

// Below 2^-120 the first term of a series is as exact as a Q can be.
constexpr int kTiny = -120;

constexpr auto kExpCoef = Reciprocals<13>(2, 1, true);
constexpr auto kAtanCoef = Reciprocals<12>(3, 2, false);

Result Exp2m1Of(F80 x, int rc) {
  if (const auto nan = NaNAnswer(x)) return *nan;
  constexpr F80 kMinusOne = Make(true, kBias, kJ);
  const bool sign = SignOf(x);
  if (IsZero(x)) return {x, 0, false};
  if (IsInf(x)) return {sign ? kMinusOne : x, 0, false};
  const Norm n = Normalize(x);
  const int exp = n.exp - kBias;
  if (exp >= 0) {
    // An operand above 1 is out of range and stays as it is.
    return {SameBits(x, kMinusOne) ? Make(true, kBias - 1, kJ) : x, kPE, false};
  }

  QBegin();
  const Q sig = NegateIf(sign, QFromSig(n.sig));
  if (exp < kTiny) {
    return Transcendental(RoundQ(Odd([&] { return sig * kLn2; }), exp, rc), DenormalFlag(x, x));
  }
  // 2^x is 2^(j/32) e^v, and e^v is 1 + v + tail.
  const Q whole = QScale(sig, exp);
  const int j = NearestInt(QScale(whole, 5));
  const Q v = (whole - QScale(QInt(j), -5)) * kLn2;
  const Q tail = v * v * Poly(kExpCoef, v);
  if (j == 0) return Transcendental(RoundQ(Odd([&] { return v + tail; }), 0, rc), 0);
  const Q power = QScale(kExp2Table[j & 31], j >> 5);
  const Q head = power - kQOne, rest = power * (v + tail);
  return Transcendental(RoundQ(Odd([&] { return head + rest; }), 0, rc), 0);
}

// The arctangent of u less u, where z is -u^2; the hyperbolic one with u^2.
Q AtanTail(Q u, Q z) {
  return Poly(kAtanCoef, z) * z * u;
}
Q Atanh(Q u) {
  return u + AtanTail(u, u * u);
}

// The logarithm of w * 2^scale to base 2.
Q Log2Core(Q w, int scale) {
  constexpr int kLnFirst = 45, kLnLast = 90;  // of kLnTable
  scale += UnbiasedExp(w);
  Q m = QScale(w, -UnbiasedExp(w));
  int k = NearestInt(QScale(m, 6));
  if (k > kLnLast) {
    // From the square root of 2 on: the logarithm of m must not cancel out with the scale.
    m = QScale(m, -1);
    ++scale;
    k = NearestInt(QScale(m, 6));
  }
  const Q c = QScale(QInt(k), -6);
  const Q atanh = Atanh((m - c) / (m + c));
  const Q log = (QScale(atanh, 1) + kLnTable[k - kLnFirst]) * kLog2E;
  return Odd([&] { return log + QInt(scale); });
}

// y times a logarithm, if one of them is a zero or an infinity.
std::optional<Result> SpecialProduct(F80 y, F80 log, uint16_t flags) {
  const bool sign = SignOf(y) != SignOf(log);
  if (IsInf(y) || IsInf(log)) {
    if (IsZero(y) || IsZero(log)) return kInvalid;
    return Result{Inf(sign), flags, false};
  }
  if (IsZero(y) || IsZero(log)) return Result{Zero(sign), flags, false};
  return {};
}

// y * log * 2^scale.
Result Product(F80 y, Q log, int scale, uint16_t denormal, int rc) {
  const Norm n = Normalize(y);
  const Q sig = NegateIf(SignOf(y), QFromSig(n.sig));
  const Q product = Odd([&] { return sig * log; });
  return Transcendental(RoundQ(product, n.exp - kBias + scale, rc), denormal);
}

Result LogOf(F80 x, F80 y, int rc) {
  if (const auto nan = NaNAnswer(x, y)) return *nan;
  if (SignOf(x) && !IsZero(x)) return kInvalid;
  const uint16_t denormal = DenormalFlag(x, y);
  if (IsZero(x)) return SpecialProduct(y, Inf(true), IsInf(y) ? 0 : kZE).value();
  const int order = CompareValues(x, kOne);
  const F80 log = IsInf(x) ? x : order == 0 ? Zero(false) : Make(order < 0, kBias, kJ);
  if (const auto special = SpecialProduct(y, log, denormal)) return *special;

  QBegin();
  const Norm n = Normalize(x);
  return Product(y, Log2Core(QFromSig(n.sig), n.exp - kBias), 0, denormal, rc);
}

Result Log1pOf(F80 x, F80 y, int rc) {
  if (const auto nan = NaNAnswer(x, y)) return *nan;
  const uint16_t denormal = DenormalFlag(x, y);
  if (IsInf(x) && SignOf(x)) return kInvalid;
  // The logarithm of 1 + x is a zero or an infinity when x is, and has its sign.
  if (const auto special = SpecialProduct(y, x, denormal)) return *special;
  const Norm n = Normalize(x);
  const int exp = n.exp - kBias;
  if (SignOf(x) && exp >= 0) return {x, static_cast<uint16_t>(kPE | denormal), false};

  QBegin();
  const Q sig = NegateIf(SignOf(x), QFromSig(n.sig));
  if (exp < kTiny) return Product(y, sig * kLog2E, exp, denormal, rc);
  const Q whole = QScale(sig, exp);
  // The sum 1 + x would lose the last bits of a small x. Beside a large power of 2 the 1 must leave
  // a trace, which takes rounding to odd.
  const Q log = exp < -6 ? QScale(Atanh(whole / (whole + QInt(2))) * kLog2E, 1)
                         : Log2Core(Odd([&] { return whole + kQOne; }), 0);
  return Product(y, log, 0, denormal, rc);
}

// The arctangent of a, from above 0 to 1, as a sum of which the tail is far smaller.
void AtanParts(Q a, Q* head, Q* tail) {
  const int k = NearestInt(QScale(a, 4));
  const Q c = QScale(QInt(k), -4);
  const Q u = k == 0 ? a : (a - c) / (kQOne + a * c);
  const Q rest = AtanTail(u, -(u * u));
  *head = k == 0 ? u : kAtanTable[k];
  *tail = k == 0 ? rest : u + rest;
}

// The angle of a point on an axis or at infinity.
std::optional<Rounded> SpecialAngle(F80 x, F80 y, int rc) {
  const bool left = SignOf(x), below = SignOf(y);
  if (IsZero(y) || (IsInf(x) && !IsInf(y))) {
    return left ? PiConst(below, kWholePi, rc) : Rounded{.v = Zero(below)};
  }
  if (IsInf(x)) return PiConst(below, left ? kThreeQuarterPi : kQuarterPi, rc);
  if (IsInf(y) || IsZero(x)) return PiConst(below, kHalfPi, rc);
  return {};
}

Result AtanOf(F80 x, F80 y, int rc) {
  if (const auto nan = NaNAnswer(x, y)) return *nan;
  const uint16_t denormal = DenormalFlag(x, y);
  if (const auto special = SpecialAngle(x, y, rc)) return FromRounded(*special, denormal);

  QBegin();
  const bool left = SignOf(x), below = SignOf(y);
  const Norm nx = Normalize(x), ny = Normalize(y);
  const bool steep = ny.exp != nx.exp ? ny.exp > nx.exp : ny.sig > nx.sig;
  const Norm &less = steep ? nx : ny, &more = steep ? ny : nx;
  const int scale = less.exp - more.exp;
  const Q ratio = Odd([&] { return QFromSig(less.sig) / QFromSig(more.sig); });
  if (scale < -60 && !steep && !left) {
    // The angle is smaller than the ratio, but by less than the last bit of a Q.
    const Q angle = Odd([&] { return ratio - QScale(kQOne, -200); });
    return Transcendental(RoundQ(NegateIf(below, angle), scale, rc), denormal);
  }
  // Beside pi any smaller ratio makes no difference.
  Q head, tail;
  AtanParts(QScale(ratio, std::max(scale, -1000)), &head, &tail);
  if (steep || left) {
    // The angle was that from the y axis, or from the negative x axis.
    const bool back = !(steep && left);
    head = QFrom(kPi66, steep ? -65 : -64) + NegateIf(back, head);
    tail = NegateIf(back, tail);
  }
  const Q angle = Odd([&] { return head + tail; });
  return Transcendental(RoundQ(NegateIf(below, angle), 0, rc), denormal);
}

// What the instructions of two operands have in common: ST(1) gets the result and ST(0) goes.
void ReplaceBoth(State& s, Result (*function)(F80, F80, int)) {
  if (CheckOperands(s, 1, 1)) Commit(s, 1, function(Get(s, 0), Get(s, 1), RcOf(s.cw)));
  Pop(s);
}

}  // namespace

void F2xm1(State& s) {
  if (CheckOperands(s, 0, 0)) Commit(s, 0, Exp2m1Of(Get(s, 0), RcOf(s.cw)));
}
void Yl2x(State& s) {
  ReplaceBoth(s, LogOf);
}
void Yl2xp1(State& s) {
  ReplaceBoth(s, Log1pOf);
}
void Patan(State& s) {
  ReplaceBoth(s, AtanOf);
}

}  // namespace recomp::x87
