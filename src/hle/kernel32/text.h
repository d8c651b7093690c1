// Converts the guest's 8-bit text, which is Windows-1252, to and from UTF-16 and UTF-8, and tells
// what kind of character each one is.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "runtime/memory/guest.h"

namespace recomp::win32 {

// A text as the guest passes it with its length in characters. A negative length means a terminated
// text, whose terminator counts too.
std::string ReadAnsi(gaddr address, int32_t length);
std::u16string ReadWide(gaddr address, int32_t length);

// To UTF-16 and back. What the code page lacks becomes "?"; `lossy` tells whether there was any.
std::u16string Widen(std::string_view text);
std::string Narrow(std::u16string_view text, bool* lossy = nullptr);

// The same for one character; `lossy` is set when the code page lacks it, and never cleared.
char16_t Cp1252ToUnicode(uint8_t byte);
uint8_t UnicodeToCp1252(char16_t unit, bool* lossy);

// To UTF-8 and back.
std::string AnsiToUtf8(std::string_view text);
std::string Utf8ToAnsi(std::string_view text);

// Between UTF-8 and UTF-16. Every byte or unit counts, NUL too. Faulty input gives U+FFFD and sets
// `invalid`, else it is cleared.
std::u16string Utf8ToUtf16(const char* bytes, size_t count, bool* invalid);
std::string Utf16ToUtf8(const char16_t* units, size_t count, bool* invalid);

// The character's CT_CTYPE1 bits.
uint16_t CharType1(char16_t unit);

inline constexpr uint32_t kMapLowerCase = 0x100;
inline constexpr uint32_t kMapUpperCase = 0x200;  // the stronger of the two
char16_t MapCase(char16_t unit, uint32_t flags);

// The guest's text in lower case, accented letters too: names that give the same are equal to it.
std::string FoldCase(std::string_view text);

// The same for the names of the host's files, in UTF-8. One that the guest cannot spell equals only
// itself.
std::string FoldHostName(std::string_view name);

}  // namespace recomp::win32
