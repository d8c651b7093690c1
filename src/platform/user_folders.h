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

// The desktop's folders for them, which need not exist. Without such a setting, "~/Downloads" and
// the home folder itself. Empty for a user without a home.
std::string DownloadsFolder();
std::string DocumentsFolder();

// Whether files can be made in the folder, or the folder itself where it is missing. Makes nothing.
bool MayWriteIn(const std::string& folder);

}  // namespace recomp::platform
