// What translated functions are made of. Each keeps the guest's registers and flags in locals, does
// one of the operations below for a guest instruction, and completes the thread's context before it
// hands control on. Every generated unit includes this file: keep it small.
//
// The flags follow the processor. Where its maker leaves one undefined, the value here is fixed, so
// that a translation always computes the same.
#pragma once

#include <bit>
#include <cmath>  // fma and sqrt, for runs that a translation spells out itself
#include <cstdint>
#include <type_traits>

#include "runtime/cpu/ctx.h"
#include "runtime/cpu/flags.h"
#include "runtime/dispatch.h"
#include "runtime/memory/guest_base.h"
#include "runtime/x87/fast_run.h"

// Locals that an operation changes stay in host registers only if it is expanded in place.
#define KESTRUNE_OP [[gnu::always_inline]] inline

namespace recomp::lift {

using u8 = uint8_t;
using u16 = uint16_t;
using u32 = uint32_t;
using u64 = uint64_t;

// An operand of N bytes.
template <int N>
struct W {
  using T = std::conditional_t<N == 1, u8, std::conditional_t<N == 2, u16, u32>>;
};

template <class T>
inline constexpr int kBits = 8 * sizeof(T);

template <class T>
constexpr int64_t Signed(T v) {
  return static_cast<std::make_signed_t<T>>(v);
}

template <class T>
constexpr bool Top(T v) {
  return v >> (kBits<T> - 1) != 0;
}

// Guest memory. An address is complete, wrapped at 32 bits, before the base is added. The accesses
// are volatile: a loop may wait for another thread's store, and a load whose value nobody wants may
// still have to fault.
template <class T>
struct [[gnu::packed, gnu::may_alias]] Cell {
  T value;
};

template <class T>
KESTRUNE_OP T Ld(const u8* base, u32 address) {
  return reinterpret_cast<const volatile Cell<T>*>(base + address)->value;
}

template <class T>
KESTRUNE_OP void St(u8* base, u32 address, std::type_identity_t<T> value) {
  reinterpret_cast<volatile Cell<T>*>(base + address)->value = value;
}

// An 80-bit value takes ten bytes.
template <>
KESTRUNE_OP x87::F80 Ld(const u8* base, u32 address) {
  const u64 sig = Ld<u64>(base, address);
  return {sig, reinterpret_cast<const volatile Cell<u16>*>(base + address + 8)->value};
}
template <>
KESTRUNE_OP void St<x87::F80>(u8* base, u32 address, x87::F80 value) {
  St<u64>(base, address, value.sig);
  reinterpret_cast<volatile Cell<u16>*>(base + address + 8)->value = value.se;
}

// Writing a part of a register keeps its other bits.
KESTRUNE_OP void SetLow(u32& reg, u8 v) {
  reg = (reg & 0xFFFFFF00) | v;
}
KESTRUNE_OP void SetHigh(u32& reg, u8 v) {
  reg = (reg & 0xFFFF00FF) | u32{v} << 8;
}
KESTRUNE_OP void SetLow(u32& reg, u16 v) {
  reg = (reg & 0xFFFF0000) | v;
}

// Guest jumps can end in the frame of a function that links exception records. Such a function is
// made of its body and, around that, the handler of jumps. Were both one host function, each memory
// access could lead to the handler, and the host compiler would take minutes for a long one.
struct Frame {
  volatile u32 ebp;  // the body notes every change
  u32 to = 0;        // the jump to another function with which the body ends, if it does
  u32 from = 0;

  void Leave(u32 target, u32 jump) {
    to = target;
    from = jump;
  }
};

// `is_start`: the guest's function starts here, so that ebp is its caller's at first, and a jump
// into the caller's frame must pass. So must those that the function makes itself, at `raises`.
template <void (*body)(Ctx&, Frame&), bool is_start, u32... raises>
KESTRUNE_OP void RunInFrame(Ctx& c) {
  u32 to, from;
  {
    const u32 caller = c.ebp;
    const u32 callers_stack = c.esp + 4;  // above the return address
    Frame frame{c.ebp};
    try {
      body(c, frame);
    } catch (const GuestResume& jump) {
      const bool ours = jump.ebp == frame.ebp && !(is_start && jump.ebp == caller);
      if (!ours || ((jump.from == raises) || ...)) throw;
      Resume(c, jump, callers_stack);
      return;
    }
    to = frame.to;
    from = frame.from;
  }
  if (from != 0) Dispatch(c, to, from);
}

// The flags, each a value of its own: what nothing reads is never computed.
struct Fl : Flags {
  bool less = false;  // SF != OF: the host compiler would not see that it is one comparison
  u32 a = 0, b = 0;   // what the last addition or subtraction worked on

  KESTRUNE_OP explicit Fl(u32 word) { *this = word; }
  KESTRUNE_OP Fl& operator=(u32 word) {
    UnpackEFlags(*this, word);
    less = sf != of;
    return *this;
  }
};

// The word that the context holds: bit 1 and IF always set, the system's bits never. No arithmetic
// changes the carried flags DF, AC and ID; they come from the word before.
inline constexpr u32 kFixed = 0x202, kArithmetic = 0x8D5, kCarried = 0x240400;

KESTRUNE_OP u32 Unchanged(u32 before) {
  return (before & (kArithmetic | kCarried)) | kFixed;
}

KESTRUNE_OP u32 Pack(const Fl& f, u32 before) {
  return f.cf | f.pf << 2 | f.af << 4 | f.zf << 6 | f.sf << 7 | f.of << 11 | (before & kCarried) |
         kFixed;
}

// Where the last instruction to change the flags is known to be an addition or a subtraction, the
// host's own makes the word in a third of the time. That is most of what a short function costs.
KESTRUNE_OP u32 HostFlags(u32 ah_and_overflow, u32 before) {
  return (ah_and_overflow >> 8 & 0xFF) | (ah_and_overflow & 1) << 11 | (before & kCarried) | kFixed;
}

template <class T>
KESTRUNE_OP u32 PackAdd(const Fl& f, u32 before) {
  u32 word;
  T a = static_cast<T>(f.a);
  asm("add %2, %1\n\tlahf\n\tseto %%al" : "=&a"(word), "+r"(a) : "r"(static_cast<T>(f.b)) : "cc");
  return HostFlags(word, before);
}

template <class T>
KESTRUNE_OP u32 PackSub(const Fl& f, u32 before) {
  u32 word;
  asm("cmp %2, %1\n\tlahf\n\tseto %%al"
      : "=&a"(word)
      : "r"(static_cast<T>(f.a)), "r"(static_cast<T>(f.b))
      : "cc");
  return HostFlags(word, before);
}

// After INC and DEC, which keep the carry.
template <class T>
KESTRUNE_OP u32 PackInc(const Fl& f, u32 before) {
  return (PackAdd<T>(f, before) & ~1u) | f.cf;
}
template <class T>
KESTRUNE_OP u32 PackDec(const Fl& f, u32 before) {
  return (PackSub<T>(f, before) & ~1u) | f.cf;
}

template <class T>
KESTRUNE_OP void SetResult(Fl& f, T r) {
  f.zf = r == 0;
  f.sf = Top(r);
  f.pf = !__builtin_parity(r & 0xFF);
}

template <class T>
KESTRUNE_OP T Adc(Fl& f, T a, std::type_identity_t<T> b, bool carry) {
  const u64 wide = u64{a} + b + carry;
  const T r = static_cast<T>(wide);
  f.cf = wide >> kBits<T>;
  f.of = Top<T>((a ^ r) & (b ^ r));
  f.af = (a ^ b ^ r) >> 4 & 1;
  f.less = Signed(a) + Signed(b) + carry < 0;
  SetResult(f, r);
  return r;
}

template <class T>
KESTRUNE_OP T Add(Fl& f, T a, std::type_identity_t<T> b) {
  f.a = a;
  f.b = b;
  return Adc(f, a, b, false);
}

template <class T>
KESTRUNE_OP T Sbb(Fl& f, T a, std::type_identity_t<T> b, bool borrow) {
  const T r = static_cast<T>(a - b - borrow);
  f.cf = a < u64{b} + borrow;
  f.of = Top<T>((a ^ b) & (a ^ r));
  f.af = (a ^ b ^ r) >> 4 & 1;
  f.less = Signed(a) < Signed(b) + borrow;
  SetResult(f, r);
  return r;
}

template <class T>
KESTRUNE_OP T Sub(Fl& f, T a, std::type_identity_t<T> b) {
  f.a = a;
  f.b = b;
  return Sbb(f, a, b, false);
}

template <class T>
KESTRUNE_OP T Neg(Fl& f, T a) {
  return Sub<T>(f, 0, a);
}

// INC and DEC keep the carry.
template <class T>
KESTRUNE_OP T Inc(Fl& f, T a) {
  const bool carry = f.cf;
  const T r = Add<T>(f, a, 1);
  f.cf = carry;
  return r;
}

template <class T>
KESTRUNE_OP T Dec(Fl& f, T a) {
  const bool carry = f.cf;
  const T r = Sub<T>(f, a, 1);
  f.cf = carry;
  return r;
}

// AND, OR, XOR and TEST, which differ only in the result: it is as if 0 were taken from it.
template <class T>
KESTRUNE_OP T Logic(Fl& f, T r) {
  return Sub<T>(f, r, 0);
}

// Shifts. A count of 0 changes nothing, the flags included.
template <class T>
KESTRUNE_OP T Shl(Fl& f, T a, u32 count) {
  const u32 n = count & 31;
  if (n == 0) return a;
  const u64 wide = u64{a} << n;
  const T r = static_cast<T>(wide);
  f.cf = wide >> kBits<T> & 1;
  f.of = Top(r) != f.cf;
  f.af = false;
  SetResult(f, r);
  f.less = f.cf;
  return r;
}

template <class T>
KESTRUNE_OP T Shr(Fl& f, T a, u32 count) {
  const u32 n = count & 31;
  if (n == 0) return a;
  const T r = static_cast<T>(u64{a} >> n);
  f.cf = u64{a} >> (n - 1) & 1;
  f.of = Top(a);
  f.af = false;
  SetResult(f, r);
  f.less = f.sf != f.of;
  return r;
}

template <class T>
KESTRUNE_OP T Sar(Fl& f, T a, u32 count) {
  const u32 n = count & 31;
  if (n == 0) return a;
  const T r = static_cast<T>(Signed(a) >> n);
  f.cf = Signed(a) >> (n - 1) & 1;
  f.of = f.af = false;
  SetResult(f, r);
  f.less = f.sf;
  return r;
}

// SHLD and SHRD shift the bits of b in.
template <class T>
KESTRUNE_OP T SetShifted(Fl& f, T a, T r) {
  f.of = Top(r) != Top(a);
  f.af = false;
  SetResult(f, r);
  f.less = f.sf != f.of;
  return r;
}

template <class T>
KESTRUNE_OP T Shld(Fl& f, T a, std::type_identity_t<T> b, u32 count) {
  const u32 n = count & 31;
  if (n == 0) return a;
  const u64 both = u64{a} << kBits<T> | b;
  f.cf = both >> (2 * kBits<T> - n) & 1;
  return SetShifted(f, a, static_cast<T>(both << n >> kBits<T>));
}

template <class T>
KESTRUNE_OP T Shrd(Fl& f, T a, std::type_identity_t<T> b, u32 count) {
  const u32 n = count & 31;
  if (n == 0) return a;
  const u64 both = u64{b} << kBits<T> | a;
  f.cf = both >> (n - 1) & 1;
  return SetShifted(f, a, static_cast<T>(both >> n));
}

// Rotations change CF and OF alone.
KESTRUNE_OP void SetRotated(Fl& f, bool cf, bool of) {
  f.cf = cf;
  f.of = of;
  f.less = f.sf != of;
}

template <class T>
KESTRUNE_OP T Rol(Fl& f, T a, u32 count) {
  if ((count & 31) == 0) return a;
  const T r = std::rotl(a, static_cast<int>(count & 31));
  SetRotated(f, r & 1, Top(r) != (r & 1));
  return r;
}

template <class T>
KESTRUNE_OP T Ror(Fl& f, T a, u32 count) {
  if ((count & 31) == 0) return a;
  const T r = std::rotr(a, static_cast<int>(count & 31));
  SetRotated(f, Top(r), Top(r) != Top<T>(r << 1));
  return r;
}

// RCL and RCR turn the carry and the operand together.
template <class T>
KESTRUNE_OP T Rcl(Fl& f, T a, u32 count) {
  const u32 n = (count & 31) % (kBits<T> + 1);
  if (n == 0) return a;
  const u64 ring = u64{f.cf} << kBits<T> | a;
  const u64 turned = ring << n | ring >> (kBits<T> + 1 - n);
  const T r = static_cast<T>(turned);
  const bool cf = turned >> kBits<T> & 1;
  SetRotated(f, cf, Top(r) != cf);
  return r;
}

template <class T>
KESTRUNE_OP T Rcr(Fl& f, T a, u32 count) {
  const u32 n = (count & 31) % (kBits<T> + 1);
  if (n == 0) return a;
  const u64 ring = u64{f.cf} << kBits<T> | a;
  const u64 turned = ring >> n | ring << (kBits<T> + 1 - n);
  const T r = static_cast<T>(turned);
  SetRotated(f, turned >> kBits<T> & 1, Top(r) != Top<T>(r << 1));
  return r;
}

// Multiplication keeps AF; the carry tells whether the upper half matters.
template <class T>
KESTRUNE_OP void SetProduct(Fl& f, T low, bool wide) {
  f.cf = f.of = wide;
  SetResult(f, low);
  f.less = f.sf != wide;
}

template <class T>
KESTRUNE_OP T Imul(Fl& f, T a, std::type_identity_t<T> b) {
  const int64_t product = Signed(a) * Signed(b);
  const T r = static_cast<T>(product);
  SetProduct(f, r, product != Signed(r));
  return r;
}

// The forms with one operand: the product goes to hi and lo.
template <class T>
KESTRUNE_OP void MulWide(Fl& f, T& lo, T& hi, std::type_identity_t<T> b) {
  const u64 product = u64{lo} * b;
  lo = static_cast<T>(product);
  hi = static_cast<T>(product >> kBits<T>);
  SetProduct(f, lo, hi != 0);
}

template <class T>
KESTRUNE_OP void ImulWide(Fl& f, T& lo, T& hi, std::type_identity_t<T> b) {
  const int64_t product = Signed(lo) * Signed(b);
  lo = static_cast<T>(product);
  hi = static_cast<T>(product >> kBits<T>);
  SetProduct(f, lo, product != Signed(lo));
}

// Division of hi:lo. False, with nothing written, where the processor reports a divide error; the
// flags stay as they are.
template <int N>
KESTRUNE_OP bool Div(typename W<N>::T& lo, typename W<N>::T& hi, typename W<N>::T divisor) {
  if (divisor == 0) return false;
  const u64 dividend = u64{hi} << (8 * N) | lo;
  const u64 quotient = dividend / divisor;
  if (quotient >> (8 * N) != 0) return false;
  hi = static_cast<typename W<N>::T>(dividend % divisor);
  lo = static_cast<typename W<N>::T>(quotient);
  return true;
}

template <int N>
KESTRUNE_OP bool Idiv(typename W<N>::T& lo, typename W<N>::T& hi, typename W<N>::T divisor) {
  const int64_t by = Signed(divisor);
  const int64_t dividend = static_cast<int64_t>(static_cast<u64>(Signed(hi)) << (8 * N) | lo);
  if (by == 0 || (dividend == INT64_MIN && by == -1)) return false;
  const int64_t quotient = dividend / by;
  if (quotient != Signed(static_cast<typename W<N>::T>(quotient))) return false;
  hi = static_cast<typename W<N>::T>(dividend % by);
  lo = static_cast<typename W<N>::T>(quotient);
  return true;
}

// Bit tests give the bit to the carry. An offset in a register reaches beyond a memory operand;
// BitByte is where it leads.
KESTRUNE_OP u32 BitByte(u32 address, u32 offset) {
  return address + static_cast<u32>(static_cast<int32_t>(offset) >> 3);
}

// BSF and BSR of 0 set ZF and leave the destination alone.
KESTRUNE_OP void Bsf(Fl& f, u32& r, u32 a) {
  f.zf = a == 0;
  if (a != 0) r = static_cast<u32>(std::countr_zero(a));
}
KESTRUNE_OP void Bsr(Fl& f, u32& r, u32 a) {
  f.zf = a == 0;
  if (a != 0) r = static_cast<u32>(31 - std::countl_zero(a));
}

KESTRUNE_OP void Sahf(Fl& f, u32 eax) {
  f = (eax >> 8 & 0xFF) | f.df << 10 | f.of << 11;
}

// CLD, STD and POPFD change carried flags as well, and keep them in a local of their own.
KESTRUNE_OP void SetDirection(Fl& f, u32& carried, bool down) {
  f.df = down;
  carried = (carried & ~0x400u) | down << 10;
}

KESTRUNE_OP void SetCompared(Fl& f, x87::EFlagsResult result) {
  f.zf = result.zf;
  f.pf = result.pf;
  f.cf = result.cf;
  f.of = f.sf = f.af = f.less = false;
}

// String instructions go element by element, as the guest's do: a move onto itself repeats, and a
// fault stops between two elements.
template <class T>
KESTRUNE_OP u32 Step(const Fl& f) {
  return f.df ? 0 - u32{sizeof(T)} : u32{sizeof(T)};
}

template <class T>
KESTRUNE_OP void Movs(u8* b, const Fl& f, u32& esi, u32& edi) {
  St<T>(b, edi, Ld<T>(b, esi));
  esi += Step<T>(f);
  edi += Step<T>(f);
}

template <class T>
KESTRUNE_OP void Stos(u8* b, const Fl& f, u32 eax, u32& edi) {
  St<T>(b, edi, static_cast<T>(eax));
  edi += Step<T>(f);
}

template <class T>
KESTRUNE_OP void Lods(const u8* b, const Fl& f, u32& eax, u32& esi) {
  const T value = Ld<T>(b, esi);
  if constexpr (sizeof(T) == 4) {
    eax = value;
  } else {
    SetLow(eax, value);
  }
  esi += Step<T>(f);
}

template <class T>
KESTRUNE_OP void Cmps(const u8* b, Fl& f, u32& esi, u32& edi) {
  Sub<T>(f, Ld<T>(b, esi), Ld<T>(b, edi));
  esi += Step<T>(f);
  edi += Step<T>(f);
}

template <class T>
KESTRUNE_OP void Scas(const u8* b, Fl& f, u32 eax, u32& edi) {
  Sub<T>(f, static_cast<T>(eax), Ld<T>(b, edi));
  edi += Step<T>(f);
}

// An instruction with a LOCK prefix: `next` computes the new value, and the flags, from the old.
template <class T, class Next>
KESTRUNE_OP T Locked(u8* b, u32 address, Next next) {
  volatile T* const word = reinterpret_cast<volatile T*>(b + address);
  T old = Ld<T>(b, address);
  for (;;) {
    const T seen = __sync_val_compare_and_swap(word, old, next(old));
    if (seen == old) return old;
    old = seen;
  }
}

// XCHG with memory is atomic without a prefix.
template <class T>
KESTRUNE_OP T Xchg(u8* b, u32 address, std::type_identity_t<T> value) {
  return __atomic_exchange_n(reinterpret_cast<volatile T*>(b + address), value, __ATOMIC_SEQ_CST);
}

}  // namespace recomp::lift
