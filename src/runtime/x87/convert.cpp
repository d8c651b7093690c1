#include "runtime/x87/convert.h"

#include "runtime/x87/run.h"
#include "runtime/x87/soft.h"

namespace recomp::x87 {
namespace {

// A constant as the 64 leading bits of its significand, and whether the next bit is a one.
struct Truncated {
  uint64_t sig;
  uint16_t exp;
  bool next;
};

constexpr Truncated kL2T = {0xD49A784BCD1B8AFE, 0x4000, false};
constexpr Truncated kL2E = {0xB8AA3B295C17F0BB, 0x3FFF, true};
constexpr Truncated kPi = {0xC90FDAA22168C234, 0x4000, true};
constexpr Truncated kLG2 = {0x9A209A84FBCFF798, 0x3FFD, true};
constexpr Truncated kLN2 = {0xB17217F7D1CF79AB, 0x3FFE, true};
constexpr Truncated kThreeQuarters = {0x96CBE3F9990E91A7, 0x4000, true};

bool RoundsUp(const Truncated& k, bool sign, int rc) {
  return rc == kToNearest ? k.next : rc == (sign ? kDown : kUp);
}

}  // namespace

F80 Converted(F80 v, bool denormal, uint16_t& flags) {
  flags = IsSNaN(v) ? kIE : denormal ? kDE : 0;
  return IsSNaN(v) ? Quiet(v) : v;
}

F80 ConstOf(uint32_t cw, Const k) {
  Truncated t = {};
  switch (k) {
    case Const::One:
      return kOne;
    case Const::Zero:
      return Zero(false);
    case Const::L2T:
      t = kL2T;
      break;
    case Const::L2E:
      t = kL2E;
      break;
    case Const::Pi:
      t = kPi;
      break;
    case Const::LG2:
      t = kLG2;
      break;
    case Const::LN2:
      t = kLN2;
      break;
  }
  return Make(false, t.exp, t.sig + RoundsUp(t, false, RcOf(cw)));
}

Rounded PiConst(bool sign, int which, int rc) {
  const Truncated& k = which == kThreeQuarterPi ? kThreeQuarters : kPi;
  const int exp = which == kThreeQuarterPi ? k.exp : k.exp - kWholePi + which;
  const bool up = RoundsUp(k, sign, rc);
  return {Make(sign, exp, k.sig + up), kPE, up, false};
}

Stored StoreFloat(uint32_t cw, F80 v, bool single) {
  if (IsUnsupported(v)) return {single ? 0xFFC00000 : 0xFFF8000000000000, kIE, false};
  run::SV fast;
  if (!g_softfloat_only && (single ? run::StoreCore(cw, run::ToV(v), 23, 127, 254, &fast)
                                   : run::StoreCore(cw, run::ToV(v), 52, 1023, 2046, &fast))) {
    return {fast.bits, static_cast<uint16_t>(Flags(fast)), Up(fast)};
  }

  const int rc = RcOf(cw);
  const auto convert = [x = ToSf(v), single]() -> uint64_t {
    return single ? extF80_to_f32(x).v : extF80_to_f64(x).v;
  };
  SfBegin(SfMode(rc), 80);
  Stored out = {convert(), 0, false};
  out.flags = FromSfFlags(softfloat_exceptionFlags);
  if (out.flags & kPE) {
    out.up = RoundedUp(rc, SignOf(v), [&] { return convert() != out.bits; });
  }
  return out;
}

Stored StoreIntValue(uint32_t cw, F80 v, int64_t lo, int64_t hi) {
  const Stored invalid = {static_cast<uint64_t>(lo), kIE, false};
  if (BiasedExp(v) == kMaxExp || IsUnsupported(v)) return invalid;

  const int rc = RcOf(cw);
  const extFloat80_t x = ToSf(v);
  SfBegin(SfMode(rc), 80);
  const int64_t n = extF80_to_i64(x, SfMode(rc), true);
  const uint16_t flags = FromSfFlags(softfloat_exceptionFlags);
  if (n < lo || n > hi || (flags & kIE)) return invalid;
  Stored out = {static_cast<uint64_t>(n), flags, false};
  if (flags & kPE) {
    out.up = RoundedUp(rc, SignOf(v), [&] { return extF80_to_i64_r_minMag(x, false) != n; });
  }
  return out;
}

}  // namespace recomp::x87
