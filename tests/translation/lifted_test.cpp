/*
 * Runs the lifted arithmetic beside the host's own instructions and demands the same values and
 * flags. Instructions pairs the two and says which flags can be compared, and Compare runs one
 * pair on the same input. Bytes are tried in full, wider operands at their edges and at random.
 * Fixed tables then settle what the host cannot be asked: flags that processors leave undefined,
 * and divisions that would trap. The rest checks the shorter ways to pack flags, and access to
 * memory and registers. The random numbers have fixed seeds, so a failure comes back on the next
 * run.
 */
#include "runtime/lifted.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <thread>
#include <vector>

namespace recomp::lift {
namespace {

constexpr u32 kCF = 1, kPF = 4, kAF = 16, kZF = 64, kSF = 128, kOF = 2048;
constexpr u32 kAll = kCF | kPF | kAF | kZF | kSF | kOF;

template <class T>
struct Outcome {
  T value;
  u32 flags;
};

// Runs one instruction of the host with the given flags. The stack below the pointer may hold the
// compiler's locals.
#define ON_HOST(instruction, source)                                   \
  [](T a, T b, u64 flags) {                                            \
    asm("lea -128(%%rsp), %%rsp\n\tpush %[f]\n\tpopfq\n\t" instruction \
        "\n\tpushfq\n\tpop %[f]\n\tlea 128(%%rsp), %%rsp"              \
        : [a] "+r"(a), [f] "+r"(flags)                                 \
        : [b] source(b)                                                \
        : "cc", "memory");                                             \
    return Outcome<T>{a, static_cast<u32>(flags)};                     \
  }

// One instruction in both forms, which get the same operands and starting flags. Those with a
// single operand ignore `b`.
template <class T>
struct Instruction {
  const char* name;
  Outcome<T> (*host)(T a, T b, u64 flags);
  T (*lifted)(Fl& f, T a, T b);
  u32 defined = kAll;      // flags that every processor sets alike
  bool count = false;      // b is a count, from 0 to 31
  u32 defined_by_one = 0;  // further flags that are defined for the count 1
};

template <class T>
std::vector<Instruction<T>> Instructions() {
  // Shifts and rotations take their count in CL, hence the source "c". For shl and shr the carry
  // is compared only for a count of 1, since it is undefined once the count reaches the operand's
  // width; sar goes on shifting out the sign. Rotations must leave PF, AF, ZF and SF as they were,
  // so these are compared as well.
  std::vector<Instruction<T>> all = {
      {"add", ON_HOST("add %[b], %[a]", "r"), [](Fl& f, T a, T b) { return Add(f, a, b); }},
      {"adc", ON_HOST("adc %[b], %[a]", "r"), [](Fl& f, T a, T b) { return Adc(f, a, b, f.cf); }},
      {"sub", ON_HOST("sub %[b], %[a]", "r"), [](Fl& f, T a, T b) { return Sub(f, a, b); }},
      {"sbb", ON_HOST("sbb %[b], %[a]", "r"), [](Fl& f, T a, T b) { return Sbb(f, a, b, f.cf); }},
      {"neg", ON_HOST("neg %[a]", "r"), [](Fl& f, T a, T) { return Neg(f, a); }},
      {"inc", ON_HOST("inc %[a]", "r"), [](Fl& f, T a, T) { return Inc(f, a); }},
      {"dec", ON_HOST("dec %[a]", "r"), [](Fl& f, T a, T) { return Dec(f, a); }},
      {"and", ON_HOST("and %[b], %[a]", "r"), [](Fl& f, T a, T b) { return Logic<T>(f, a & b); },
       kAll & ~kAF},
      {"shl", ON_HOST("shl %%cl, %[a]", "c"), [](Fl& f, T a, T b) { return Shl(f, a, b); },
       kPF | kZF | kSF, true, kCF | kOF},
      {"shr", ON_HOST("shr %%cl, %[a]", "c"), [](Fl& f, T a, T b) { return Shr(f, a, b); },
       kPF | kZF | kSF, true, kCF | kOF},
      {"sar", ON_HOST("sar %%cl, %[a]", "c"), [](Fl& f, T a, T b) { return Sar(f, a, b); },
       kPF | kZF | kSF | kCF, true, kOF},
      {"rol", ON_HOST("rol %%cl, %[a]", "c"), [](Fl& f, T a, T b) { return Rol(f, a, b); },
       kAll & ~kOF, true, kOF},
      {"ror", ON_HOST("ror %%cl, %[a]", "c"), [](Fl& f, T a, T b) { return Ror(f, a, b); },
       kAll & ~kOF, true, kOF},
      {"rcl", ON_HOST("rcl %%cl, %[a]", "c"), [](Fl& f, T a, T b) { return Rcl(f, a, b); },
       kAll & ~kOF, true, kOF},
      {"rcr", ON_HOST("rcr %%cl, %[a]", "c"), [](Fl& f, T a, T b) { return Rcr(f, a, b); },
       kAll & ~kOF, true, kOF},
  };
  // The two-operand imul does not exist for bytes.
  if constexpr (sizeof(T) > 1) {
    all.push_back({"imul", ON_HOST("imul %[b], %[a]", "r"),
                   [](Fl& f, T a, T b) { return Imul(f, a, b); }, kCF | kOF});
  }
  return all;
}

template <class T>
void Compare(const Instruction<T>& instruction, T a, T b, u32 before) {
  // The processor uses only the low five bits of the count for these widths. Cutting it here lets
  // the tests for 1 and 0 below see the count that really applies.
  if (instruction.count) b &= 31;
  const Outcome<T> host = instruction.host(a, b, before);
  Fl f(before);
  const T value = instruction.lifted(f, a, b);
  u32 defined = instruction.defined;
  if (instruction.count && b == 1) defined |= instruction.defined_by_one;
  // A count of 0 changes no flag, so even those that are otherwise undefined must come through
  // unchanged.
  if (instruction.count && b == 0) defined = kAll;
  const std::string what = std::string(instruction.name) + " " + std::to_string(kBits<T>) +
                           " bits " + std::to_string(a) + ", " + std::to_string(b) + " after " +
                           std::to_string(before);
  ASSERT_EQ(value, host.value) << what;
  ASSERT_EQ(Pack(f, before) & defined, host.flags & defined) << what;
  // `less` is a field of its own and has to agree with the two flags from which a signed
  // comparison is read.
  ASSERT_EQ(f.less, f.sf != f.of) << what;
}

TEST(LiftedFlags, EqualTheHostsForEveryPairOfBytes) {
  for (const auto& instruction : Instructions<u8>()) {
    // The low byte is `a` and the high byte `b`: pair 0x1234 tries 0x34 with 0x12.
    for (int pair = 0; pair < 0x10000; ++pair) {
      // The multiplication scatters the starting flags, so that neighbouring pairs begin with
      // different ones.
      const u32 before = kFixed | (pair * 0x9E3779B1u >> 8 & kArithmetic);
      Compare<u8>(instruction, pair & 0xFF, pair >> 8, before);
      // A failed ASSERT leaves only Compare, so the loop has to stop by itself.
      if (HasFatalFailure()) return;
    }
  }
}

template <class T>
void CompareWide() {
  constexpr T kTop = T{1} << (kBits<T> - 1);
  // Values on both sides of a carry out of four bits, out of a byte and into the sign. For words
  // `kTop` is 0x8000.
  const T edges[] = {0, 1, 0xF, 0x10, 0x7F, 0x80, 0xFF, kTop - 1, kTop, kTop + 1, T(~1), T(~0)};
  std::mt19937 random(1);
  for (const auto& instruction : Instructions<T>()) {
    for (const T a : edges) {
      for (const T b : edges) {
        Compare<T>(instruction, a, b, kFixed);
        // Once with the arithmetic flags clear and once with them set, so adc, sbb, rcl and rcr
        // meet both carries.
        Compare<T>(instruction, a, b, kFixed | kArithmetic);
        if (testing::Test::HasFatalFailure()) return;
      }
    }
    for (int i = 0; i < 20000; ++i) {
      Compare<T>(instruction, T(random()), T(random()), kFixed | (random() & kArithmetic));
      if (testing::Test::HasFatalFailure()) return;
    }
  }
}

TEST(LiftedFlags, EqualTheHostsForWords) {
  CompareWide<u16>();
}

TEST(LiftedFlags, EqualTheHostsForDoublewords) {
  CompareWide<u32>();
}

// What processors leave undefined has one value here.
TEST(LiftedFlags, AreFixedWhereProcessorsDiffer) {
  // Each row gives the operands, the flags before, and the value and flags expected after. In the
  // shl row, 0x18000000 by 4 loses bit 28 last, so CF is 1; the result's top bit is 1 too, and as
  // the two are equal OF is clear. In the shr row OF is the top bit of the old value, although the
  // count is 3.
  const struct {
    const char* name;
    u32 (*run)(Fl& f, u32 a, u32 b);
    u32 a, b, before, value, after;
  } cases[] = {
      {"AF after logic", [](Fl& f, u32 a, u32 b) { return Logic(f, a & b); }, 3, 2, kFixed | kAF, 2,
       kFixed},
      {"shl overflows as if by one", [](Fl& f, u32 a, u32 b) { return Shl(f, a, b); }, 0x18000000,
       4, kFixed | kAF, 0x80000000, kFixed | kCF | kSF | kPF},
      {"shr keeps the old sign as OF", [](Fl& f, u32 a, u32 b) { return Shr(f, a, b); }, 0x80000010,
       3, kFixed | kAF, 0x10000002, kFixed | kOF},
      {"sar never overflows", [](Fl& f, u32 a, u32 b) { return Sar(f, a, b); }, 0xFFFFFFF8, 4,
       kFixed | kAF | kOF, 0xFFFFFFFF, kFixed | kCF | kSF | kPF},
      {"a byte shifted out", [](Fl& f, u32 a, u32 b) { return u32{Shl(f, u8(a), b)}; }, 0xFF, 9,
       kFixed | kCF, 0, kFixed | kZF | kPF},
      {"imul keeps AF", [](Fl& f, u32 a, u32 b) { return Imul(f, a, b); }, 0x10000, 0x10000,
       kFixed | kAF, 0, kFixed | kAF | kCF | kOF | kZF | kPF},
      {"carried flags pass", [](Fl& f, u32 a, u32 b) { return Sub(f, a, b); }, 5, 5,
       kFixed | kCarried, 0, kFixed | kCarried | kZF | kPF},
  };
  for (const auto& c : cases) {
    Fl f(c.before);
    EXPECT_EQ(c.run(f, c.a, c.b), c.value) << c.name;
    EXPECT_EQ(Pack(f, c.before), c.after) << c.name;
  }
  Fl f(kFixed | kArithmetic);
  // Starts with the arithmetic flags set, to show that a comparison also clears those it is not
  // given.
  SetCompared(f, {.zf = false, .pf = false, .cf = true});
  EXPECT_EQ(Pack(f, 0), kFixed | kCF);
  EXPECT_EQ(Unchanged(0xFFFFFFFF), 0x240ED7u);
  // Bits 1 and 9 come back set even from 0.
  EXPECT_EQ(Unchanged(0), 0x202u);
}

TEST(LiftedFlags, TheShortWaysToPackThemAgree) {
  std::mt19937 random(2);
  for (int i = 0; i < 100000; ++i) {
    // Every third round uses equal operands; random ones would hardly ever give a difference of
    // zero.
    const u32 a = random(), b = i % 3 ? random() : a, before = random();
    Fl f(before);
    Add(f, a, b);
    ASSERT_EQ(PackAdd<u32>(f, before), Pack(f, before));
    Sub(f, a, b);
    ASSERT_EQ(PackSub<u32>(f, before), Pack(f, before));
    // Inc leaves the carry alone, so the one from the Sub before it has to appear in the packed
    // flags. The steps share `f` on purpose.
    Inc(f, a);
    ASSERT_EQ(PackInc<u32>(f, before), Pack(f, before));
    Dec<u16>(f, a);
    ASSERT_EQ(PackDec<u16>(f, before), Pack(f, before));
    Add<u8>(f, a, b);
    ASSERT_EQ(PackAdd<u8>(f, before), Pack(f, before));
    Logic<u16>(f, a & b);
    // PackSub has to serve for the flags of Logic as well.
    ASSERT_EQ(PackSub<u16>(f, before), Pack(f, before));
  }
}

TEST(LiftedDivision, RefusesWhatTheProcessorTraps) {
  // A quotient must fit into 32 bits. With sign, -2^31 by 1 does and by -1 does not; -7 by 2 gives
  // -3 and leaves -1, rounded towards zero. Without sign the high half must be below the divisor:
  // 5:0 by 5 would give 2^32, while 4:5 by 5 still fits.
  const struct {
    bool with_sign;
    u32 hi, lo, divisor;
    bool works;
    u32 quotient, remainder;
  } cases[] = {
      {true, 0x80000000, 0, 0xFFFFFFFF, false, 0, 0},
      {true, 0xFFFFFFFF, 0x80000000, 1, true, 0x80000000, 0},
      {true, 0xFFFFFFFF, 0x80000000, 0xFFFFFFFF, false, 0, 0},
      {true, 0xFFFFFFFF, 0xFFFFFFF9, 2, true, 0xFFFFFFFD, 0xFFFFFFFF},
      {true, 0, 1, 0, false, 0, 0},
      {false, 5, 0, 5, false, 0, 0},
      {false, 4, 5, 5, true, 0xCCCCCCCD, 4},
      {false, 0, 7, 0, false, 0, 0},
  };
  for (const auto& c : cases) {
    u32 lo = c.lo, hi = c.hi;
    const bool works = c.with_sign ? Idiv<4>(lo, hi, c.divisor) : Div<4>(lo, hi, c.divisor);
    EXPECT_EQ(works, c.works) << c.hi << ":" << c.lo << " / " << c.divisor;
    // A refused division leaves both halves as they were.
    EXPECT_EQ(lo, c.works ? c.quotient : c.lo);
    EXPECT_EQ(hi, c.works ? c.remainder : c.hi);
  }
  // As bytes, 0xFF00 is -256, and half of it, -128, just fits. 0x8000 is -32768, and divided by -1
  // it does not.
  u8 lo = 0x00, hi = 0xFF;
  EXPECT_TRUE(Idiv<1>(lo, hi, 2));
  EXPECT_EQ(lo, 0x80);
  EXPECT_EQ(hi, 0);
  lo = 0, hi = 0x80;
  EXPECT_FALSE(Idiv<1>(lo, hi, 0xFF));
}

TEST(LiftedMemory, AddressesWrapAndPartsKeepTheRest) {
  std::vector<u8> memory(64);
  // The sum wraps at 32 bits to address 9. The lowest byte comes first, so the word at 11 holds
  // the upper two bytes.
  St<u32>(memory.data(), u32{0xFFFFFFF8} + 0x11, 0x44332211);
  EXPECT_EQ(memory[9], 0x11);
  EXPECT_EQ(Ld<u16>(memory.data(), 11), 0x4433);
  // Eight bytes of mantissa go to 21 and the sign and exponent to 29. Byte 31 must stay 0, as the
  // value takes up ten bytes and no more.
  St<x87::F80>(memory.data(), 21, {0x8000000000000001, 0xBFFF});
  EXPECT_EQ(memory[21], 1);
  EXPECT_EQ(Ld<u16>(memory.data(), 29), 0xBFFF);
  EXPECT_EQ(memory[31], 0);

  u32 reg = 0x11223344;
  SetLow(reg, u8{0xAA});
  SetHigh(reg, 0xBB);
  EXPECT_EQ(reg, 0x1122BBAAu);
  SetLow(reg, u16{0xCCDD});
  EXPECT_EQ(reg, 0x1122CCDDu);
}

TEST(LiftedMemory, LockedInstructionsLoseNoUpdate) {
  constexpr int kTimes = 200000;
  std::vector<u8> memory(64);
  const auto count = [&] {
    for (int i = 0; i < kTimes; ++i) {
      Fl f(kFixed);
      // Two threads raise the same number. With a separate read and write some of the 400000 steps
      // would overwrite each other.
      Locked<u32>(memory.data(), 4, [&](u32 old) { return Inc(f, old); });
    }
  };
  std::thread other(count);
  count();
  other.join();
  EXPECT_EQ(Ld<u32>(memory.data(), 4), 2u * kTimes);
}

}  // namespace
}  // namespace recomp::lift
