#include "translate/run.h"

#include "translate/operands.h"

namespace translate {

bool Run::Stack::Read(int i) {
  Slot& slot = slots[(top + i) & 7];
  if (slot == Unknown) {
    must_be_full |= 1u << ((top + i) & 7);
    slot = Full;
  }
  return slot == Full;
}

bool Run::Stack::Push() {
  top = (top + 7) & 7;
  Slot& slot = slots[top];
  if (slot == Full) return false;
  if (slot == Unknown) must_be_empty |= 1u << top;
  slot = Full;
  return true;
}

void Run::Stack::Pop() {
  slots[top] = Empty;
  top = (top + 1) & 7;
}

// False for instructions that have no place in a run, or would meet a stack fault.
bool Run::Apply(const X87& what, Stack& stack) {
  bool fits = false;
  switch (what.kind) {
    case X87::Plain:
      fits = (what.name == "Chs" || what.name == "Abs" || what.name == "Sqrt") && stack.Read(0);
      break;
    case X87::Load:
    case X87::LoadConst:
      fits = stack.Push();
      break;
    case X87::LoadSt:
      fits = stack.Read(what.i) && stack.Push();
      break;
    case X87::Store:
    case X87::Arith:
      fits = stack.Read(0);
      break;
    case X87::Compare:
      fits = what.memory.name[0] == 'F' && stack.Read(0);
      break;
    case X87::StoreSt:
      fits = stack.Read(0);
      stack.Write(what.i);
      break;
    case X87::Xch:
    case X87::ArithToSt0:
    case X87::ArithToSti:
    case X87::CompareSt:
      fits = stack.Read(0) && stack.Read(what.i);
      break;
    case X87::StatusToAx:
    case X87::StatusToMemory:
      fits = true;
      break;
    default:
      break;
  }
  for (int pop = 0; pop < what.pops; ++pop) stack.Pop();
  return fits;
}

bool Run::Add(const Insn& insn, const X87& what) {
  const bool reads_memory =
      what.kind == X87::Load || what.kind == X87::Arith || what.kind == X87::Compare;
  // What the run stores reaches memory at its end, so nothing may be read after it.
  if (ended_ || (reads_memory && !deliveries_.empty())) return false;
  Stack stack = stack_;
  if (!Apply(what, stack)) return false;
  stack_ = stack;

  const X87Call call = CallOf(insn, what);
  const bool status = call.function == "StatusWord";
  if (what.kind == X87::Store || status) {
    const std::string result = "r" + std::to_string(++results_);
    locals_ += (status ? "u16 " : what.memory.type + " ") + result + "; ";
    steps_ += status ? " && (" + result + " = run.StatusWord(), true)"
                     : " && run." + call.function + "(&" + result + ")";
    deliveries_ += Deliver(insn, what, result) + " ";
    // The guest looks at the status next, and that takes integer instructions.
    ended_ = status;
  } else {
    steps_ += " && run." + call.function + "(" + call.arguments + ")";
  }
  for (int pop = 0; pop < what.pops; ++pop) steps_ += " && run.Pop()";
  exact_ += ExactX87(insn, what) + " ";
  return true;
}

std::string Run::Text() const {
  return "{ " + locals_ + "if (x87::run::FastRun run(c.fpu); run.Enter(" +
         Hex(stack_.must_be_full) + ", " + Hex(stack_.must_be_empty) + ")" + steps_ + ") { " +
         deliveries_ + "run.Leave(c.fpu); } else { " + exact_ + "} }";
}

}  // namespace translate
