// A run on exact values, for what the host's doubles cannot do: above all the precision of floats,
// which a 3-D device sets. It is used like a FastRun, but only Enter() can refuse. Ordinary numbers
// are computed in place, on integers; all others by the functions of run.h.
#pragma once

#include <cstdint>

#include "runtime/x87/run.h"
#include "runtime/x87/run_stack.h"

namespace recomp::x87::run {

// Works on private copies of the status word and the register stack; the state changes only when
// Leave() writes both back. Enter() must have succeeded before the other calls, as they use the
// stack that it fills. Loads end in Push(), arithmetic in Take(), comparisons in SetCodes(),
// integer and float stores in Store(), and these hand their exception flags and C1 to Report().
// RunStack converts between registers and V through FromRegister() and ToRegister().
class ValueRun {
 public:
  [[gnu::always_inline]] explicit ValueRun(const State& s) : s_(s), cw_(s.cw), sw_(s.sw) {}

  X87_INLINE bool Enter(uint32_t full, uint32_t empty) { return st_.Enter(s_, full, empty); }

  X87_INLINE bool LoadF32(uint32_t bits) {
    V v;
    // What WidenF32() turns down goes to run::LoadF32(), whose RV picks the Push() that also
    // records exception flags; the Push() for a V records none.
    return WidenF32(bits, &v) ? Push(v) : Push(run::LoadF32(bits));
  }
  X87_INLINE bool LoadF64(uint64_t bits) {
    V v;
    return WidenF64(bits, &v) ? Push(v) : Push(run::LoadF64(bits));
  }
  X87_INLINE bool LoadF80(F80 v) { return Push(ToV(v)); }
  X87_INLINE bool LoadSt(int i) { return Push(st_[i]); }
  X87_INLINE bool LoadI16(int16_t n) { return Push(FromInt(n)); }
  X87_INLINE bool LoadI32(int32_t n) { return Push(FromInt(n)); }
  X87_INLINE bool LoadI64(int64_t n) { return Push(FromInt(n)); }
  X87_INLINE bool LoadConst(Const k) { return Push(ConstValue(cw_, k)); }

  X87_INLINE bool StoreF32(uint32_t* out) {
    SV r;
    // The numbers are the format of a float: 23 fraction bits, an exponent bias of 127, and 254 as
    // the largest exponent of a finite number. A double has 52, 1023 and 2046.
    return Store(StoreCore(cw_, st_[0], 23, 127, 254, &r) ? r : run::StoreF32(cw_, st_[0]), out);
  }
  X87_INLINE bool StoreF64(uint64_t* out) {
    SV r;
    return Store(StoreCore(cw_, st_[0], 52, 1023, 2046, &r) ? r : run::StoreF64(cw_, st_[0]), out);
  }
  X87_INLINE bool StoreF80(F80* out) {
    *out = ToF80(st_[0]);
    return Report(0, false);
  }
  X87_INLINE bool StoreSt(int i) {
    st_.Put(i, st_[0]);
    return Report(0, false);
  }
  X87_INLINE bool StoreI16(int16_t* out) { return Store(run::StoreI16(cw_, st_[0]), out); }
  X87_INLINE bool StoreI32(int32_t* out) { return Store(run::StoreI32(cw_, st_[0]), out); }
  X87_INLINE bool StoreI64(int64_t* out) { return Store(run::StoreI64(cw_, st_[0]), out); }

  // Leaves sw_ alone, so the flags and C1 of a store or operation just before it survive.
  X87_INLINE bool Pop() {
    st_.Pop();
    return true;
  }
  X87_INLINE bool Xch(int i) {
    st_.Exchange(i);
    return Report(0, false);
  }

  X87_INLINE bool ArithSt0Sti(Op op, int i) { return Take(0, Compute(op, st_[0], st_[i])); }
  X87_INLINE bool ArithStiSt0(Op op, int i) { return Take(i, Compute(op, st_[i], st_[0])); }
  // A denormal in memory would look normal once widened, and its exception be lost.
  X87_INLINE bool ArithF32(Op op, uint32_t bits) {
    V m;
    return Take(0,
                WidenF32(bits, &m) ? Compute(op, st_[0], m) : run::ArithF32(cw_, op, st_[0], bits));
  }
  X87_INLINE bool ArithF64(Op op, uint64_t bits) {
    V m;
    return Take(0,
                WidenF64(bits, &m) ? Compute(op, st_[0], m) : run::ArithF64(cw_, op, st_[0], bits));
  }
  X87_INLINE bool ArithI16(Op op, int16_t n) { return Take(0, run::ArithI16(cw_, op, st_[0], n)); }
  X87_INLINE bool ArithI32(Op op, int32_t n) { return Take(0, run::ArithI32(cw_, op, st_[0], n)); }
  X87_INLINE bool Sqrt() { return Take(0, run::Sqrt(cw_, st_[0])); }
  // Flips the sign bit with no arithmetic, so zeros, infinities and NaNs take the same path as
  // numbers.
  X87_INLINE bool Chs() { return Take(0, {st_[0].sig, st_[0].se ^ kSignBit}); }
  X87_INLINE bool Abs() { return Take(0, {st_[0].sig, st_[0].se & kMaxExp}); }

  X87_INLINE bool CompareSt(int i, bool quiet) { return SetCodes(Order(st_[0], st_[i], quiet)); }
  X87_INLINE bool CompareF32(uint32_t bits) {
    V m;
    return SetCodes(WidenF32(bits, &m) ? Order(st_[0], m, false) : run::CompareF32(st_[0], bits));
  }
  X87_INLINE bool CompareF64(uint64_t bits) {
    V m;
    return SetCodes(WidenF64(bits, &m) ? Order(st_[0], m, false) : run::CompareF64(st_[0], bits));
  }

  X87_INLINE uint16_t StatusWord() const { return StatusWordOf(sw_, st_.Top(s_), cw_); }

  // Writes the run's outcome into the state.
  [[gnu::always_inline]] void Leave(State& s) const {
    st_.Leave(s);
    s.sw = static_cast<uint16_t>(sw_);
  }

 private:
  friend class RunStack<V, ValueRun>;
  X87_INLINE static bool FromRegister(F80 v, V* out) {
    *out = ToV(v);
    return true;
  }
  X87_INLINE static F80 ToRegister(V v) { return ToF80(v); }

  X87_INLINE RV Compute(Op op, V dst, V src) const {
    const bool reversed = IsReversed(op);
    RV r;
    // FastToNearest() gets a plain operation, so a reversed one swaps its operands here: a
    // reversed subtraction with dst 3 and src 5 asks for 5 - 3. Arith() gets op itself, and thus
    // the operands unswapped.
    if (FastToNearest(cw_, FOpOf(op), reversed ? src : dst, reversed ? dst : src, &r)) return r;
    return Arith(cw_, op, dst, src);
  }
  X87_INLINE static uint32_t Order(V a, V b, bool quiet) {
    // Only this path looks at quiet; two ordinary values compare the same with or without it.
    if (!internal::IsNormalOrZero(a) || !internal::IsNormalOrZero(b)) return Compare(a, b, quiet);
    return CodesOf(CompareValues(ToF80(a), ToF80(b)));
  }

  X87_INLINE bool Report(uint32_t flags, bool c1) {
    // Exception flags pile up until Leave(), while C1 is set afresh by each call.
    sw_ = (sw_ & ~uint32_t{kC1}) | flags | c1 * kC1;
    return true;
  }
  X87_INLINE bool Push(V v) {
    st_.Push(v);
    return Report(0, false);
  }
  X87_INLINE bool Push(RV r) {
    st_.Push(Val(r));
    return Report(Flags(r), false);
  }
  X87_INLINE bool Take(int i, RV r) {
    st_.Set(i, Val(r));
    return Report(Flags(r), Up(r));
  }
  template <class T>
  X87_INLINE bool Store(SV r, T* out) {
    *out = static_cast<T>(r.bits);
    return Report(Flags(r), Up(r));
  }
  X87_INLINE bool SetCodes(uint32_t compared) {
    // The low half of compared holds the condition codes, the bits from 16 up the exception flags.
    // kUnordered serves as the mask of the codes to replace, so none of an earlier comparison
    // lingers.
    sw_ = (sw_ & ~uint32_t{kUnordered}) | (compared & kUnordered);
    return Report(compared >> 16, false);
  }

  const State& s_;
  // Read once at construction; a control word that changes in the state later has no effect on
  // this run.
  const uint32_t cw_;
  uint32_t sw_;
  RunStack<V, ValueRun> st_;
};

}  // namespace recomp::x87::run
