// This processor has the very unit that ours stands for.

#include <gtest/gtest.h>

#include "runtime/x87/instructions.h"

namespace recomp::x87::test {
namespace {

class HostTest : public testing::TestWithParam<Instruction> {};

TEST_P(HostTest, LeavesTheSameState) {
  constexpr int kCases = 2000;
  // The fixed seed gives each instruction the same operands every time, so a failure repeats.
  OperandSource source(1);
  for (int i = 0; i < kCases; ++i) {
    const State s = source.Registers();
    const Operand m = source.Memory();
    // A skipped case has already drawn its operands, so the cases after it stay the same.
    if (GetParam().portable && !GetParam().portable(s)) continue;
    ASSERT_EQ(Compare(GetParam(), s, m), "");
  }
}

// Test names take only letters, digits and underscores: "FLD ST(0)" becomes FLDST0.
INSTANTIATE_TEST_SUITE_P(X87, HostTest, testing::ValuesIn(kInstructions), [](const auto& info) {
  std::string name;
  for (const char* p = info.param.name; *p; ++p) {
    if (std::isalnum(static_cast<unsigned char>(*p))) name += *p;
  }
  return name;
});

}  // namespace
}  // namespace recomp::x87::test
