#include "platform/desktop.h"

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string_view>
#include <thread>
#include <vector>

#include "platform/user_folders.h"

namespace qv::native {

using recomp::platform::OriginalDataHome;

bool OpenUrl(const std::string& address) {
  if (address.empty() || address.starts_with('-')) return false;  // it would be read as an option

  // The user's choice of programs lies in the data folder that we were started with.
  constexpr std::string_view kDataHome = "XDG_DATA_HOME=";
  std::string original = std::string(kDataHome) + OriginalDataHome();
  std::vector<char*> variables;
  for (char** entry = ::environ; entry && *entry; ++entry) {
    if (!std::string_view(*entry).starts_with(kDataHome)) variables.push_back(*entry);
  }
  if (!OriginalDataHome().empty()) variables.push_back(original.data());
  variables.push_back(nullptr);

  std::string program = "xdg-open", argument = address;
  char* const arguments[] = {program.data(), argument.data(), nullptr};
  pid_t child = 0;
  if (::posix_spawnp(&child, program.c_str(), nullptr, nullptr, arguments, variables.data()) != 0) {
    return false;
  }
  std::thread([child] { ::waitpid(child, nullptr, 0); }).detach();
  return true;
}

}  // namespace qv::native
