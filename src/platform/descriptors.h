// Open files by their descriptor, and what the host tells of a file.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <system_error>

namespace recomp::platform {

struct FileStatus {
  bool regular = false;
  bool folder = false;
  bool owner_may_write = false;
  uint64_t size = 0;
  int64_t modified = 0;  // whole seconds since 1970
  int64_t accessed = 0;
  int64_t changed = 0;  // in any way; nobody can set this one
  uint32_t links = 0;
  uint64_t serial = 0;  // of the file on its device
  uint64_t device = 0;

  bool SameFileAs(const FileStatus& other) const {
    return serial == other.serial && device == other.device;
  }
};

std::error_code GetStatus(const std::string& path, FileStatus& status);
std::error_code GetStatus(int fd, FileStatus& status);
// Of a link itself, not of what it leads to.
std::error_code GetStatusOfName(const std::string& path, FileStatus& status);
bool IsNameOf(const std::string& path, int fd);

struct OpenMode {
  bool read = false;
  bool write = false;
  bool create = false;     // when missing, readable by everyone
  bool exclusive = false;  // with create: fails when the file exists
  bool truncate = false;
  bool plain = false;  // only a regular file, and never through a link
};

// The descriptor, or -1 with an error.
int OpenFile(const std::string& path, const OpenMode& mode, std::error_code& error);
int Duplicate(int fd);

// The regular file of that name in a folder into which others write, or -1. A link counts when it
// stays in the folder, and a file that has another name does not. The file is found but not opened,
// for opening a pipe would wait. As long as the descriptor lives, PathOf leads to this very file,
// whatever has its name by then.
int FindInside(const std::string& folder, const std::string& name);
std::string PathOf(int fd);

// The descriptor stands for another file from now on, opened in the same way and at the same
// position.
std::error_code Redirect(int fd, const std::string& path);
void CloseFile(int fd);

// One read: a short one is no error.
std::error_code Read(int fd, void* buffer, size_t size, size_t& done);
// Writes on until all is out or an error ends it.
std::error_code Write(int fd, const void* buffer, size_t size, size_t& done);

std::error_code GetPosition(int fd, int64_t& position);
std::error_code SetPosition(int fd, int64_t position);
std::error_code SetSize(int fd, uint64_t size);
std::error_code Sync(int fd);
// Sends what was written on its way to the disk, so that a later Sync has less to wait for.
void BeginSync(int fd);

// Copies up to `most` bytes from position to position, the quickest way that the two files allow.
// Gives 0 at the end, and when it cannot: Read and Write then go on, or tell what is wrong.
size_t CopyDirectly(int from, int to, size_t most);

// False when somebody else holds the file's lock, which goes with the descriptor. A file system
// without locks gives true.
bool TryLock(int fd);

}  // namespace recomp::platform
