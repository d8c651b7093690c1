// Numbers and counted texts in files and on the wire: little-endian, at any alignment.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

namespace le {

// The caller has checked that the bytes are there.
inline uint16_t ReadU16(const uint8_t* p) {
  return static_cast<uint16_t>(p[0] | p[1] << 8);
}
inline uint32_t ReadU32(const uint8_t* p) {
  return ReadU16(p) | static_cast<uint32_t>(ReadU16(p + 2)) << 16;
}

// Appends the `size` low bytes of the value, lowest first.
inline void Append(std::vector<uint8_t>& bytes, uint32_t value, size_t size) {
  for (size_t i = 0; i < size; ++i) bytes.push_back(static_cast<uint8_t>(value >> (8 * i)));
}

// Appends a 16-bit length and the text. Whoever takes texts from outside checks their length first.
inline void AppendString(std::vector<uint8_t>& bytes, std::string_view text) {
  Append(bytes, static_cast<uint32_t>(text.size()), 2);
  bytes.insert(bytes.end(), text.begin(), text.end());
}

}  // namespace le
