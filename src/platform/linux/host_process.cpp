#include "platform/host_process.h"

#include <unistd.h>

namespace recomp::platform {

int ProcessId() {
  return ::getpid();
}

}  // namespace recomp::platform
