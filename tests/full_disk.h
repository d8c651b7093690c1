// A disk without room, for the whole process.
#pragma once

#include <signal.h>
#include <sys/resource.h>

namespace recomp::test {

// From here on the disk takes no file beyond this size, as a full one does: a write goes in as far
// as there is room.
class FullDisk {
 public:
  explicit FullDisk(rlim_t size) {
    ::signal(SIGXFSZ, SIG_IGN);
    ::getrlimit(RLIMIT_FSIZE, &old_);
    const rlimit limit{size, old_.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~FullDisk() { ::setrlimit(RLIMIT_FSIZE, &old_); }

 private:
  rlimit old_{};
};

}  // namespace recomp::test
