#include "port/save_sync/safe_copy.h"

#include <system_error>

#include "platform/descriptors.h"
#include "platform/files.h"
#include "platform/replacement.h"

namespace qv::save_sync {
namespace {

namespace fs = std::filesystem;
namespace platform = recomp::platform;

bool Unchanged(const SeenFile& file) {
  return LookAt(file.path) == file;
}

std::error_code Fill(platform::FileReplacement& copy, const SeenFile& from) {
  if (const std::error_code error = copy.CopyFrom(from.path)) return error;
  // On a network drive, data that is still on its way would set the time again.
  if (const std::error_code error = platform::Sync(copy.fd())) return error;
  std::error_code ignored;  // not every file system lets it be set
  fs::last_write_time(copy.part(), from.time, ignored);
  return platform::Sync(copy.fd());
}

Copied Copy(const SeenFile& from, const fs::path& to, const SeenFile* old) {
  // The dot hides the part from the sync of every machine, its suffix from the game.
  std::error_code error;
  platform::FileReplacement copy(to.parent_path() / (".sync-" + to.filename().string()), error);
  if (error || Fill(copy, from)) return Copied::kFailed;
  if (!Unchanged(from) || (old && !Unchanged(*old))) return Copied::kOvertaken;
  error = old ? platform::MoveReplacing(copy.part(), to)
              : platform::MoveWithoutReplacing(copy.part(), to);
  return error ? Copied::kFailed : Copied::kDone;
}

}  // namespace

std::optional<SeenFile> LookAt(const fs::path& path) {
  std::error_code no_time, no_size;
  SeenFile file{path, fs::last_write_time(path, no_time), fs::file_size(path, no_size)};
  if (no_time || no_size) return std::nullopt;  // only a regular file has a size
  return file;
}

Copied CopyOver(const SeenFile& from, const SeenFile& old) {
  return Copy(from, old.path, &old);
}

Copied CopyAnew(const SeenFile& from, const fs::path& to) {
  return Copy(from, to, nullptr);
}

}  // namespace qv::save_sync
