// Guest memory as host code reads and writes it. Guest address A lies at g_guest_base + A; values
// are little-endian and may lie at any alignment. Nothing here checks that a page is committed.
#pragma once

#include <atomic>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

#include "runtime/memory/guest_base.h"

namespace recomp {

inline uint8_t* GPtr(gaddr address) {
  return g_guest_base + address;
}

template <class T>
T Rd(gaddr address) {
  T value;
  std::memcpy(&value, GPtr(address), sizeof value);
  return value;
}

template <class T>
void Wr(gaddr address, T value) {
  std::memcpy(GPtr(address), &value, sizeof value);
}

inline uint8_t Rd8(gaddr address) {
  return Rd<uint8_t>(address);
}
inline uint16_t Rd16(gaddr address) {
  return Rd<uint16_t>(address);
}
inline uint32_t Rd32(gaddr address) {
  return Rd<uint32_t>(address);
}
inline uint64_t Rd64(gaddr address) {
  return Rd<uint64_t>(address);
}

inline void Wr8(gaddr address, uint8_t value) {
  Wr(address, value);
}
inline void Wr16(gaddr address, uint16_t value) {
  Wr(address, value);
}
inline void Wr32(gaddr address, uint32_t value) {
  Wr(address, value);
}
inline void Wr64(gaddr address, uint64_t value) {
  Wr(address, value);
}

// A guest word that several guest threads change at once.
inline std::atomic_ref<uint32_t> GAtomic32(gaddr address) {
  return std::atomic_ref<uint32_t>(*reinterpret_cast<uint32_t*>(GPtr(address)));
}

// The text up to the first zero character; empty for address 0.
std::string GStr(gaddr address);
std::u16string GWStr(gaddr address);

// Writes the text and its terminator; the caller knows that it fits. PutWStr widens each byte by
// itself.
void PutStr(gaddr address, std::string_view text);
void PutWStr(gaddr address, std::string_view text);

}  // namespace recomp
