/*
 * Makes a string from a printf format in two passes: one to measure, one to write.
 */
#include "base/format.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

namespace recomp {

std::string FormatText(const char* format, ...) {
  std::va_list args;
  va_start(args, format);
  const int length = std::vsnprintf(nullptr, 0, format, args);
  va_end(args);

  std::string text(static_cast<size_t>(std::max(length, 0)), '\0');
  // The first pass used the arguments up, so the list starts anew.
  va_start(args, format);
  std::vsnprintf(text.data(), text.size() + 1, format, args);
  va_end(args);
  return text;
}

}  // namespace recomp
