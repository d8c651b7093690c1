// Where the system keeps a user's own files.
#pragma once

#include <string>

namespace recomp::platform {

// XDG_DATA_HOME as it was at the first call of either function here. Start-up points the variable
// at a folder of ours afterwards.
const std::string& OriginalDataHome();

// The folder for the data of programs: that one, else "~/.local/share", or "." for a user without a
// home. It is the same at every call.
const std::string& LocalDataFolder();

}  // namespace recomp::platform
