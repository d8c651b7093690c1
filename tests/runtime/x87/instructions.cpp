/*
 * Pairs each x87 instruction with two functions, one that executes it on the processor's unit and
 * one that calls ours, and compares what they leave behind. Compare saves the State as an image,
 * from which the host function loads the unit and to which it saves it again; our function changes
 * a copy of the State, which is saved afterwards. Both images are normalised, and for approximate
 * instructions the host's takes over our neighbouring results, so that a plain byte comparison of
 * images and operands can decide.
 */
#include "runtime/x87/instructions.h"

#include <cstdio>
#include <cstring>

#include "runtime/x87/value.h"

namespace recomp::x87::test {
namespace {

// `text` in the syntax of the processors' manuals, with the memory operand at rsi.
#define HOST(text)                                                     \
  [](Image& image, Operand& m) {                                       \
    __asm__ volatile(".intel_syntax noprefix\n\tfrstor [rdi]\n\t" text \
                     "\n\tfnsave [rdi]\n\t.att_syntax prefix"          \
                     :                                                 \
                     : "D"(&image), "S"(&m)                            \
                     : "memory", "rax");                               \
  }
// Variadic, so that commas within the statements pass through. The lambda captures nothing, which
// lets it convert to the function pointer in Instruction.
#define OURS(...) [](State& s, [[maybe_unused]] Operand& m) { __VA_ARGS__; }

template <class T>
T Read(const Operand& m) {
  T v;
  std::memcpy(&v, m.bytes, sizeof v);
  return v;
}
// Leaves the bytes above the value as they were, so Compare also notices a store of the wrong
// width.
template <class T>
void Write(Operand& m, T v) {
  std::memcpy(m.bytes, &v, sizeof v);
}
// The significand fills bits[0]; sign and exponent are the low 16 bits of bits[1], and the 48 bits
// above them are dropped.
F80 ReadF80(const Operand& m) {
  return {m.bits[0], static_cast<uint16_t>(m.bits[1])};
}
void WriteF80(Operand& m, F80 v) {
  std::memcpy(m.bytes, &v.sig, 8);
  std::memcpy(m.bytes + 8, &v.se, 2);
}

// Not every maker's processors clear the condition codes that have nothing to tell.
bool CodesAreClear(const State& s) {
  // The exception flags are the lowest bits, so a condition code set above them makes sw exceed
  // the mask.
  return s.sw <= kExceptionMask;
}

// True for magnitudes below 2^(exp - kBias), and for infinities and NaNs, whose exponent is
// kMaxExp.
bool IsSmall(const State& s, int exp) {
  const int st0 = BiasedExp(s.r[s.top]);
  return st0 < exp || st0 == kMaxExp;
}
// Beyond their ranges the results of these two are undefined.
bool InRangeOfF2xm1(const State& s) {
  // Admits magnitudes below 1: 0.75 has the exponent kBias - 1 and passes, 1.0 has kBias and does
  // not.
  return IsSmall(s, kBias);
}
bool InRangeOfFyl2xp1(const State& s) {
  // Admits magnitudes below 1/4, which is within the instruction's limit of 1 - sqrt(2)/2, about
  // 0.29.
  return IsSmall(s, kBias - 2);
}

// How far one partial remainder reduces a distant dividend is the maker's choice.
bool RemainderIsPortable(const State& s) {
  const F80 a = s.r[s.top], b = s.r[(s.top + 1) & 7];
  // Lowers the exponent by the leading zeros, so that a denormal counts by its true size: a
  // significand of 1 has 63 of them. Zero is caught first, because __builtin_clzll(0) is
  // undefined.
  const auto exp = [](F80 v) { return v.sig == 0 ? 0 : ExpOf(v) - __builtin_clzll(v.sig); };
  // Below a distance of 64 one step completes the reduction, which leaves nothing to choose.
  return CodesAreClear(s) && exp(a) - exp(b) < 64;
}

}  // namespace

// Expands to seven entries without a final comma, which the place of use supplies. `name` must be
// a string literal, since it is joined with others into both the title and the assembly text.
#define ARITH(name, op)                                                                           \
  {"F" name " ST, ST(1)", HOST("f" name " st, st(1)"), OURS(ArithSt0Sti(s, op, 1))},              \
      {"F" name " ST(1), ST", HOST("f" name " st(1), st"), OURS(ArithStiSt0(s, op, 1))}, {        \
    "F" name "P ST(1), ST", HOST("f" name "p st(1), st"), OURS(ArithStiSt0(s, op, 1); Pop(s))     \
  }                                                                                               \
  ,                                                                                               \
      {"F" name " m32", HOST("f" name " dword ptr [rsi]"),                                        \
       OURS(ArithF32(s, op, Read<uint32_t>(m)))},                                                 \
      {"F" name " m64", HOST("f" name " qword ptr [rsi]"),                                        \
       OURS(ArithF64(s, op, Read<uint64_t>(m)))},                                                 \
      {"FI" name " m16", HOST("fi" name " word ptr [rsi]"),                                       \
       OURS(ArithI16(s, op, Read<int16_t>(m)))},                                                  \
  {                                                                                               \
    "FI" name " m32", HOST("fi" name " dword ptr [rsi]"), OURS(ArithI32(s, op, Read<int32_t>(m))) \
  }

// An entry without a fourth member is compared on all operands. Our side must write the very bytes
// that the assembly writes: FCOMI stores ZF, PF and CF in bytes 0, 1 and 2, the form in which
// CompareStEFlags has to return them. FLDCW first sets the six mask bits in memory, on both sides,
// so that a random word cannot unmask an exception.
const std::vector<Instruction> kInstructions = {
    ARITH("add", Op::Add),
    ARITH("mul", Op::Mul),
    ARITH("sub", Op::Sub),
    ARITH("subr", Op::SubR),
    ARITH("div", Op::Div),
    ARITH("divr", Op::DivR),

    {"FLD m32", HOST("fld dword ptr [rsi]"), OURS(LoadF32(s, Read<uint32_t>(m)))},
    {"FLD m64", HOST("fld qword ptr [rsi]"), OURS(LoadF64(s, Read<uint64_t>(m)))},
    {"FLD m80", HOST("fld tbyte ptr [rsi]"), OURS(LoadF80(s, ReadF80(m)))},
    {"FLD ST(0)", HOST("fld st(0)"), OURS(LoadSt(s, 0))},
    {"FLD ST(3)", HOST("fld st(3)"), OURS(LoadSt(s, 3))},
    {"FILD m16", HOST("fild word ptr [rsi]"), OURS(LoadI16(s, Read<int16_t>(m)))},
    {"FILD m32", HOST("fild dword ptr [rsi]"), OURS(LoadI32(s, Read<int32_t>(m)))},
    {"FILD m64", HOST("fild qword ptr [rsi]"), OURS(LoadI64(s, Read<int64_t>(m)))},
    {"FLD1", HOST("fld1"), OURS(LoadConst(s, Const::One))},
    {"FLDL2T", HOST("fldl2t"), OURS(LoadConst(s, Const::L2T))},
    {"FLDL2E", HOST("fldl2e"), OURS(LoadConst(s, Const::L2E))},
    {"FLDPI", HOST("fldpi"), OURS(LoadConst(s, Const::Pi))},
    {"FLDLG2", HOST("fldlg2"), OURS(LoadConst(s, Const::LG2))},
    {"FLDLN2", HOST("fldln2"), OURS(LoadConst(s, Const::LN2))},
    {"FLDZ", HOST("fldz"), OURS(LoadConst(s, Const::Zero))},

    {"FST m32", HOST("fst dword ptr [rsi]"), OURS(Write(m, StoreF32(s)))},
    {"FST m64", HOST("fst qword ptr [rsi]"), OURS(Write(m, StoreF64(s)))},
    {"FSTP m80", HOST("fstp tbyte ptr [rsi]"), OURS(WriteF80(m, StoreF80(s)); Pop(s))},
    {"FST ST(2)", HOST("fst st(2)"), OURS(StoreSt(s, 2))},
    {"FSTP ST(0)", HOST("fstp st(0)"), OURS(StoreSt(s, 0); Pop(s))},
    {"FIST m16", HOST("fist word ptr [rsi]"), OURS(Write(m, StoreI16(s)))},
    {"FIST m32", HOST("fist dword ptr [rsi]"), OURS(Write(m, StoreI32(s)))},
    {"FISTP m64", HOST("fistp qword ptr [rsi]"), OURS(Write(m, StoreI64(s)); Pop(s))},

    {"FCOM ST(1)", HOST("fcom st(1)"), OURS(CompareSt(s, 1, false))},
    {"FUCOM ST(1)", HOST("fucom st(1)"), OURS(CompareSt(s, 1, true))},
    {"FCOMPP", HOST("fcompp"), OURS(CompareSt(s, 1, false); Pop(s); Pop(s))},
    {"FCOM m32", HOST("fcom dword ptr [rsi]"), OURS(CompareF32(s, Read<uint32_t>(m)))},
    {"FCOM m64", HOST("fcom qword ptr [rsi]"), OURS(CompareF64(s, Read<uint64_t>(m)))},
    {"FICOM m16", HOST("ficom word ptr [rsi]"), OURS(CompareI16(s, Read<int16_t>(m)))},
    {"FICOM m32", HOST("ficom dword ptr [rsi]"), OURS(CompareI32(s, Read<int32_t>(m)))},
    {"FCOMI", HOST("fcomi st, st(1)\n\tsetz [rsi]\n\tsetp [rsi+1]\n\tsetc [rsi+2]"),
     OURS(Write(m, CompareStEFlags(s, 1, false))), CodesAreClear},
    {"FUCOMI", HOST("fucomi st, st(1)\n\tsetz [rsi]\n\tsetp [rsi+1]\n\tsetc [rsi+2]"),
     OURS(Write(m, CompareStEFlags(s, 1, true))), CodesAreClear},
    {"FTST", HOST("ftst"), OURS(Test(s))},
    {"FXAM", HOST("fxam"), OURS(Examine(s))},

    {"FCHS", HOST("fchs"), OURS(Chs(s))},
    {"FABS", HOST("fabs"), OURS(Abs(s))},
    {"FSQRT", HOST("fsqrt"), OURS(Sqrt(s))},
    {"FRNDINT", HOST("frndint"), OURS(RndInt(s))},
    {"FSCALE", HOST("fscale"), OURS(Scale(s))},
    {"FXTRACT", HOST("fxtract"), OURS(Xtract(s))},
    {"FPREM", HOST("fprem"), OURS(Prem(s)), RemainderIsPortable},
    {"FPREM1", HOST("fprem1"), OURS(Prem1(s)), RemainderIsPortable},

    {"FSIN", HOST("fsin"), OURS(Sin(s)), nullptr, true},
    {"FCOS", HOST("fcos"), OURS(Cos(s)), nullptr, true},
    {"FSINCOS", HOST("fsincos"), OURS(SinCos(s)), nullptr, true},
    {"FPTAN", HOST("fptan"), OURS(Ptan(s)), nullptr, true},
    {"FPATAN", HOST("fpatan"), OURS(Patan(s)), nullptr, true},
    {"F2XM1", HOST("f2xm1"), OURS(F2xm1(s)), InRangeOfF2xm1, true},
    {"FYL2X", HOST("fyl2x"), OURS(Yl2x(s)), nullptr, true},
    {"FYL2XP1", HOST("fyl2xp1"), OURS(Yl2xp1(s)), InRangeOfFyl2xp1, true},

    {"FXCH ST(1)", HOST("fxch st(1)"), OURS(Xch(s, 1))},
    {"FFREE ST(1)", HOST("ffree st(1)"), OURS(Free(s, 1))},
    {"FINCSTP", HOST("fincstp"), OURS(IncStp(s))},
    {"FDECSTP", HOST("fdecstp"), OURS(DecStp(s))},
    {"FNINIT", HOST("fninit"), OURS(Init(s))},
    {"FNCLEX", HOST("fnclex"), OURS(ClearExceptions(s))},
    {"FNSTSW m16", HOST("fnstsw word ptr [rsi]"), OURS(Write(m, StatusWord(s)))},
    {"FNSTCW m16", HOST("fnstcw word ptr [rsi]"), OURS(Write(m, ControlWord(s)))},
    {"FLDCW m16", HOST("or word ptr [rsi], 0x3F\n\tfldcw [rsi]"),
     OURS(m.bits[0] |= 0x3F; SetControlWord(s, Read<uint16_t>(m)))},
};

namespace {

// The environment without the fields that no instruction of ours writes: the last instruction's
// address, operand and opcode, and what lies above the 16-bit words.
void Normalise(Image& image) {
  // Keeps bytes 0, 1, 4, 5, 8 and 9: the control, status and tag words.
  for (int i = 0; i < kEnvBytes; ++i) {
    if (i >= 12 || i % 4 >= 2) image.bytes[i] = 0;
  }
}

// Gives `host` the results of `ours` that lie right beside its own, and the C1 that came with them.
void AcceptNeighbours(const Image& ours, Image& host) {
  for (int at = kEnvBytes; at < kSaveBytes; at += 10) {
    const auto read = [at](const Image& image) {
      F80 v;
      std::memcpy(&v.sig, image.bytes + at, 8);
      std::memcpy(&v.se, image.bytes + at + 8, 2);
      return v;
    };
    const F80 a = read(ours), b = read(host);
    // Puts the exponent above the 63 fraction bits, so that neighbours differ by one even across a
    // power of two: 1.0 ranks 0x3FFF << 63, and the largest number below it, with exponent 0x3FFE
    // and all fraction bits set, ranks one less. The integer bit would break that sequence and is
    // shifted out.
    const auto rank = [](F80 v) {
      return static_cast<__int128>(BiasedExp(v)) << 63 | v.sig << 1 >> 1;
    };
    const auto distance = rank(a) - rank(b);
    // A result further away stays as it is and makes the comparison fail.
    if (SignOf(a) != SignOf(b) || distance < -1 || distance > 1) continue;
    std::memcpy(host.bytes + at, ours.bytes + at, 10);
  }
  // C1 is bit 9 of the status word and so bit 1 of byte 5. It tells whether rounding went up,
  // which depends on the neighbour chosen.
  host.bytes[5] = static_cast<uint8_t>((host.bytes[5] & ~2) | (ours.bytes[5] & 2));
}

// Shows the three words, then the registers in the order of the image, four to a line, as sign and
// exponent, colon, significand.
std::string Text(const Image& image) {
  std::string text;
  char part[64];
  const auto word = [&](int at) { return image.bytes[at] | image.bytes[at + 1] << 8; };
  std::snprintf(part, sizeof part, "cw %04x sw %04x tags %04x", word(0), word(4), word(8));
  text += part;
  for (int i = 0; i < 8; ++i) {
    uint64_t sig;
    std::memcpy(&sig, image.bytes + kEnvBytes + 10 * i, 8);
    std::snprintf(part, sizeof part, "%s%04x:%016llx", i % 4 ? " " : "\n    ",
                  word(kEnvBytes + 10 * i + 8), static_cast<unsigned long long>(sig));
    text += part;
  }
  return text;
}

std::string Text(const Operand& m) {
  char text[64];
  std::snprintf(text, sizeof text, "%016llx %016llx", static_cast<unsigned long long>(m.bits[1]),
                static_cast<unsigned long long>(m.bits[0]));
  return text;
}

// Takes a copy, so whatever Save does to its State stays here.
Image ImageOf(State s) {
  Image image;
  Save(s, image.bytes);
  return image;
}

}  // namespace

std::string Compare(const Instruction& instruction, const State& s, const Operand& m) {
  Image host = ImageOf(s);
  Operand host_m = m, our_m = m;
  instruction.host(host, host_m);
  State our_state = s;
  instruction.ours(our_state, our_m);
  Image ours = ImageOf(our_state);
  // Has to precede the comparison, since the host's unit records instruction and operand addresses
  // that ours does not.
  Normalise(host);
  Normalise(ours);
  if (instruction.approximate) AcceptNeighbours(ours, host);
  // The memory operands get no tolerance, not even for approximate instructions.
  if (std::memcmp(&host, &ours, sizeof host) == 0 && std::memcmp(&host_m, &our_m, sizeof m) == 0) {
    return "";
  }
  // The state before is shown without normalisation, the two results with it.
  return std::string(instruction.name) + "\n  before " + Text(ImageOf(s)) + "\n    m " + Text(m) +
         "\n  host   " + Text(host) + "\n    m " + Text(host_m) + "\n  ours   " + Text(ours) +
         "\n    m " + Text(our_m);
}

}  // namespace recomp::x87::test
