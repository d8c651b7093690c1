// A run of x87 instructions, which the runtime can compute on host doubles as long as the numbers
// are ordinary ones. Only its outcome goes into the thread's state.
#pragma once

#include <cstdint>
#include <string>

#include "translate/code.h"
#include "translate/x87.h"

namespace translate {

class Run {
 public:
  // Takes the next instruction; false when the run has to end before it.
  bool Add(const Insn& insn, const X87& what);

  // The run on doubles, or else instruction by instruction. A third way between them, on integers,
  // made even code that took it slower, and compiling five times as long.
  std::string Text() const;

 private:
  // The register stack as far as the run knows it, relative to its beginning.
  struct Stack {
    enum Slot : uint8_t { Unknown, Full, Empty };

    bool Read(int i);
    void Write(int i) { slots[(top + i) & 7] = Full; }
    bool Push();
    void Pop();

    Slot slots[8] = {};
    int top = 0;
    uint32_t must_be_full = 0, must_be_empty = 0;
  };
  static bool Apply(const X87& what, Stack& stack);

  Stack stack_;
  int results_ = 0;
  bool ended_ = false;
  std::string locals_, steps_, deliveries_, exact_;
};

}  // namespace translate
