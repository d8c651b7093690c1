#include "platform/descriptors.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "platform/linux/last_error.h"

namespace recomp::platform {
namespace {

std::error_code Fill(int result, const struct stat& host, FileStatus& status) {
  if (result != 0) return LastError();
  status.regular = S_ISREG(host.st_mode);
  status.folder = S_ISDIR(host.st_mode);
  status.owner_may_write = host.st_mode & S_IWUSR;
  status.size = static_cast<uint64_t>(host.st_size);
  status.modified = host.st_mtime;
  status.accessed = host.st_atime;
  status.links = static_cast<uint32_t>(host.st_nlink);
  status.serial = host.st_ino;
  status.device = host.st_dev;
  return {};
}

}  // namespace

std::error_code GetStatus(const std::string& path, FileStatus& status) {
  struct stat host {};
  return Fill(::stat(path.c_str(), &host), host, status);
}

std::error_code GetStatus(int fd, FileStatus& status) {
  struct stat host {};
  return Fill(::fstat(fd, &host), host, status);
}

int OpenFile(const std::string& path, const OpenMode& mode, std::error_code& error) {
  int flags = O_CLOEXEC | (mode.write ? (mode.read ? O_RDWR : O_WRONLY) : O_RDONLY);
  if (mode.create) flags |= O_CREAT;
  if (mode.exclusive) flags |= O_EXCL;
  if (mode.truncate) flags |= O_TRUNC;
  const int fd = ::open(path.c_str(), flags, 0644);
  error = fd < 0 ? LastError() : std::error_code();
  return fd;
}

int Duplicate(int fd) {
  return ::fcntl(fd, F_DUPFD_CLOEXEC, 0);
}

std::error_code Redirect(int fd, const std::string& path) {
  const int flags = ::fcntl(fd, F_GETFL);
  const int other = flags < 0 ? -1 : ::open(path.c_str(), (flags & O_ACCMODE) | O_CLOEXEC);
  if (other < 0) return LastError();
  ::lseek(other, ::lseek(fd, 0, SEEK_CUR), SEEK_SET);
  const std::error_code error = ::dup3(other, fd, O_CLOEXEC) < 0 ? LastError() : std::error_code();
  ::close(other);
  return error;
}

void CloseFile(int fd) {
  ::close(fd);
}

std::error_code Read(int fd, void* buffer, size_t size, size_t& done) {
  ssize_t count;
  do {
    count = ::read(fd, buffer, size);
  } while (count < 0 && errno == EINTR);
  done = count < 0 ? 0 : static_cast<size_t>(count);
  return count < 0 ? LastError() : std::error_code();
}

std::error_code Write(int fd, const void* buffer, size_t size, size_t& done) {
  for (done = 0; done < size;) {
    const ssize_t count = ::write(fd, static_cast<const char*>(buffer) + done, size - done);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return LastError();
    if (count == 0) return std::make_error_code(std::errc::no_space_on_device);
    done += static_cast<size_t>(count);
  }
  return {};
}

std::error_code GetPosition(int fd, int64_t& position) {
  position = ::lseek(fd, 0, SEEK_CUR);
  return position < 0 ? LastError() : std::error_code();
}

std::error_code SetPosition(int fd, int64_t position) {
  return ::lseek(fd, position, SEEK_SET) < 0 ? LastError() : std::error_code();
}

std::error_code SetSize(int fd, uint64_t size) {
  return ::ftruncate(fd, static_cast<off_t>(size)) != 0 ? LastError() : std::error_code();
}

std::error_code Sync(int fd) {
  // Terminals, pipes and some file systems have nothing to wait for and say EINVAL.
  if (::fsync(fd) != 0 && errno != EINVAL && errno != EROFS) return LastError();
  return {};
}

void BeginSync(int fd) {
  ::sync_file_range(fd, 0, 0, SYNC_FILE_RANGE_WRITE);
}

size_t CopyDirectly(int from, int to, size_t most) {
  const ssize_t count = ::copy_file_range(from, nullptr, to, nullptr, most, 0);
  return count > 0 ? static_cast<size_t>(count) : 0;
}

bool TryLock(int fd) {
  return ::flock(fd, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

}  // namespace recomp::platform
