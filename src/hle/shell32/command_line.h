// Splits a command line into arguments as Windows does.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace recomp::win32 {

// The first one, the program's name, is always there.
std::vector<std::u16string> SplitCommandLine(std::u16string_view line);

}  // namespace recomp::win32
