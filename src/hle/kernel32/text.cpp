/*
 * Converts text between Windows-1252, UTF-16 and UTF-8, with UTF-16 as the hub: the direct ways
 * between 8-bit text and UTF-8 are two steps through it. Windows-1252 and UTF-16 map one character
 * to one unit, so lengths and embedded NULs survive. The UTF-8 side works with sequences, and
 * replaces faulty input instead of stopping at it. Case folding builds on the same steps and keeps
 * no state.
 */
#include "hle/kernel32/text.h"

#include <algorithm>
#include <iterator>

#include "base/utf8.h"

namespace recomp::win32 {
namespace {

// The bytes 0x80 to 0x9F. Those that the code page leaves free stand for themselves.
constexpr char16_t k80[32] = {0x20AC, 0x0081, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                              0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x008D, 0x017D, 0x008F,
                              0x0090, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                              0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x009D, 0x017E, 0x0178};

constexpr char16_t kReplacement = 0xFFFD;

constexpr bool IsHighSurrogate(char16_t unit) {
  return (unit & 0xFC00) == 0xD800;
}
constexpr bool IsLowSurrogate(char16_t unit) {
  return (unit & 0xFC00) == 0xDC00;
}

// What a lead byte promises: how many bytes follow, and the range of the first of them, which is
// what keeps overlong forms, surrogates and code points past the last one out.
struct Sequence {
  // 0 marks a byte that cannot start a sequence: 0x80 to 0xC1 and 0xF5 to 0xFF.
  int following = 0;
  uint8_t lowest = 0x80;
  uint8_t highest = 0xBF;
  char32_t bits = 0;
};

constexpr Sequence SequenceOf(uint8_t lead) {
  if (lead >= 0xC2 && lead <= 0xDF) return {1, 0x80, 0xBF, lead & 0x1Fu};
  if (lead >= 0xE0 && lead <= 0xEF) {
    // After E0, a byte below A0 would spell a code point that fits two bytes; after ED, one above
    // 9F would spell a surrogate (ED A0 80 is U+D800).
    return {2, static_cast<uint8_t>(lead == 0xE0 ? 0xA0 : 0x80),
            static_cast<uint8_t>(lead == 0xED ? 0x9F : 0xBF), lead & 0x0Fu};
  }
  if (lead >= 0xF0 && lead <= 0xF4) {
    // F0 90 starts at U+10000, the first code point that needs four bytes, and F4 8F ends at
    // U+10FFFF, the last there is.
    return {3, static_cast<uint8_t>(lead == 0xF0 ? 0x90 : 0x80),
            static_cast<uint8_t>(lead == 0xF4 ? 0x8F : 0xBF), lead & 0x07u};
  }
  return {};
}

void AppendUtf16(std::u16string& text, char32_t code_point) {
  if (code_point < 0x10000) {
    text += static_cast<char16_t>(code_point);
  } else {
    // U+1F600 less 0x10000 is 0xF600, whose upper bits 0x3D give D83D. The low half needs no
    // subtraction, as 0x10000 has its low ten bits clear: 0x200 gives DE00.
    text += static_cast<char16_t>(0xD800 + ((code_point - 0x10000) >> 10));
    text += static_cast<char16_t>(0xDC00 + (code_point & 0x3FF));
  }
}

}  // namespace

std::string ReadAnsi(gaddr address, int32_t length) {
  // The added NUL is part of the result's size: "ab" comes back with 3 characters.
  if (length < 0) return GStr(address) + '\0';
  return {reinterpret_cast<const char*>(GPtr(address)), static_cast<size_t>(length)};
}

std::u16string ReadWide(gaddr address, int32_t length) {
  if (length < 0) return GWStr(address) + u'\0';
  std::u16string text(static_cast<size_t>(length), 0);
  // Copied as bytes, so the guest's address need not be even.
  std::memcpy(text.data(), GPtr(address), text.size() * sizeof text[0]);
  return text;
}

char16_t Cp1252ToUnicode(uint8_t byte) {
  return byte >= 0x80 && byte < 0xA0 ? k80[byte - 0x80] : byte;
}

uint8_t UnicodeToCp1252(char16_t unit, bool* lossy) {
  // Units 0x80 to 0x9F must go through the table, not through here: U+0081 is found there and
  // gives 0x81, while U+0080 is not and gives "?".
  if (unit < 0x80 || (unit >= 0xA0 && unit <= 0xFF)) return static_cast<uint8_t>(unit);
  const auto found = std::ranges::find(k80, unit);
  if (found != std::end(k80)) {
    return static_cast<uint8_t>(0x80 + std::distance(std::begin(k80), found));
  }
  *lossy = true;
  return '?';
}

std::u16string Widen(std::string_view text) {
  std::u16string wide(text.size(), 0);
  // The cast matters where char is signed: the byte 0xE9 would otherwise be negative.
  std::ranges::transform(text, wide.begin(),
                         [](char c) { return Cp1252ToUnicode(static_cast<uint8_t>(c)); });
  return wide;
}

std::string Narrow(std::u16string_view text, bool* lossy) {
  bool lost = false;
  std::string narrow(text.size(), '\0');
  std::ranges::transform(text, narrow.begin(), [&lost](char16_t unit) {
    return static_cast<char>(UnicodeToCp1252(unit, &lost));
  });
  if (lossy) *lossy = lost;
  return narrow;
}

std::string FoldCase(std::string_view text) {
  std::u16string wide = Widen(text);
  for (char16_t& unit : wide) unit = MapCase(unit, kMapLowerCase);
  return Narrow(wide);
}

std::string FoldHostName(std::string_view name) {
  const std::string ansi = Utf8ToAnsi(name);
  // A name that comes back unchanged is one the guest can spell. Without this test, names of
  // equally many foreign characters would all fold to the same row of "?" and be taken for one
  // file.
  return AnsiToUtf8(ansi) == name ? AnsiToUtf8(FoldCase(ansi)) : std::string(name);
}

std::u16string Utf8ToUtf16(const char* bytes, size_t count, bool* invalid) {
  *invalid = false;
  std::u16string text;
  for (size_t i = 0; i < count;) {
    const auto lead = static_cast<uint8_t>(bytes[i++]);
    if (lead < 0x80) {
      text += lead;
      continue;
    }
    const Sequence sequence = SequenceOf(lead);
    char32_t code_point = sequence.bits;
    int taken = 0;
    // The index moves only past bytes that fit. E2 82 AC collects 2, 0x82, then 0x20AC; in E2 82
    // 41 the 41 stays for the next round, giving U+FFFD and "A".
    for (; taken < sequence.following && i < count; ++taken, ++i) {
      const auto byte = static_cast<uint8_t>(bytes[i]);
      const uint8_t lowest = taken == 0 ? sequence.lowest : 0x80;
      const uint8_t highest = taken == 0 ? sequence.highest : 0xBF;
      if (byte < lowest || byte > highest) break;
      code_point = code_point << 6 | (byte & 0x3F);
    }
    // A broken sequence counts as one character; the byte that broke it starts the next.
    const bool complete = sequence.following != 0 && taken == sequence.following;
    // Also reached when the input ends inside a sequence. An impossible lead byte has taken 0 of
    // 0, which is why the number of following bytes is tested separately.
    if (!complete) *invalid = true;
    AppendUtf16(text, complete ? code_point : kReplacement);
  }
  return text;
}

std::string Utf16ToUtf8(const char16_t* units, size_t count, bool* invalid) {
  *invalid = false;
  std::string text;
  for (size_t i = 0; i < count; ++i) {
    char32_t code_point = units[i];
    if (IsHighSurrogate(units[i]) && i + 1 < count && IsLowSurrogate(units[i + 1])) {
      // D83D DE00 gives 0x10000 + 0xF400 + 0x200 = U+1F600. The low half is used up as well, hence
      // the extra step of the index.
      code_point = 0x10000 + ((units[i] & 0x3FFu) << 10) + (units[i + 1] & 0x3FFu);
      ++i;
    } else if (IsHighSurrogate(units[i]) || IsLowSurrogate(units[i])) {
      code_point = kReplacement;
      *invalid = true;
    }
    utf8::Append(text, code_point);
  }
  return text;
}

std::string AnsiToUtf8(std::string_view text) {
  const std::u16string wide = Widen(text);
  // Required by the call but never set: no byte widens to a surrogate.
  bool invalid = false;
  return Utf16ToUtf8(wide.data(), wide.size(), &invalid);
}

std::string Utf8ToAnsi(std::string_view text) {
  bool invalid = false;
  // Faulty UTF-8 arrives here as U+FFFD, which the code page lacks, and so ends up as "?".
  return Narrow(Utf8ToUtf16(text.data(), text.size(), &invalid));
}

}  // namespace recomp::win32
