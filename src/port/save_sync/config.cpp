/*
 * Reads sync.conf line by line, puts the environment over it, and expands a leading "~" last, so
 * that it works from either source.
 */
#include "port/save_sync/config.h"

#include <cstdlib>
#include <sstream>
#include <string_view>

#include "base/ascii.h"
#include "platform/host_process.h"
#include "platform/user_folders.h"
#include "port/folders.h"
#include "port/small_files.h"

namespace qv {
namespace {

// A later line wins over an earlier one. Only the first "=" divides, so
// "rclone=:sftp,host=x:saves" keeps the second one in its value.
void ReadLine(std::string_view line, SyncConfig& config) {
  if (ascii::EqualNoCase(line, "off")) config.off = true;
  const size_t equals = line.find('=');
  if (equals == line.npos) return;
  const std::string key = ascii::Lower(ascii::Trim(line.substr(0, equals)));
  const std::string_view value = ascii::Trim(line.substr(equals + 1));
  if (key == "folder") config.folder = value;
  if (key == "rclone") config.rclone = value;
}

// An empty variable counts as unset: it cannot clear what the file says.
void Override(std::string& setting, const char* variable) {
  if (const std::string value = recomp::platform::Variable(variable); !value.empty()) {
    setting = value;
  }
}

}  // namespace

SyncConfig ReadSyncConfig(const std::string& player_folder) {
  SyncConfig config;
  std::istringstream lines(ReadFile(player_folder + "/sync.conf"));
  for (std::string line; std::getline(lines, line);) ReadLine(ascii::Trim(line), config);
  Override(config.rclone, "QV_SYNC_RCLONE");
  Override(config.folder, "QV_SYNC_FOLDER");
  if (const char* const home = std::getenv("HOME"); home && config.folder.starts_with('~')) {
    config.folder.replace(0, 1, home);
  }
  return config;
}

std::string DefaultSyncFolder() {
  const std::string documents = recomp::platform::DocumentsFolder();
  // Without a documents folder, the one from WindowsStorageDir() takes its place.
  return (documents.empty() ? WindowsStorageDir() : documents) + "/KESTRUNE";
}

}  // namespace qv
