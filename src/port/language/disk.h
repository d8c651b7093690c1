// Every change that a translation makes to files goes through Disk, so that a test can stop after
// any of them, or fill the disk. Operations are false when they fail.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/fd.h"

namespace qv::translation {

using recomp::platform::Fd;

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
