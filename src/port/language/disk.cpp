/*
 * Does the real file work behind Disk, mostly by handing it to the platform layer. Those calls
 * give an error, which is true on failure, so each result is negated.
 */
#include "port/language/disk.h"

#include <filesystem>
#include <system_error>

#include "platform/files.h"
#include "platform/replacement.h"
#include "port/worker.h"

namespace qv::translation {

namespace platform = recomp::platform;

bool Disk::Write(const Fd& file, uint64_t at, std::string_view bytes) {
  size_t done = 0;
  // If the position cannot be set, `&&` stops there, and no bytes land in the wrong place.
  return !platform::SetPosition(file.get(), static_cast<int64_t>(at)) &&
         !platform::Write(file.get(), bytes.data(), bytes.size(), done);
}

bool Disk::Cut(const Fd& file, uint64_t size) {
  return !platform::SetSize(file.get(), size);
}

bool Disk::Flush(const Fd& file) {
  return !platform::Sync(file.get());
}

bool Disk::Replace(const std::string& path, std::string_view contents) {
  return !platform::ReplaceFile(path, contents);
}

bool Disk::Move(const std::string& from, const std::string& to) {
  return !platform::MoveReplacing(from, to);
}

void Disk::Remove(const std::string& path) {
  // Not reported, so a caller cannot tell whether anything was removed.
  std::error_code ignored;
  std::filesystem::remove_all(path, ignored);
}

Disk& RealDisk() {
  return Lasting<Disk>();
}

}  // namespace qv::translation
