// Random operands with the hard cases far more frequent than chance would have them: special
// values, powers of two and their neighbours, ties, few-bit significands, pairs that cancel.
#pragma once

#include <cstdint>
#include <random>

#include "runtime/x87/state.h"

namespace recomp::x87::test {

// What an instruction reads from or writes to guest memory.
union Operand {
  uint64_t bits[2];
  uint8_t bytes[16];
};

class OperandSource {
 public:
  explicit OperandSource(uint64_t seed) : random_(seed) {}

  uint64_t Below(uint64_t n) { return random_() % n; }
  F80 Value();
  // Floats and integers of every size, often close to a value of the other kinds.
  Operand Memory();
  // Registers, top, control word and flags. All exceptions are masked. Most registers that an
  // instruction may read are full.
  State Registers();

 private:
  uint64_t Significand();
  F80 Near(F80 v);

  std::mt19937_64 random_;
};

}  // namespace recomp::x87::test
