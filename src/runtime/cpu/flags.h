// The guest's flags word, taken apart.
#pragma once

#include <cstdint>

namespace recomp {

// The aggregate assignment in UnpackEFlags fills these members by position, so their order must
// match its list of bits.
struct Flags {
  bool cf = false, pf = false, af = false, zf = false, sf = false, of = false, df = false,
       ac = false, id = false;
};

inline void UnpackEFlags(Flags& flags, uint32_t word) {
  const auto bit = [word](int n) { return (word >> n & 1) != 0; };
  // OF (bit 11) comes before DF (bit 10), as the members do. The initial word 0x202 sets none of
  // these.
  flags = {bit(0), bit(2), bit(4), bit(6), bit(7), bit(11), bit(10), bit(18), bit(21)};
}

}  // namespace recomp
