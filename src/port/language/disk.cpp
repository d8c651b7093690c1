#include "port/language/disk.h"

#include <filesystem>
#include <system_error>

#include "platform/files.h"
#include "platform/replacement.h"
#include "port/worker.h"

namespace qv::translation {

namespace platform = recomp::platform;

Fd::Fd(const std::string& path, const platform::OpenMode& mode) {
  std::error_code ignored;
  fd_ = platform::OpenFile(path, mode, ignored);
}

Fd::~Fd() {
  if (fd_ >= 0) platform::CloseFile(fd_);
}

std::optional<uint64_t> Fd::Size() const {
  platform::FileStatus status;
  return platform::GetStatus(fd_, status) ? std::nullopt : std::optional(status.size);
}

std::string Fd::Read(uint64_t at, size_t size) const {
  if (platform::SetPosition(fd_, static_cast<int64_t>(at))) return {};
  std::string bytes(size, 0);
  size_t have = 0;
  for (size_t more = 0; have < size; have += more) {
    if (platform::Read(fd_, &bytes[have], size - have, more) || more == 0) break;
  }
  bytes.resize(have);
  return bytes;
}

bool Disk::Write(const Fd& file, uint64_t at, std::string_view bytes) {
  size_t done = 0;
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
  std::error_code ignored;
  std::filesystem::remove_all(path, ignored);
}

Disk& RealDisk() {
  return Lasting<Disk>();
}

}  // namespace qv::translation
