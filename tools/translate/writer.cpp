#include "translate/writer.h"

#include "translate/compute.h"
#include "translate/operands.h"
#include "translate/run.h"

namespace translate {
namespace {

// Stands in a text where the context must be completed. Which registers that takes is known only
// when the whole function has been read.
constexpr char kComplete = '\1';
constexpr uint8_t kEsp = 1 << 4, kEbp = 1 << 5;

std::string Label(uint32_t va) {
  return "L_" + Hex(va).substr(2);
}

// The registers that the address of a memory operand is made of.
uint8_t RegistersInAddress(const Insn& insn) {
  uint8_t registers = 0;
  for (int i = 0; i < insn.x86.op_count; ++i) {
    if (insn.op(i).type != X86_OP_MEM) continue;
    for (const unsigned reg : {insn.op(i).mem.base, insn.op(i).mem.index}) {
      if (RegisterIndex(reg) >= 0) registers |= 1 << RegisterIndex(reg);
    }
  }
  return registers;
}

struct Step {
  std::string text;
  uint8_t writes = 0;        // registers that it changes before it completes the context
  std::string flags;         // what packs the flags that it leaves; empty when it changes none
  bool reloads = false;      // it ends with everything taken from the context
  std::vector<uint32_t> to;  // where the function can go on
};

// Every access to guest memory names its base.
bool TouchesMemory(const Step& step) {
  return step.text.find("(b, ") != std::string::npos;
}

// How the context lags behind the function's locals.
struct Lag {
  uint8_t registers = 0;
  std::string flags = "";  // what packs the flags; empty while the context's are the latest

  bool Join(const Lag& other) {
    const Lag before = *this;
    registers |= other.registers;
    if (flags != other.flags) flags = "Pack";
    return registers != before.registers || flags != before.flags;
  }
  Lag After(const Step& step) const {
    if (step.reloads) return {};
    return {static_cast<uint8_t>(registers | step.writes), step.flags.empty() ? flags : step.flags};
  }
};

class FunctionWriter {
 public:
  FunctionWriter(const Code& code, const Function& function, std::set<uint32_t>& called)
      : code_(code),
        function_(function),
        called_(called),
        handles_jumps_(code.LinksExceptionRecords(function)) {
    for (const auto& [va, insn] : function.insns) {
      if (KeepsCarriedFlags(insn)) keeps_carried_flags_ = true;
    }
    for (const auto& [va, insn] : function.insns) steps_[va] = Translate(insn);
    JoinRuns();
  }

  void Write(std::ostream& out, const std::string& name);

 private:
  Step Translate(const Insn& insn);
  void Transfer(const Insn& insn, Step& step);
  void JoinRuns();
  void Divide(const Insn& insn, Step& step);
  std::string Reload() const;
  std::string NoteFrame() const;
  std::string GoTo(const Insn& from, uint32_t target, Step& step);
  std::string Leave(const std::string& call, const std::string& to, uint32_t from);
  std::string CallOf(uint32_t target);
  std::map<uint32_t, Lag> Lags() const;
  std::string Complete(const Lag& lag) const;

  const Code& code_;
  const Function& function_;
  std::set<uint32_t>& called_;
  const bool handles_jumps_;  // guest jumps may end in this function's frame
  std::map<uint32_t, Step> steps_;
  std::set<uint32_t> labels_;
  std::vector<uint32_t> raises_;
  bool keeps_carried_flags_ = false;
};

std::string FunctionWriter::Reload() const {
  return std::string(
             "\n  eax = c.eax; ecx = c.ecx; edx = c.edx; ebx = c.ebx; esp = c.esp; ebp = c.ebp;"
             " esi = c.esi; edi = c.edi; f = ") +
         (keeps_carried_flags_ ? "carried = " : "") + "c.eflags;" + NoteFrame();
}

// For the handler of guest jumps, which only knows what it is told.
std::string FunctionWriter::NoteFrame() const {
  return handles_jumps_ ? " frame.ebp = ebp;" : "";
}

std::string FunctionWriter::CallOf(uint32_t target) {
  called_.insert(target);
  return NameOf(target) + "(c);";
}

// Ends the function with a jump to another one: a host tail call, which no handler may cover.
std::string FunctionWriter::Leave(const std::string& call, const std::string& to, uint32_t from) {
  if (!handles_jumps_) return kComplete + call + " return;";
  return kComplete + std::string("frame.Leave(") + to + ", " + Hex(from) + "); return;";
}

std::string FunctionWriter::GoTo(const Insn& from, uint32_t target, Step& step) {
  if (code_.IsLocal(function_, target)) {
    step.to.push_back(target);
    labels_.insert(target);
    return "goto " + Label(target) + ";";
  }
  if (code_.functions().contains(target)) return Leave(CallOf(target), Hex(target), from.va);
  return kComplete + std::string("BadJump(c, ") + Hex(from.va) + ", " + Hex(target) + ");";
}

void FunctionWriter::Divide(const Insn& insn, Step& step) {
  const std::string name = insn.id == X86_INS_DIV ? "Div" : "Idiv";
  const std::string fails =
      kComplete + std::string("RaiseDivideError(c, ") + Hex(insn.va) + ");" + Reload() + " }";
  if (insn.op(0).size == 4) {
    step.text = "if (!" + name + "<4>(eax, edx, " + Read(insn.op(0)) + ")) { " + fails;
    step.writes = 1 << 0 | 1 << 2;
    return;
  }
  const int size = insn.op(0).size;
  const std::string type = TypeOf(insn.op(0));
  const std::string hi = size == 1 ? "eax >> 8" : "edx";
  step.text = "{ " + type + " lo = " + type + "(eax), hi = " + type + "(" + hi + "); if (!" + name +
              "<" + std::to_string(size) + ">(lo, hi, " + Read(insn.op(0)) + ")) { " + fails +
              " else { SetLow(eax, lo); " + (size == 1 ? "SetHigh(eax, hi);" : "SetLow(edx, hi);") +
              " } }";
  step.writes = 1 << 0 | (size == 1 ? 0 : 1 << 2);
}

void FunctionWriter::Transfer(const Insn& insn, Step& step) {
  const bool direct = insn.x86.op_count > 0 && insn.op(0).type == X86_OP_IMM;
  const uint32_t target = direct ? static_cast<uint32_t>(insn.op(0).imm) : 0;
  const std::string va = Hex(insn.va);
  switch (code_.FlowOf(insn)) {
    case Flow::Branch: {
      std::string condition = Condition(insn);
      if (insn.id == X86_INS_JECXZ) condition = "ecx == 0";
      if (insn.id == X86_INS_LOOP) condition = "--ecx != 0";
      if (insn.id == X86_INS_LOOPE) condition = "--ecx != 0 && f.zf";
      if (insn.id == X86_INS_LOOPNE) condition = "--ecx != 0 && !f.zf";
      if (condition[0] == '-') step.writes = 1 << 1;
      step.text = "if (" + condition + ") { " + GoTo(insn, target, step) + " }";
      break;
    }
    case Flow::Jump:
      step.text = GoTo(insn, target, step);
      break;
    case Flow::Table:
      step.text = "to = " + Read(insn.op(0)) + "; switch (to) {";
      for (const uint32_t place : function_.tables.at(insn.va)) {
        step.text += " case " + Hex(place) + ": " + GoTo(insn, place, step);
      }
      step.text += " default: " + (kComplete + ("BadJump(c, " + va)) + ", to); }";
      break;
    case Flow::Dispatch:
      step.text = "to = " + Read(insn.op(0)) + "; ";
      if (code_.LeavesFrame(function_, insn)) {
        step.text += kComplete + ("throw GuestResume{to, ebp, " + va) + "};";
        raises_.push_back(insn.va);
      } else {
        step.text += Leave("Dispatch(c, to, " + va + ");", "to", insn.va);
      }
      break;
    case Flow::Call: {
      if (!direct) step.text = "to = " + Read(insn.op(0)) + "; ";
      step.text += "St<u32>(b, esp - 4, " + Hex(insn.next) + "); esp -= 4; " + kComplete;
      step.writes = kEsp;
      step.text += !direct ? "Dispatch(c, to, " + va + ");"
                   : code_.functions().contains(target)
                       ? CallOf(target)
                       : "BadJump(c, " + va + ", " + Hex(target) + ");";
      if (code_.EndsFunction(insn)) {
        step.text += " Unreachable(c, " + va + ");";
      } else {
        step.text += Reload();
        step.reloads = true;
      }
      break;
    }
    case Flow::Return:
      step.text =
          "esp += " + std::to_string(4 + (direct ? target : 0)) + "; " + kComplete + "return;";
      step.writes = kEsp;
      break;
    default:
      break;
  }
}

Step FunctionWriter::Translate(const Insn& insn) {
  Step step;
  const Flow flow = code_.FlowOf(insn);
  if (flow == Flow::Never) {
    step.text = kComplete + std::string("Unimplemented(c, ") + Hex(insn.va) + ", \"" +
                insn.mnemonic() + "\");";
    return step;
  }
  if (insn.id == X86_INS_INT3 || insn.id == X86_INS_INT || insn.id == X86_INS_UD2) {
    step.text = kComplete + std::string("Trap(c, ") + Hex(insn.va) + ");" + Reload();
    step.reloads = true;
  } else if (insn.id == X86_INS_DIV || insn.id == X86_INS_IDIV) {
    Divide(insn, step);
  } else if (flow != Flow::Next) {
    Transfer(insn, step);
  } else {
    Statement statement = Compute(insn);
    step.text = std::move(statement.text);
    step.flags = std::move(statement.flags);
    step.writes = statement.writes;
    if (step.writes & kEbp) step.text += NoteFrame();
  }
  const bool last = code_.EndsFunction(insn);
  if (flow == Flow::Stop || (flow == Flow::Next && last)) {
    step.text += " " + (kComplete + std::string("return;"));
  } else if (flow == Flow::Next || flow == Flow::Branch || (flow == Flow::Call && !last)) {
    // The next instruction in the text may be another one where code overlaps.
    const auto next = function_.insns.upper_bound(insn.va);
    if (next == function_.insns.end() || next->first != insn.next) {
      step.text += " " + GoTo(insn, insn.next, step);
    } else {
      step.to.push_back(insn.next);
    }
  }
  return step;
}

// Joins x87 instructions into runs, which take the place of the first. Instructions between them go
// on behind the run, if it makes no difference when they are carried out.
void FunctionWriter::JoinRuns() {
  for (auto at = function_.insns.begin(); at != function_.insns.end();) {
    Run run;
    std::vector<Step*> members;
    bool moved = false;
    uint8_t moved_writes = 0;
    auto next = at;
    for (; next != function_.insns.end(); ++next) {
      const Insn& insn = next->second;
      Step& step = steps_.at(next->first);
      if (next != at &&
          (labels_.contains(next->first) || std::prev(next)->second.next != insn.va)) {
        break;
      }
      const X87 what = DecodeX87(insn);
      if (what.kind != X87::None) {
        const bool overtakes = (moved_writes & RegistersInAddress(insn)) != 0 ||
                               (moved && what.kind == X87::StatusToAx);
        if (overtakes || !run.Add(insn, what)) break;
        members.push_back(&step);
      } else if (members.empty() || code_.FlowOf(insn) != Flow::Next || TouchesMemory(step) ||
                 step.text.find(kComplete) != std::string::npos ||
                 (step.writes & (kEsp | kEbp)) != 0) {
        break;
      } else {
        moved = true;
        moved_writes |= step.writes;
      }
    }
    if (!members.empty()) {
      for (Step* const member : members) member->text.clear();
      members.front()->text = run.Text();
    }
    at = next == at ? std::next(at) : next;
  }
}

// What the context lacks before each instruction.
std::map<uint32_t, Lag> FunctionWriter::Lags() const {
  std::map<uint32_t, Lag> lags{{function_.entry, {}}};
  std::vector<uint32_t> open{function_.entry};
  while (!open.empty()) {
    const uint32_t va = open.back();
    open.pop_back();
    const Step& step = steps_.at(va);
    const Lag after = lags[va].After(step);
    for (const uint32_t to : step.to) {
      const auto [at, is_new] = lags.emplace(to, after);
      if (is_new || at->second.Join(after)) open.push_back(to);
    }
  }
  return lags;
}

std::string FunctionWriter::Complete(const Lag& lag) const {
  std::string text;
  for (int reg = 0; reg < 8; ++reg) {
    const std::string name = kRegisters[reg];
    if (lag.registers >> reg & 1) text += "c." + name + " = " + name + "; ";
  }
  const std::string before = keeps_carried_flags_ ? "carried" : "c.eflags";
  return text + "c.eflags = " + (lag.flags.empty() ? "Unchanged(" : lag.flags + "(f, ") + before +
         "); ";
}

void FunctionWriter::Write(std::ostream& out, const std::string& name) {
  const std::map<uint32_t, Lag> lags = Lags();
  if (handles_jumps_) {
    out << "[[gnu::noinline]] static void body_" << name
        << "(Ctx& c, [[maybe_unused]] Frame& frame) {\n";
  } else {
    out << "void " << name << "(Ctx& c) {\n";
  }
  out << "  [[maybe_unused]] u8* const b = g_guest_base;\n"
      << "  [[maybe_unused]] u32 eax = c.eax, ecx = c.ecx, edx = c.edx, ebx = c.ebx;\n"
      << "  [[maybe_unused]] u32 esp = c.esp, ebp = c.ebp, esi = c.esi, edi = c.edi;\n"
      << "  [[maybe_unused]] u32 to;\n"
      << "  [[maybe_unused]] const u32 fs = c.fs_base;\n"
      << "  Fl f(c.eflags);\n";
  if (keeps_carried_flags_) out << "  u32 carried = c.eflags;\n";
  if (function_.insns.begin()->first != function_.entry) {
    out << "  goto " << Label(function_.entry) << ";\n";
    labels_.insert(function_.entry);
  }
  for (const auto& [va, step] : steps_) {
    if (labels_.contains(va)) out << Label(va) << ":\n";
    const Insn& insn = function_.insns.at(va);
    if (insn.id == X86_INS_NOP) continue;
    out << "  // " << Hex(va).substr(2) << "  " << insn.text << "\n";
    if (step.text.empty()) continue;
    out << "  ";
    Lag lag = lags.at(va);
    lag.registers |= step.writes;
    for (const char ch : step.text) {
      ch == kComplete ? out << Complete(lag) : out << ch;
    }
    out << "\n";
  }
  out << "}\n";
  if (!handles_jumps_) return;
  out << "void " << name << "(Ctx& c) {\n  RunInFrame<body_" << name << ", "
      << (function_.is_start ? "true" : "false");
  for (const uint32_t raise : raises_) out << ", " << Hex(raise);
  out << ">(c);\n}\n";
}

}  // namespace

std::string NameOf(uint32_t entry) {
  return "f_" + Hex(entry).substr(2);
}

void WriteFunction(std::ostream& out, const Code& code, const Function& function, bool replaced,
                   std::set<uint32_t>& called) {
  FunctionWriter(code, function, called)
      .Write(out, NameOf(function.entry) + (replaced ? "_lifted" : ""));
}

}  // namespace translate
