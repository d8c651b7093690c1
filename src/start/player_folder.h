// What a player's run needs before the game starts: the log, the settings, the game itself and its
// language. A run with QV_GAME_DIR does without all of it.
#pragma once

#include <optional>
#include <string>

#include "start/start_options.h"

namespace qv {

// Gives the game's folder: the one in the options, else one that is found or installed now. Empty
// when there is none, and nothing when the player quits during a download. From here on standard
// output and error go to the log.
std::optional<std::string> MobileSetup(const StartOptions& options);

}  // namespace qv
