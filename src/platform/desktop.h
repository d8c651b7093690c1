// The user's desktop.
#pragma once

#include <string>

namespace qv::native {

// Hands a web address or an absolute path to the program that the user has for it, and does not
// wait for that. False when the desktop has no such service.
bool OpenUrl(const std::string& address);

}  // namespace qv::native
