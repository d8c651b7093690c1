// FADD to FDIVR in all their forms, FCHS, FABS, FSQRT and FRNDINT.

#include "runtime/x87/arith.h"
#include "runtime/x87/convert.h"
#include "runtime/x87/run.h"
#include "runtime/x87/stack.h"
#include "runtime/x87/state.h"

namespace recomp::x87 {
namespace {

run::V Value(const State& s, int i) {
  return run::ToV(s.r[Phys(s, i)]);
}

// Ends an instruction whose destination was full before.
void Commit(State& s, int i, run::RV r) {
  Report(s, Flags(r), Up(r));
  s.r[Phys(s, i)] = ToF80(Val(r));
}

}  // namespace

void ArithSt0Sti(State& s, Op op, int i) {
  if (CheckOperands(s, i, 0)) Commit(s, 0, run::Arith(s.cw, op, Value(s, 0), Value(s, i)));
}

void ArithStiSt0(State& s, Op op, int i) {
  if (CheckOperands(s, i, i)) Commit(s, i, run::Arith(s.cw, op, Value(s, i), Value(s, 0)));
}

void ArithF32(State& s, Op op, uint32_t bits) {
  if (CheckOperands(s, 0, 0)) Commit(s, 0, run::ArithF32(s.cw, op, Value(s, 0), bits));
}

void ArithF64(State& s, Op op, uint64_t bits) {
  if (CheckOperands(s, 0, 0)) Commit(s, 0, run::ArithF64(s.cw, op, Value(s, 0), bits));
}

void ArithI16(State& s, Op op, int16_t n) {
  ArithI32(s, op, n);
}

void ArithI32(State& s, Op op, int32_t n) {
  if (CheckOperands(s, 0, 0)) Commit(s, 0, run::ArithI32(s.cw, op, Value(s, 0), n));
}

// Neither looks at the value: a signalling NaN keeps its sign bit's new state and stays signalling.
void Chs(State& s) {
  if (!CheckOperands(s, 0, 0)) return;
  Report(s, 0, false);
  s.r[s.top].se ^= kSignBit;
}

void Abs(State& s) {
  if (!CheckOperands(s, 0, 0)) return;
  Report(s, 0, false);
  s.r[s.top].se &= kMaxExp;
}

void Sqrt(State& s) {
  if (CheckOperands(s, 0, 0)) Commit(s, 0, run::Sqrt(s.cw, Value(s, 0)));
}

void RndInt(State& s) {
  if (!CheckOperands(s, 0, 0)) return;
  const F80 v = Get(s, 0);
  Result r = {v, 0, false};
  if (const auto nan = NaNAnswer(v)) {
    r = *nan;
  } else if (BiasedExp(v) < kBias + 63 && !IsZero(v)) {  // Larger ones are whole.
    const Whole whole = ToWhole(v, RcOf(s.cw));
    r.v = FromWhole(SignOf(v), whole.n);
    r.flags = (whole.inexact ? kPE : 0) | DenormalFlag(v, v);
    r.up = whole.up;
  }
  Commit(s, 0, r);
}

}  // namespace recomp::x87
