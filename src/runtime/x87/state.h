// The x87 unit of a guest thread: its register file and, below it, one function for each x87
// instruction. Every instruction leaves the bits, flags and condition codes that a real unit
// leaves with all exceptions masked; no exception is ever delivered to the guest.
#pragma once

#include <cstdint>

namespace recomp::x87 {

// An 80-bit extended value.
struct F80 {
  uint64_t sig;  // The integer bit is explicit, in bit 63.
  uint16_t se;   // Sign in bit 15, exponent with bias 0x3FFF below it.
};

struct State {
  F80 r[8];             // In physical order: ST(i) is r[(top + i) & 7].
  uint32_t cw;          // The control word; bits 16-31 are always 0.
  uint16_t sw;          // The status word without TOP, ES and B, which StatusWord() adds.
  uint8_t empty;        // Bit p is set while r[p] is empty.
  uint8_t top;          // Always 0 to 7.
  bool unmasked_fault;  // An exception was raised or pending while unmasked; never cleared.
  uint32_t fip;         // The last three only travel through the environment images.
  uint32_t fdp;
  uint16_t fop;
};

// Bits of the status word. The low six are also the exception masks of the control word.
inline constexpr uint16_t kIE = 0x0001;  // invalid operation
inline constexpr uint16_t kDE = 0x0002;  // denormal operand
inline constexpr uint16_t kZE = 0x0004;  // division by zero
inline constexpr uint16_t kOE = 0x0008;  // overflow
inline constexpr uint16_t kUE = 0x0010;  // underflow
inline constexpr uint16_t kPE = 0x0020;  // precision: the result is inexact
inline constexpr uint16_t kSF = 0x0040;  // stack fault, always together with kIE
inline constexpr uint16_t kES = 0x0080;  // an unmasked exception is pending
inline constexpr uint16_t kC0 = 0x0100;
inline constexpr uint16_t kC1 = 0x0200;  // after most results: rounded up in magnitude
inline constexpr uint16_t kC2 = 0x0400;
inline constexpr uint16_t kTopMask = 0x3800;
inline constexpr uint16_t kC3 = 0x4000;
inline constexpr uint16_t kBusy = 0x8000;
inline constexpr uint16_t kExceptionMask = 0x003F;
inline constexpr uint16_t kUnordered = kC3 | kC2 | kC0;

// The arithmetic instructions: destination op source, the R forms with the operands exchanged.
enum class Op : uint8_t { Add = 0, Mul = 1, Sub = 2, SubR = 3, Div = 4, DivR = 5 };

// The constants that FLD1, FLDL2T, FLDL2E, FLDPI, FLDLG2, FLDLN2 and FLDZ push.
enum class Const : uint8_t { One = 0, L2T = 1, L2E = 2, Pi = 3, LG2 = 4, LN2 = 5, Zero = 6 };

// What FCOMI and its kin write into the guest's flags.
struct EFlagsResult {
  bool zf;
  bool pf;
  bool cf;
};

// No function below pops unless its comment says so: the popping forms of an instruction are
// the function followed by Pop(). `i` names the register ST(i).

// Control and status.
void Init(State& s);                        // FNINIT
uint16_t StatusWord(const State& s);        // FNSTSW
uint16_t ControlWord(const State& s);       // FNSTCW
void SetControlWord(State& s, uint16_t v);  // FLDCW
void ClearExceptions(State& s);             // FNCLEX
uint16_t TagWord(const State& s);           // two bits for each register, in physical order

// The register stack.
void Pop(State& s);
void Xch(State& s, int i);     // FXCH ST(i)
void CopySt(State& s, int i);  // FCMOVcc ST(i), once its condition holds
void Free(State& s, int i);    // FFREE ST(i)
void IncStp(State& s);         // FINCSTP
void DecStp(State& s);         // FDECSTP

// Images in guest memory, in the 32-bit protected-mode format.
inline constexpr int kEnvBytes = 28;
inline constexpr int kSaveBytes = 108;
void StoreEnv(State& s, void* image);       // FNSTENV
void LoadEnv(State& s, const void* image);  // FLDENV
void Save(State& s, void* image);           // FNSAVE: also initialises the unit
void Restore(State& s, const void* image);  // FRSTOR

// Loads push. Memory operands arrive as the bits that the instruction reads.
void LoadF32(State& s, uint32_t bits);  // FLD m32
void LoadF64(State& s, uint64_t bits);  // FLD m64
void LoadF80(State& s, F80 v);          // FLD m80
void LoadSt(State& s, int i);           // FLD ST(i)
void LoadI16(State& s, int16_t n);      // FILD m16
void LoadI32(State& s, int32_t n);      // FILD m32
void LoadI64(State& s, int64_t n);      // FILD m64
void LoadConst(State& s, Const k);      // FLD1, FLDZ, FLDPI, ...

// Stores return the bits that the instruction writes.
uint32_t StoreF32(State& s);    // FST m32
uint64_t StoreF64(State& s);    // FST m64
F80 StoreF80(State& s);         // FSTP m80
void StoreSt(State& s, int i);  // FST ST(i)
int16_t StoreI16(State& s);     // FIST m16
int32_t StoreI32(State& s);     // FIST m32
int64_t StoreI64(State& s);     // FISTP m64

// Arithmetic of two operands.
void ArithSt0Sti(State& s, Op op, int i);       // ST(0) := ST(0) op ST(i)
void ArithStiSt0(State& s, Op op, int i);       // ST(i) := ST(i) op ST(0)
void ArithF32(State& s, Op op, uint32_t bits);  // ST(0) := ST(0) op memory, in the other four
void ArithF64(State& s, Op op, uint64_t bits);
void ArithI16(State& s, Op op, int16_t n);
void ArithI32(State& s, Op op, int32_t n);

// Comparisons of ST(0). A quiet one (FUCOM and its kin) takes quiet NaNs without an exception.
void CompareSt(State& s, int i, bool quiet);                // FCOM, FUCOM ST(i)
void CompareF32(State& s, uint32_t bits);                   // FCOM m32
void CompareF64(State& s, uint64_t bits);                   // FCOM m64
void CompareI16(State& s, int16_t n);                       // FICOM m16
void CompareI32(State& s, int32_t n);                       // FICOM m32
EFlagsResult CompareStEFlags(State& s, int i, bool quiet);  // FCOMI, FUCOMI ST(i)
void Test(State& s);                                        // FTST
void Examine(State& s);                                     // FXAM

// Arithmetic of ST(0), of ST(0) and ST(1) in the last three.
void Chs(State& s);     // FCHS
void Abs(State& s);     // FABS
void Sqrt(State& s);    // FSQRT
void RndInt(State& s);  // FRNDINT
void Xtract(State& s);  // FXTRACT: pushes
void Scale(State& s);   // FSCALE
void Prem(State& s);    // FPREM
void Prem1(State& s);   // FPREM1

// Transcendental instructions.
void Sin(State& s);     // FSIN
void Cos(State& s);     // FCOS
void SinCos(State& s);  // FSINCOS: pushes
void Ptan(State& s);    // FPTAN: pushes
void Patan(State& s);   // FPATAN: pops
void F2xm1(State& s);   // F2XM1
void Yl2x(State& s);    // FYL2X: pops
void Yl2xp1(State& s);  // FYL2XP1: pops

}  // namespace recomp::x87
