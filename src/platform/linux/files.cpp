#include "platform/files.h"

#include <fcntl.h>
#include <stdio.h>
#include <unistd.h>

#include <cerrno>
#include <memory>

#include "ascii.h"
#include "platform/host_process.h"

namespace recomp::platform {
namespace {

std::error_code LastError() {
  return {errno, std::generic_category()};
}

std::filesystem::path FolderOf(const std::filesystem::path& file) {
  return file.has_parent_path() ? file.parent_path() : ".";
}

}  // namespace

std::error_code SyncFile(std::FILE* file) {
  if (std::fflush(file) != 0 || ::fsync(::fileno(file)) != 0) return LastError();
  return {};
}

std::error_code SyncFolder(const std::filesystem::path& folder) {
  const int fd = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (fd < 0) return LastError();
  std::error_code error;
  // Some file systems have no such call for folders and say EINVAL: there is nothing to wait for.
  if (::fsync(fd) != 0 && errno != EINVAL) error = LastError();
  ::close(fd);
  return error;
}

std::error_code MoveReplacing(const std::filesystem::path& from, const std::filesystem::path& to) {
  if (::rename(from.c_str(), to.c_str()) != 0) return LastError();
  return SyncFolder(FolderOf(to));
}

std::error_code MoveWithoutReplacing(const std::filesystem::path& from,
                                     const std::filesystem::path& to) {
  if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) != 0) {
    if (errno != EINVAL && errno != ENOSYS) return LastError();
    // This file system cannot do it in one step. A hard link never replaces a file either.
    if (::link(from.c_str(), to.c_str()) != 0) return LastError();
    ::unlink(from.c_str());
  }
  return SyncFolder(FolderOf(to));
}

std::error_code ReplaceFile(const std::filesystem::path& file, std::string_view contents) {
  const std::filesystem::path part = file.string() + "." + std::to_string(ProcessId()) + ".part";
  std::error_code error;
  {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> out(std::fopen(part.c_str(), "wb"),
                                                              std::fclose);
    if (!out) return LastError();
    if (std::fwrite(contents.data(), 1, contents.size(), out.get()) != contents.size()) {
      error = LastError();
    } else {
      error = SyncFile(out.get());
    }
  }
  if (!error) error = MoveReplacing(part, file);
  if (error) ::unlink(part.c_str());
  return error;
}

std::string FindEntry(const std::filesystem::path& folder, std::string_view name) {
  std::string found;
  std::error_code error;
  std::filesystem::directory_iterator entries(folder, error);
  for (; !error && entries != std::filesystem::directory_iterator(); entries.increment(error)) {
    std::string entry = entries->path().filename().string();
    if (entry == name) return entry;
    // Of several spellings the same one is taken whatever order the folder lists them in.
    if (ascii::EqualNoCase(entry, name) && (found.empty() || entry < found)) found = entry;
  }
  return found;
}

}  // namespace recomp::platform
