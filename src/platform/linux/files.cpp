#include "platform/files.h"

#include <fcntl.h>
#include <stdio.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <map>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "ascii.h"
#include "platform/descriptors.h"
#include "platform/linux/last_error.h"
#include "platform/replacement.h"

namespace recomp::platform {
namespace {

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
  std::error_code error;
  FileReplacement replacement(file, error);
  size_t written = 0;
  if (!error) error = Write(replacement.fd(), contents.data(), contents.size(), written);
  return error ? error : replacement.Commit();
}

namespace {

// The names of a folder by their lower-case form, kept until the folder changes: the guest looks
// up names in folders of ten thousand entries.
struct Listing {
  std::filesystem::file_time_type changed;
  bool settled = false;  // read well after the last change, so that a later one shows in `changed`
  std::unordered_map<std::string, std::string> names;
};

Listing ReadListing(const std::filesystem::path& folder, std::filesystem::file_time_type changed) {
  // Times of change are as coarse as the host's timer tick.
  constexpr std::chrono::milliseconds kTick(20);
  Listing listing{changed, std::filesystem::file_time_type::clock::now() - changed > kTick, {}};
  std::error_code error;
  std::filesystem::directory_iterator entries(folder, error);
  for (; !error && entries != std::filesystem::directory_iterator(); entries.increment(error)) {
    std::string entry = entries->path().filename().string();
    std::string& name = listing.names[ascii::Lower(entry)];
    // Of several spellings the same one is taken whatever order the folder lists them in.
    if (name.empty() || entry < name) name = std::move(entry);
  }
  return listing;
}

}  // namespace

std::string FindEntry(const std::filesystem::path& folder, std::string_view name) {
  std::error_code error;
  if (std::filesystem::exists(folder / name, error)) return std::string(name);
  const auto changed = std::filesystem::last_write_time(folder, error);
  if (error) return {};

  static std::mutex mu;
  static std::map<std::filesystem::path, Listing> listings;
  const std::lock_guard lock(mu);
  Listing& listing = listings[folder];
  if (!listing.settled || listing.changed != changed) listing = ReadListing(folder, changed);
  const auto found = listing.names.find(ascii::Lower(std::string(name)));
  return found == listing.names.end() ? std::string() : found->second;
}

}  // namespace recomp::platform
