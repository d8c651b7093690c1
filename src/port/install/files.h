// What downloading and copying share.
#pragma once

#include <string>
#include <system_error>

#include "platform/descriptors.h"

namespace qv::install {

class File {
 public:
  File(const std::string& path, const recomp::platform::OpenMode& mode, std::error_code& error)
      : fd_(recomp::platform::OpenFile(path, mode, error)) {}
  ~File() {
    if (fd_ >= 0) recomp::platform::CloseFile(fd_);
  }
  File(const File&) = delete;
  File& operator=(const File&) = delete;

  int fd() const { return fd_; }

 private:
  const int fd_;
};

// Empty when the file cannot be read.
std::string Sha256OfFile(const std::string& path);

}  // namespace qv::install
