// Every change that a translation makes to files goes through Disk, so that a test can stop after
// any of them, or fill the disk. Operations are false when they fail.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/descriptors.h"

namespace qv::translation {

// An open file, and what can be asked of it without changing it.
class Fd {
 public:
  Fd(const std::string& path, const recomp::platform::OpenMode& mode);
  ~Fd();
  Fd(const Fd&) = delete;
  Fd& operator=(const Fd&) = delete;

  int get() const { return fd_; }
  std::optional<uint64_t> Size() const;  // nothing when the file is not open
  // Fewer bytes when the file ends before, or cannot be read.
  std::string Read(uint64_t at, size_t size) const;

 private:
  int fd_;
};

class Disk {
 public:
  virtual ~Disk() = default;

  virtual bool Write(const Fd& file, uint64_t at, std::string_view bytes);
  virtual bool Cut(const Fd& file, uint64_t size);
  virtual bool Flush(const Fd& file);

  // These two happen as a whole or not at all, and are on the disk when they return.
  virtual bool Replace(const std::string& path, std::string_view contents);
  virtual bool Move(const std::string& from, const std::string& to);

  virtual void Remove(const std::string& path);  // with all that is in it
};

Disk& RealDisk();

}  // namespace qv::translation
