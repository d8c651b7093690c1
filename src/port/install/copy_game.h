// Installs the game by copying an installed copy.
#pragma once

#include <string>

#include "port/install/task.h"

namespace qv::install {

inline constexpr char kInstalledGame[] = "game";  // in the storage folder

// A job for a worker. The game appears in `storage` as a whole or not at all, and `source` is only
// read. What went wrong is a sentence for the player, in the language `lang`.
std::string CopyGame(const std::string& source, const std::string& storage, const std::string& lang,
                     Task& task);

}  // namespace qv::install
