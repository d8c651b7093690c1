// The control word, exceptions that are not masked, and the images in memory: what the comparison
// with the processor's own unit cannot show, since it would trap.

#include "runtime/x87/state.h"

#include <gtest/gtest.h>

#include <cstring>

#include "runtime/x87/value.h"

namespace recomp::x87 {
namespace {

State Fresh() {
  State s = {};
  Init(s);
  return s;
}

// Bit 6 reads as one even after zero is written, and bits 7 and 13 to 15 read as zero even after
// ones are.
TEST(ControlWord, KeepsOnlyTheBitsThatTheUnitHas) {
  State s = Fresh();
  SetControlWord(s, 0xFFFF);
  EXPECT_EQ(ControlWord(s), 0x1F7F);
  SetControlWord(s, 0);
  EXPECT_EQ(ControlWord(s), 0x0040);
}

TEST(UnmaskedException, GetsTheMaskedAnswerAndIsRemembered) {
  State s = Fresh();
  SetControlWord(s, 0x37B);  // division by zero unmasked
  LoadConst(s, Const::One);
  LoadConst(s, Const::Zero);
  EXPECT_FALSE(s.unmasked_fault);
  // The one lies in ST(1) and the zero in ST(0), so 1/0 replaces the one. Nothing is popped, which
  // leaves the infinity at top + 1.
  ArithStiSt0(s, Op::Div, 1);
  EXPECT_TRUE(s.unmasked_fault);
  EXPECT_TRUE(IsInf(s.r[(s.top + 1) & 7]));
  EXPECT_EQ(StatusWord(s) & (kES | kBusy | kZE), kES | kBusy | kZE);

  ClearExceptions(s);
  EXPECT_EQ(StatusWord(s) & (kES | kBusy | kExceptionMask), 0);
  // Clearing takes the flags out of the status word but leaves this mark standing.
  EXPECT_TRUE(s.unmasked_fault);
}

TEST(UnmaskedException, IsNoticedByTheNextInstructionThatWaits) {
  State s = Fresh();
  LoadConst(s, Const::One);
  // Flag and mask are changed by hand, past SetControlWord, so the exception is pending and not
  // yet noticed. Neither reading the status word nor a pop notices it; the load does.
  s.sw |= kIE;
  s.cw &= ~uint32_t{kIE};
  StatusWord(s);
  Pop(s);
  EXPECT_FALSE(s.unmasked_fault);
  LoadConst(s, Const::One);
  EXPECT_TRUE(s.unmasked_fault);
}

TEST(Save, InitialisesTheUnitAndRestoreBringsItBack) {
  State s = Fresh();
  SetControlWord(s, 0x27F);
  LoadConst(s, Const::Pi);
  LoadConst(s, Const::One);
  CompareSt(s, 1, false);
  s.fip = 0x401000;
  s.fdp = 0x12345678;
  s.fop = 0x5D9;
  const State before = s;

  uint8_t image[kSaveBytes];
  Save(s, image);
  EXPECT_EQ(ControlWord(s), 0x37F);
  EXPECT_EQ(StatusWord(s), 0);
  EXPECT_EQ(TagWord(s), 0xFFFF);
  EXPECT_EQ(s.fip, 0u);

  Restore(s, image);
  EXPECT_EQ(ControlWord(s), 0x27F);
  EXPECT_EQ(StatusWord(s), StatusWord(before));
  EXPECT_EQ(TagWord(s), TagWord(before));
  EXPECT_TRUE(SameBits(StoreF80(s), kOne));
  EXPECT_EQ(s.fip, before.fip);
  EXPECT_EQ(s.fdp, before.fdp);
  EXPECT_EQ(s.fop, before.fop);
}

TEST(StoreEnv, WritesWhatSaveWritesAndMasksAllExceptions) {
  State s = Fresh();
  LoadConst(s, Const::One);
  // 0x340 leaves the six mask bits clear; StoreEnv sets them, which gives 0x340 | 0x3F = 0x37F.
  SetControlWord(s, 0x340);
  State copy = s;
  uint8_t env[kEnvBytes], image[kSaveBytes];
  StoreEnv(s, env);
  Save(copy, image);
  EXPECT_EQ(std::memcmp(env, image, kEnvBytes), 0);
  EXPECT_EQ(ControlWord(s), 0x37F);
  LoadEnv(s, env);
  EXPECT_EQ(ControlWord(s), 0x340);
  // Register 7 holds the one and has tag 00; the seven empty ones have tag 11.
  EXPECT_EQ(TagWord(s), 0x3FFF);
}

TEST(CopySt, KeepsC1UnlessARegisterIsEmpty) {
  State s = Fresh();
  LoadConst(s, Const::Pi);
  LoadConst(s, Const::One);
  s.sw |= kC1;
  CopySt(s, 1);
  EXPECT_EQ(s.r[s.top].sig, 0xC90FDAA22168C235);
  EXPECT_EQ(s.sw, kC1);
  // CopySt overwrites ST(0) and does not push, so two registers are in use and ST(2) is empty.
  CopySt(s, 2);
  EXPECT_TRUE(SameBits(s.r[s.top], kIndefinite));
  EXPECT_EQ(s.sw, kIE | kSF);
}

// How far one instruction reduces a distant dividend is up to the maker. Recorded once, so that
// saved games and peers agree whatever processor they run on.
TEST(Prem, ReducesADistantDividendByAFixedNumberOfBits) {
  // The rows for 64 and 16000 both lose 32 steps of the exponent and so end with the same
  // significand: 0x3FFF + 64 - 32 is 0x401F, and 0x3FFF + 16000 - 32 is 0x7E5F.
  const struct {
    int distance;
    uint16_t se;
    uint64_t sig;
  } cases[] = {{64, 0x401F, 0xBF008FA084FDC10F},
               {100, 0x403D, 0xA06CAA216AE2BF54},
               {127, 0x403F, 0xADE75182ADD515EA},
               {16000, 0x7E5F, 0xBF008FA084FDC10F}};
  for (const auto& c : cases) {
    State s = Fresh();
    LoadF80(s, {0xC90FDAA22168C235, 0x3FFF});
    LoadF80(s, {0xB504F333F9DE6484, static_cast<uint16_t>(0x3FFF + c.distance)});
    Prem(s);
    const F80 rest = s.r[s.top];
    EXPECT_EQ(rest.se, c.se);
    EXPECT_EQ(rest.sig, c.sig);
    EXPECT_EQ(s.sw, kC2);
  }
}

}  // namespace
}  // namespace recomp::x87
