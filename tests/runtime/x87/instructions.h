// The x87 instructions, each executed by this processor's own unit and by ours.
#pragma once

#include <string>
#include <vector>

#include "runtime/x87/operands.h"
#include "runtime/x87/state.h"

namespace recomp::x87::test {

struct Image {
  uint8_t bytes[kSaveBytes];
};

struct Instruction {
  const char* name;
  // Restores the unit from the image, executes the instruction, saves the unit again.
  void (*host)(Image& image, Operand& m);
  void (*ours)(State& s, Operand& m);
  // Processors of different makers disagree about some operands, which only fixed results check.
  bool (*portable)(const State& s) = nullptr;
  // The processor's own result may be the next number above or below the right one.
  bool approximate = false;
};

extern const std::vector<Instruction> kInstructions;

// Executes the instruction both ways on the same registers and memory. Returns what differs, or
// an empty text.
std::string Compare(const Instruction& instruction, const State& s, const Operand& m);

}  // namespace recomp::x87::test
