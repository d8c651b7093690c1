// Stops whoever opens a file until the test lets go, so that it can act at that very moment.
#pragma once

#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <stdexcept>
#include <string>

#include "wait_until.h"

namespace recomp::test {

class HeldFile {
 public:
  explicit HeldFile(const std::string& path) : fd_(::open(path.c_str(), O_RDWR | O_CLOEXEC)) {
    ::signal(SIGIO, SIG_IGN);
    if (::fcntl(fd_, F_SETLEASE, F_WRLCK) != 0) throw std::runtime_error("no lease on " + path);
  }
  ~HeldFile() { ::close(fd_); }
  HeldFile(const HeldFile&) = delete;
  HeldFile& operator=(const HeldFile&) = delete;

  bool WaitForReader() const {
    return WaitUntil([this] { return ::fcntl(fd_, F_GETLEASE) != F_WRLCK; });
  }
  void Release() const { ::fcntl(fd_, F_SETLEASE, F_UNLCK); }

 private:
  const int fd_;
};

}  // namespace recomp::test
