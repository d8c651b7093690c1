#include "platform/replacement.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <utility>
#include <vector>

#include "platform/descriptors.h"
#include "platform/files.h"
#include "platform/linux/last_error.h"

namespace recomp::platform {

FileReplacement::FileReplacement(std::filesystem::path target, std::error_code& error)
    : target_(std::move(target)), part_(target_.string().append(kPartSuffix)) {
  const int fd = OpenFile(part_, {.read = true, .write = true, .create = true}, error);
  if (error) return;
  // The lock dies with its process, so that a part left behind can be taken over. Whoever held it
  // before may have moved or removed the part meanwhile.
  FileStatus locked;
  FileStatus named;
  if (::flock(fd, LOCK_EX | LOCK_NB) != 0 || GetStatus(fd, locked) || GetStatus(part_, named) ||
      locked.serial != named.serial) {
    error = std::make_error_code(std::errc::device_or_resource_busy);
  } else {
    error = SetSize(fd, 0);
  }
  error ? void(::close(fd)) : void(fd_ = fd);
}

FileReplacement::~FileReplacement() {
  if (fd_ < 0) return;
  ::unlink(part_.c_str());
  ::close(fd_);
}

std::error_code FileReplacement::Commit(bool replace) {
  std::error_code error = Sync(fd_);
  if (!error) {
    error = replace ? MoveReplacing(part_, target_) : MoveWithoutReplacing(part_, target_);
  }
  if (!error) ::close(std::exchange(fd_, -1));
  return error;
}

std::error_code CopyFile(const std::filesystem::path& from, const std::filesystem::path& to,
                         bool replace) {
  std::error_code error;
  const int source = OpenFile(from, {.read = true}, error);
  if (error) return error;
  FileReplacement copy(to, error);
  std::vector<char> piece(0x10000);
  for (size_t count = piece.size(); !error && count > 0;) {
    error = Read(source, piece.data(), piece.size(), count);
    if (!error) error = Write(copy.fd(), piece.data(), count, count);
  }
  CloseFile(source);
  return error ? error : copy.Commit(replace);
}

}  // namespace recomp::platform
