// How instructions reach the registers and report to the status word.
#pragma once

#include <cstdint>

#include "runtime/x87/arith.h"
#include "runtime/x87/state.h"
#include "runtime/x87/value.h"

namespace recomp::x87 {

// Notices exceptions that are pending and not masked.
inline void Wait(State& s) {
  if (s.sw & ~s.cw & kExceptionMask) s.unmasked_fault = true;
}
// Raises exceptions and sets C1. Every instruction that waits may do so here, at its end: what was
// pending before still is.
inline void Report(State& s, uint32_t flags, bool c1) {
  s.sw = static_cast<uint16_t>((s.sw & ~kC1) | flags | c1 * kC1);
  Wait(s);
}
// The same with all four condition codes.
inline void ReportCC(State& s, uint32_t flags, uint32_t cc) {
  s.sw = static_cast<uint16_t>((s.sw & ~(kUnordered | kC1)) | flags | cc);
  Wait(s);
}

inline int Phys(const State& s, int i) {
  return (s.top + i) & 7;
}
inline bool EmptyPhys(const State& s, int p) {
  return (s.empty & 1 << p) != 0;
}
inline bool Empty(const State& s, int i) {
  return EmptyPhys(s, Phys(s, i));
}
inline void SetEmpty(State& s, int p, bool on) {
  s.empty = static_cast<uint8_t>((s.empty & ~(1 << p)) | (on << p));
}
inline F80 Get(const State& s, int i) {
  return s.r[Phys(s, i)];
}
inline void Put(State& s, int i, F80 v) {
  const int p = Phys(s, i);
  s.r[p] = v;
  SetEmpty(s, p, false);
}
// Pushes without a check.
inline void PushRaw(State& s, F80 v) {
  s.top = (s.top + 7) & 7;
  Put(s, 0, v);
}
inline bool PushSlotFull(const State& s) {
  return !Empty(s, 7);
}

// Raises the result's flags, sets C1 and writes the value into ST(i).
inline void Commit(State& s, int i, const Result& r) {
  Report(s, r.flags, r.up);
  Put(s, i, r.v);
}

// The answer to reading an empty register. What the destination receives is the instruction's
// own business.
inline void Underflow(State& s) {
  Report(s, kIE | kSF, false);
}

// Whether there is room to push. Otherwise the indefinite value has been pushed, with the flags
// of a stack overflow, and the instruction is over.
inline bool CheckPush(State& s) {
  if (!PushSlotFull(s)) return true;
  Report(s, kIE | kSF, true);  // C1 tells an overflow of the stack from an underflow.
  PushRaw(s, kIndefinite);
  return false;
}

// Whether ST(0) and ST(i) are full. Otherwise ST(dst) has got the indefinite value and the
// instruction is over, but for a pop.
inline bool CheckOperands(State& s, int i, int dst) {
  if (!Empty(s, 0) && !Empty(s, i)) return true;
  Underflow(s);
  Put(s, dst, kIndefinite);
  return false;
}

// The same for an instruction that replaces ST(0) and pushes.
inline bool CheckReplaceAndPush(State& s) {
  const bool empty = Empty(s, 0);
  if (!empty && !PushSlotFull(s)) return true;
  Report(s, kIE | kSF, !empty);
  Put(s, 0, kIndefinite);
  PushRaw(s, kIndefinite);
  return false;
}

}  // namespace recomp::x87
