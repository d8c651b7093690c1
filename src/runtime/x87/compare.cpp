// Comparisons and the classification of ST(0).

#include "runtime/x87/arith.h"
#include "runtime/x87/convert.h"
#include "runtime/x87/run.h"
#include "runtime/x87/stack.h"
#include "runtime/x87/state.h"

namespace recomp::x87 {

uint32_t CompareCC(F80 a, F80 b, bool quiet, bool b_denormal) {
  if (!IsNumber(a) || !IsNumber(b)) {
    // NaNAnswer has a value here, since at least one operand is not a number. A quiet comparison
    // raises kIE only where that answer does; any other raises it at once.
    const bool invalid = !quiet || (NaNAnswer(a, b)->flags & kIE);
    return kUnordered | (invalid ? kIE << 16 : 0);
  }
  // b_denormal speaks for a b that was denormal in a narrower format: widening made it normal, so
  // DenormalFlag would miss it.
  const uint32_t denormal = b_denormal ? kDE : DenormalFlag(a, b);
  return CodesOf(CompareValues(a, b)) | denormal << 16;
}

namespace {

// What a comparison comes to, if none of its registers is empty.
uint32_t Checked(bool empty, uint32_t compared) {
  // The comparison has already run on whatever the empty register held. It changes no state, so
  // its outcome can simply be dropped here.
  return empty ? kUnordered | (kIE | kSF) << 16 : compared;
}

uint32_t CompareRegisters(const State& s, int i, bool quiet) {
  return Checked(Empty(s, 0) || Empty(s, i), CompareCC(Get(s, 0), Get(s, i), quiet, false));
}

void Take(State& s, uint32_t compared) {
  ReportCC(s, compared >> 16, compared & 0xFFFF);
}

}  // namespace

void CompareSt(State& s, int i, bool quiet) {
  Take(s, CompareRegisters(s, i, quiet));
}

// The condition codes go back to the caller as three booleans, while Report gets only the
// exceptions and a C1 of 0.
EFlagsResult CompareStEFlags(State& s, int i, bool quiet) {
  const uint32_t compared = CompareRegisters(s, i, quiet);
  Report(s, compared >> 16, false);
  return {(compared & kC3) != 0, (compared & kC2) != 0, (compared & kC0) != 0};
}

void CompareF32(State& s, uint32_t bits) {
  Take(s, Checked(Empty(s, 0), run::CompareF32(run::ToV(Get(s, 0)), bits)));
}
void CompareF64(State& s, uint64_t bits) {
  Take(s, Checked(Empty(s, 0), run::CompareF64(run::ToV(Get(s, 0)), bits)));
}
void CompareI16(State& s, int16_t n) {
  CompareI32(s, n);
}
void CompareI32(State& s, int32_t n) {
  Take(s, Checked(Empty(s, 0), CompareCC(Get(s, 0), FromInt(n), false, false)));
}
void Test(State& s) {
  CompareI32(s, 0);
}

void Examine(State& s) {
  const F80 v = Get(s, 0);
  uint16_t cc = 0;  // unsupported
  // Emptiness must be tested before the value, because the old bits of an empty register would
  // match one of the later cases.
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
