#include "translate/compute.h"

#include <stdexcept>

#include "translate/operands.h"
#include "translate/x87.h"

namespace translate {
namespace {

constexpr uint8_t kLock = 0xF0, kRepne = 0xF2, kRep = 0xF3, kOperand16 = 0x66;

class Computation {
 public:
  explicit Computation(const Insn& insn) : insn_(insn) {}

  Statement Run() {
    const X87 x87 = DecodeX87(insn_);
    statement_.flags = Flags(x87);
    if (x87.kind != X87::None) {
      if (x87.kind == X87::StatusToAx) Changes(X86_REG_EAX);
      statement_.text = ExactX87(insn_, x87);
    } else {
      statement_.text = IsString() ? String() : Text();
    }
    return std::move(statement_);
  }

 private:
  const cs_x86_op& To() const { return insn_.op(0); }

  // Instructions that are not listed may leave any mixture of new and old flags.
  std::string Flags(const X87& x87) const {
    if (x87.kind != X87::None) return x87.kind == X87::CompareToFlags ? "Pack" : "";
    if (IsString()) return (insn_.x86.opcode[0] & 6) == 6 ? "Pack" : "";
    if (insn_.x86.prefix[0] == kLock) return "Pack";
    switch (insn_.id) {
      case X86_INS_ADD:
        return "PackAdd<" + TypeOf(To()) + ">";
      case X86_INS_INC:
        return "PackInc<" + TypeOf(To()) + ">";
      case X86_INS_DEC:
        return "PackDec<" + TypeOf(To()) + ">";
      case X86_INS_SUB:
      case X86_INS_CMP:
      case X86_INS_NEG:
      case X86_INS_AND:
      case X86_INS_OR:
      case X86_INS_XOR:
      case X86_INS_TEST:
        return "PackSub<" + TypeOf(To()) + ">";
      case X86_INS_MOV:
      case X86_INS_MOVZX:
      case X86_INS_MOVSX:
      case X86_INS_LEA:
      case X86_INS_PUSH:
      case X86_INS_POP:
      case X86_INS_LEAVE:
      case X86_INS_NOP:
      case X86_INS_NOT:
      case X86_INS_XCHG:
      case X86_INS_BSWAP:
      case X86_INS_CDQ:
      case X86_INS_CWDE:
        return "";
      default:
        return "Pack";
    }
  }

  // The last operand; a constant has the size of what it works on.
  std::string Source(int i = 1) const {
    cs_x86_op op = insn_.op(i);
    if (op.type == X86_OP_IMM) op.size = To().size;
    return Read(op);
  }

  void Changes(unsigned reg) { statement_.writes |= 1 << RegisterIndex(reg); }

  std::string Set(const cs_x86_op& op, const std::string& value) {
    if (op.type == X86_OP_REG) Changes(op.reg);
    return Write(op, value);
  }

  // Replaces the first operand by what an operation makes of it and of the further arguments.
  std::string Change(const std::string& operation, const std::string& arguments = "") {
    const std::string type = TypeOf(To());
    if (insn_.x86.prefix[0] != kLock) {
      return Set(To(), operation + "<" + type + ">(f, " + Read(To()) + arguments + ")");
    }
    return InOneStep("return " + operation + "<" + type + ">(f, old" + arguments + ");") + ";";
  }

  std::string InOneStep(const std::string& next) const {
    const std::string type = TypeOf(To());
    return "Locked<" + type + ">(b, " + AddressOf(To()) + ", [&](" + type + " old) { " + next +
           " })";
  }

  std::string Logic(const char* op) {
    const std::string type = TypeOf(To());
    if (insn_.x86.prefix[0] == kLock) {
      return InOneStep("return Logic<" + type + ">(f, old " + op + " " + Source() + ");") + ";";
    }
    return Set(To(), "Logic<" + type + ">(f, " + Read(To()) + " " + op + " " + Source() + ")");
  }

  std::string Shift(const char* operation) {
    return Change(operation, ", " + (insn_.x86.op_count > 1 ? Read(insn_.op(1)) : "1"));
  }

  std::string Multiply(bool with_sign) {
    if (insn_.x86.op_count == 1) {
      const char* const name = with_sign ? "ImulWide" : "MulWide";
      Changes(X86_REG_EAX);
      if (To().size == 4) {
        Changes(X86_REG_EDX);
        return std::string(name) + "(f, eax, edx, " + Read(To()) + ");";
      }
      if (To().size != 1) Unknown();
      return "{ u8 lo = u8(eax), hi = 0; " + std::string(name) + "(f, lo, hi, " + Read(To()) +
             "); SetLow(eax, lo); SetHigh(eax, hi); }";
    }
    const bool three = insn_.x86.op_count == 3;
    return Set(To(), "Imul<" + TypeOf(To()) + ">(f, " + Source(three ? 1 : 0) + ", " +
                         Source(three ? 2 : 1) + ")");
  }

  // The bits of a memory operand are numbered on through the bytes behind it.
  std::string BitTest(const char* change) {
    const std::string bits = std::to_string(8 * To().size - 1);
    std::string offset = insn_.op(1).type == X86_OP_IMM
                             ? std::to_string(insn_.op(1).imm & (8 * To().size - 1))
                             : Source();
    if (To().type == X86_OP_REG) {
      std::string text = "f.cf = " + Read(To()) + " >> (" + offset + " & " + bits + ") & 1;";
      if (*change) {
        text +=
            " " + Set(To(), Read(To()) + " " + change + "(1u << (" + offset + " & " + bits + "))");
      }
      return text;
    }
    if (insn_.x86.prefix[0] == kLock) Unknown();
    std::string text = "{ const u32 at = BitByte(" + AddressOf(To()) + ", " + offset +
                       "); const u8 old = Ld<u8>(b, at); const int bit = " + offset +
                       " & 7; f.cf = old >> bit & 1;";
    if (*change) text += std::string(" St<u8>(b, at, u8(old ") + change + "(1 << bit)));";
    return text + " }";
  }

  std::string Exchange() {
    const cs_x86_op &first = insn_.op(0), &second = insn_.op(1);
    const cs_x86_op& memory = first.type == X86_OP_MEM ? first : second;
    const cs_x86_op& reg = first.type == X86_OP_MEM ? second : first;
    if (memory.type == X86_OP_MEM) {
      return Set(reg, "Xchg<" + TypeOf(reg) + ">(b, " + AddressOf(memory) + ", " + Read(reg) + ")");
    }
    return "{ const " + TypeOf(first) + " old = " + Read(first) + "; " + Set(first, Read(second)) +
           " " + Set(second, "old") + " }";
  }

  bool IsString() const {
    const uint8_t opcode = insn_.x86.opcode[0];
    return (opcode >= 0xA4 && opcode <= 0xA7) || (opcode >= 0xAA && opcode <= 0xAF);
  }

  std::string String() {
    const uint8_t opcode = insn_.x86.opcode[0];
    const bool wide = (opcode & 1) != 0, half = insn_.x86.prefix[2] == kOperand16;
    const std::string type = !wide ? "<u8>" : half ? "<u16>" : "<u32>";
    std::string element;
    bool compares = false;
    switch (opcode & ~1) {
      case 0xA4:
        element = "Movs" + type + "(b, f, esi, edi);";
        break;
      case 0xA6:
        element = "Cmps" + type + "(b, f, esi, edi);";
        compares = true;
        break;
      case 0xAA:
        element = "Stos" + type + "(b, f, eax, edi);";
        break;
      case 0xAC:
        element = "Lods" + type + "(b, f, eax, esi);";
        Changes(X86_REG_EAX);
        break;
      case 0xAE:
        element = "Scas" + type + "(b, f, eax, edi);";
        compares = true;
        break;
    }
    Changes(X86_REG_ESI);
    Changes(X86_REG_EDI);
    const uint8_t repeat = insn_.x86.prefix[0];
    if (repeat != kRep && repeat != kRepne) return element;
    Changes(X86_REG_ECX);
    if (!compares) return "for (; ecx != 0; --ecx) " + element;
    return "while (ecx != 0) { " + element + " --ecx; if (" + (repeat == kRep ? "!" : "") +
           "f.zf) break; }";
  }

  std::string Text() {
    const std::string type = insn_.x86.op_count > 0 ? TypeOf(To()) : "";
    switch (insn_.id) {
      case X86_INS_NOP:
        return "";
      case X86_INS_MOV:
        return Set(To(), Source());
      case X86_INS_MOVZX:
        return Set(To(), Read(insn_.op(1)));
      case X86_INS_MOVSX:
        return Set(To(), type + "(Signed(" + Read(insn_.op(1)) + "))");
      case X86_INS_LEA:
        return Set(To(), AddressOf(insn_.op(1)));
      case X86_INS_XCHG:
        return Exchange();
      case X86_INS_BSWAP:
        return Set(To(), "__builtin_bswap32(" + Read(To()) + ")");
      case X86_INS_CDQ:
        Changes(X86_REG_EDX);
        return "edx = u32(int32_t(eax) >> 31);";
      case X86_INS_CWDE:
        Changes(X86_REG_EAX);
        return "eax = u32(int16_t(eax));";
      case X86_INS_CBW:
        Changes(X86_REG_EAX);
        return "SetLow(eax, u16(int8_t(eax)));";
      case X86_INS_CWD:
        Changes(X86_REG_EDX);
        return "SetLow(edx, u16(int16_t(eax) >> 15));";

      case X86_INS_PUSH: {
        cs_x86_op value = To();
        value.size = 4;
        if (To().type != X86_OP_IMM && To().size != 4) Unknown();
        Changes(X86_REG_ESP);
        return "St<u32>(b, esp - 4, " + Read(value) + "); esp -= 4;";
      }
      case X86_INS_POP:
        if (To().size != 4) Unknown();
        Changes(X86_REG_ESP);
        if (To().type == X86_OP_REG && To().reg == X86_REG_ESP) return "esp = Ld<u32>(b, esp);";
        // An address in terms of esp means esp after the instruction.
        return To().type == X86_OP_MEM ? "esp += 4; " + Write(To(), "Ld<u32>(b, esp - 4)")
                                       : Set(To(), "Ld<u32>(b, esp)") + " esp += 4;";
      case X86_INS_LEAVE:
        Changes(X86_REG_ESP);
        Changes(X86_REG_EBP);
        return "esp = ebp + 4; ebp = Ld<u32>(b, ebp);";
      case X86_INS_PUSHFD:
        Changes(X86_REG_ESP);
        return "St<u32>(b, esp - 4, Pack(f, carried)); esp -= 4;";
      case X86_INS_POPFD:
        Changes(X86_REG_ESP);
        return "f = carried = Ld<u32>(b, esp); esp += 4;";
      case X86_INS_SAHF:
        return "Sahf(f, eax);";
      case X86_INS_LAHF:
        Changes(X86_REG_EAX);
        return "SetHigh(eax, u8(Pack(f, 0)));";
      case X86_INS_CLC:
        return "f.cf = false;";
      case X86_INS_STC:
        return "f.cf = true;";
      case X86_INS_CMC:
        return "f.cf = !f.cf;";
      case X86_INS_CLD:
        return "SetDirection(f, carried, false);";
      case X86_INS_STD:
        return "SetDirection(f, carried, true);";

      case X86_INS_ADD:
        return Change("Add", ", " + Source());
      case X86_INS_ADC:
        return Change("Adc", ", " + Source() + ", f.cf");
      case X86_INS_SUB:
        return Change("Sub", ", " + Source());
      case X86_INS_SBB:
        return Change("Sbb", ", " + Source() + ", f.cf");
      case X86_INS_CMP:
        return "Sub<" + type + ">(f, " + Read(To()) + ", " + Source() + ");";
      case X86_INS_INC:
        return Change("Inc");
      case X86_INS_DEC:
        return Change("Dec");
      case X86_INS_NEG:
        return Change("Neg");
      case X86_INS_NOT:
        return Set(To(), type + "(~" + Read(To()) + ")");
      case X86_INS_AND:
        return Logic("&");
      case X86_INS_OR:
        return Logic("|");
      case X86_INS_XOR:
        return Logic("^");
      case X86_INS_TEST:
        return "Logic<" + type + ">(f, " + Read(To()) + " & " + Source() + ");";
      case X86_INS_SHL:
      case X86_INS_SAL:
        return Shift("Shl");
      case X86_INS_SHR:
        return Shift("Shr");
      case X86_INS_SAR:
        return Shift("Sar");
      case X86_INS_ROL:
        return Shift("Rol");
      case X86_INS_ROR:
        return Shift("Ror");
      case X86_INS_RCL:
        return Shift("Rcl");
      case X86_INS_RCR:
        return Shift("Rcr");
      case X86_INS_SHLD:
        return Change("Shld", ", " + Source() + ", " + Read(insn_.op(2)));
      case X86_INS_SHRD:
        return Change("Shrd", ", " + Source() + ", " + Read(insn_.op(2)));
      case X86_INS_MUL:
        return Multiply(false);
      case X86_INS_IMUL:
        return Multiply(true);
      case X86_INS_BT:
        return BitTest("");
      case X86_INS_BTS:
        return BitTest("| ");
      case X86_INS_BTR:
        return BitTest("& ~");
      case X86_INS_BTC:
        return BitTest("^ ");
      case X86_INS_BSF:
      case X86_INS_BSR:
        if (To().size != 4) Unknown();
        Changes(To().reg);
        return (insn_.id == X86_INS_BSF ? "Bsf(f, " : "Bsr(f, ") + Read(To()) + ", " + Source() +
               ");";

      case X86_INS_XADD:
        if (To().type != X86_OP_MEM) Unknown();
        return Set(insn_.op(1), InOneStep("return Add<" + type + ">(f, old, " + Source() + ");"));
      case X86_INS_CMPXCHG: {
        if (To().type != X86_OP_MEM) Unknown();
        cs_x86_op accumulator = insn_.op(1);
        accumulator.reg = To().size == 4 ? X86_REG_EAX : To().size == 2 ? X86_REG_AX : X86_REG_AL;
        return Set(accumulator, InOneStep("Sub<" + type + ">(f, " + Read(accumulator) +
                                          ", old); return f.zf ? " + Source() + " : old;"));
      }
      default:
        break;
    }
    const uint8_t* const opcode = insn_.x86.opcode;
    if (opcode[0] == 0x0F && opcode[1] >> 4 == 9) return Set(To(), "u8(" + Condition(insn_) + ")");
    if (opcode[0] == 0x0F && opcode[1] >> 4 == 4) {
      return "{ const " + type + " value = " + Source() + "; if (" + Condition(insn_) + ") " +
             Set(To(), "value") + " }";
    }
    Unknown();
  }

  [[noreturn]] void Unknown() const {
    throw std::runtime_error(Hex(insn_.va) + ": no translation for \"" + insn_.text + "\"");
  }

  const Insn& insn_;
  Statement statement_;
};

}  // namespace

std::string Condition(const Insn& insn) {
  static constexpr const char* kConditions[] = {
      "f.of", "!f.of", "f.cf", "!f.cf", "f.zf",   "!f.zf",   "(f.cf | f.zf)",   "!(f.cf | f.zf)",
      "f.sf", "!f.sf", "f.pf", "!f.pf", "f.less", "!f.less", "(f.less | f.zf)", "!(f.less | f.zf)"};
  const uint8_t* const opcode = insn.x86.opcode;
  return kConditions[(opcode[0] == 0x0F ? opcode[1] : opcode[0]) & 15];
}

bool KeepsCarriedFlags(const Insn& insn) {
  return insn.id == X86_INS_CLD || insn.id == X86_INS_STD || insn.id == X86_INS_POPFD ||
         insn.id == X86_INS_PUSHFD;
}

Statement Compute(const Insn& insn) {
  return Computation(insn).Run();
}

}  // namespace translate
