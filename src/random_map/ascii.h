#pragma once

#include <string>
#include <string_view>

namespace qv::random_map {

// Text handling that never looks at the locale: a map must not depend on it, and the game's texts
// are in code pages whose letters above 0x7F are to be left alone.

inline bool IsSpace(char c) {
  return c == ' ' || (c >= '\t' && c <= '\r');
}

inline std::string Lower(std::string_view s) {
  std::string out(s);
  for (char& c : out) {
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
  }
  return out;
}

// The whole number that a text begins with, after white space and a sign; 0 for none. A number with
// too many digits stays a large one.
inline int LeadingInt(std::string_view s) {
  while (!s.empty() && IsSpace(s.front())) s.remove_prefix(1);
  const bool negative = s.starts_with('-');
  if (negative || s.starts_with('+')) s.remove_prefix(1);
  int value = 0;
  for (const char c : s) {
    if (c < '0' || c > '9') break;
    if (value < 100'000'000) value = value * 10 + (c - '0');
  }
  return negative ? -value : value;
}

// Without leading and trailing white space.
inline std::string_view Trim(std::string_view s) {
  while (!s.empty() && IsSpace(s.front())) s.remove_prefix(1);
  while (!s.empty() && IsSpace(s.back())) s.remove_suffix(1);
  return s;
}

}  // namespace qv::random_map
