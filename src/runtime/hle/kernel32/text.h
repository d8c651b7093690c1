// The guest's 8-bit text is Windows-1252. Its conversions to and from UTF-16 and UTF-8.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace recomp::win32 {

char16_t Cp1252ToUnicode(uint8_t byte);
// "?" for what the code page lacks; `lossy` is then set, and never cleared.
uint8_t UnicodeToCp1252(char16_t unit, bool* lossy);

std::u16string Widen(std::string_view text);
std::string Narrow(std::u16string_view text);

// Every byte or unit counts, NUL too. Faulty input gives U+FFFD and sets `invalid`, else it is
// cleared.
std::u16string Utf8ToUtf16(const char* bytes, size_t count, bool* invalid);
std::string Utf16ToUtf8(const char16_t* units, size_t count, bool* invalid);

std::string AnsiToUtf8(std::string_view text);
std::string Utf8ToAnsi(std::string_view text);

// The character's CT_CTYPE1 bits.
uint16_t CharType1(char16_t unit);

inline constexpr uint32_t kMapLowerCase = 0x100;
inline constexpr uint32_t kMapUpperCase = 0x200;  // the stronger of the two
char16_t MapCase(char16_t unit, uint32_t flags);

}  // namespace recomp::win32
