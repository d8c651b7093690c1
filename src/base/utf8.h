// Code points to and from UTF-8.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace utf8 {

inline void Append(std::string& text, uint32_t c) {
  constexpr uint8_t kLead[] = {0x00, 0xC0, 0xE0, 0xF0};
  int more = (c >= 0x80) + (c >= 0x800) + (c >= 0x10000);
  text += static_cast<char>(kLead[more] | c >> (6 * more));
  while (more-- > 0) text += static_cast<char>(0x80 | (c >> (6 * more) & 0x3F));
}

// The code point at `i`, which moves past it. Nothing is refused: a stray continuation byte stands
// for itself, and a sequence that ends early gives the bits that it has.
inline uint32_t Next(std::string_view text, size_t& i) {
  uint32_t c = static_cast<uint8_t>(text[i++]);
  if (c < 0xC0) return c;
  int more = 1 + (c >= 0xE0) + (c >= 0xF0);
  c &= 0x3F >> more;
  for (; more > 0 && i < text.size() && (text[i] & 0xC0) == 0x80; --more) {
    c = c << 6 | (text[i++] & 0x3F);
  }
  return c;
}

// Whether the text is UTF-8 throughout. Words in an 8-bit code page hardly ever are, but for ASCII.
inline bool IsValid(std::string_view text) {
  constexpr uint32_t kLast = 0x10FFFF;
  std::string again;
  for (size_t i = 0; i < text.size();) {
    const uint32_t c = Next(text, i);
    if (c > kLast || (c >= 0xD800 && c < 0xE000)) return false;
    Append(again, c);
  }
  return again == text;
}

// Some editors begin a file with it.
inline constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";

}  // namespace utf8
