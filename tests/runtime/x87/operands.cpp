#include "runtime/x87/operands.h"

#include <cstring>

namespace recomp::x87::test {
namespace {

constexpr uint64_t kTop = uint64_t{1} << 63;

}  // namespace

uint64_t OperandSource::Significand() {
  switch (Below(8)) {
    case 0:
      return kTop;
    case 1:
      return ~uint64_t{0} << Below(64);
    case 2:  // as a 32-bit float would have it
      return kTop | random_() << 40;
    case 3:  // as a 64-bit float would have it
    case 4:
      return kTop | random_() << 11;
    case 5:  // on or beside a tie of 24 or 53 bits
      return (kTop | random_() << (Below(2) ? 39 : 10)) + Below(3) - 1;
    default:
      return kTop | random_();
  }
}

F80 OperandSource::Value() {
  const uint16_t sign = random_() & 0x8000;
  const auto make = [&](uint64_t exp, uint64_t sig) {
    return F80{sig, static_cast<uint16_t>(sign | exp)};
  };
  switch (Below(24)) {
    case 0:
      return make(0, 0);
    case 1:
      return make(0x7FFF, kTop);
    case 2:  // NaNs and, with the top bit clear, the encodings that are no longer supported
      return make(0x7FFF, random_() << Below(64));
    case 3:  // denormals and pseudo-denormals
      return make(0, random_() >> Below(64));
    case 4:
      return make(Below(0x8000), random_());
    case 5:
      return make(1 + Below(70), Significand());
    case 6:
      return make(0x7FFE - Below(70), Significand());
    case 7:  // around the ends of the 32- and 64-bit formats
      return make((Below(2) ? 0x3FFF - 126 : 0x3FFF - 1022) - 60 + Below(64), Significand());
    case 8:
      return make((Below(2) ? 0x3FFF + 128 : 0x3FFF + 1024) - Below(3), Significand());
    case 9:
    case 10:  // small integers and halves
      return make(0x3FFE + Below(18), kTop | random_() << (47 + Below(16)));
    default:
      return make(0x3FFF - 40 + Below(80), Significand());
  }
}

F80 OperandSource::Near(F80 v) {
  v.sig += Below(5) - 2;
  if (Below(2)) v.se ^= 0x8000;
  if (Below(2)) v.se += static_cast<uint16_t>(Below(5) - 2);
  return v;
}

Operand OperandSource::Memory() {
  Operand m = {{random_(), random_()}};
  const F80 v = Value();
  const uint64_t sign = v.se >> 15;
  const int exp = (v.se & 0x7FFF) - 0x3FFF;
  switch (Below(8)) {
    case 0:  // an 80-bit value
      std::memcpy(m.bytes, &v.sig, 8);
      std::memcpy(m.bytes + 8, &v.se, 2);
      break;
    case 1:
      m.bits[0] = Below(64) - 32;
      break;
    case 2: {  // a special 64-bit float; its low half is random as a 32-bit one
      const uint64_t kExps[] = {0, 0x7FF, 1, 0x7FE};
      m.bits[0] = sign << 63 | kExps[Below(4)] << 52 | random_() >> 12 >> Below(53);
      break;
    }
    case 3: {  // a special 32-bit float
      const uint64_t kExps[] = {0, 0xFF, 1, 0xFE};
      m.bits[0] = sign << 31 | kExps[Below(4)] << 23 | (random_() & 0x7FFFFF) >> Below(24);
      break;
    }
    case 4:
    case 5:  // a 32-bit float
      m.bits[0] = sign << 31 | static_cast<uint64_t>((exp + 127) & 0xFF) << 23 | (v.sig << 1) >> 41;
      break;
    default:  // a 64-bit float
      m.bits[0] =
          sign << 63 | static_cast<uint64_t>((exp + 1023) & 0x7FF) << 52 | (v.sig << 1) >> 12;
      break;
  }
  return m;
}

State OperandSource::Registers() {
  State s = {};
  for (F80& r : s.r) r = Value();
  s.top = static_cast<uint8_t>(Below(8));
  F80& st0 = s.r[s.top];
  F80& st1 = s.r[(s.top + 1) & 7];
  if (Below(3) == 0) st1 = Near(st0);
  s.cw = static_cast<uint32_t>(0x7F | Below(16) << 8);
  if (Below(2)) s.cw = (s.cw & 0xC7F) | 0x200;  // the precision that guests mostly use
  if (Below(2)) s.sw = static_cast<uint16_t>(random_() & 0x4700);
  if (Below(4) == 0) s.sw |= random_() & 0x3F;
  // ST(0) to ST(k) are full, the rest is empty. One time in sixteen anything goes.
  const int full = 2 + static_cast<int>(Below(5));
  for (int i = full; i < 8; ++i) s.empty |= 1 << ((s.top + i) & 7);
  if (Below(16) == 0) s.empty = static_cast<uint8_t>(random_());
  return s;
}

}  // namespace recomp::x87::test
