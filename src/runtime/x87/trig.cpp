// FSIN, FCOS, FSINCOS and FPTAN.

#include <algorithm>
#include <cstdint>
#include <optional>

#include "runtime/x87/arith.h"
#include "runtime/x87/quad.h"
#include "runtime/x87/stack.h"
#include "runtime/x87/state.h"

namespace recomp::x87 {
namespace {

// An angle without its multiples of pi/2: the magnitude of what is left, at most pi/4, its sign,
// and the number of multiples modulo 4.
struct Reduced {
  Q r;
  bool r_neg;
  int n;
};

Reduced ReduceTrig(uint64_t sig, int exp) {
  if (exp < -1) return {QFrom(sig, exp - 63), false, 0};
  // In units of 2^-65, in which the angle is a whole number and kPi66 is pi/2.
  const U128 angle = U128{sig} << (exp + 2);
  U128 n = angle / kPi66;
  U128 r = angle - n * kPi66;
  const bool beyond = r > kPi66 - r;
  if (beyond) {
    r = kPi66 - r;
    ++n;
  }
  return {QFrom(r, -65), beyond, static_cast<int>(n & 3)};
}

constexpr auto kSinCoef = Reciprocals<14>(3, 2, true);
constexpr auto kCosCoef = Reciprocals<14>(2, 2, true);

// sin r - r and cos r - 1, where z is -r^2.
Q SinTail(Q r, Q z) {
  return Poly(kSinCoef, z) * z * r;
}
Q CosTail(Q z) {
  return Poly(kCosCoef, z) * z;
}

constexpr U128 kFixOne = U128{1} << 127;
// The error of fixed point does not shrink with the angle, so small angles are left to Q.
constexpr U128 kLeastFastAngle = kFixOne >> 27;
// Far more than either evaluation errs by: Q by about 2^-112, fixed point by less.
constexpr uint64_t kFastMargin = kFixOne >> 100;

// The sine or cosine of a reduced angle, all in fixed point. Nothing when it lies so near to a
// rounding boundary that the evaluation in Q could end on the other side.
std::optional<Rounded> FastTrig(const Reduced& angle, bool cosine, bool sign, int rc) {
  const U128 r = FixFromQ(angle.r);
  if (r < kLeastFastAngle) return {};
  const U128 z = MulFix(r, r);
  const U128 t = MulFix(z, PolyFix(cosine ? kCosCoef : kSinCoef, true, z));
  const U128 y = cosine ? kFixOne - t : r - MulFix(r, t);

  // The boundaries of all four modes together are the multiples of half the last place.
  const int lz = Clz(y);
  const uint64_t past_boundary = static_cast<uint64_t>(y << lz) % kJ;
  if (std::min(past_boundary, kJ - past_boundary) <= kFastMargin << lz) return {};
  return RoundPack(sign, kBias - lz, y << lz, 64, rc);
}

// The sine of an angle, or with quarter = 1 its cosine.
Rounded SinOf(const Reduced& angle, int quarter, bool negate, int rc) {
  const int n = angle.n + quarter;
  const bool cosine = (n & 1) != 0;
  const bool sign = negate ^ ((n & 2) != 0) ^ (!cosine && angle.r_neg);
  if (!g_softfloat_only) {
    if (const auto fast = FastTrig(angle, cosine, sign, rc)) return *fast;
  }
  const Q z = -(angle.r * angle.r);
  const Q head = cosine ? kQOne : angle.r;
  const Q tail = cosine ? CosTail(z) : SinTail(angle.r, z);
  return RoundQ(NegateIf(sign, Odd([&] { return head + tail; })), 0, rc);
}

// The tangent, as r or 1/r and a far smaller rest: of a small angle it has the bits of the former,
// and the rest decides how they are rounded.
Rounded TanOf(const Reduced& angle, bool negate, int rc) {
  const Q r = angle.r, z = -(r * r);
  const Q sin_tail = SinTail(r, z), cos_tail = CosTail(z);
  const Q excess = sin_tail - r * cos_tail;  // sin r - r cos r
  const bool cotangent = (angle.n & 1) != 0;
  const Q head = cotangent ? Odd([&] { return kQOne / r; }) : r;
  const Q rest = cotangent ? -excess / (r * (r + sin_tail)) : excess / (kQOne + cos_tail);
  const Q tan = Odd([&] { return head + rest; });
  return RoundQ(NegateIf(negate ^ cotangent ^ angle.r_neg, tan), 0, rc);
}

enum class Trig { Sin, Cos, Tan };

// Any operand whose exponent is in the instructions' range.
Result TrigResult(Trig function, F80 x, int rc) {
  if (const auto nan = NaNAnswer(x)) return *nan;
  if (IsInf(x)) return kInvalid;
  if (IsZero(x)) return {function == Trig::Cos ? kOne : x, 0, false};

  const bool sign = SignOf(x);
  const Norm n = Normalize(x);
  if (n.exp < kBias - 33) {
    // x - x^3/6, 1 - x^2/2 and x + x^3/3 lie beside x and 1, with no rounding boundary between.
    const Rounded r = function == Trig::Cos
                          ? Nudge(false, kBias, kJ, -1, rc)
                          : Nudge(sign, n.exp, n.sig, function == Trig::Tan ? 1 : -1, rc);
    return Transcendental(r, DenormalFlag(x, x));
  }
  QBegin();
  const Reduced angle = ReduceTrig(n.sig, n.exp - kBias);
  switch (function) {
    case Trig::Sin:
      return Transcendental(SinOf(angle, 0, sign, rc), 0);
    case Trig::Cos:
      return Transcendental(SinOf(angle, 1, false, rc), 0);
    case Trig::Tan:
      break;
  }
  return Transcendental(TanOf(angle, sign, rc), 0);
}

// The first steps of all four instructions. False when there is nothing left to do.
bool Begin(State& s, bool pushes) {
  s.sw &= ~kC2;
  if (!(pushes ? CheckReplaceAndPush(s) : CheckOperands(s, 0, 0))) return false;
  const F80 x = Get(s, 0);
  if (!IsNormal(x) || BiasedExp(x) < kBias + 63) return true;
  Report(s, kC2, false);  // The angle is too large and still in its place.
  return false;
}

void Replace(State& s, Trig function) {
  if (Begin(s, false)) Commit(s, 0, TrigResult(function, Get(s, 0), RcOf(s.cw)));
}

}  // namespace

void Sin(State& s) {
  Replace(s, Trig::Sin);
}
void Cos(State& s) {
  Replace(s, Trig::Cos);
}

void SinCos(State& s) {
  if (!Begin(s, true)) return;
  const F80 x = Get(s, 0);
  Result sin = TrigResult(Trig::Sin, x, RcOf(s.cw));
  const Result cos = TrigResult(Trig::Cos, x, RcOf(s.cw));
  sin.flags |= cos.flags;
  Commit(s, 0, sin);
  PushRaw(s, cos.v);
}

void Ptan(State& s) {
  if (!Begin(s, true)) return;
  const Result tan = TrigResult(Trig::Tan, Get(s, 0), RcOf(s.cw));
  Commit(s, 0, tan);
  PushRaw(s, IsNaN(tan.v) ? tan.v : kOne);
}

}  // namespace recomp::x87
