// Where the system keeps a user's own files.
#pragma once

#include <string>

namespace recomp::platform {

// The folder for the data of programs, "~/.local/share"; "." for a user without a home. It is the
// same at every call: XDG_DATA_HOME does not count, because start-up points that at a folder inside
// this one.
std::string LocalDataFolder();

}  // namespace recomp::platform
