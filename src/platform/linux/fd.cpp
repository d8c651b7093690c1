/*
 * Closes the descriptor it holds when it goes away, and reads size and content through it; failure
 * gives an empty result.
 */
#include "platform/fd.h"

namespace recomp::platform {

Fd::~Fd() {
  if (fd_ >= 0) CloseFile(fd_);
}

std::optional<uint64_t> Fd::Size() const {
  FileStatus status;
  return GetStatus(fd_, status) ? std::nullopt : std::optional(status.size);
}

// Moves the descriptor's position. The text is shorter than size where the file ends or a read
// fails.
std::string Fd::Read(uint64_t at, size_t size) const {
  if (SetPosition(fd_, static_cast<int64_t>(at))) return {};
  std::string bytes(size, 0);
  size_t have = 0;
  for (size_t more = 0; have < size; have += more) {
    if (platform::Read(fd_, &bytes[have], size - have, more) || more == 0) break;
  }
  bytes.resize(have);
  return bytes;
}

}  // namespace recomp::platform
