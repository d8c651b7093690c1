// The sync's settings: lines of "off", "folder=PATH" and "rclone=REMOTE" in the player folder's
// sync.conf, and QV_SYNC_FOLDER and QV_SYNC_RCLONE over them.
#pragma once

#include <string>

namespace qv {

struct SyncConfig {
  std::string folder;  // the shared one; empty for the default
  std::string rclone;  // empty for none
  bool off = false;
};

// What is missing or makes no sense is left at its default.
SyncConfig ReadSyncConfig(const std::string& player_folder);

// "KESTRUNE" among the user's documents.
std::string DefaultSyncFolder();

}  // namespace qv
