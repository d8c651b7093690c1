// Saved games that follow the player: they are kept in step with a shared folder, which the player
// carries between machines with a tool of their choice.
#pragma once

#include <string>

#include "port/save_sync/folder_pass.h"

namespace qv {

// A pass at once, every 20 seconds from then on, and a last one when the program ends without an
// error; unless the settings switch it off. To be called once, when the runtime's data folder is
// settled.
void StartSaveSync(const std::string& player_folder);

// One of those passes; they never overlap. With `remote`, rclone is asked before and after it.
void LinuxPass(bool remote, PassKind kind = PassKind::kInPlay);

}  // namespace qv
