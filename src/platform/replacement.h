// New contents for a file, written beside it and moved into its place once they are complete. Until
// then, and after a crash at any moment, the old file stands.
#pragma once

#include <filesystem>
#include <string_view>
#include <system_error>

namespace recomp::platform {

// What is left of a replacement that never became complete has this at the end of its name; the
// next replacement of the same file takes it over.
inline constexpr std::string_view kPartSuffix = ".kestrune-part";

class FileReplacement {
 public:
  // Begins with an empty part. Another process that replaces the same file gives
  // std::errc::device_or_resource_busy.
  FileReplacement(std::filesystem::path target, std::error_code& error);
  ~FileReplacement();  // gives the part up unless it was committed
  FileReplacement(const FileReplacement&) = delete;
  FileReplacement& operator=(const FileReplacement&) = delete;

  const std::filesystem::path& part() const { return part_; }
  int fd() const { return fd_; }

  // Durable when it returns without an error. With `replace` off, an existing file stays and gives
  // std::errc::file_exists.
  std::error_code Commit(bool replace = true);

 private:
  std::filesystem::path target_;
  std::filesystem::path part_;
  int fd_ = -1;
};

// The whole of another file as the new contents.
std::error_code CopyFile(const std::filesystem::path& from, const std::filesystem::path& to,
                         bool replace);

}  // namespace recomp::platform
