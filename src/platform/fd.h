// An open file that closes itself. Where it could not be opened, every operation on it fails.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <system_error>

#include "platform/descriptors.h"

namespace recomp::platform {

class Fd {
 public:
  Fd(const std::string& path, const OpenMode& mode) : fd_(OpenFile(path, mode, error_)) {}
  explicit Fd(int fd) : fd_(fd) {}  // takes it over
  ~Fd();
  Fd(const Fd&) = delete;
  Fd& operator=(const Fd&) = delete;

  std::error_code error() const { return error_; }  // of opening it
  int get() const { return fd_; }

  std::optional<uint64_t> Size() const;
  // Fewer bytes when the file ends before, or cannot be read.
  std::string Read(uint64_t at, size_t size) const;

 private:
  std::error_code error_;
  const int fd_;
};

}  // namespace recomp::platform
