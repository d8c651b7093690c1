// Comparisons and the classification of ST(0).

#include "runtime/x87/arith.h"
#include "runtime/x87/convert.h"
#include "runtime/x87/stack.h"
#include "runtime/x87/state.h"

namespace recomp::x87 {

int CompareValues(F80 a, F80 b) {
  if (IsZero(a) && IsZero(b)) return 0;
  if (IsZero(a)) return SignOf(b) ? 1 : -1;
  if (IsZero(b) || SignOf(a) != SignOf(b)) return SignOf(a) ? -1 : 1;
  const int ea = ExpOf(a), eb = ExpOf(b);
  if (ea == eb && a.sig == b.sig) return 0;
  const bool larger = ea != eb ? ea > eb : a.sig > b.sig;
  return larger != SignOf(a) ? 1 : -1;
}

uint32_t CompareCC(F80 a, F80 b, bool quiet, bool b_denormal) {
  if (const auto nan = NaNAnswer(a, b)) {
    const bool invalid = !quiet || (nan->flags & kIE);
    return kUnordered | (invalid ? kIE << 16 : 0);
  }
  const uint32_t denormal = b_denormal ? kDE : DenormalFlag(a, b);
  const int order = CompareValues(a, b);
  return (order < 0 ? kC0 : order == 0 ? kC3 : 0) | denormal << 16;
}

namespace {

void CompareWith(State& s, F80 b, bool quiet, bool b_denormal, bool b_empty) {
  const bool empty = b_empty || Empty(s, 0);
  const uint32_t r =
      empty ? kUnordered | (kIE | kSF) << 16 : CompareCC(Get(s, 0), b, quiet, b_denormal);
  ReportCC(s, r >> 16, r & 0xFFFF);
}

}  // namespace

void CompareSt(State& s, int i, bool quiet) {
  CompareWith(s, Get(s, i), quiet, false, Empty(s, i));
}

void CompareF32(State& s, uint32_t bits) {
  const auto [b, denormal] = FromF32(bits);
  CompareWith(s, b, false, denormal, false);
}
void CompareF64(State& s, uint64_t bits) {
  const auto [b, denormal] = FromF64(bits);
  CompareWith(s, b, false, denormal, false);
}
void CompareI16(State& s, int16_t n) {
  CompareWith(s, FromInt(n), false, false, false);
}
void CompareI32(State& s, int32_t n) {
  CompareWith(s, FromInt(n), false, false, false);
}
void Test(State& s) {
  CompareWith(s, Zero(false), false, false, false);
}

EFlagsResult CompareStEFlags(State& s, int i, bool quiet) {
  const bool empty = Empty(s, 0) || Empty(s, i);
  const uint32_t r =
      empty ? kUnordered | (kIE | kSF) << 16 : CompareCC(Get(s, 0), Get(s, i), quiet, false);
  Report(s, r >> 16, false);
  return {(r & kC3) != 0, (r & kC2) != 0, (r & kC0) != 0};
}

void Examine(State& s) {
  const F80 v = Get(s, 0);
  uint16_t cc = 0;  // unsupported
  if (Empty(s, 0)) {
    cc = kC3 | kC0;
  } else if (IsZero(v)) {
    cc = kC3;
  } else if (IsDenormal(v)) {
    cc = kC3 | kC2;
  } else if (IsNormal(v)) {
    cc = kC2;
  } else if (IsInf(v)) {
    cc = kC2 | kC0;
  } else if (IsNaN(v)) {
    cc = kC0;
  }
  // An empty register still shows the sign of what it last held.
  ReportCC(s, 0, cc | (SignOf(v) ? kC1 : 0));
}

}  // namespace recomp::x87
