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

uint16_t CompareCC(F80 a, F80 b, bool quiet, bool b_denormal, uint16_t& flags) {
  if (IsUnsupported(a) || IsUnsupported(b)) {
    flags = kIE;
    return kUnordered;
  }
  if (IsNaN(a) || IsNaN(b)) {
    if (!quiet || IsSNaN(a) || IsSNaN(b)) flags = kIE;
    return kUnordered;
  }
  if (b_denormal || IsDenormal(a) || IsDenormal(b)) flags = kDE;
  const int order = CompareValues(a, b);
  return order < 0 ? kC0 : order == 0 ? kC3 : 0;
}

namespace {

void CompareWith(State& s, F80 b, bool quiet, bool b_denormal, bool b_empty) {
  Wait(s);
  if (b_empty || Empty(s, 0)) {
    Raise(s, kIE | kSF);
    SetCC(s, kUnordered);
    return;
  }
  uint16_t flags = 0;
  const uint16_t cc = CompareCC(Get(s, 0), b, quiet, b_denormal, flags);
  Raise(s, flags);
  SetCC(s, cc);
}

}  // namespace

void CompareSt(State& s, int i, bool quiet) {
  CompareWith(s, Get(s, i), quiet, false, Empty(s, i));
}

void CompareF32(State& s, uint32_t bits) {
  bool denormal;
  const F80 b = FromF32(bits, denormal);
  CompareWith(s, b, false, denormal, false);
}

void CompareF64(State& s, uint64_t bits) {
  bool denormal;
  const F80 b = FromF64(bits, denormal);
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
  Wait(s);
  SetC1(s, false);
  uint16_t flags = 0, cc = kUnordered;
  if (Empty(s, 0) || Empty(s, i)) {
    flags = kIE | kSF;
  } else {
    cc = CompareCC(Get(s, 0), Get(s, i), quiet, false, flags);
  }
  Raise(s, flags);
  return {(cc & kC3) != 0, (cc & kC2) != 0, (cc & kC0) != 0};
}

void Examine(State& s) {
  Wait(s);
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
  SetCC(s, cc | (SignOf(v) ? kC1 : 0));
}

}  // namespace recomp::x87
