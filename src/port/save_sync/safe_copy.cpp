#include "port/save_sync/safe_copy.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <system_error>

#include "platform/fd.h"
#include "platform/file_dates.h"
#include "platform/files.h"
#include "platform/replacement.h"

namespace qv::save_sync {
namespace {

namespace fs = std::filesystem;
namespace platform = recomp::platform;

// The dot hides the part from the sync of every machine, its suffix from the game.
constexpr std::string_view kPartPrefix = ".sync-";

// What to look at and to read it by. In a shared folder that is the very file that was found there:
// its name may be a link by the next moment.
class Source {
 public:
  explicit Source(const fs::path& path, bool shared)
      : found_(shared ? platform::FindInside(path.parent_path(), path.filename()) : -1),
        path_(shared ? platform::PathOf(found_.get()) : path.string()) {}

  const std::string& path() const { return path_; }

 private:
  const platform::Fd found_;
  const std::string path_;
};

bool Unchanged(const SeenFile& file) {
  return LookAt(file.path, file.shared) == file;
}

std::error_code Fill(platform::PartFile& copy, const SeenFile& from) {
  if (const std::error_code error = copy.CopyFrom(Source(from.path, from.shared).path())) {
    return error;
  }
  // On a network drive, data that is still on its way would set the time again.
  return platform::Sync(copy.fd());
}

// Drives that cannot keep a date may report success.
bool KeepsDate(const platform::PartFile& copy, fs::file_time_type date) {
  platform::SetDate(copy.fd(), fs::file_time_type::clock::to_sys(date));
  std::error_code error;
  const auto kept = fs::last_write_time(platform::PathOf(copy.fd()), error);
  return !error && kept <= date + kSameTime && date <= kept + kSameTime;
}

Copied Copy(const SeenFile& from, const fs::path& to, const SeenFile* old) {
  std::error_code error;
  platform::PartFile copy(to, error, kPartPrefix);
  if (error) return Copied::kFailed;
  if (!KeepsDate(copy, from.time)) return Copied::kMisdated;  // before all is written in vain
  if (Fill(copy, from)) return Copied::kFailed;
  if (!KeepsDate(copy, from.time)) return Copied::kMisdated;
  if (platform::Sync(copy.fd())) return Copied::kFailed;
  if (!Unchanged(from) || (old && !Unchanged(*old))) return Copied::kOvertaken;
  // Others may have put something else in the part's place, such as their own copy.
  if (!platform::IsNameOf(copy.part(), copy.fd())) return Copied::kOvertaken;
  error = old ? platform::MoveReplacing(copy.part(), to)
              : platform::MoveWithoutReplacing(copy.part(), to);
  return error ? Copied::kFailed : Copied::kDone;
}

}  // namespace

std::optional<SeenFile> LookAt(const fs::path& path, bool shared) {
  const Source source(path, shared);
  std::error_code no_time, no_size;
  SeenFile file{path, fs::last_write_time(source.path(), no_time),
                fs::file_size(source.path(), no_size), shared};
  if (no_time || no_size) return std::nullopt;  // only a regular file has a size
  return file;
}

bool StartsWith(const SeenFile& file, const SeenFile& beginning) {
  constexpr size_t kPiece = 0x10000;
  const Source whole_source(file.path, file.shared), source(beginning.path, beginning.shared);
  const platform::Fd whole(whole_source.path(), {.read = true});
  const platform::Fd start(source.path(), {.read = true});
  for (uint64_t at = 0; at < beginning.size; at += kPiece) {
    const size_t size = std::min<uint64_t>(kPiece, beginning.size - at);
    const std::string piece = start.Read(at, size);
    if (piece.size() != size || piece != whole.Read(at, size)) return false;
  }
  return true;
}

void FinishCopies(const fs::path& folder, const std::vector<std::string>& names) {
  for (const std::string& part : names) {
    if (!part.starts_with(kPartPrefix) || !part.ends_with(platform::kPartSuffix)) continue;
    platform::FileStatus copy, other;
    if (platform::GetStatusOfName(folder / part, copy) || copy.links <= 1) continue;
    const bool finished = std::ranges::any_of(names, [&](const std::string& name) {
      return name != part && !platform::GetStatusOfName(folder / name, other) &&
             other.SameFileAs(copy);
    });
    if (finished) platform::RemoveFile(folder / part);
  }
}

Copied CopyOver(const SeenFile& from, const SeenFile& old) {
  return Copy(from, old.path, &old);
}

Copied CopyAnew(const SeenFile& from, const fs::path& to) {
  return Copy(from, to, nullptr);
}

}  // namespace qv::save_sync
