// Variables that emulated libraries export, for the two ways by which a guest asks for one.
#pragma once

#include <string>

#include "runtime/memory/guest.h"

namespace recomp::hle {

// Where the variable lies; placed and filled at the first request. 0 when there is no such export.
gaddr DataAddress(const std::string& dll, const std::string& name);

}  // namespace recomp::hle
