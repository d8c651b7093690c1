#include "platform/user_folders.h"

#include <pwd.h>
#include <unistd.h>

#include <cstdlib>
#include <vector>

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

std::string LocalDataFolder() {
  const std::string home = Home();
  return home.empty() ? "." : home + "/.local/share";
}

}  // namespace recomp::platform
