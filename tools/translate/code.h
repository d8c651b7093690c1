// The guest's instructions, gathered into the functions that the translation is made of.
#pragma once

#include <capstone/capstone.h>

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "translate/image.h"

namespace translate {

struct Insn {
  uint32_t va = 0;
  uint32_t next = 0;  // the address behind it
  unsigned id = 0;
  std::string text;  // "undecodable" for bytes that are no instruction
  cs_x86 x86{};

  std::string mnemonic() const { return text.substr(0, text.find(' ')); }
  const cs_x86_op& op(int i) const { return x86.operands[i]; }
};

// How control leaves an instruction, apart from going on to the next one.
enum class Flow { Next, Branch, Jump, Table, Dispatch, Call, Return, Stop, Never };

// The code that can be reached from one address without leaving the guest's function.
struct Function {
  uint32_t entry = 0;
  bool is_start = false;  // the guest function itself starts here
  std::map<uint32_t, Insn> insns;
  std::map<uint32_t, std::vector<uint32_t>> tables;  // the cases of each jump through a table
};

class Code {
 public:
  explicit Code(const Image& image);
  ~Code();
  Code(const Code&) = delete;
  Code& operator=(const Code&) = delete;

  // Every address at which control can come in from outside, with what lies behind it.
  const std::map<uint32_t, Function>& functions() const { return functions_; }

  Flow FlowOf(const Insn& insn) const;
  // Whether a jump from `function` to the address stays inside it.
  bool IsLocal(const Function& function, uint32_t target) const;
  // Whether the guest's function, any part of it, changes the list of exception records.
  bool LinksExceptionRecords(const Function& function) const {
    return linking_.contains(StartOf(function.entry));
  }
  // Whether an indirect jump goes on in a frame further up the stack: ebp was loaded for it.
  bool LeavesFrame(const Function& function, const Insn& jump) const;
  // Whether nothing of the function follows the instruction, so that its call cannot return.
  bool EndsFunction(const Insn& insn) const;

 private:
  Insn Decode(uint32_t va) const;
  void Follow(uint32_t entry);
  std::vector<uint32_t> Cases(uint32_t jump, uint32_t table) const;
  uint32_t StartOf(uint32_t va) const;

  const Image& image_;
  csh capstone_ = 0;
  std::map<uint32_t, Function> functions_;
  std::set<uint32_t> case_slots_;  // words that belong to a jump table
  std::set<uint32_t> linking_;     // functions that change the list of exception records
};

}  // namespace translate
