// Copies a file while the game, or the player's sync tool, may be writing either end. The copy gets
// its name only when it is whole and on the disk, and only if both ends still are what they were
// seen to be when it was decided on. It has the time of its source, or it is given up: an old state
// with a new date would replace newer ones on every machine.
#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace qv::save_sync {

// Copies whose times are no further apart count as equal: some file systems round to that.
inline constexpr std::chrono::seconds kSameTime(2);

struct SeenFile {
  std::filesystem::path path;
  std::filesystem::file_time_type time;
  uint64_t size = 0;
  bool shared = false;  // lies where others write, too

  friend bool operator==(const SeenFile&, const SeenFile&) = default;
};

// Nothing for what is not a regular file or a link to one. In a shared folder a file counts only if
// it lies nowhere else.
std::optional<SeenFile> LookAt(const std::filesystem::path& path, bool shared);

// The file is as long as `beginning` or longer, and starts with the same bytes.
bool StartsWith(const SeenFile& file, const SeenFile& beginning);

// A kill in the middle of CopyAnew can leave the copy with the name of its part as well. Removes
// such names among those of the folder.
void FinishCopies(const std::filesystem::path& folder, const std::vector<std::string>& names);

enum class Copied {
  kDone,
  kOvertaken,  // one end has changed meanwhile, and the next pass decides again
  kMisdated,   // the drive keeps another date than it is told
  kFailed,
};
Copied CopyOver(const SeenFile& from, const SeenFile& old);
Copied CopyAnew(const SeenFile& from, const std::filesystem::path& to);  // never replaces anything

}  // namespace qv::save_sync
