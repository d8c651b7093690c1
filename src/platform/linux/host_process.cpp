#include "platform/host_process.h"

#include <signal.h>
#include <unistd.h>

namespace recomp::platform {

namespace {

volatile sig_atomic_t g_late_exit_code = 0;

}  // namespace

int ProcessId() {
  return ::getpid();
}

void ExitWithin(unsigned seconds, int exit_code) {
  g_late_exit_code = exit_code;
  ::signal(SIGALRM, [](int) { ::_exit(g_late_exit_code); });
  ::alarm(seconds);
}

}  // namespace recomp::platform
