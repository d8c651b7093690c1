// Transcendental instructions against results of far higher precision, and their special operands.

#include <gtest/gtest.h>

#include <cmath>
#include <cstdint>
#include <random>

#include "runtime/x87/arith.h"
#include "runtime/x87/state.h"
#include "runtime/x87/value.h"

namespace recomp::x87 {

// For the messages of failed comparisons.
static bool operator==(const F80& a, const F80& b) {
  return SameBits(a, b);
}
static void PrintTo(const F80& v, std::ostream* out) {
  *out << std::hex << v.se << ":" << v.sig;
}

namespace {

// The outcome of an instruction on x in ST(0) and y in ST(1).
struct Outcome {
  F80 st0;
  F80 st1;
  int sw;
};

// Loads y first, so that x ends up in ST(0). The status word is then overwritten with C1 alone, so
// the one returned shows what the instruction raised, and that it cleared an old C1 where it did
// not round up.
Outcome Execute(void (*instruction)(State&), F80 x, F80 y, uint16_t cw) {
  State s = {};
  Init(s);
  LoadF80(s, y);
  LoadF80(s, x);
  SetControlWord(s, cw);
  s.sw = kC1;
  instruction(s);
  return {s.r[s.top], s.r[(s.top + 1) & 7], s.sw};
}

// The next number away from zero.
F80 Next(F80 v) {
  ++v.sig;
  // The significand has run over from all ones, so the result is the next power of two. The sign
  // sits in the top bit of se and survives the addition.
  if (v.sig == 0) return {kJ, static_cast<uint16_t>(v.se + 1)};
  // The largest denormal has become the smallest normal number, which has exponent 1 rather than
  // 0.
  if (BiasedExp(v) == 0 && v.sig == kJ) ++v.se;
  return v;
}

struct Reference {
  void (*instruction)(State&);
  F80 x;
  F80 y;
  F80 chopped;  // The result rounded toward zero.
  int rest;     // The next bit and, below it, whether there are more.
};

constexpr Reference kReferences[] = {
#include "runtime/x87/transcendental.inc"
};

TEST(Transcendental, ResultsAreRoundedCorrectly) {
  for (const Reference& c : kReferences) {
    const bool sign = SignOf(c.chopped), odd = c.chopped.sig & 1;
    // Indexed by the rounding control: to nearest, down, up, toward zero. rest is 2 for an exact
    // half and 3 for more than half, so rest + odd > 2 rounds a half away from zero just when the
    // last bit is odd: 2 + 1 passes, 2 + 0 and 1 + 1 do not.
    const bool ups[] = {c.rest + odd > 2, sign && c.rest, !sign && c.rest, false};
    const bool pushes = c.instruction == Ptan;
    for (int rc = kToNearest; rc <= kTowardZero; ++rc) {
      // The precision control has no say.
      const auto cw = static_cast<uint16_t>(0x7F | rc << 10);
      const Outcome r = Execute(c.instruction, c.x, c.y, cw);
      const F80 expected = ups[rc] ? Next(c.chopped) : c.chopped;
      // C1 tells that the result was rounded away from zero. Underflow goes by the chopped result,
      // so it is expected even where Next reaches the smallest normal number.
      const int flags = kPE | ups[rc] * kC1 | (BiasedExp(c.chopped) == 0 ? kUE : 0) |
                        (IsDenormal(c.x) || IsDenormal(c.y) ? kDE : 0);
      SCOPED_TRACE(testing::Message() << &c - kReferences << " rounded by " << rc);
      ASSERT_EQ(pushes ? r.st1 : r.st0, expected);
      ASSERT_EQ(r.sw, flags);
    }
  }
}

void ExpectSameWithoutFixedPoint(F80 x) {
  for (void (*instruction)(State&) : {Sin, Cos, SinCos}) {
    for (int rc = kToNearest; rc <= kTowardZero; ++rc) {
      const auto cw = static_cast<uint16_t>(0x7F | rc << 10);
      const Outcome fast = Execute(instruction, x, {}, cw);
      g_softfloat_only = true;
      const Outcome slow = Execute(instruction, x, {}, cw);
      // Reset before the assertion, which returns from here on failure and would otherwise leave
      // the switch set for later tests.
      g_softfloat_only = false;
      ASSERT_TRUE(fast.st0 == slow.st0 && fast.st1 == slow.st1 && fast.sw == slow.sw)
          << testing::PrintToString(x) << " rounded by " << rc;
    }
  }
}

TEST(Transcendental, FixedPointChangesNoSineOrCosine) {
  std::mt19937_64 random(1);
  for (int i = 0; i < 20000 && !HasFailure(); ++i) {
    // Exponents run from -35 to 62, so the largest angles stay below 2^63, where the instructions
    // stop giving a result. Since 98 is no multiple of 3, each exponent also meets the shortened
    // significands below.
    const int exp = kBias - 35 + i % 98;
    // Every third angle loses up to 63 low bits; the top bit stays, as a normal number needs it.
    const uint64_t sig = (random() | kJ) & ~uint64_t{0} << (i % 3 == 0 ? random() % 64 : 0);
    ExpectSameWithoutFixedPoint(Make(random() & 1, exp, sig));
  }
}

// Chance finds no such angle. But small ones can be chosen so that x - sin x or 1 - cos x is all
// but a multiple of half the last place.
TEST(Transcendental, FixedPointGivesUpBesideRoundingBoundaries) {
  for (int halves = 1; halves < 1000 && !HasFailure(); ++halves) {
    // For small x, x - sin x is nearly x^3 / 6, so the first angle makes it halves * 2^-91. The
    // second solves 1 - cos x = 2 sin^2(x / 2) for (4096 + halves) * 2^-65. Just below 1, half the
    // last place is 2^-65, so with odd halves the cosine falls about midway between two numbers.
    for (const long double x : {std::cbrt(6 * std::ldexp(1.0L * halves, -91)),
                                2 * std::asin(std::sqrt(std::ldexp(4096.0L + halves, -66)))}) {
      int exp;
      // frexp gives a fraction from 0.5 up to 1, so 64 bits of it fill the significand, and the
      // exponent is one less than exp.
      const auto sig = static_cast<uint64_t>(std::ldexp(std::frexp(x, &exp), 64));
      for (const int step : {-65536, -1, 0, 1, 65536}) {
        ExpectSameWithoutFixedPoint(Make(false, kBias + exp - 1, (sig + step) | kJ));
      }
    }
  }
}

constexpr F80 kInf = Inf(false), kMinusInf = Inf(true);
constexpr F80 kZero = Zero(false), kMinusZero = Zero(true);
constexpr F80 kDenormal = {1, 0}, kLargest = {~uint64_t{0}, 0x7FFE};
constexpr F80 kSignalling = {kJ | 1, 0x7FFF}, kUnnormal = {1, 0x3FFF};
constexpr F80 kPi = {0xC90FDAA22168C235, 0x4000};

// Shifts the leading one to the top bit: 4 has 61 zeros before it, so its exponent is kBias + 2.
// Zero has no leading one and must not be passed.
constexpr F80 Number(int n) {
  const auto sig = static_cast<uint64_t>(n < 0 ? -n : n);
  return Make(n < 0, kBias + 63 - Clz(sig), sig << Clz(sig));
}
constexpr F80 Half(F80 v) {
  return {v.sig, static_cast<uint16_t>(v.se - 1)};
}

TEST(Transcendental, SpecialOperandsHaveFixedResults) {
  // An operand of 2^63, exponent 0x403E, stays in ST(0) with C2 set. An exact product such as -5 *
  // log2(8) = -15 still reports kPE. Patan takes the angle of the point (x, y), so y = 0 with x =
  // -0 gives pi.
  const struct {
    void (*instruction)(State&);
    F80 x, y;
    F80 st0;
    int sw;
  } cases[] = {
      {Sin, kMinusZero, {}, kMinusZero, 0},
      {Sin, kDenormal, {}, kDenormal, kDE | kUE | kPE | kC1},
      {Sin, {kJ, 0x403E}, {}, {kJ, 0x403E}, kC2},
      {Cos, kMinusZero, {}, kOne, 0},
      {Cos, kInf, {}, kIndefinite, kIE},
      {Cos, kUnnormal, {}, kIndefinite, kIE},
      {Ptan, {kJ, 0xC03E}, {}, {kJ, 0xC03E}, kC2},

      {F2xm1, kInf, {}, kInf, 0},
      {F2xm1, kMinusInf, {}, Number(-1), 0},
      {F2xm1, kMinusZero, {}, kMinusZero, 0},
      {F2xm1, Number(1), {}, Number(1), kPE},
      {F2xm1, Number(-1), {}, Half(Number(-1)), kPE},
      {F2xm1, Number(-3), {}, Number(-3), kPE},

      {Yl2x, kZero, Number(3), kMinusInf, kZE},
      {Yl2x, kMinusZero, kDenormal, kMinusInf, kZE},
      {Yl2x, kZero, kMinusInf, kInf, 0},
      {Yl2x, kZero, kZero, kIndefinite, kIE},
      {Yl2x, Number(-1), Number(3), kIndefinite, kIE},
      {Yl2x, kMinusInf, Number(3), kIndefinite, kIE},
      {Yl2x, Half(Number(1)), kInf, kMinusInf, 0},
      {Yl2x, kDenormal, kZero, kMinusZero, kDE},
      {Yl2x, Number(1), Number(-3), kMinusZero, 0},
      {Yl2x, Number(1), kInf, kIndefinite, kIE},
      {Yl2x, kInf, kMinusZero, kIndefinite, kIE},
      {Yl2x, kInf, kDenormal, kInf, kDE},
      {Yl2x, Number(4), kLargest, kInf, kOE | kPE | kC1},
      {Yl2x, Number(8), Number(-5), Number(-15), kPE},

      {Yl2xp1, kMinusZero, Number(3), kMinusZero, 0},
      {Yl2xp1, kZero, kInf, kIndefinite, kIE},
      {Yl2xp1, Number(-3), Number(5), Number(-3), kPE},
      {Yl2xp1, Number(-3), kZero, kMinusZero, 0},
      {Yl2xp1, Number(-3), kInf, kMinusInf, 0},
      {Yl2xp1, kMinusInf, Number(3), kIndefinite, kIE},
      {Yl2xp1, kInf, Number(-3), kMinusInf, 0},

      {Patan, kZero, kMinusZero, kMinusZero, 0},
      {Patan, kMinusZero, kZero, kPi, kPE | kC1},
      {Patan, kMinusInf, Number(-3), {kPi.sig, 0xC000}, kPE | kC1},
      {Patan, kZero, kDenormal, Half(kPi), kDE | kPE | kC1},
      {Patan, Number(3), kMinusInf, {kPi.sig, 0xBFFF}, kPE | kC1},
      {Patan, kInf, kInf, Half(Half(kPi)), kPE | kC1},
      {Patan, kMinusInf, kInf, {0x96CBE3F9990E91A8, 0x4000}, kPE | kC1},
      {Patan, kInf, kDenormal, kZero, kDE},
      {Patan, kLargest, kDenormal, kZero, kDE | kUE | kPE},

      // A value without a meaning counts for more than a NaN, a quiet NaN for more than another.
      {Patan, kUnnormal, kSignalling, kIndefinite, kIE},
      {Yl2x, kSignalling, kIndefinite, kIndefinite, kIE},
      {Yl2xp1, Number(1), kSignalling, Quiet(kSignalling), kIE},
  };
  for (const auto& c : cases) {
    const Outcome r = Execute(c.instruction, c.x, c.y, 0x37F);
    SCOPED_TRACE(&c - cases);
    EXPECT_EQ(r.st0, c.st0);
    EXPECT_EQ(r.sw, c.sw);
  }
}

TEST(Transcendental, InstructionsThatPushLeaveTwoResults) {
  const struct {
    void (*instruction)(State&);
    F80 x, st0, st1;
    int sw;
  } cases[] = {
      {SinCos, kMinusZero, kOne, kMinusZero, 0},
      {SinCos, kInf, kIndefinite, kIndefinite, kIE},
      {SinCos, kSignalling, Quiet(kSignalling), Quiet(kSignalling), kIE},
      // The sine is rounded up and the cosine down; C1 tells of the sine.
      {SinCos, Number(6), {0xF5CDB84BC117ABD7, 0x3FFE}, {0x8F0F8C55851601D3, 0xBFFD}, kPE | kC1},
      {Ptan, kMinusZero, kOne, kMinusZero, 0},
      {Ptan, kSignalling, Quiet(kSignalling), Quiet(kSignalling), kIE},
  };
  for (const auto& c : cases) {
    const Outcome r = Execute(c.instruction, c.x, {}, 0x37F);
    SCOPED_TRACE(&c - cases);
    EXPECT_EQ(r.st0, c.st0);
    EXPECT_EQ(r.st1, c.st1);
    EXPECT_EQ(r.sw, c.sw);
  }
}

TEST(Transcendental, C1TellsAFullStackFromAnEmptyOne) {
  for (const bool full : {false, true}) {
    for (void (*instruction)(State&) : {SinCos, Ptan}) {
      State s = {};
      Init(s);
      // Marks the eight registers as in use without loading them. The push then overflows and sets
      // C1; with the empty stack the operand itself is missing, and C1 stays clear. Either way
      // both result registers get the indefinite.
      if (full) s.empty = 0;
      s.sw = kC2;
      instruction(s);
      EXPECT_EQ(s.sw, kIE | kSF | (full ? kC1 : 0));
      EXPECT_EQ(s.top, 7);
      EXPECT_EQ(s.r[7], kIndefinite);
      EXPECT_EQ(s.r[0], kIndefinite);
    }
  }
}

}  // namespace
}  // namespace recomp::x87
