// A run on the host's doubles. It has the functions of state.h, each of which tells whether the
// host's result is the x87's own, and changes nothing until Leave():
//
//   run::FastRun r(s);                                            // FLD m64; FMUL m64; FSTP m64
//   uint64_t product;
//   if (r.Enter(0, 0x80) && r.LoadF64(a) && r.ArithF64(Op::Mul, b) && r.StoreF64(&product) &&
//       r.Pop()) {
//     r.Leave(s);
//     Write(product);
//   } else {
//     ... the same with the functions of state.h ...
//   }
//
// Whatever the guest does with a result, in memory above all, has to wait for Leave(), so a run
// ends with its first stores.
//
// At the precision of doubles, rounded to nearest, the host computes what the x87 computes as long
// as all values are zeros or lie well inside the host's range. The only exception left is that of
// inexact results. The guest's flag for it is set by the first one and then stays, as a rule for
// good, so that the run may begin only when it is set and has no exceptions to look for.
#pragma once

#include <bit>
#include <cstdint>

#include "runtime/x87/run.h"
#include "runtime/x87/run_stack.h"

namespace recomp::x87::run {

class FastRun {
 public:
  [[gnu::always_inline]] explicit FastRun(const State& s) : s_(s), sw_(s.sw) {}

  // Whether the run may begin. The masks are those of Guard().
  X87_INLINE bool Enter(uint32_t full, uint32_t empty) {
    if ((s_.cw & 0xF3F) != 0x23F || (sw_ & kPE) == 0 || !g_doubles) return false;
    return st_.Enter(s_, full, empty);
  }

  X87_INLINE bool LoadF32(uint32_t bits) { return IsOrdinary(bits) && Push(Widen(bits)); }
  X87_INLINE bool LoadF64(uint64_t bits) { return IsOrdinary(bits) && Push(Widen(bits)); }
  X87_INLINE bool LoadF80(F80 v) {
    Value x;
    return FromRegister(v, &x) && Push(x);
  }
  X87_INLINE bool LoadSt(int i) { return Push(st_[i]); }
  X87_INLINE bool LoadI16(int16_t n) { return Push(Integer(n)); }
  X87_INLINE bool LoadI32(int32_t n) { return Push(Integer(n)); }
  X87_INLINE bool LoadI64(int64_t n) {
    return n == static_cast<int32_t>(n) && Push(Integer(static_cast<int32_t>(n)));
  }
  X87_INLINE bool LoadConst(Const k) {
    // The other constants have 64 bits.
    return (k == Const::One || k == Const::Zero) && Push(Integer(k == Const::One));
  }

  X87_INLINE bool StoreF32(uint32_t* out) {
    const double d = st_[0].d;
    const float f = static_cast<float>(d);
    *out = std::bit_cast<uint32_t>(f);
    SetC1(__builtin_fabs(f) > __builtin_fabs(d));
    // What became the smallest normal float may have been smaller before.
    const uint32_t exp = *out >> 23 & 0xFF;
    return exp - 2 < 253 || d == 0;
  }
  X87_INLINE bool StoreF64(uint64_t* out) {
    *out = std::bit_cast<uint64_t>(st_[0].d);
    return SetC1(false);
  }
  X87_INLINE bool StoreF80(F80* out) {
    *out = ToRegister(st_[0]);
    return SetC1(false);
  }
  X87_INLINE bool StoreSt(int i) {
    st_.Put(i, st_[0]);
    return SetC1(false);
  }
  X87_INLINE bool StoreI16(int16_t* out) { return StoreInteger(INT16_MAX, out); }
  X87_INLINE bool StoreI32(int32_t* out) { return StoreInteger(INT32_MAX, out); }
  X87_INLINE bool StoreI64(int64_t* out) { return StoreInteger(int64_t{1} << 50, out); }

  X87_INLINE bool Pop() {
    st_.Pop();
    return true;
  }
  X87_INLINE bool Xch(int i) {
    st_.Exchange(i);
    return SetC1(false);
  }

  X87_INLINE bool ArithSt0Sti(Op op, int i) { return Arith(op, 0, st_[i]); }
  X87_INLINE bool ArithStiSt0(Op op, int i) { return Arith(op, i, st_[0]); }
  X87_INLINE bool ArithF32(Op op, uint32_t bits) {
    return IsOrdinary(bits) && Arith(op, 0, Widen(bits));
  }
  X87_INLINE bool ArithF64(Op op, uint64_t bits) {
    return IsOrdinary(bits) && Arith(op, 0, Widen(bits));
  }
  X87_INLINE bool ArithI16(Op op, int16_t n) { return Arith(op, 0, Integer(n)); }
  X87_INLINE bool ArithI32(Op op, int32_t n) { return Arith(op, 0, Integer(n)); }
  X87_INLINE bool Sqrt() {
    const double x = st_[0].d, r = __builtin_sqrt(x);
    last_ = {Last::kSqrt, x, x, r};
    return IsOrdinary(std::bit_cast<uint64_t>(r)) && Set(0, Widen(std::bit_cast<uint64_t>(r)));
  }
  X87_INLINE bool Chs() {
    const Value x = st_[0];
    return Set(0, {-x.d, x.lo, x.hi}) && SetC1(false);
  }
  X87_INLINE bool Abs() {
    const Value x = st_[0];
    return Set(0, {__builtin_fabs(x.d), x.lo, x.hi}) && SetC1(false);
  }

  // There are no NaNs here that a quiet comparison would treat in a way of its own.
  X87_INLINE bool CompareSt(int i, bool) { return Compare(st_[i].d); }
  X87_INLINE bool CompareF32(uint32_t bits) { return IsOrdinary(bits) && Compare(Widen(bits).d); }
  X87_INLINE bool CompareF64(uint64_t bits) { return IsOrdinary(bits) && Compare(Widen(bits).d); }

  X87_INLINE uint16_t StatusWord() const { return StatusWordOf(Sw(), st_.Top(s_), s_.cw); }

  // Writes the run's outcome into the state.
  [[gnu::always_inline]] void Leave(State& s) const {
    st_.Leave(s);
    s.sw = static_cast<uint16_t>(Sw());
  }

 private:
  // A zero, or a magnitude from 2^lo to below 2^hi. The bounds are known when the run is compiled,
  // and so is whether a result needs a look.
  struct Value {
    double d;
    int lo;
    int hi;
  };
  static constexpr int kLo = -126, kHi = 128;  // what operands from outside the run may have
  // Up to here the result of any operation is normal, and so is its rounding error or it is zero.
  static constexpr int kBound = 450;

  // The latest operation, as long as C1 tells whether it rounded up.
  struct Last {
    enum Kind { kNone, kSum, kProduct, kQuotient, kSqrt } kind = kNone;
    double a = 0, b = 0, r = 0;
  };
  // The exact result of the latest operation less the rounded one, or a number of the same sign.
  X87_INLINE double Error() const {
    const auto [kind, a, b, r] = last_;
    if (kind != Last::kSum) return ErrorByFma(kind, a, b, r);
    const double t = r - a;
    return (a - (r - t)) + (b - t);
  }
  // By value: an address would keep the whole run in memory.
  static double ErrorByFma(Last::Kind kind, double a, double b, double r);

  X87_INLINE static bool IsOrdinary(uint32_t bits) {
    const uint32_t magnitude = bits << 1;
    if (magnitude - (1u << 24) < 254u << 24) [[likely]]
      return true;
    return magnitude == 0;
  }
  X87_INLINE static bool IsOrdinary(uint64_t bits) {
    // The upper half has the exponent, and constants of its size fit the instructions.
    const uint32_t high = static_cast<uint32_t>(bits >> 32) << 1;
    if (high - ((1023 + kLo) << 21) < (kHi - kLo) << 21) [[likely]]
      return true;
    return bits << 1 == 0;
  }
  X87_INLINE static Value Widen(uint32_t bits) { return {std::bit_cast<float>(bits), kLo, kHi}; }
  X87_INLINE static Value Widen(uint64_t bits) { return {std::bit_cast<double>(bits), kLo, kHi}; }
  X87_INLINE static Value Integer(int32_t n) { return {static_cast<double>(n), 0, 32}; }
  friend class RunStack<Value, FastRun>;
  X87_INLINE static bool FromRegister(F80 v, Value* out) {
    const uint64_t sign = uint64_t{v.se} >> 15 << 63;
    const uint64_t exp = uint64_t{v.se} % kSignBit - (kBias - 1023);
    if ((v.sig & kJ) != 0 && (v.sig & 0x7FF) == 0 && exp - (1023 + kLo) < kHi - kLo) [[likely]] {
      *out = Widen(sign | exp << 52 | v.sig << 1 >> 12);
      return true;
    }
    *out = Widen(sign);
    return IsZero(v);
  }
  X87_INLINE static F80 ToRegister(Value v) {
    const int64_t bits = std::bit_cast<int64_t>(v.d);
    const uint32_t se = static_cast<uint32_t>(bits >> 52) & 0x87FF;  // The sign has come along.
    if (bits << 1 == 0) return {0, static_cast<uint16_t>(se)};
    return {static_cast<uint64_t>(bits) << 11 | kJ, static_cast<uint16_t>(se + kBias - 1023)};
  }

  X87_INLINE bool Set(int i, Value v) {
    st_.Set(i, v);
    return true;
  }
  [[gnu::always_inline]] bool SetC1(bool on) {
    last_.kind = Last::kNone;
    c1_ = on;
    return true;
  }
  X87_INLINE bool Push(Value v) {
    st_.Push(v);
    return SetC1(false);
  }

  X87_INLINE bool Arith(Op op, int i, Value src) {
    const bool reversed = IsReversed(op);
    const Value a = reversed ? src : st_[i], b = reversed ? st_[i] : src;
    Value r;
    if (op == Op::Mul) {
      r = {a.d * b.d, a.lo + b.lo, a.hi + b.hi};
      last_ = {Last::kProduct, a.d, b.d, r.d};
    } else if (op == Op::Div || op == Op::DivR) {
      r = {a.d / b.d, -kBound - 1, kBound + 1};  // The divisor may be a zero.
      last_ = {Last::kQuotient, a.d, b.d, r.d};
    } else {
      const double y = op == Op::Add ? b.d : -b.d;
      // A difference is a multiple of the lowest bit of either operand.
      r = {a.d + y, (a.lo < b.lo ? a.lo : b.lo) - 52, (a.hi > b.hi ? a.hi : b.hi) + 1};
      last_ = {Last::kSum, a.d, y, r.d};
    }
    if (r.lo < -kBound || r.hi > kBound) {
      const uint64_t bits = std::bit_cast<uint64_t>(r.d);
      if (!IsOrdinary(bits)) return false;
      r = Widen(bits);
    }
    return Set(i, r);
  }

  template <class T>
  X87_INLINE bool StoreInteger(int64_t max, T* out) {
    constexpr double kWhole = 0x1.8p52;  // Beside it doubles are whole numbers.
    const double d = st_[0].d, n = d + kWhole - kWhole;
    if (__builtin_fabs(d) > static_cast<double>(max)) return false;
    *out = static_cast<T>(n);
    return SetC1(__builtin_fabs(n) > __builtin_fabs(d));
  }

  X87_INLINE bool Compare(double b) {
    const double a = st_[0].d;
    sw_ = (sw_ & ~uint32_t{kUnordered}) | (a < b ? kC0 : a == b ? kC3 : 0);
    return SetC1(false);
  }

  X87_INLINE uint32_t Sw() const {
    const bool c1 = last_.kind == Last::kNone ? c1_ : Error() * last_.r < 0;
    return (sw_ & ~uint32_t{kC1}) | (c1 ? kC1 : 0);
  }

  const State& s_;
  RunStack<Value, FastRun> st_;
  uint32_t sw_;
  bool c1_ = (sw_ & kC1) != 0;
  Last last_;
};

}  // namespace recomp::x87::run
