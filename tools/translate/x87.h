// The x87 instructions of the guest.
#pragma once

#include <string>

#include "translate/code.h"

namespace translate {

// What one instruction does. The names are those of the x87 unit's functions and operations.
struct X87 {
  enum Kind {
    None,       // not an x87 instruction, or one without a translation
    Nothing,    // FNOP, FWAIT
    Plain,      // `name` alone works on the state
    Load,       // pushes a memory operand
    Store,      // writes ST(0) to memory
    Arith,      // ST(0) and a memory operand
    Compare,    // likewise
    LoadConst,  // pushes the constant `name`
    LoadSt,     // these work on ST(i)
    StoreSt,
    Xch,
    Free,
    ArithToSt0,
    ArithToSti,
    CompareSt,
    CompareToFlags,
    CopyIf,  // `name` is the condition
    Image,   // `name` reads or writes the unit's image in memory
    StatusToAx,
    StatusToMemory,
    ControlToMemory,
    ControlFromMemory,
  };
  struct Format {
    std::string name;  // as the unit's functions end
    std::string type;  // as the translated function reads it
  };

  Kind kind = None;
  std::string name = {};
  Format memory = {};
  int i = 0;
  int pops = 0;
  bool quiet = false;  // a comparison that takes quiet NaNs
};

X87 DecodeX87(const Insn& insn);

// The unit's function for the instruction, and its arguments behind the unit itself.
struct X87Call {
  std::string function;
  std::string arguments;
};
X87Call CallOf(const Insn& insn, const X87& what);

// A statement that puts the value, which the call gives, where the guest wants it.
std::string Deliver(const Insn& insn, const X87& what, const std::string& value);

// The calls that do exactly what the instruction does on the thread's x87 state.
std::string ExactX87(const Insn& insn, const X87& what);

}  // namespace translate
