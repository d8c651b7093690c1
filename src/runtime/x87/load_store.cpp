// Loads, stores and constants on the register stack.

#include "runtime/x87/run.h"
#include "runtime/x87/stack.h"
#include "runtime/x87/state.h"

namespace recomp::x87 {
namespace {

using run::V;

void LoadConverted(State& s, run::RV r) {
  if (!CheckPush(s)) return;
  Report(s, Flags(r), false);
  PushRaw(s, ToF80(Val(r)));
}

// Integers, constants and 80-bit values are pushed as they are, without a flag.
void LoadExact(State& s, V v) {
  LoadConverted(s, run::RV{v.sig, v.se & 0xFFFF});
}

// A store of ST(0) by one of the functions of a run. An empty register gives the indefinite value
// of the destination's format.
template <class T>
T Store(State& s, run::SV (*convert)(uint32_t, V), T indefinite) {
  if (Empty(s, 0)) {
    Underflow(s);
    return indefinite;
  }
  const run::SV r = convert(s.cw, run::ToV(Get(s, 0)));
  Report(s, Flags(r), Up(r));
  return static_cast<T>(r.bits);
}

// The first steps of a store that converts nothing.
F80 Top(State& s) {
  const bool empty = Empty(s, 0);
  Report(s, empty ? kIE | kSF : 0, false);
  return empty ? kIndefinite : Get(s, 0);
}

}  // namespace

void LoadF32(State& s, uint32_t bits) {
  LoadConverted(s, run::LoadF32(bits));
}
void LoadF64(State& s, uint64_t bits) {
  LoadConverted(s, run::LoadF64(bits));
}
void LoadF80(State& s, F80 v) {
  LoadExact(s, run::ToV(v));
}
void LoadI16(State& s, int16_t n) {
  LoadExact(s, run::FromInt(n));
}
void LoadI32(State& s, int32_t n) {
  LoadExact(s, run::FromInt(n));
}
void LoadI64(State& s, int64_t n) {
  LoadExact(s, run::FromInt(n));
}
void LoadConst(State& s, Const k) {
  LoadExact(s, run::ConstValue(s.cw, k));
}

void LoadSt(State& s, int i) {
  const bool empty = Empty(s, i);
  const F80 v = empty ? kIndefinite : Get(s, i);
  // Of two stack faults the underflow is reported.
  if (!empty && !CheckPush(s)) return;
  Report(s, empty ? kIE | kSF : 0, false);
  PushRaw(s, v);
}

uint32_t StoreF32(State& s) {
  return Store(s, run::StoreF32, uint32_t{0xFFC00000});
}
uint64_t StoreF64(State& s) {
  return Store(s, run::StoreF64, uint64_t{0xFFF8000000000000});
}
F80 StoreF80(State& s) {
  return Top(s);
}
void StoreSt(State& s, int i) {
  Put(s, i, Top(s));
}

int16_t StoreI16(State& s) {
  return Store(s, run::StoreI16, int16_t{INT16_MIN});
}
int32_t StoreI32(State& s) {
  return Store(s, run::StoreI32, int32_t{INT32_MIN});
}
int64_t StoreI64(State& s) {
  return Store(s, run::StoreI64, int64_t{INT64_MIN});
}

}  // namespace recomp::x87
