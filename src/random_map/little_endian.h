#pragma once

#include <cstdint>

namespace qv::random_map {

// The numbers of the game's files. The caller has checked that the bytes are there.
inline uint16_t ReadU16(const uint8_t* p) {
  return static_cast<uint16_t>(p[0] | p[1] << 8);
}
inline uint32_t ReadU32(const uint8_t* p) {
  return ReadU16(p) | static_cast<uint32_t>(ReadU16(p + 2)) << 16;
}

}  // namespace qv::random_map
