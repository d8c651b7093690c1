// The first start: asks for an installed copy of the game and copies it.
#pragma once

#include <string>

namespace qv::install {

// Gives the folder of the game in `storage`, or nothing when the player closes the window without
// one. The mode "folder:PATH" names the copy; any other that is not empty stands for a way of
// installing that this build lacks. Main thread.
std::string RunInstaller(const std::string& storage, const std::string& mode);

}  // namespace qv::install
