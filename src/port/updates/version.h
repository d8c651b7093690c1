// The program's version, and the order of versions.
#pragma once

#include <string_view>

namespace qv {

inline constexpr char kVersion[] = "0.5.6";

// Compares the numbers between the dots. A leading "v" and whatever follows a number's digits do
// not count, and a missing number is 0.
bool Newer(std::string_view a, std::string_view b);

}  // namespace qv
