// What translated code computes a run with: a straight stretch of x87 instructions whose values
// stay in host registers. The run is entered only when Guard() holds and writes the thread's
// State once, at its end; it leaves every bit as the functions of state.h would have left it.
// All functions here are pure. Those that compute report exceptions and C1 in their result.
#pragma once

#include <bit>
#include <cstdint>

#include "runtime/x87/run_arith.h"
#include "runtime/x87/state.h"

namespace recomp::x87::run {

// Start-up sets both before any guest code runs. They change speed, never results.
extern bool g_enabled;  // Runs may be entered at all.
extern bool g_doubles;  // Runs may compute on host doubles.

// What a store writes: the memory image, an integer sign-extended; exceptions in bits 0-15 of
// `meta`, the new C1 in bit 16.
struct SV {
  uint64_t bits;
  uint64_t meta;
};
constexpr uint32_t Flags(SV r) {
  return r.meta & 0xFFFF;
}
constexpr bool Up(SV r) {
  return r.meta >> 16 & 1;
}

// The low eight bits of v, rotated left: turns bits for ST(i) into bits for physical registers.
constexpr uint32_t Rotl8(uint32_t v, uint32_t count) {
  return std::rotl(static_cast<uint8_t>(v), static_cast<int>(count));
}

// Whether a run may start. Bit i of must_be_full stands for ST(i), which the run reads; bit 8 - k
// of must_be_empty for the k-th register below the top, into which it pushes. No stack fault and
// no unmasked exception can occur in a run that this admits.
inline bool Guard(const State& s, uint32_t must_be_full, uint32_t must_be_empty) {
  const uint32_t empty = Rotl8(s.empty, 8 - s.top);  // bit i for ST(i)
  return g_enabled && (~s.cw & kExceptionMask) == 0 && (must_be_full & must_be_empty) == 0 &&
         (empty & (must_be_full | must_be_empty)) == must_be_empty;
}

// What FNSTSW stores.
constexpr uint16_t StatusWordOf(uint32_t sw, uint32_t top, uint32_t cw) {
  const bool pending = (sw & ~cw & kExceptionMask) != 0;
  return static_cast<uint16_t>((sw & 0x477F) | top << 11 | (pending ? kES | kBusy : 0));
}

// The two-bit tag of a full register.
constexpr uint32_t Tag(V v) {
  const uint32_t exp = v.se & kMaxExp;
  if (exp == 0) return v.sig == 0 ? 1 : 2;
  return exp == kMaxExp || (v.sig & kJ) == 0 ? 2 : 0;
}

// The exact widening of a float that is normal or a zero. Declines all else.
bool WidenF32(uint32_t bits, V* out);
bool WidenF64(uint64_t bits, V* out);

// Loads and stores.
RV LoadF32(uint32_t bits);
RV LoadF64(uint64_t bits);
V FromInt(int64_t n);
V ConstValue(uint32_t cw, Const k);
SV StoreF32(uint32_t cw, V v);
SV StoreF64(uint32_t cw, V v);
SV StoreI16(uint32_t cw, V v);
SV StoreI32(uint32_t cw, V v);
SV StoreI64(uint32_t cw, V v);

// Arithmetic: dst op src, where st0 is the destination of a memory operand.
RV Arith(uint32_t cw, Op op, V dst, V src);
RV ArithF32(uint32_t cw, Op op, V st0, uint32_t bits);
RV ArithF64(uint32_t cw, Op op, V st0, uint64_t bits);
RV ArithI16(uint32_t cw, Op op, V st0, int16_t n);
RV ArithI32(uint32_t cw, Op op, V st0, int32_t n);
RV Sqrt(uint32_t cw, V v);

// Comparisons of ST(0), the first operand: condition codes in bits 0-15, exceptions above.
uint32_t Compare(V a, V b, bool quiet);
uint32_t CompareF32(V a, uint32_t bits);
uint32_t CompareF64(V a, uint64_t bits);

namespace internal {

// A float with kMant fraction bits below an exponent of kExpBits bits.
template <int kMant, int kExpBits>
inline bool Widen(uint64_t bits, V* out) {
  constexpr uint32_t kMax = (1 << kExpBits) - 1;
  const uint64_t sign = bits >> (kMant + kExpBits) << 15;
  const uint32_t exp = static_cast<uint32_t>(bits >> kMant) & kMax;
  if (exp - 1 < kMax - 1) {
    *out = {bits << (63 - kMant) | kJ, sign | (exp + kBias - kMax / 2)};
    return true;
  }
  if (bits << (63 - kMant - kExpBits + 1) != 0) return false;
  *out = {0, sign};
  return true;
}

}  // namespace internal

inline bool WidenF32(uint32_t bits, V* out) {
  return internal::Widen<23, 8>(bits, out);
}
inline bool WidenF64(uint64_t bits, V* out) {
  return internal::Widen<52, 11>(bits, out);
}

// Stores a normal value or a zero as a float with `mant` fraction bits and exponents 1 to emax:
// 23, 127, 254 for 32 bits and 52, 1023, 2046 for 64. Declines all else, overflow included.
inline bool StoreCore(uint32_t cw, V v, int mant, int bias, int emax, SV* out) {
  const uint32_t exp = v.se & kMaxExp;
  const uint64_t sign = static_cast<uint64_t>(v.se >> 15 & 1) << (mant == 23 ? 31 : 63);
  if (exp == 0 && v.sig == 0) {
    *out = {sign, 0};
    return true;
  }
  int32_t e = static_cast<int32_t>(exp) - kBias + bias;
  if ((v.sig & kJ) == 0 || e < 1 || e > emax) return false;
  const uint64_t below = ~uint64_t{0} >> (mant + 1);
  const uint64_t odd = v.sig >> (63 - mant) & 1;
  const uint64_t sig =
      (v.sig + internal::RoundingIncrement(RcOf(cw), sign != 0, below, odd)) & ~below;
  const uint64_t up = (sig ^ v.sig) >> (63 - mant) & 1;
  e += sig == 0;  // carried out of the top; the fraction is 0 then
  if (e > emax) return false;
  const uint64_t fraction = (sig & ~kJ) >> (63 - mant);
  *out = {sign | static_cast<uint64_t>(e) << mant | fraction,
          uint64_t{(v.sig & below) != 0} * kPE | up << 16};
  return true;
}

}  // namespace recomp::x87::run
