#include "platform/user_folders.h"

#include <pwd.h>
#include <unistd.h>

#include <cstdlib>
#include <vector>

#include "platform/host_process.h"

namespace recomp::platform {

namespace {

std::string Home() {
  if (const char* home = std::getenv("HOME"); home && *home) return home;
  std::vector<char> text(16 * 1024);
  passwd entry{};
  passwd* found = nullptr;
  ::getpwuid_r(::getuid(), &entry, text.data(), text.size(), &found);
  return found ? found->pw_dir : "";
}

}  // namespace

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

}  // namespace recomp::platform
