// Letter case of ASCII text. The host's locale must never decide how a file, a key or a name
// compares, so the C library's functions are not used for it.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

namespace ascii {

constexpr char Lower(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}
constexpr char Upper(char c) {
  return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
}

inline std::string Lower(std::string text) {
  std::ranges::transform(text, text.begin(), [](char c) { return Lower(c); });
  return text;
}

inline std::string Upper(std::string text) {
  std::ranges::transform(text, text.begin(), [](char c) { return Upper(c); });
  return text;
}

inline bool EqualNoCase(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, [](char x, char y) { return Lower(x) == Lower(y); });
}

}  // namespace ascii
