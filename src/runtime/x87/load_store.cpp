// Loads, stores and constants on the register stack.

#include "runtime/x87/convert.h"
#include "runtime/x87/stack.h"
#include "runtime/x87/state.h"

namespace recomp::x87 {
namespace {

// A load pushes whatever it has; only floats widened from memory are looked at.
void LoadExact(State& s, F80 v) {
  Wait(s);
  SetC1(s, false);
  if (CheckPush(s)) PushRaw(s, v);
}

void LoadConverted(State& s, F80 v, bool denormal) {
  Wait(s);
  SetC1(s, false);
  if (!CheckPush(s)) return;
  uint16_t flags;
  const F80 loaded = Converted(v, denormal, flags);
  Raise(s, flags);
  PushRaw(s, loaded);
}

// The first steps of a store. False when ST(0) is empty, with the flags for it raised.
bool BeginStore(State& s) {
  Wait(s);
  SetC1(s, false);
  if (!Empty(s, 0)) return true;
  Raise(s, kIE | kSF);
  return false;
}

uint64_t Finish(State& s, const Stored& st) {
  SetC1(s, st.up);
  Raise(s, st.flags);
  return st.bits;
}

int64_t StoreInt(State& s, int64_t lo, int64_t hi) {
  if (!BeginStore(s)) return lo;
  return static_cast<int64_t>(Finish(s, StoreIntValue(s.cw, Get(s, 0), lo, hi)));
}

}  // namespace

void LoadF32(State& s, uint32_t bits) {
  bool denormal;
  const F80 v = FromF32(bits, denormal);
  LoadConverted(s, v, denormal);
}

void LoadF64(State& s, uint64_t bits) {
  bool denormal;
  const F80 v = FromF64(bits, denormal);
  LoadConverted(s, v, denormal);
}

void LoadF80(State& s, F80 v) {
  LoadExact(s, v);
}
void LoadI16(State& s, int16_t n) {
  LoadExact(s, FromInt(n));
}
void LoadI32(State& s, int32_t n) {
  LoadExact(s, FromInt(n));
}
void LoadI64(State& s, int64_t n) {
  LoadExact(s, FromInt(n));
}
void LoadConst(State& s, Const k) {
  LoadExact(s, ConstOf(s.cw, k));
}

void LoadSt(State& s, int i) {
  Wait(s);
  SetC1(s, false);
  const bool empty = Empty(s, i);
  const F80 v = Get(s, i);
  if (!CheckPush(s)) {
    if (empty) SetC1(s, false);  // Of two stack faults the underflow is reported.
    return;
  }
  if (empty) Underflow(s);
  PushRaw(s, empty ? kIndefinite : v);
}

uint32_t StoreF32(State& s) {
  if (!BeginStore(s)) return 0xFFC00000;
  return static_cast<uint32_t>(Finish(s, StoreFloat(s.cw, Get(s, 0), true)));
}

uint64_t StoreF64(State& s) {
  if (!BeginStore(s)) return 0xFFF8000000000000;
  return Finish(s, StoreFloat(s.cw, Get(s, 0), false));
}

F80 StoreF80(State& s) {
  return BeginStore(s) ? Get(s, 0) : kIndefinite;
}
void StoreSt(State& s, int i) {
  Put(s, i, BeginStore(s) ? Get(s, 0) : kIndefinite);
}

int16_t StoreI16(State& s) {
  return static_cast<int16_t>(StoreInt(s, INT16_MIN, INT16_MAX));
}
int32_t StoreI32(State& s) {
  return static_cast<int32_t>(StoreInt(s, INT32_MIN, INT32_MAX));
}
int64_t StoreI64(State& s) {
  return StoreInt(s, INT64_MIN, INT64_MAX);
}

}  // namespace recomp::x87
