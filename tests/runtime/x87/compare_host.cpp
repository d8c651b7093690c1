// Compares every instruction with this processor's own unit over as many cases as one likes.
// Not part of the test suite: x87_compare_host [CASES [SEED]]

#include <cstdio>
#include <cstdlib>

#include "runtime/x87/instructions.h"

int main(int argc, char** argv) {
  using namespace recomp::x87::test;
  const long cases = argc > 1 ? std::atol(argv[1]) : 1'000'000;
  const uint64_t seed = argc > 2 ? std::strtoull(argv[2], nullptr, 0) : 1;
  int failed = 0;
  for (const Instruction& instruction : kInstructions) {
    OperandSource source(seed);
    for (long i = 0; i < cases; ++i) {
      const recomp::x87::State s = source.Registers();
      const Operand m = source.Memory();
      if (instruction.portable && !instruction.portable(s)) continue;
      const std::string difference = Compare(instruction, s, m);
      if (difference.empty()) continue;
      std::printf("%s\n", difference.c_str());
      ++failed;
      break;
    }
  }
  std::printf("%zu instructions, %ld cases each: %d differ\n", kInstructions.size(), cases, failed);
  return failed != 0;
}
