/*
 * Builds the paths of the player's things on the user's data folder, and finds the game through
 * the entries that are really on the disk. The running game's folder is the only state, behind a
 * mutex.
 */
#include "port/folders.h"

#include <filesystem>
#include <mutex>

#include "platform/files.h"
#include "platform/user_folders.h"
#include "port/worker.h"

namespace qv {
namespace {

struct RunningGame {
  std::mutex mu;
  std::string folder;
};

std::string PathOfEntry(const std::string& folder, const std::string& name) {
  const std::string entry = recomp::platform::FindEntry(folder, name);
  return entry.empty() ? "" : folder + "/" + entry;
}

}  // namespace

std::string WindowsStorageDir() {
  return recomp::platform::LocalDataFolder() + "/Kestrune";
}

std::string PlayerFolder() {
  return WindowsStorageDir() + "/player";
}

std::string GameFolder() {
  const std::lock_guard lock(Lasting<RunningGame>().mu);
  // The copy is made before the lock is released.
  return Lasting<RunningGame>().folder;
}

void SetGameFolder(const std::string& folder) {
  const std::lock_guard lock(Lasting<RunningGame>().mu);
  Lasting<RunningGame>().folder = folder;
}

std::string ExecutableIn(const std::string& folder) {
  const std::string file = folder.empty() ? "" : PathOfEntry(folder, kGameExecutable);
  std::error_code ignored;
  // An empty path is no regular file, so a missing entry gives an empty result too, as does a
  // directory of that name.
  return std::filesystem::is_regular_file(file, ignored) ? file : "";
}

std::string GameIn(const std::string& parent, const std::string& name) {
  const std::string folder = PathOfEntry(parent, name);
  return ExecutableIn(folder).empty() ? "" : folder;
}

}  // namespace qv
