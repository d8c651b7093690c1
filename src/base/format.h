// Texts made as printf makes them.
#pragma once

#include <string>

namespace recomp {

std::string FormatText(const char* format, ...) __attribute__((format(printf, 1, 2)));

}  // namespace recomp
