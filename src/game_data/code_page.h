// The game's fonts have a glyph for each byte, in the Windows code page of the game's language.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace qv::random_map {

// Text as the game's fonts and tables have it: a byte for each character. It is a type of its own
// so that UTF-8 cannot reach a font by mistake.
struct FontText {
  std::string bytes;

  FontText& operator+=(const FontText& more) {
    bytes += more.bytes;
    return *this;
  }
  friend FontText operator+(FontText text, const FontText& more) { return text += more; }
  friend bool operator==(const FontText&, const FontText&) = default;
};

inline constexpr int kCentralEuropean = 1250;
inline constexpr int kCyrillic = 1251;
inline constexpr int kWestern = 1252;

// For a bare code in lower case, as "pl". Every other text gives the Western code page.
int CodePage(std::string_view code);

// Nothing for a character that the code page lacks.
std::optional<uint8_t> ByteOf(char32_t character, int code_page);

// A character that the code page lacks becomes "?".
FontText Encode(std::string_view utf8, int code_page);

// For what players have written themselves: UTF-8 or, as older editors leave it, bytes of the code
// page already.
FontText EncodeUnlessEncoded(std::string_view text, int code_page);

}  // namespace qv::random_map
