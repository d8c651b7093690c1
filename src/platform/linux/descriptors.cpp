/*
 * Wraps the system calls on file descriptors and turns errno into error codes or plain results.
 * Descriptors are given out raw, and whoever receives one has to close it. Status calls all end in
 * Fill, and both OpenPlain and FindInside judge a file by a descriptor they already hold, not by
 * its name, which might change hands in between. FindInside gives a descriptor that was opened
 * with O_PATH: it serves for status and, by way of PathOf, for opening the file, but not for
 * reading.
 */
#include "platform/descriptors.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <linux/openat2.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "platform/fd.h"
#include "platform/linux/last_error.h"

namespace recomp::platform {
namespace {

// The stat call has to be the last call before this one, as its error is still in errno. On
// failure status keeps what it held.
std::error_code Fill(int result, const struct stat& host, FileStatus& status) {
  if (result != 0) return LastError();
  status.regular = S_ISREG(host.st_mode);
  status.folder = S_ISDIR(host.st_mode);
  status.owner_may_write = host.st_mode & S_IWUSR;
  status.size = static_cast<uint64_t>(host.st_size);
  status.modified = host.st_mtime;
  status.accessed = host.st_atime;
  status.changed = host.st_ctime;
  status.links = static_cast<uint32_t>(host.st_nlink);
  status.serial = host.st_ino;
  status.device = host.st_dev;
  return {};
}

// Finds the file before it opens it: to open a pipe would be to wait for its other end.
int OpenPlain(const std::string& path, int flags) {
  if (flags & O_CREAT) {
    // With O_EXCL the call either makes a new file or fails with EEXIST, so it cannot get stuck on
    // a pipe that is already there. Only a caller who did not ask for O_EXCL goes on to the
    // existing file.
    const int anew = ::open(path.c_str(), flags | O_EXCL, 0644);
    if (anew >= 0 || errno != EEXIST || (flags & O_EXCL)) return anew;
  }
  // O_PATH finds the file without opening it. With O_NOFOLLOW a symbolic link is found as itself,
  // is not a regular file, and so ends in EEXIST below.
  const Fd found(::open(path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  if (found.get() < 0) return -1;
  FileStatus status;
  GetStatus(found.get(), status);
  // Goes through the descriptor and not through the path, so that the file opened is the one just
  // checked even if the name was given to another meanwhile.
  if (status.regular) return ::open(PathOf(found.get()).c_str(), flags & ~O_CREAT);
  errno = EEXIST;
  return -1;
}

// Follows no link out of the folder. Gives -1 and EXDEV for one, and for any that begins at the
// root.
int FindBelow(int folder, const std::string& name) {
  open_how how{};
  how.flags = O_PATH | O_CLOEXEC;
  how.resolve = RESOLVE_BENEATH | RESOLVE_NO_MAGICLINKS;
  const long fd = ::syscall(SYS_openat2, folder, name.c_str(), &how, sizeof how);
  // An old kernel, or a sandbox that does not know the call: then no link is followed.
  if (fd >= 0 || (errno != ENOSYS && errno != EPERM)) return static_cast<int>(fd);
  return ::openat(folder, name.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC);
}

// Where Windows writes, the short form of a name counts as another one.
bool CountsNames(int fd) {
  constexpr long kNtfs = 0x7366746E;
  struct statfs system {};
  ::fstatfs(fd, &system);
  return system.f_type != kNtfs && system.f_type != FUSE_SUPER_MAGIC;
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

std::error_code GetStatusOfName(const std::string& path, FileStatus& status) {
  struct stat host {};
  return Fill(::lstat(path.c_str(), &host), host, status);
}

// A symbolic link to the open file does not count as its name, since the link itself is looked at.
// If either status cannot be had, the answer is false.
bool IsNameOf(const std::string& path, int fd) {
  FileStatus named;
  FileStatus open;
  return !GetStatusOfName(path, named) && !GetStatus(fd, open) && named.SameFileAs(open);
}

int OpenFile(const std::string& path, const OpenMode& mode, std::error_code& error) {
  int flags = O_CLOEXEC | (mode.write ? (mode.read ? O_RDWR : O_WRONLY) : O_RDONLY);
  if (mode.create) flags |= O_CREAT;
  if (mode.exclusive) flags |= O_EXCL;
  if (mode.truncate) flags |= O_TRUNC;
  const int fd = mode.plain ? OpenPlain(path, flags) : ::open(path.c_str(), flags, 0644);
  error = fd < 0 ? LastError() : std::error_code();
  return fd;
}

// The copy shares its position and its flock lock with the original.
int Duplicate(int fd) {
  return ::fcntl(fd, F_DUPFD_CLOEXEC, 0);
}

int FindInside(const std::string& folder, const std::string& name) {
  const Fd inside(folder, {.read = true});
  int fd = FindBelow(inside.get(), name);
  // An absolute link is refused even if it leads back into the folder, so its target is tried once
  // more as a relative path. In /data, a link to /data/a/b becomes a/b and is found; one to /etc/x
  // becomes ../etc/x and is refused again.
  if (fd < 0 && errno == EXDEV) {
    std::error_code error;
    const auto target = std::filesystem::read_symlink(folder + "/" + name, error);
    fd = FindBelow(inside.get(),
                   target.lexically_relative(std::filesystem::canonical(folder, error)));
  }
  FileStatus status;
  // A file with two hard links may have its other name outside the folder, so it is refused where
  // the count can be relied on. A failed search also ends here, as the status of -1 cannot be had.
  if (!GetStatus(fd, status) && status.regular && (status.links <= 1 || !CountsNames(fd)))
    return fd;
  ::close(fd);
  return -1;
}

// The path holds only within this process and while the descriptor is open.
std::string PathOf(int fd) {
  return "/proc/self/fd/" + std::to_string(fd);
}

// Puts another file under the same descriptor number, with the same access mode and position, so
// that holders of the number need not know.
std::error_code Redirect(int fd, const std::string& path) {
  const int flags = ::fcntl(fd, F_GETFL);
  const int other = flags < 0 ? -1 : ::open(path.c_str(), (flags & O_ACCMODE) | O_CLOEXEC);
  if (other < 0) return LastError();
  ::lseek(other, ::lseek(fd, 0, SEEK_CUR), SEEK_SET);
  // The error is taken before the close below, which could change errno.
  const std::error_code error = ::dup3(other, fd, O_CLOEXEC) < 0 ? LastError() : std::error_code();
  ::close(other);
  return error;
}

void CloseFile(int fd) {
  ::close(fd);
}

// Makes one successful read at most, so done may be less than size. Success with done at 0 means
// the end of the file, if size was not 0.
std::error_code Read(int fd, void* buffer, size_t size, size_t& done) {
  ssize_t count;
  do {
    count = ::read(fd, buffer, size);
  } while (count < 0 && errno == EINTR);
  done = count < 0 ? 0 : static_cast<size_t>(count);
  return count < 0 ? LastError() : std::error_code();
}

// Goes on after partial writes. On failure done still tells how many bytes were written.
std::error_code Write(int fd, const void* buffer, size_t size, size_t& done) {
  for (done = 0; done < size;) {
    const ssize_t count = ::write(fd, static_cast<const char*>(buffer) + done, size - done);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return LastError();
    // Without this a write that takes nothing would repeat forever.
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

// Only starts the writing and does not wait for it. A length of 0 means up to the end of the file.
void BeginSync(int fd) {
  ::sync_file_range(fd, 0, 0, SYNC_FILE_RANGE_WRITE);
}

// Copies from and to the descriptors' own positions and moves both. The end of the file and a
// failure both give 0.
size_t CopyDirectly(int from, int to, size_t most) {
  const ssize_t count = ::copy_file_range(from, nullptr, to, nullptr, most, 0);
  return count > 0 ? static_cast<size_t>(count) : 0;
}

// False only if the lock is held through another opening of the file. Other failures, as on a file
// system without locks, give true.
bool TryLock(int fd) {
  return ::flock(fd, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
}

}  // namespace recomp::platform
