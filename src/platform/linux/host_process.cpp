#include "platform/host_process.h"

#include <signal.h>
#include <stdlib.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <list>
#include <mutex>
#include <string_view>
#include <vector>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

namespace recomp::platform {
namespace {

volatile sig_atomic_t g_late_exit_code = 0;

}  // namespace

int ProcessId() {
  return ::getpid();
}

void SetVariable(const char* name, const std::string& value) {
  // setenv moves and frees the table under its readers, who take no lock. So each change makes a
  // new table, and the old ones stay for whoever still walks them.
  struct Version {
    std::string entry;
    std::vector<char*> table;
  };
  static std::mutex mu;
  static auto& versions = *new std::list<Version>;

  const std::lock_guard lock(mu);
  const std::string prefix = std::string(name) + "=";
  Version& next = versions.emplace_back(Version{prefix + value});
  for (char** entry = ::environ; entry && *entry; ++entry) {
    if (!std::string_view(*entry).starts_with(prefix)) next.table.push_back(*entry);
  }
  if (!value.empty()) next.table.push_back(next.entry.data());
  next.table.push_back(nullptr);
  std::atomic_ref(::environ).store(next.table.data(), std::memory_order_release);
}

void KeepGlobalsAtExit() {
  const auto end = [](int exit_code, void*) {
    std::fflush(stdout);
    std::fflush(stderr);
#ifdef __SANITIZE_ADDRESS__
    __lsan_do_leak_check();  // would come after this
#endif
    ::_exit(exit_code);
  };
  ::on_exit(end, nullptr);
}

void ExitWithin(unsigned seconds, int exit_code) {
  g_late_exit_code = exit_code;
  ::signal(SIGALRM, [](int) { ::_exit(g_late_exit_code); });
  ::alarm(seconds);
}

}  // namespace recomp::platform
