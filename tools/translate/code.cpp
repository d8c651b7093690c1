/*
 * Finds the code in a 32-bit x86 image by following it from known addresses, with capstone as the
 * decoder. The constructor does all of it: Follow collects the instructions that can be reached
 * from an entry, asks FlowOf how control leaves each one, and then follows the functions they lead
 * to. The listed functions must go first, because that pass finds the jump tables whose slots the
 * pass over the relocations leaves out.
 */
#include "translate/code.h"

#include <algorithm>
#include <stdexcept>
#include <string_view>

namespace translate {
namespace {

// Instructions that no game's code holds; they turn up where data is taken for code. Running into
// one ends the program.
constexpr std::string_view kNeverRun[] = {"undecodable", "aaa",   "aad", "aam",   "aas", "bound",
                                          "cli",         "daa",   "das", "enter", "in",  "insb",
                                          "insd",        "iretd", "lds", "les",   "out", "outsd",
                                          "fisttp",      "salc",  "sti", "str"};

bool IsFar(unsigned id) {
  return id == X86_INS_LJMP || id == X86_INS_LCALL;
}

bool IsConditionalJump(unsigned id) {
  switch (id) {
    case X86_INS_JO:
    case X86_INS_JNO:
    case X86_INS_JB:
    case X86_INS_JAE:
    case X86_INS_JE:
    case X86_INS_JNE:
    case X86_INS_JBE:
    case X86_INS_JA:
    case X86_INS_JS:
    case X86_INS_JNS:
    case X86_INS_JP:
    case X86_INS_JNP:
    case X86_INS_JL:
    case X86_INS_JGE:
    case X86_INS_JLE:
    case X86_INS_JG:
    case X86_INS_JECXZ:
    case X86_INS_LOOP:
    case X86_INS_LOOPE:
    case X86_INS_LOOPNE:
      return true;
    default:
      return false;
  }
}

// On 32-bit Windows fs:[0] heads the thread's chain of exception handlers. A write to it changes
// the chain; a mov that reads it has the memory as its second operand and does not count.
bool LinksExceptionRecord(const Insn& insn) {
  if (insn.id != X86_INS_MOV && insn.id != X86_INS_POP) return false;
  const cs_x86_op& to = insn.op(0);
  return to.type == X86_OP_MEM && to.mem.segment == X86_REG_FS && to.mem.base == X86_REG_INVALID &&
         to.mem.index == X86_REG_INVALID && to.mem.disp == 0;
}

}  // namespace

Code::Code(const Image& image) : image_(image) {
  if (cs_open(CS_ARCH_X86, CS_MODE_32, &capstone_) != CS_ERR_OK) {
    throw std::runtime_error("capstone does not start");
  }
  // Decode reads the detail of each instruction, which capstone leaves out by default.
  cs_option(capstone_, CS_OPT_DETAIL, CS_OPT_ON);

  for (const auto& [va, name] : image.functions) Follow(va);
  // Addresses of code that is no function's start: the blocks in which exception handling goes on.
  // The jump tables are known by now, and their cases need no entry.
  for (const uint32_t slot : image.relocations) {
    const uint32_t target = image.Word(slot);
    if (image.InCode(target) && !case_slots_.contains(slot)) Follow(target);
  }
  for (const auto& [entry, function] : functions_) {
    for (const auto& [va, insn] : function.insns) {
      // An entry may be a block in the middle of a function, so the start of that function is kept
      // instead.
      if (LinksExceptionRecord(insn)) linking_.insert(StartOf(entry));
    }
  }
}

Code::~Code() {
  cs_close(&capstone_);
}

Insn Code::Decode(uint32_t va) const {
  const size_t offset = va - image_.code_begin;
  cs_insn* found = nullptr;
  const size_t count =
      cs_disasm(capstone_, &image_.code[offset], image_.code.size() - offset, va, 1, &found);
  Insn insn;
  insn.va = va;
  // From here on, what a failed decoding returns. Its text stands in kNeverRun, so that FlowOf
  // ends the path there.
  insn.next = va + 1;
  insn.text = "undecodable";
  if (count == 0) return insn;
  insn.next = va + found->size;
  insn.id = found->id;
  insn.text = std::string(found->mnemonic) + " " + found->op_str;
  if (IsFar(insn.id)) insn.text.erase(0, 1);  // "ljmp" is reported as "jmp"
  // Copied now, because cs_free takes the detail away.
  insn.x86 = found->detail->x86;
  cs_free(found, count);
  return insn;
}

// With functions at 0x1000 and 0x1400, 0x13FF gives 0x1000 and 0x1400 gives itself; an address
// before the first function gives 0.
uint32_t Code::StartOf(uint32_t va) const {
  const auto next = image_.functions.upper_bound(va);
  return next == image_.functions.begin() ? 0 : std::prev(next)->first;
}

// The entry is local even when it is a function's start, so a loop back to it stays inside. Other
// starts are not local.
bool Code::IsLocal(const Function& function, uint32_t target) const {
  return target == function.entry ||
         (image_.InCode(target) && StartOf(target) == StartOf(function.entry) &&
          !image_.functions.contains(target));
}

// True when nothing but padding (nop or int3) lies between the instruction and the next function
// or the end of the code. Follow then does not go on behind a call that ends its function.
bool Code::EndsFunction(const Insn& insn) const {
  uint32_t va = insn.next;
  while (image_.InCode(va) && !image_.functions.contains(va)) {
    const uint8_t byte = image_.code[va - image_.code_begin];
    if (byte != 0x90 && byte != 0xCC) return false;
    ++va;
  }
  return true;
}

// Looks back from the jump, by address, for the last mov or lea into ebp: "mov ebp, [esp + 8]"
// gives true, "mov ebp, esp" false. A pop, a leave or any change of flow on the way ends the
// search with false.
bool Code::LeavesFrame(const Function& function, const Insn& jump) const {
  for (auto at = function.insns.find(jump.va); at != function.insns.begin();) {
    const Insn& insn = (--at)->second;
    if (insn.id == X86_INS_POP || insn.id == X86_INS_LEAVE || FlowOf(insn) != Flow::Next) break;
    if ((insn.id == X86_INS_MOV || insn.id == X86_INS_LEA) && insn.op(0).type == X86_OP_REG &&
        insn.op(0).reg == X86_REG_EBP) {
      return insn.op(1).type == X86_OP_MEM;
    }
  }
  return false;
}

Flow Code::FlowOf(const Insn& insn) const {
  if (IsConditionalJump(insn.id)) return Flow::Branch;
  if (IsFar(insn.id)) return Flow::Never;
  if (std::ranges::find(kNeverRun, insn.mnemonic()) != std::end(kNeverRun)) return Flow::Never;
  switch (insn.id) {
    case X86_INS_JMP: {
      const cs_x86_op& to = insn.op(0);
      if (to.type == X86_OP_IMM) return Flow::Jump;
      // The form [index * 4 + table] makes a table. Other indirect jumps, such as "jmp eax", are a
      // Dispatch, for which Follow adds no targets.
      const bool table = to.type == X86_OP_MEM && to.mem.base == X86_REG_INVALID &&
                         to.mem.index != X86_REG_INVALID && to.mem.scale == 4 &&
                         image_.HoldsAddress(static_cast<uint32_t>(to.mem.disp));
      return table ? Flow::Table : Flow::Dispatch;
    }
    case X86_INS_CALL:
      return Flow::Call;
    case X86_INS_RET:
      return Flow::Return;
    case X86_INS_UD2:
      return Flow::Stop;
    default:
      return Flow::Next;
  }
}

// The table ends at a word that is no address of this function, or where other data begins.
std::vector<uint32_t> Code::Cases(uint32_t jump, uint32_t table) const {
  std::vector<uint32_t> cases;
  for (uint32_t slot = table; image_.HoldsAddress(slot); slot += 4) {
    // The jump itself refers to the first slot, so that one is exempt.
    if (slot != table && image_.referenced.contains(slot)) break;
    const uint32_t target = image_.Word(slot);
    if (!image_.InCode(target) || StartOf(target) != StartOf(jump)) break;
    cases.push_back(target);
  }
  return cases;
}

void Code::Follow(uint32_t entry) {
  if (functions_.contains(entry)) return;
  // Entered before its code is walked, so that functions which call each other do not recurse
  // without end.
  Function& function = functions_[entry];
  function.entry = entry;
  function.is_start = image_.functions.contains(entry);

  std::vector<uint32_t> called;
  std::vector<uint32_t> open{entry};
  const auto go = [&](uint32_t target) {
    (IsLocal(function, target) ? open : called).push_back(target);
  };
  while (!open.empty()) {
    const uint32_t va = open.back();
    open.pop_back();
    if (function.insns.contains(va)) continue;
    const Insn& insn = function.insns.emplace(va, Decode(va)).first->second;
    const Flow flow = FlowOf(insn);
    if (flow == Flow::Table) {
      const uint32_t table = static_cast<uint32_t>(insn.op(0).mem.disp);
      std::vector<uint32_t> cases = Cases(va, table);
      // Done before sorting, while the index still gives the slot. Cases A, B, A take three slots
      // but leave two targets in tables.
      for (size_t i = 0; i < cases.size(); ++i) case_slots_.insert(table + 4 * i);
      open.insert(open.end(), cases.begin(), cases.end());
      std::sort(cases.begin(), cases.end());
      cases.erase(std::unique(cases.begin(), cases.end()), cases.end());
      function.tables[va] = std::move(cases);
    }
    if ((flow == Flow::Branch || flow == Flow::Jump || flow == Flow::Call) &&
        insn.op(0).type == X86_OP_IMM) {
      const uint32_t target = static_cast<uint32_t>(insn.op(0).imm);
      // The target of a call goes among the functions even when it lies inside this one; that of a
      // jump does so when it is not local.
      flow == Flow::Call ? called.push_back(target) : go(target);
    }
    const bool goes_on = flow == Flow::Next || flow == Flow::Branch || flow == Flow::Call;
    if (goes_on && !EndsFunction(insn)) go(insn.next);
  }
  for (const uint32_t target : called) {
    if (image_.InCode(target)) Follow(target);
  }
}

}  // namespace translate
