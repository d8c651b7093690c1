// New contents for a file, written beside it and moved into its place once they are complete. Until
// then, and after a crash at any moment, the old file stands.
#pragma once

#include <filesystem>
#include <string_view>
#include <system_error>

#include "base/ascii.h"
#include "platform/files.h"

namespace recomp::platform {

// How the names of parts end where nothing else is asked for. A part that a crash left behind makes
// way for the next one of the same file.
inline constexpr std::string_view kPartSuffix = ".kestrune-part";

// The file beside it. Its name is the target's between the prefix and the suffix.
class PartFile {
 public:
  // Begins with an empty part of its own, whoever else writes one for the same file at the same
  // time, and whatever others have put in its place. Does nothing when there is an error already.
  PartFile(std::filesystem::path target, std::error_code& error, std::string_view prefix,
           std::string_view suffix = kPartSuffix);
  ~PartFile();  // gives the part up unless it was moved
  PartFile(const PartFile&) = delete;
  PartFile& operator=(const PartFile&) = delete;

  const std::filesystem::path& part() const { return part_; }
  int fd() const { return fd_; }

  // Appends the contents of that file to the part.
  std::error_code CopyFrom(const std::filesystem::path& file);

 protected:
  const std::filesystem::path target_;

 private:
  std::filesystem::path part_;
  int fd_ = -1;
};

class FileReplacement : public PartFile {
 public:
  // What a link names is replaced, never the link. A file that may not be written cannot be
  // replaced either.
  FileReplacement(const std::filesystem::path& target, std::error_code& error,
                  std::string_view part_suffix = kPartSuffix);

  // Durable when it returns without an error. With `replace` off, an existing file stays and gives
  // std::errc::file_exists. The new file is dated after the old one.
  std::error_code Commit(bool replace = true);
};

// Gives the file these contents, or those of another file, as a whole or not at all.
std::error_code ReplaceFile(const std::filesystem::path& file, std::string_view contents);
std::error_code CopyFile(const std::filesystem::path& from, const std::filesystem::path& to,
                         bool replace);

// Equal for two names of one file, as whoever calls LeaveDate takes them. To be set before that.
inline constinit KeyOfName g_name_key = ascii::Lower;

// To be called before a file loses its name. If it is dated ahead of the clock, it leaves an empty
// part with the earliest date for whatever gets the name next.
void LeaveDate(const std::filesystem::path& file);
// Dates an open file after the one whose name it gets, or after what that one has left. True if
// that took a change.
bool DateAsSuccessor(int fd, const std::filesystem::path& name);
// The same, with all of the file on the disk when it returns without an error.
std::error_code SyncAsSuccessor(int fd, const std::filesystem::path& name);

// Removes an empty folder. What replacements left behind in it does not count.
std::error_code RemoveFolder(const std::filesystem::path& folder);

}  // namespace recomp::platform
