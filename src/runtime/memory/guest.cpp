/*
 * Copies zero-terminated text between guest memory and host strings through the inline accessors,
 * and defines the base pointer that they add to each address.
 */
#include "runtime/memory/guest.h"

namespace recomp {

constinit uint8_t* g_guest_base = nullptr;

std::string GStr(gaddr address) {
  if (address == 0) return {};
  return reinterpret_cast<const char*>(GPtr(address));
}

std::u16string GWStr(gaddr address) {
  std::u16string text;
  if (address == 0) return text;
  while (const uint16_t unit = Rd16(address)) {
    text.push_back(static_cast<char16_t>(unit));
    address += 2;
  }
  return text;
}

void PutStr(gaddr address, std::string_view text) {
  std::memcpy(GPtr(address), text.data(), text.size());
  Wr8(address + text.size(), 0);
}

void PutWStr(gaddr address, std::string_view text) {
  for (const char c : text) {
    // Where char is signed, the cast prevents sign extension: 0xE9 becomes 0x00E9, not 0xFFE9.
    Wr16(address, static_cast<uint8_t>(c));
    address += 2;
  }
  Wr16(address, 0);
}

}  // namespace recomp
