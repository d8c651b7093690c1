#include "translate/x87.h"

#include "translate/operands.h"

namespace translate {
namespace {

// By the middle bits of the second byte. Places 2 and 3 are comparisons.
constexpr const char* kArithmetic[] = {"Add", "Mul", "", "", "Sub", "SubR", "Div", "DivR"};
// With ST(i) as the destination the reversed forms change places.
constexpr const char* kArithmeticToSti[] = {"Add", "Mul", "", "", "SubR", "Sub", "DivR", "Div"};

const X87::Format kF32{"F32", "u32"}, kF64{"F64", "u64"}, kF80{"F80", "x87::F80"};
const X87::Format kI16{"I16", "int16_t"}, kI32{"I32", "int32_t"}, kI64{"I64", "int64_t"};

X87 WithMemory(int opcode, int reg) {
  const auto arith = [&](const X87::Format& format) {
    if (reg != 2 && reg != 3) return X87{X87::Arith, kArithmetic[reg], format};
    return X87{X87::Compare, "", format, 0, reg - 2};
  };
  const auto load = [](const X87::Format& format) { return X87{X87::Load, "", format}; };
  const auto store = [&](const X87::Format& format, int pops) {
    return X87{X87::Store, "", format, 0, pops};
  };
  switch (opcode << 4 | reg) {
    case 0xD90:
      return load(kF32);
    case 0xD92:
      return store(kF32, 0);
    case 0xD93:
      return store(kF32, 1);
    case 0xD94:
      return {X87::Image, "LoadEnv"};
    case 0xD95:
      return {X87::ControlFromMemory};
    case 0xD96:
      return {X87::Image, "StoreEnv"};
    case 0xD97:
      return {X87::ControlToMemory};
    case 0xDB0:
      return load(kI32);
    case 0xDB2:
      return store(kI32, 0);
    case 0xDB3:
      return store(kI32, 1);
    case 0xDB5:
      return load(kF80);
    case 0xDB7:
      return store(kF80, 1);
    case 0xDD0:
      return load(kF64);
    case 0xDD2:
      return store(kF64, 0);
    case 0xDD3:
      return store(kF64, 1);
    case 0xDD4:
      return {X87::Image, "Restore"};
    case 0xDD6:
      return {X87::Image, "Save"};
    case 0xDD7:
      return {X87::StatusToMemory};
    case 0xDF0:
      return load(kI16);
    case 0xDF2:
      return store(kI16, 0);
    case 0xDF3:
      return store(kI16, 1);
    case 0xDF5:
      return load(kI64);
    case 0xDF7:
      return store(kI64, 1);
  }
  switch (opcode) {
    case 0xD8:
      return arith(kF32);
    case 0xDA:
      return arith(kI32);
    case 0xDC:
      return arith(kF64);
    case 0xDE:
      return arith(kI16);
  }
  return {};
}

X87 Plain(int second) {
  static constexpr const char* kConstants[] = {"One", "L2T", "L2E", "Pi", "LG2", "LN2", "Zero"};
  static constexpr const char* kFromF0[] = {
      "F2xm1", "Yl2x",   "Ptan", "Patan",  "Xtract", "Prem1", "DecStp", "IncStp",
      "Prem",  "Yl2xp1", "Sqrt", "SinCos", "RndInt", "Scale", "Sin",    "Cos"};
  switch (second) {
    case 0xD0:
      return {X87::Nothing};
    case 0xE0:
      return {X87::Plain, "Chs"};
    case 0xE1:
      return {X87::Plain, "Abs"};
    case 0xE4:
      return {X87::Plain, "Test"};
    case 0xE5:
      return {X87::Plain, "Examine"};
  }
  if (second >= 0xE8 && second <= 0xEE) return {X87::LoadConst, kConstants[second - 0xE8]};
  if (second >= 0xF0) return {X87::Plain, kFromF0[second - 0xF0]};
  return {};
}

X87 WithRegister(int opcode, int second) {
  static constexpr const char* kConditions[] = {"f.cf", "f.zf", "(f.cf || f.zf)", "f.pf"};
  const int reg = second >> 3 & 7, i = second & 7;
  switch (opcode << 8 | second) {
    case 0xDAE9:
      return {.kind = X87::CompareSt, .i = 1, .pops = 2, .quiet = true};
    case 0xDBE2:
      return {X87::Plain, "ClearExceptions"};
    case 0xDBE3:
      return {X87::Plain, "Init"};
    case 0xDED9:
      return {.kind = X87::CompareSt, .i = 1, .pops = 2};
    case 0xDFE0:
      return {X87::StatusToAx};
  }
  switch (opcode << 4 | reg) {
    case 0xD82:
      return {.kind = X87::CompareSt, .i = i};
    case 0xD83:
      return {.kind = X87::CompareSt, .i = i, .pops = 1};
    case 0xD90:
      return {.kind = X87::LoadSt, .i = i};
    case 0xD91:
      return {.kind = X87::Xch, .i = i};
    case 0xDB5:
      return {.kind = X87::CompareToFlags, .i = i, .quiet = true};
    case 0xDB6:
      return {.kind = X87::CompareToFlags, .i = i};
    case 0xDD0:
      return {.kind = X87::Free, .i = i};
    case 0xDD2:
      return {.kind = X87::StoreSt, .i = i};
    case 0xDD3:
      return {.kind = X87::StoreSt, .i = i, .pops = 1};
    case 0xDD4:
      return {.kind = X87::CompareSt, .i = i, .quiet = true};
    case 0xDD5:
      return {.kind = X87::CompareSt, .i = i, .pops = 1, .quiet = true};
    case 0xDF5:
      return {.kind = X87::CompareToFlags, .i = i, .pops = 1, .quiet = true};
    case 0xDF6:
      return {.kind = X87::CompareToFlags, .i = i, .pops = 1};
  }
  const bool arithmetic = reg != 2 && reg != 3;
  switch (opcode) {
    case 0xD8:
      return {.kind = X87::ArithToSt0, .name = kArithmetic[reg], .i = i};
    case 0xD9:
      return Plain(second);
    case 0xDA:
      if (reg < 4) return {.kind = X87::CopyIf, .name = kConditions[reg], .i = i};
      break;
    case 0xDB:
      if (reg < 4) {
        return {.kind = X87::CopyIf, .name = std::string("!") + kConditions[reg], .i = i};
      }
      break;
    case 0xDC:
      if (arithmetic) return {.kind = X87::ArithToSti, .name = kArithmeticToSti[reg], .i = i};
      break;
    case 0xDE:
      if (arithmetic) {
        return {.kind = X87::ArithToSti, .name = kArithmeticToSti[reg], .i = i, .pops = 1};
      }
      break;
  }
  return {};
}

}  // namespace

X87 DecodeX87(const Insn& insn) {
  const int opcode = insn.x86.opcode[0];
  if (opcode == 0x9B) return {X87::Nothing};
  if (opcode < 0xD8 || opcode > 0xDF) return {};
  const int second = insn.x86.modrm;
  return second < 0xC0 ? WithMemory(opcode, second >> 3 & 7) : WithRegister(opcode, second);
}

X87Call CallOf(const Insn& insn, const X87& what) {
  const std::string i = std::to_string(what.i), op = "x87::Op::" + what.name;
  const std::string quiet = what.quiet ? ", true" : ", false";
  const std::string& format = what.memory.name;
  std::string address, memory;
  if (insn.x86.op_count > 0 && insn.op(0).type == X86_OP_MEM) {
    address = AddressOf(insn.op(0));
    memory = "Ld<" + what.memory.type + ">(b, " + address + ")";
  }
  switch (what.kind) {
    case X87::None:
    case X87::Nothing:
      break;
    case X87::Plain:
      return {what.name, ""};
    case X87::Load:
      return {"Load" + format, memory};
    case X87::Store:
      return {"Store" + format, ""};
    case X87::Arith:
      return {"Arith" + format, op + ", " + memory};
    case X87::Compare:
      return {"Compare" + format, memory};
    case X87::LoadConst:
      return {"LoadConst", "x87::Const::" + what.name};
    case X87::LoadSt:
      return {"LoadSt", i};
    case X87::StoreSt:
      return {"StoreSt", i};
    case X87::Xch:
      return {"Xch", i};
    case X87::Free:
      return {"Free", i};
    case X87::ArithToSt0:
      return {"ArithSt0Sti", op + ", " + i};
    case X87::ArithToSti:
      return {"ArithStiSt0", op + ", " + i};
    case X87::CompareSt:
      return {"CompareSt", i + quiet};
    case X87::CompareToFlags:
      return {"CompareStEFlags", i + quiet};
    case X87::CopyIf:
      return {"CopySt", i};
    case X87::Image:
      return {what.name, "b + u32(" + address + ")"};
    case X87::StatusToAx:
    case X87::StatusToMemory:
      return {"StatusWord", ""};
    case X87::ControlToMemory:
      return {"ControlWord", ""};
    case X87::ControlFromMemory:
      return {"SetControlWord", "Ld<u16>(b, " + address + ")"};
  }
  return {};
}

std::string Deliver(const Insn& insn, const X87& what, const std::string& value) {
  const auto store = [&](const std::string& type) {
    return "St<" + type + ">(b, " + AddressOf(insn.op(0)) + ", " + value + ");";
  };
  switch (what.kind) {
    case X87::Store:
      return store(what.memory.type);
    case X87::StatusToMemory:
    case X87::ControlToMemory:
      return store("u16");
    case X87::StatusToAx:
      return "SetLow(eax, " + value + ");";
    case X87::CompareToFlags:
      return "SetCompared(f, " + value + ");";
    case X87::CopyIf:
      return "if (" + what.name + ") " + value + ";";
    default:
      return value + ";";
  }
}

std::string ExactX87(const Insn& insn, const X87& what) {
  const X87Call call = CallOf(insn, what);
  if (call.function.empty()) return "";
  std::string text = Deliver(insn, what,
                             "x87::" + call.function + "(c.fpu" +
                                 (call.arguments.empty() ? "" : ", " + call.arguments) + ")");
  for (int pop = 0; pop < what.pops; ++pop) text += " x87::Pop(c.fpu);";
  return text;
}

}  // namespace translate
