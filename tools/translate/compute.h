// Guest instructions that compute: everything that neither branches nor may end the program.
#pragma once

#include <cstdint>
#include <string>

#include "translate/code.h"

namespace translate {

struct Statement {
  std::string text;
  uint8_t writes = 0;  // the registers that it changes, a bit for each of kRegisters
  std::string flags;   // what packs the flags that it leaves; empty when it changes none
};

// The condition of a jcc, setcc or cmovcc as an expression.
std::string Condition(const Insn& insn);

// Whether the instruction works on a local `carried` that holds DF, AC and ID. Other functions
// leave them in the context.
bool KeepsCarriedFlags(const Insn& insn);

// Throws a sentence for an instruction that the translator does not know.
Statement Compute(const Insn& insn);

}  // namespace translate
