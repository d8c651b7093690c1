// The functions that runs compute with. The host's own unit checks them through the instructions;
// here is what an instruction does not show.

#include "runtime/x87/run.h"

#include <gtest/gtest.h>

#include "runtime/x87/arith.h"
#include "runtime/x87/operands.h"

namespace recomp::x87::run {

// For the messages of failed comparisons.
static bool operator==(const RV& a, const RV& b) {
  // `meta` holds sign, exponent, exception flags and the rounding direction, so equality covers
  // them too.
  return a.sig == b.sig && a.meta == b.meta;
}
static void PrintTo(const RV& r, std::ostream* out) {
  *out << std::hex << "{" << r.sig << ", " << r.meta << "}";
}

namespace {

// Bits 8 and 9 select the precision: 0 for 24 bits, 2 for 53, 3 for 64. Rounding is to nearest,
// and all exceptions are masked.
constexpr uint32_t kSingle = 0x07F, kDouble = 0x27F, kExtended = 0x37F;
constexpr uint64_t kOneAndAHalf = kJ | kJ >> 1;

V Number(double d) {
  V v = {};
  EXPECT_TRUE(WidenF64(std::bit_cast<uint64_t>(d), &v));
  return v;
}

// Bit i of either mask stands for ST(i): the first names registers that must be full, the second
// those that must be empty. With top at 7, bit 2 means physical register 1, which is empty, so the
// demand 0b111 for full registers fails.
TEST(Guard, AdmitsOnlyRunsWithoutStackFaultsAndUnmaskedExceptions) {
  State s = {};
  Init(s);
  s.top = 7;
  s.empty = 0b0111'1110;  // physical 7 and 0, that is ST(0) and ST(1), are full
  EXPECT_TRUE(Guard(s, 0, 0));
  EXPECT_TRUE(Guard(s, 0b11, 0x80));
  EXPECT_FALSE(Guard(s, 0b111, 0));
  EXPECT_TRUE(Guard(s, 0, 0b1111'1100));
  EXPECT_FALSE(Guard(s, 0, 0b1111'1110));
  EXPECT_FALSE(Guard(s, 0x80, 0x80));  // FLD ST(7) reads the empty register that it pushes into

  SetControlWord(s, 0x37E);
  EXPECT_FALSE(Guard(s, 0, 0));
  SetControlWord(s, 0x37F);
  // The switch is global, so it has to be on again for the tests that follow.
  g_enabled = false;
  EXPECT_FALSE(Guard(s, 0, 0));
  g_enabled = true;
}

TEST(FastOperations, GiveTheExactResultOrDecline) {
  test::OperandSource source(1);
  int accepted[3] = {};
  for (int i = 0; i < 100000; ++i) {
    const V a = ToV(source.Value()), b = ToV(source.Value());
    const auto op = static_cast<FOp>(source.Below(4));
    const int rc = static_cast<int>(source.Below(4));
    // Indexed by FOp, whose order differs from that of Op.
    constexpr Op kOps[] = {Op::Add, Op::Sub, Op::Mul, Op::Div};
    const auto check = [&](int which, uint32_t cw, bool (*fast)(FOp, int, V, V, RV*)) {
      RV result;
      if (!fast(op, rc, a, b, &result)) return;
      ++accepted[which];
      // The reference must come from SoftFloat and not from a fast path. The switch goes back
      // before the assertion, which may leave the lambda.
      g_softfloat_only = true;
      // The rounding mode belongs in bits 10 and 11: mode 3 turns 0x07F into 0xC7F.
      const RV exact = Arith(cw | rc << 10, kOps[static_cast<int>(op)], a, b);
      g_softfloat_only = false;
      ASSERT_EQ(result, exact);
    };
    check(0, kSingle, Fast24);
    check(1, kSingle, FastWide<24>);
    check(2, kDouble, FastWide<53>);
  }
  for (int n : accepted) EXPECT_GT(n, 1000);
}

TEST(FastOperations, AddNumbersUpToACertainDistance) {
  RV sum;
  EXPECT_TRUE(Fast24(FOp::Sub, kToNearest, Number(1), Number(0x1p-39), &sum));
  EXPECT_FALSE(Fast24(FOp::Add, kToNearest, Number(1), Number(0x1p-40), &sum));
  EXPECT_FALSE(FastWide<53>(FOp::Add, kToNearest, Number(1), Number(0x1p-65), &sum));
  // When rounding up, even a tiny addend lifts 1 to the next 24-bit number, 1 + 2^-23.
  ASSERT_TRUE(FastWide<24>(FOp::Add, kUp, Number(0x1p-64), Number(1), &sum));
  EXPECT_EQ(sum.sig, kJ | kJ >> 23);
}

TEST(Arith, IsTheSameThroughSoftFloatAlone) {
  test::OperandSource source(2);
  for (int i = 0; i < 100000; ++i) {
    const V a = ToV(source.Value()), b = ToV(source.Value());
    // Reaches all sixteen combinations of the precision and rounding fields.
    const uint32_t cw = 0x7F | static_cast<uint32_t>(source.Below(16)) << 8;
    const auto op = static_cast<Op>(source.Below(6));
    const RV result = Arith(cw, op, a, b);
    g_softfloat_only = true;
    const RV soft = Arith(cw, op, a, b);
    g_softfloat_only = false;
    ASSERT_EQ(result, soft);
  }
}

TEST(Arith, ReportsFlagsAndRoundingInOneWord) {
  // Flags start at bit 16 of the result word, and bit 32 tells that rounding went up. In the first
  // case 1 + 2^-24 lies halfway between two 24-bit numbers and goes to the even one, 1; the second
  // is past the tie and goes up.
  constexpr uint64_t kInexact = uint64_t{kPE} << 16, kUp = uint64_t{1} << 32;
  const struct {
    uint32_t cw;
    Op op;
    V a, b;
    RV result;
  } cases[] = {
      {kSingle, Op::Add, Number(1), Number(0x1p-24), {kJ, 0x3FFF | kInexact}},
      {kSingle, Op::Add, Number(1), Number(0x1.8p-24), {kJ | kJ >> 23, 0x3FFF | kInexact | kUp}},
      {kDouble, Op::Div, Number(1), Number(3), {0xAAAAAAAAAAAAA800, 0x3FFD | kInexact}},
      {kExtended, Op::DivR, Number(3), Number(1), {0xAAAAAAAAAAAAAAAB, 0x3FFD | kInexact | kUp}},
      {kSingle, Op::SubR, Number(1), Number(3), {kJ, 0x4000}},
      {kSingle | kDown << 10, Op::Sub, Number(1), Number(1), {0, 0x8000}},
      {kExtended,
       Op::Mul,
       {~uint64_t{0}, 0x7FFE},
       Number(2),
       {kJ, 0x7FFF | uint64_t{kOE | kPE} << 16 | kUp}},
      {kDouble, Op::Div, Number(5), Number(0), {kJ, 0x7FFF | uint64_t{kZE} << 16}},
      // An unnormal has its integer bit clear.
      {kDouble, Op::Add, {kJ >> 1, 0x3FFF}, Number(1), {kIndefinite.sig, 0xFFFF | kIE << 16}},
      // What lies above an operand's sign is not part of it.
      {kDouble,
       Op::Mul,
       {kJ, 0xABCD3FFF},
       {kOneAndAHalf, 0x10000 | 0x3FFF},
       {kOneAndAHalf, 0x3FFF}},
      {kDouble, static_cast<Op>(6), Number(1), Number(1), {0, 0}},
  };
  for (const auto& c : cases) EXPECT_EQ(Arith(c.cw, c.op, c.a, c.b), c.result);
}

TEST(Arith, ReportsDenormalsInMemoryThoughTheyAreNormalOnceWidened) {
  const RV sum = ArithF32(kDouble, Op::Add, Number(1), 1);
  EXPECT_EQ(Flags(sum), kDE | kPE);
  const RV product = ArithF64(kDouble, Op::Mul, Number(1), 1);
  // The smallest double is 2^-1074, so the product has the exponent 0x3FFF - 1074 = 0x3BCD. It is
  // exact, hence no kPE; the sum above cannot hold its tiny addend and reports that.
  EXPECT_EQ(product, (RV{kJ, 0x3BCD | kDE << 16}));
}

}  // namespace
}  // namespace recomp::x87::run
