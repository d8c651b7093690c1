#include "platform/host_process.h"

#include <signal.h>
#include <stdlib.h>
#include <unistd.h>

#include <cstdio>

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
  if (value.empty()) {
    ::unsetenv(name);
  } else {
    ::setenv(name, value.c_str(), 1);
  }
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
