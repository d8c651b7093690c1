// Runs, spelled out with the functions of run.h or on host doubles, must leave every bit where the
// functions on the state leave it.

#include "runtime/x87/fast_run.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "runtime/x87/operands.h"
#include "runtime/x87/run_stack.h"

namespace recomp::x87::test {
namespace {

// The order matters: everything up to kLoadConst pushes a value, which Program tests with one
// comparison, and kCount bounds the random choice.
enum class Kind {
  kLoadF32,
  kLoadF64,
  kLoadF80,
  kLoadSt,
  kLoadI16,
  kLoadI32,
  kLoadI64,
  kLoadConst,
  kStoreF32,
  kStoreF64,
  kStoreF80,
  kStoreSt,
  kStoreI16,
  kStoreI32,
  kStoreI64,
  kPop,
  kXch,
  kArithSt0Sti,
  kArithStiSt0,
  kArithF32,
  kArithF64,
  kArithI16,
  kArithI32,
  kSqrt,
  kChs,
  kAbs,
  kCompareSt,
  kCompareF32,
  kCompareF64,
  kStatusWord,
  kCount
};

// `i` is a stack index and `m` supplies the operand bits whatever their type; a kind ignores the
// fields that it has no use for.
struct Step {
  Kind kind;
  int i;
  Op op;
  Operand m;
};

// The functions of state.h in the form of those of FastRun.
class ExactRun {
 public:
  // Works on the caller's State by reference, so an operation takes effect there at once; hence no
  // Enter and no Leave.
  explicit ExactRun(State& s) : s_(s) {}

  // The comma operator drops what the call returns and yields true: the exact form declines
  // nothing.
  bool LoadF32(uint32_t bits) { return x87::LoadF32(s_, bits), true; }
  bool LoadF64(uint64_t bits) { return x87::LoadF64(s_, bits), true; }
  bool LoadF80(F80 v) { return x87::LoadF80(s_, v), true; }
  bool LoadSt(int i) { return x87::LoadSt(s_, i), true; }
  bool LoadI16(int16_t n) { return x87::LoadI16(s_, n), true; }
  bool LoadI32(int32_t n) { return x87::LoadI32(s_, n), true; }
  bool LoadI64(int64_t n) { return x87::LoadI64(s_, n), true; }
  bool LoadConst(Const k) { return x87::LoadConst(s_, k), true; }
  bool StoreF32(uint32_t* out) { return *out = x87::StoreF32(s_), true; }
  bool StoreF64(uint64_t* out) { return *out = x87::StoreF64(s_), true; }
  bool StoreF80(F80* out) { return *out = x87::StoreF80(s_), true; }
  bool StoreSt(int i) { return x87::StoreSt(s_, i), true; }
  bool StoreI16(int16_t* out) { return *out = x87::StoreI16(s_), true; }
  bool StoreI32(int32_t* out) { return *out = x87::StoreI32(s_), true; }
  bool StoreI64(int64_t* out) { return *out = x87::StoreI64(s_), true; }
  bool Pop() { return x87::Pop(s_), true; }
  bool Xch(int i) { return x87::Xch(s_, i), true; }
  bool ArithSt0Sti(Op op, int i) { return x87::ArithSt0Sti(s_, op, i), true; }
  bool ArithStiSt0(Op op, int i) { return x87::ArithStiSt0(s_, op, i), true; }
  bool ArithF32(Op op, uint32_t bits) { return x87::ArithF32(s_, op, bits), true; }
  bool ArithF64(Op op, uint64_t bits) { return x87::ArithF64(s_, op, bits), true; }
  bool ArithI16(Op op, int16_t n) { return x87::ArithI16(s_, op, n), true; }
  bool ArithI32(Op op, int32_t n) { return x87::ArithI32(s_, op, n), true; }
  bool Sqrt() { return x87::Sqrt(s_), true; }
  bool Chs() { return x87::Chs(s_), true; }
  bool Abs() { return x87::Abs(s_), true; }
  bool CompareSt(int i, bool quiet) { return x87::CompareSt(s_, i, quiet), true; }
  bool CompareF32(uint32_t bits) { return x87::CompareF32(s_, bits), true; }
  bool CompareF64(uint64_t bits) { return x87::CompareF64(s_, bits), true; }
  uint16_t StatusWord() const { return x87::StatusWord(s_); }

 private:
  State& s_;
};

// A run as a translation from elsewhere spells it out: an operation first goes to the functions
// that may decline it.
class SpelledOutRun {
 public:
  // Copies the control and status words. The State stays as it is until Leave writes the results,
  // so a run given up halfway needs no undoing.
  explicit SpelledOutRun(const State& s) : s_(s), cw_(s.cw), sw_(s.sw) {}

  // Must come before the operations and may refuse. The masks count registers from ST(0) at entry.
  bool Enter(uint32_t full, uint32_t empty) { return st_.Enter(s_, full, empty); }

  bool LoadF32(uint32_t bits) { return Push(run::LoadF32(bits)); }
  bool LoadF64(uint64_t bits) { return Push(run::LoadF64(bits)); }
  bool LoadF80(F80 v) { return Push(run::ToV(v)); }
  bool LoadSt(int i) { return Push(st_[i]); }
  bool LoadI16(int16_t n) { return Push(run::FromInt(n)); }
  bool LoadI32(int32_t n) { return Push(run::FromInt(n)); }
  bool LoadI64(int64_t n) { return Push(run::FromInt(n)); }
  bool LoadConst(Const k) { return Push(run::ConstValue(cw_, k)); }

  bool StoreF32(uint32_t* out) {
    // The numbers are the 23 fraction bits, the exponent bias 127 and the largest exponent of a
    // finite number, 254. If StoreCore declines, r is ignored and the general function does the
    // work.
    run::SV r;
    return Store(run::StoreCore(cw_, st_[0], 23, 127, 254, &r) ? r : run::StoreF32(cw_, st_[0]),
                 out);
  }
  bool StoreF64(uint64_t* out) {
    run::SV r;
    return Store(run::StoreCore(cw_, st_[0], 52, 1023, 2046, &r) ? r : run::StoreF64(cw_, st_[0]),
                 out);
  }
  // A copy of all 80 bits needs no rounding and raises nothing, so only C1 is cleared.
  bool StoreF80(F80* out) { return *out = run::ToF80(st_[0]), Report(0, false); }
  bool StoreSt(int i) { return st_.Put(i, st_[0]), Report(0, false); }
  bool StoreI16(int16_t* out) { return Store(run::StoreI16(cw_, st_[0]), out); }
  bool StoreI32(int32_t* out) { return Store(run::StoreI32(cw_, st_[0]), out); }
  bool StoreI64(int64_t* out) { return Store(run::StoreI64(cw_, st_[0]), out); }
  // Does not go through Report, so the C1 of the operation before it survives.
  bool Pop() { return st_.Pop(), true; }
  bool Xch(int i) { return st_.Exchange(i), Report(0, false); }

  bool ArithSt0Sti(Op op, int i) { return Take(0, Arith(op, st_[0], st_[i])); }
  // The result goes to ST(i), which is therefore the first operand as well.
  bool ArithStiSt0(Op op, int i) { return Take(i, Arith(op, st_[i], st_[0])); }
  bool ArithF32(Op op, uint32_t bits) { return Take(0, run::ArithF32(cw_, op, st_[0], bits)); }
  bool ArithF64(Op op, uint64_t bits) { return Take(0, run::ArithF64(cw_, op, st_[0], bits)); }
  bool ArithI16(Op op, int16_t n) { return Take(0, run::ArithI16(cw_, op, st_[0], n)); }
  bool ArithI32(Op op, int32_t n) { return Take(0, run::ArithI32(cw_, op, st_[0], n)); }
  bool Sqrt() { return Take(0, run::Sqrt(cw_, st_[0])); }
  bool Chs() { return Take(0, {st_[0].sig, st_[0].se ^ 0x8000}); }
  bool Abs() { return Take(0, {st_[0].sig, st_[0].se & 0x7FFF}); }
  bool CompareSt(int i, bool quiet) { return SetCodes(run::Compare(st_[0], st_[i], quiet)); }
  bool CompareF32(uint32_t bits) { return SetCodes(run::CompareF32(st_[0], bits)); }
  bool CompareF64(uint64_t bits) { return SetCodes(run::CompareF64(st_[0], bits)); }
  // The current top lives in the stack and not in sw_, so it has to be put in here.
  uint16_t StatusWord() const { return run::StatusWordOf(sw_, st_.Top(s_), cw_); }

  void Leave(State& s) const {
    st_.Leave(s);
    s.sw = static_cast<uint16_t>(sw_);
  }

  static bool FromRegister(F80 v, run::V* out) { return *out = run::ToV(v), true; }
  static F80 ToRegister(run::V v) { return run::ToF80(v); }

 private:
  // Tries the functions that suit the precision and may decline, then falls back on the general
  // one, which gives a result for whatever is left.
  run::RV Arith(Op op, run::V dst, run::V src) const {
    // Add, Mul, Sub, SubR, Div, DivR
    static constexpr run::FOp kFOps[] = {run::FOp::Add, run::FOp::Mul, run::FOp::Sub,
                                         run::FOp::Sub, run::FOp::Div, run::FOp::Div};
    const run::FOp fop = kFOps[static_cast<int>(op)];
    // FOp has no reversed forms, so their operands change places: SubR with dst 1 and src 3
    // becomes Sub of 3 and 1, which gives 2.
    const run::V a = run::IsReversed(op) ? src : dst, b = run::IsReversed(op) ? dst : src;
    const int precision = cw_ >> 8 & 3, rc = cw_ >> 10 & 3;
    run::RV r;
    // A declined attempt leads to the next one. With precision 1 or 3 none of the three applies.
    if (precision == 0 && run::Fast24(fop, rc, a, b, &r)) return r;
    if (precision == 0 && run::FastWide<24>(fop, rc, a, b, &r)) return r;
    if (precision == 2 && run::FastWide<53>(fop, rc, a, b, &r)) return r;
    // Gets the original op and operand order, because it handles the reversed forms itself.
    return run::Arith(cw_, op, dst, src);
  }

  bool Report(uint32_t flags, bool c1) {
    // Flags accumulate, as they do in the unit, while C1 describes only the latest operation.
    sw_ = (sw_ & ~uint32_t{kC1}) | flags | (c1 ? kC1 : 0);
    return true;
  }
  bool Push(run::V v) { return st_.Push(v), Report(0, false); }
  // A load may raise flags, for a denormal say, but widening does not round, so C1 ends up clear.
  bool Push(run::RV r) { return st_.Push(Val(r)), Report(Flags(r), false); }
  bool Take(int i, run::RV r) { return st_.Set(i, Val(r)), Report(Flags(r), Up(r)); }
  template <class T>
  bool Store(run::SV r, T* out) {
    *out = static_cast<T>(r.bits);
    return Report(Flags(r), Up(r));
  }
  bool SetCodes(uint32_t compared) {
    // kUnordered has the condition codes of a comparison all set, so it doubles as their mask. The
    // flags sit 16 bits higher in `compared`.
    sw_ = (sw_ & ~uint32_t{kUnordered}) | (compared & kUnordered);
    return Report(compared >> 16, false);
  }

  const State& s_;
  // Constant, because no operation of a run loads a control word.
  const uint32_t cw_;
  uint32_t sw_;
  run::RunStack<run::V, SpelledOutRun> st_;
};

// Executes one instruction. What it stores is added to `stored`.
template <class Run>
bool Execute(Run& run, const Step& step, std::vector<uint64_t>& stored) {
  const uint64_t bits = step.m.bits[0];
  // Deduces the stored type from the member function. The value lands in the low bytes of a zeroed
  // word, so an int16_t of -1 is recorded as 0xFFFF. A declined store records nothing.
  const auto store = [&]<class T>(bool (Run::*function)(T*)) {
    T value = {};
    if (!(run.*function)(&value)) return false;
    stored.push_back(0);
    std::memcpy(&stored.back(), &value, sizeof value);
    return true;
  };
  switch (step.kind) {
    case Kind::kLoadF32:
      return run.LoadF32(static_cast<uint32_t>(bits));
    case Kind::kLoadF64:
      return run.LoadF64(bits);
    case Kind::kLoadF80:
      return run.LoadF80({bits, static_cast<uint16_t>(step.m.bits[1])});
    case Kind::kLoadSt:
      return run.LoadSt(step.i);
    case Kind::kLoadI16:
      return run.LoadI16(static_cast<int16_t>(bits));
    case Kind::kLoadI32:
      return run.LoadI32(static_cast<int32_t>(bits));
    case Kind::kLoadI64:
      return run.LoadI64(static_cast<int64_t>(bits));
    case Kind::kLoadConst:
      return run.LoadConst(static_cast<Const>(step.i % 7));
    case Kind::kStoreF32:
      return store(&Run::StoreF32);
    case Kind::kStoreF64:
      return store(&Run::StoreF64);
    // Ten bytes do not fit the helper's 64-bit word, so the two fields are recorded one by one.
    case Kind::kStoreF80: {
      F80 value;
      if (!run.StoreF80(&value)) return false;
      stored.insert(stored.end(), {value.sig, value.se});
      return true;
    }
    case Kind::kStoreSt:
      return run.StoreSt(step.i);
    case Kind::kStoreI16:
      return store(&Run::StoreI16);
    case Kind::kStoreI32:
      return store(&Run::StoreI32);
    case Kind::kStoreI64:
      return store(&Run::StoreI64);
    case Kind::kPop:
      return run.Pop();
    case Kind::kXch:
      return run.Xch(step.i);
    case Kind::kArithSt0Sti:
      return run.ArithSt0Sti(step.op, step.i);
    case Kind::kArithStiSt0:
      return run.ArithStiSt0(step.op, step.i);
    case Kind::kArithF32:
      return run.ArithF32(step.op, static_cast<uint32_t>(bits));
    case Kind::kArithF64:
      return run.ArithF64(step.op, bits);
    case Kind::kArithI16:
      return run.ArithI16(step.op, static_cast<int16_t>(bits));
    case Kind::kArithI32:
      return run.ArithI32(step.op, static_cast<int32_t>(bits));
    case Kind::kSqrt:
      return run.Sqrt();
    case Kind::kChs:
      return run.Chs();
    case Kind::kAbs:
      return run.Abs();
    case Kind::kCompareSt:
      // The lowest operand bit chooses between the quiet comparison of FUCOM and that of FCOM.
      return run.CompareSt(step.i, bits & 1);
    case Kind::kCompareF32:
      return run.CompareF32(static_cast<uint32_t>(bits));
    case Kind::kCompareF64:
      return run.CompareF64(bits);
    case Kind::kStatusWord:
      // Recording it in the middle of a run also checks flags, codes and top before the end.
      stored.push_back(run.StatusWord());
      return true;
    case Kind::kCount:
      break;
  }
  return false;
}

// A random run with the masks that a translator would give it. It ends before an instruction that
// must meet a stack fault.
struct Program {
  // Follows the stack without executing anything. Positions count from the top at entry: `full`
  // and `empty` collect what must hold there, is_full and is_empty what is known at the current
  // step. Take FLD m32, then FADD ST, ST(1): the push moves top to -1 and demands that bit 7 be
  // empty, 0x80; ST(1) is then bit 0, so `full` becomes 1.
  explicit Program(OperandSource& source) {
    uint32_t is_full = 0, is_empty = 0;  // what is known of the registers
    int top = 0;
    const auto bit = [&](int i) { return 1u << ((top + i) & 7); };
    // Reading a register known to be empty would fault, so the answer is false. One of unknown
    // state becomes a demand on entry; one that the run itself filled does not.
    const auto read = [&](int i) {
      if ((is_empty & bit(i)) != 0) return false;
      if ((is_full & bit(i)) == 0) full |= bit(i);
      is_full |= bit(i);
      return true;
    };
    for (uint64_t n = 1 + source.Below(8); n != 0; --n) {
      const Step step = {static_cast<Kind>(source.Below(static_cast<uint64_t>(Kind::kCount))),
                         static_cast<int>(source.Below(4)), static_cast<Op>(source.Below(6)),
                         source.Memory()};
      const Kind kind = step.kind;
      const bool reads_sti = kind == Kind::kLoadSt || kind == Kind::kXch ||
                             kind == Kind::kArithSt0Sti || kind == Kind::kArithStiSt0 ||
                             kind == Kind::kCompareSt;
      // Comes before top moves, because the source of FLD ST(i) counts from the old top. Returning
      // keeps the steps gathered so far.
      if (reads_sti && !read(step.i)) return;
      if (kind <= Kind::kLoadConst) {
        --top;
        // Pushing into a full register would overflow the stack, so the run ends before it.
        if ((is_full & bit(0)) != 0) return;
        // A register that the run has popped is already known to be empty and adds no demand.
        if ((is_empty & bit(0)) == 0) empty |= bit(0);
        is_empty &= ~bit(0);
        is_full |= bit(0);
      } else if (kind != Kind::kStatusWord && !read(0)) {
        return;
      }
      // The destination becomes full whatever it held, so nothing is asked of it.
      if (kind == Kind::kStoreSt) {
        is_empty &= ~bit(step.i);
        is_full |= bit(step.i);
      } else if (kind == Kind::kPop) {
        is_empty |= bit(0);
        is_full &= ~bit(0);
        ++top;
      }
      steps.push_back(step);
    }
  }

  std::vector<Step> steps;
  // Bit i stands for ST(i) at entry; Enter receives both masks.
  uint32_t full = 0;
  uint32_t empty = 0;
};

// Sends random programs through ExactRun and Run from equal states. A run that declines is no
// failure and is merely left out of the comparison.
template <class Run>
void CompareRuns(int runs, bool doubles) {
  OperandSource source(1);
  int taken = 0;
  for (int n = 0; n < runs; ++n) {
    State s = source.Registers();
    // Seven times in eight selects 53-bit precision with rounding to nearest and raises kPE
    // beforehand, so that a further inexact result cannot change that flag.
    if (doubles && source.Below(8)) {
      s.cw = 0x27F;
      s.sw |= kPE;
    }
    const Program program(source);

    State exact = s;
    std::vector<uint64_t> exact_stored;
    ExactRun exact_run(exact);
    for (const Step& step : program.steps) Execute(exact_run, step, exact_stored);

    State fast = s;
    std::vector<uint64_t> stored;
    Run run(fast);
    bool done = run.Enter(program.full, program.empty);
    // Once a step declines, the short circuit skips the rest, and Leave is not called for that
    // attempt.
    for (const Step& step : program.steps) done = done && Execute(run, step, stored);
    if (!done) continue;
    run.Leave(fast);
    ++taken;

    // The values are in order of execution, so a missing or surplus one shows as well.
    ASSERT_EQ(stored, exact_stored);
    ASSERT_EQ(fast.sw, exact.sw);
    ASSERT_EQ(fast.top, exact.top);
    ASSERT_EQ(fast.empty, exact.empty);
    ASSERT_EQ(fast.unmasked_fault, exact.unmasked_fault);
    // Goes by physical register and includes the empty ones, whose contents must match too.
    for (int i = 0; i < 8; ++i) {
      ASSERT_EQ(fast.r[i].sig, exact.r[i].sig);
      ASSERT_EQ(fast.r[i].se, exact.r[i].se);
    }
  }
  EXPECT_GT(taken, runs / 16);  // The comparison is worth something only when runs are taken.
}

TEST(Run, SpelledOutEndsLikeTheExactForm) {
  // More than 100000 / 16 = 6250 of these runs have to be accepted.
  CompareRuns<SpelledOutRun>(100000, false);
}
TEST(Run, OnHostDoublesEndsLikeTheExactForm) {
  CompareRuns<run::FastRun>(60000, true);
}

}  // namespace
}  // namespace recomp::x87::test
