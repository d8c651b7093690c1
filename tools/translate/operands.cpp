#include "translate/operands.h"

#include <cstdio>
#include <stdexcept>

namespace translate {
namespace {

bool IsHighByte(unsigned reg) {
  return reg == X86_REG_AH || reg == X86_REG_CH || reg == X86_REG_DH || reg == X86_REG_BH;
}

}  // namespace

std::string Hex(uint32_t value) {
  char text[16];
  std::snprintf(text, sizeof text, "0x%08X", value);
  return text;
}

int RegisterIndex(unsigned reg) {
  switch (reg) {
    case X86_REG_EAX:
    case X86_REG_AX:
    case X86_REG_AL:
    case X86_REG_AH:
      return 0;
    case X86_REG_ECX:
    case X86_REG_CX:
    case X86_REG_CL:
    case X86_REG_CH:
      return 1;
    case X86_REG_EDX:
    case X86_REG_DX:
    case X86_REG_DL:
    case X86_REG_DH:
      return 2;
    case X86_REG_EBX:
    case X86_REG_BX:
    case X86_REG_BL:
    case X86_REG_BH:
      return 3;
    case X86_REG_ESP:
    case X86_REG_SP:
      return 4;
    case X86_REG_EBP:
    case X86_REG_BP:
      return 5;
    case X86_REG_ESI:
    case X86_REG_SI:
      return 6;
    case X86_REG_EDI:
    case X86_REG_DI:
      return 7;
    default:
      return -1;
  }
}

std::string TypeOf(const cs_x86_op& op) {
  return "u" + std::to_string(8 * op.size);
}

std::string AddressOf(const cs_x86_op& op) {
  std::string text;
  const auto add = [&](const std::string& term) { text += (text.empty() ? "" : " + ") + term; };
  if (op.mem.segment == X86_REG_FS) add("fs");
  if (op.mem.base != X86_REG_INVALID) add(kRegisters[RegisterIndex(op.mem.base)]);
  if (op.mem.index != X86_REG_INVALID) {
    const std::string index = kRegisters[RegisterIndex(op.mem.index)];
    add(op.mem.scale == 1 ? index : index + " * " + std::to_string(op.mem.scale));
  }
  const int32_t disp = static_cast<int32_t>(op.mem.disp);
  if (text.empty()) return Hex(disp);
  if (disp > -0x10000 && disp < 0) return text + " - " + std::to_string(-disp);
  if (disp >= 0x10000 || disp < 0) return text + " + " + Hex(disp);
  return disp == 0 ? text : text + " + " + std::to_string(disp);
}

std::string Read(const cs_x86_op& op) {
  switch (op.type) {
    case X86_OP_REG: {
      const int index = RegisterIndex(op.reg);
      if (index < 0) throw std::runtime_error("unknown register");
      const std::string reg = kRegisters[index];
      if (op.size == 4) return reg;
      return TypeOf(op) + "(" + reg + (IsHighByte(op.reg) ? " >> 8)" : ")");
    }
    case X86_OP_IMM: {
      const uint32_t value = static_cast<uint32_t>(op.imm);
      if (op.size == 1) return "u8(" + std::to_string(value & 0xFF) + ")";
      if (op.size == 2) return "u16(" + std::to_string(value & 0xFFFF) + ")";
      return value < 10000 ? std::to_string(value) + "u" : Hex(value) + "u";
    }
    case X86_OP_MEM:
      return "Ld<" + TypeOf(op) + ">(b, " + AddressOf(op) + ")";
    default:
      throw std::runtime_error("unknown operand");
  }
}

std::string Write(const cs_x86_op& op, const std::string& value) {
  if (op.type == X86_OP_MEM) {
    return "St<" + TypeOf(op) + ">(b, " + AddressOf(op) + ", " + value + ");";
  }
  const std::string reg = kRegisters[RegisterIndex(op.reg)];
  if (op.size == 4) return reg + " = " + value + ";";
  return std::string(IsHighByte(op.reg) ? "SetHigh(" : "SetLow(") + reg + ", " + TypeOf(op) + "(" +
         value + "));";
}

}  // namespace translate
