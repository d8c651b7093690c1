#include "platform/files.h"

#include <fcntl.h>
#include <stdio.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "platform/linux/last_error.h"

namespace recomp::platform {
namespace {

std::filesystem::path FolderOf(const std::filesystem::path& file) {
  return file.has_parent_path() ? file.parent_path() : ".";
}

// Entries that were moved in the folder are so on the disk when this returns.
std::error_code SyncFolder(const std::filesystem::path& folder) {
  const int fd = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (fd < 0) return LastError();
  std::error_code error;
  // Some file systems have no such call for folders and say EINVAL: there is nothing to wait for.
  if (::fsync(fd) != 0 && errno != EINVAL) error = LastError();
  ::close(fd);
  return error;
}

}  // namespace

std::error_code MoveReplacing(const std::filesystem::path& from, const std::filesystem::path& to) {
  if (::rename(from.c_str(), to.c_str()) != 0) return LastError();
  return SyncFolder(FolderOf(to));
}

std::error_code MoveWithoutReplacing(const std::filesystem::path& from,
                                     const std::filesystem::path& to) {
  if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) != 0) {
    if (errno != EINVAL && errno != ENOSYS) return LastError();
    // This file system cannot do it in one step. A hard link never replaces a file either, and
    // where there are none, and for folders, looking first has to do.
    if (::link(from.c_str(), to.c_str()) == 0) {
      ::unlink(from.c_str());
    } else if (errno == EEXIST ||
               ::faccessat(AT_FDCWD, to.c_str(), F_OK, AT_SYMLINK_NOFOLLOW) == 0) {
      return std::make_error_code(std::errc::file_exists);
    } else {
      return MoveReplacing(from, to);
    }
  }
  return SyncFolder(FolderOf(to));
}

std::error_code RemoveFile(const std::filesystem::path& file) {
  return ::unlink(file.c_str()) != 0 ? LastError() : std::error_code();
}

std::vector<std::string> NamesIn(const std::filesystem::path& folder) {
  std::vector<std::string> names;
  std::error_code error;
  std::filesystem::directory_iterator entries(folder, error);
  for (; !error && entries != std::filesystem::directory_iterator(); entries.increment(error)) {
    names.push_back(entries->path().filename().string());
  }
  return names;
}

namespace {

// The names of a folder by their keys, kept until the folder changes: the guest looks up names in
// folders of ten thousand entries.
struct Listing {
  std::filesystem::file_time_type changed;
  bool settled = false;  // read well after the last change, so that a later one shows in `changed`
  KeyOfName key = nullptr;
  std::unordered_map<std::string, std::string> names;
};

std::mutex g_listings_mu;
std::unordered_map<std::string, Listing> g_listings;  // by folder

Listing ReadListing(const std::filesystem::path& folder, std::filesystem::file_time_type changed,
                    KeyOfName key) {
  // Network drives may tell times of change in whole seconds.
  constexpr std::chrono::seconds kTick(1);
  Listing listing{
      changed, std::filesystem::file_time_type::clock::now() - changed > kTick, key, {}};
  for (const std::string& entry : NamesIn(folder)) {
    std::string& name = listing.names[key(entry)];
    // Of several spellings the same one is taken whatever order the folder lists them in.
    if (name.empty() || entry < name) name = entry;
  }
  return listing;
}

}  // namespace

std::string FindEntry(const std::filesystem::path& folder, std::string_view name, KeyOfName key) {
  std::error_code error;
  if (std::filesystem::exists(folder / name, error)) return std::string(name);
  const auto changed = std::filesystem::last_write_time(folder, error);
  if (error) return {};

  const std::lock_guard lock(g_listings_mu);
  Listing& listing = g_listings[folder.native()];
  if (!listing.settled || listing.changed != changed || listing.key != key) {
    listing = ReadListing(folder, changed, key);
  }
  const auto found = listing.names.find(key(name));
  return found == listing.names.end() ? std::string() : found->second;
}

}  // namespace recomp::platform
