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
      if (reg < 4)
        return {.kind = X87::CopyIf, .name = std::string("!") + kConditions[reg], .i = i};
      break;
    case 0xDC:
      if (arithmetic) return {.kind = X87::ArithToSti, .name = kArithmeticToSti[reg], .i = i};
      break;
    case 0xDE:
      if (arithmetic)
        return {.kind = X87::ArithToSti, .name = kArithmeticToSti[reg], .i = i, .pops = 1};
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

std::string ExactX87(const Insn& insn, const X87& what) {
  const auto call = [](const std::string& function, const std::string& args = "") {
    return "x87::" + function + "(c.fpu" + (args.empty() ? "" : ", " + args) + ")";
  };
  const std::string i = std::to_string(what.i), op = "x87::Op::" + what.name;
  const std::string quiet = what.quiet ? ", true" : ", false";
  std::string address, memory;
  if (insn.x86.op_count > 0 && insn.op(0).type == X86_OP_MEM) {
    address = AddressOf(insn.op(0));
    memory = "Ld<" + what.memory.type + ">(b, " + address + ")";
  }
  const auto store = [&](const std::string& type, const std::string& value) {
    return "St<" + type + ">(b, " + address + ", " + value + ");";
  };
  const std::string& format = what.memory.name;
  std::string text;
  switch (what.kind) {
    case X87::None:
    case X87::Nothing:
      return "";
    case X87::Plain:
      text = call(what.name) + ";";
      break;
    case X87::Load:
      text = call("Load" + format, memory) + ";";
      break;
    case X87::Store:
      text = store(what.memory.type, call("Store" + format));
      break;
    case X87::Arith:
      text = call("Arith" + format, op + ", " + memory) + ";";
      break;
    case X87::Compare:
      text = call("Compare" + format, memory) + ";";
      break;
    case X87::LoadConst:
      text = call("LoadConst", "x87::Const::" + what.name) + ";";
      break;
    case X87::LoadSt:
      text = call("LoadSt", i) + ";";
      break;
    case X87::StoreSt:
      text = call("StoreSt", i) + ";";
      break;
    case X87::Xch:
      text = call("Xch", i) + ";";
      break;
    case X87::Free:
      text = call("Free", i) + ";";
      break;
    case X87::ArithToSt0:
      text = call("ArithSt0Sti", op + ", " + i) + ";";
      break;
    case X87::ArithToSti:
      text = call("ArithStiSt0", op + ", " + i) + ";";
      break;
    case X87::CompareSt:
      text = call("CompareSt", i + quiet) + ";";
      break;
    case X87::CompareToFlags:
      text = "SetCompared(f, " + call("CompareStEFlags", i + quiet) + ");";
      break;
    case X87::CopyIf:
      text = "if (" + what.name + ") " + call("CopySt", i) + ";";
      break;
    case X87::Image:
      text = call(what.name, "b + u32(" + address + ")") + ";";
      break;
    case X87::StatusToAx:
      text = "SetLow(eax, " + call("StatusWord") + ");";
      break;
    case X87::StatusToMemory:
      text = store("u16", call("StatusWord"));
      break;
    case X87::ControlToMemory:
      text = store("u16", call("ControlWord"));
      break;
    case X87::ControlFromMemory:
      text = call("SetControlWord", "Ld<u16>(b, " + address + ")") + ";";
      break;
  }
  for (int pop = 0; pop < what.pops; ++pop) text += " " + call("Pop") + ";";
  return text;
}

}  // namespace translate
