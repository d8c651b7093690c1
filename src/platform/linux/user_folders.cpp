/*
 * Finds the user's folders for data, downloads and documents, and tells whether a folder can be
 * written to. Settings from the environment or the desktop's list win over the usual places below
 * Home.
 */
#include "platform/user_folders.h"

#include <pwd.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iomanip>
#include <sstream>
#include <string_view>
#include <vector>

#include "base/ascii.h"
#include "platform/host_process.h"

namespace recomp::platform {

namespace {

// Falls back to the user database where HOME is unset or empty; without an entry there the result
// is empty. The entry points into the local buffer, so the path is copied on return.
std::string Home() {
  if (const char* home = std::getenv("HOME"); home && *home) return home;
  std::vector<char> text(16 * 1024);
  passwd entry{};
  passwd* found = nullptr;
  ::getpwuid_r(::getuid(), &entry, text.data(), text.size(), &found);
  return found ? found->pw_dir : "";
}

// The desktop lists them in lines of NAME="$HOME/folder" or NAME="/folder".
std::string DesktopFolder(const std::string& name, const std::string& usual_in_home) {
  constexpr std::string_view kHome = "$HOME";
  const std::string home = Home(), settings = Variable("XDG_CONFIG_HOME");
  std::string folder = home.empty() ? "" : home + usual_in_home;
  std::ifstream list((settings.empty() ? home + "/.config" : settings) + "/user-dirs.dirs");
  for (std::string key, line; std::getline(list, line);) {
    std::istringstream fields(line);
    std::string value;
    std::getline(fields, key, '=') >> std::quoted(value);
    if (ascii::Trim(key) != name) continue;
    // With /home/user as home, "$HOME/Data/" becomes /home/user/Data/ here and loses its last
    // slash below.
    if (value.starts_with(kHome) && !home.empty()) value.replace(0, kHome.size(), home);
    while (value.size() > 1 && value.ends_with('/')) value.pop_back();
    // A value that is still not absolute is ignored. Of several lines for one name, the last valid
    // one counts.
    if (value.starts_with('/')) folder = value;
  }
  return folder;
}

}  // namespace

// Read once, at the first call. The string is never freed, so the reference also holds while the
// program exits.
const std::string& OriginalDataHome() {
  static const std::string& folder = *new std::string(Variable("XDG_DATA_HOME"));
  return folder;
}

const std::string& LocalDataFolder() {
  if (!OriginalDataHome().empty()) return OriginalDataHome();
  static const std::string& folder =
      *new std::string(Home().empty() ? "." : Home() + "/.local/share");
  return folder;
}

std::string DownloadsFolder() {
  return DesktopFolder("XDG_DOWNLOAD_DIR", "/Downloads");
}

// Without an entry in the list this is the home folder itself.
std::string DocumentsFolder() {
  return DesktopFolder("XDG_DOCUMENTS_DIR", "");
}

bool MayWriteIn(const std::string& folder) {
  std::error_code ignored;
  // The dot makes a file in the folder's place fail, too.
  for (auto nearest = std::filesystem::absolute(folder, ignored);;
       nearest = nearest.parent_path()) {
    // Climbs to the nearest folder that exists: for /data/a/b with only /data there, it is /data
    // that must allow new entries. Any error but a missing folder ends the search.
    if (::access((nearest / ".").c_str(), W_OK | X_OK) == 0) return true;
    if (errno != ENOENT || !nearest.has_relative_path()) return false;
  }
}

}  // namespace recomp::platform
