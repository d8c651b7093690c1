// Writes translated functions as C++.
#pragma once

#include <ostream>
#include <set>

#include "translate/code.h"

namespace translate {

// The name of an entry's function, as all code calls it.
std::string NameOf(uint32_t entry);

// Appends the entries that the function calls to `called`. A replaced entry has its function
// written by hand; the translation then bears a name of its own.
void WriteFunction(std::ostream& out, const Code& code, const Function& function, bool replaced,
                   std::set<uint32_t>& called);

}  // namespace translate
