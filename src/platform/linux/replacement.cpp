#include "platform/replacement.h"

#include <limits.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <string>
#include <utility>
#include <vector>

#include "base/ascii.h"
#include "platform/descriptors.h"
#include "platform/fd.h"
#include "platform/file_dates.h"
#include "platform/files.h"
#include "platform/linux/last_error.h"

namespace recomp::platform {
namespace {

// The target's name with another beginning and ending; cut, between two characters, where the whole
// would be too long for a name.
std::filesystem::path PartOf(const std::filesystem::path& target, std::string_view prefix,
                             const std::string& ending) {
  const std::string name = std::string(prefix).append(target.filename().string());
  size_t length = std::min(name.size(), NAME_MAX - ending.size());
  while (length < name.size() && (name[length] & 0xC0) == 0x80) --length;
  return target.parent_path() / (name.substr(0, length) + ending);
}

// Where LeaveDate leaves it, whatever the letter case of the name.
std::filesystem::path LeftDateOf(const std::filesystem::path& name) {
  const std::string key = g_name_key(name.filename().native());
  return PartOf(name.parent_path() / key, "", ".date" + std::string(kPartSuffix));
}

// Makes the part ours unless another writer has it. A lock dies with its process; where there are
// none, as on some network drives, a part that has rested for an hour was left behind.
bool Claim(int fd, bool created) {
  constexpr int64_t kHour = 3600;
  if (::flock(fd, LOCK_EX | LOCK_NB) == 0) return true;
  if (errno == EWOULDBLOCK) return false;
  FileStatus part;
  return created || (!GetStatus(fd, part) && std::time(nullptr) - part.changed > kHour);
}

// Removes a part that a crash left behind. It is never written to: a kill in the middle of a move
// leaves the finished target under this name, too, and whatever else has a second name or is a link
// belongs to somebody else and stays.
bool RemoveLeftPart(const std::filesystem::path& part, const std::filesystem::path& target) {
  const Fd left(part, {.write = true, .plain = true});
  FileStatus status;
  // Whoever held it before may have moved or removed it meanwhile.
  return !left.error() && Claim(left.get(), false) && IsNameOf(part, left.get()) &&
         !GetStatus(left.get(), status) && (status.links <= 1 || IsNameOf(target, left.get())) &&
         ::unlink(part.c_str()) == 0;
}

// -1 without an error means that the name is taken.
int MakePart(const std::filesystem::path& part, const std::filesystem::path& target,
             std::error_code& error) {
  constexpr OpenMode kAnew{.write = true, .create = true, .exclusive = true};
  int fd = OpenFile(part, kAnew, error);
  if (error == std::errc::file_exists && RemoveLeftPart(part, target)) {
    fd = OpenFile(part, kAnew, error);
  }
  if (error == std::errc::file_exists) error.clear();
  if (fd < 0 || (Claim(fd, true) && IsNameOf(part, fd))) return fd;
  ::close(fd);
  return -1;
}

std::filesystem::path Resolve(const std::filesystem::path& target, std::error_code& error) {
  std::filesystem::path file = std::filesystem::canonical(target, error);
  if (error) file = target;
  error.clear();
  FileStatus old;
  if (!GetStatus(file, old) && (!old.regular || !old.owner_may_write)) {
    error = std::make_error_code(std::errc::permission_denied);
  }
  return file;
}

}  // namespace

PartFile::PartFile(std::filesystem::path target, std::error_code& error, std::string_view prefix,
                   std::string_view suffix)
    : target_(std::move(target)) {
  constexpr int kMostWriters = 100;
  for (int other = 0; fd_ < 0 && !error; ++other) {
    if (other == kMostWriters) error = std::make_error_code(std::errc::device_or_resource_busy);
    std::string ending = other > 0 ? "." + std::to_string(other) : "";
    part_ = PartOf(target_, prefix, ending.append(suffix));
    if (!error) fd_ = MakePart(part_, target_, error);
  }
}

PartFile::~PartFile() {
  if (fd_ < 0) return;
  if (IsNameOf(part_, fd_)) ::unlink(part_.c_str());
  ::close(fd_);
}

std::error_code PartFile::CopyFrom(const std::filesystem::path& file) {
  const Fd source(file, {.read = true});
  std::error_code error = source.error();
  std::vector<char> piece(0x10000);
  for (size_t count = piece.size(); !error && count > 0;) {
    error = Read(source.get(), piece.data(), piece.size(), count);
    if (!error) error = Write(fd_, piece.data(), count, count);
  }
  return error;
}

FileReplacement::FileReplacement(const std::filesystem::path& target, std::error_code& error,
                                 std::string_view part_suffix)
    : PartFile(Resolve(target, error), error, "", part_suffix) {}

std::error_code FileReplacement::Commit(bool replace) {
  if (const std::error_code error = SyncAsSuccessor(fd(), target_)) return error;
  return replace ? MoveReplacing(part(), target_) : MoveWithoutReplacing(part(), target_);
}

std::error_code ReplaceFile(const std::filesystem::path& file, std::string_view contents) {
  std::error_code error;
  FileReplacement replacement(file, error);
  size_t written = 0;
  if (!error) error = Write(replacement.fd(), contents.data(), contents.size(), written);
  return error ? error : replacement.Commit();
}

std::error_code CopyFile(const std::filesystem::path& from, const std::filesystem::path& to,
                         bool replace) {
  FileStatus existing;
  if (!replace && !GetStatus(to, existing)) return std::make_error_code(std::errc::file_exists);
  std::error_code error = GetStatus(from, existing);
  if (error) return error;
  FileReplacement copy(to, error);
  if (!error) error = copy.CopyFrom(from);
  return error ? error : copy.Commit(replace);
}

void LeaveDate(const std::filesystem::path& file) {
  const FileDate earliest = EarliestAfter(DatesOf(file));
  if (earliest <= DateNow()) return;
  const Fd left(LeftDateOf(file), {.write = true, .create = true, .plain = true});
  SetDate(left.get(), earliest);
}

bool DateAsSuccessor(int fd, const std::filesystem::path& name) {
  const std::filesystem::path left = LeftDateOf(name);
  const FileDate earliest = DatesOf(left).modified;
  if (earliest <= DateNow()) ::unlink(left.c_str());
  return DateFrom(fd, std::max(earliest, EarliestAfter(DatesOf(name))));
}

std::error_code SyncAsSuccessor(int fd, const std::filesystem::path& name) {
  // The date comes last: this may take long, and others may replace the old file meanwhile.
  const std::error_code error = Sync(fd);
  return !error && DateAsSuccessor(fd, name) ? Sync(fd) : error;
}

std::error_code RemoveFolder(const std::filesystem::path& folder) {
  if (::rmdir(folder.c_str()) == 0) return {};
  const std::error_code error = LastError();
  if (error != std::errc::directory_not_empty) return error;
  const std::vector<std::string> names = NamesIn(folder);
  const auto is_part = [](const std::string& name) { return name.ends_with(kPartSuffix); };
  if (!std::ranges::all_of(names, is_part)) return error;
  for (const std::string& name : names) ::unlink((folder / name).c_str());
  return ::rmdir(folder.c_str()) == 0 ? std::error_code() : LastError();
}

}  // namespace recomp::platform
