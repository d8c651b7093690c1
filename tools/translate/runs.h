// Runs of x87 instructions, which the runtime can compute on host doubles.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "translate/code.h"
#include "translate/x87.h"

namespace translate {

// Instructions are added one by one for as long as they can take part.
class Run {
 public:
  // False, with nothing changed, when the instruction does not belong to the run.
  bool Add(const Insn& insn, const X87& what, const std::string& exact);
  // Whether a memory operand of the run may still use the register.
  size_t size() const { return size_; }
  // The run on host doubles and, where those will not do, on the thread's x87 state.
  std::string Text() const;

 private:
  bool Read(int i);
  bool Push();
  bool Pop();
  std::string Keep(const std::string& type);

  enum class Slot : uint8_t { Unknown, Full, Empty };
  struct Stack {
    Slot slots[8] = {};
    int top = 0;
    uint32_t must_be_full = 0, must_be_empty = 0;
  };

  Stack stack_;
  size_t size_ = 0;
  int kept_ = 0;
  bool stores_ = false;  // from here on the run can read no memory
  bool ended_ = false;
  std::string locals_, steps_, stores_text_, exact_;
};

}  // namespace translate
