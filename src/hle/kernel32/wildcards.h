// File masks as the guest writes them: "*" stands for any run of characters, "?" for exactly one.
#pragma once

#include <string_view>

namespace recomp {

bool WildcardMatch(std::string_view pattern, std::string_view text);

}  // namespace recomp
