// Copies a file while the game, or the player's sync tool, may be writing either end. The copy gets
// its name only when it is whole and on the disk, and only if both ends still are what they were
// seen to be when it was decided on. It has the time of its source.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

namespace qv::save_sync {

struct SeenFile {
  std::filesystem::path path;
  std::filesystem::file_time_type time;
  uint64_t size = 0;

  friend bool operator==(const SeenFile&, const SeenFile&) = default;
};

// Nothing for what is not a regular file or a link to one.
std::optional<SeenFile> LookAt(const std::filesystem::path& path);

enum class Copied {
  kDone,
  kOvertaken,  // one end has changed meanwhile, and the next pass decides again
  kFailed,
};
Copied CopyOver(const SeenFile& from, const SeenFile& old);
Copied CopyAnew(const SeenFile& from, const std::filesystem::path& to);  // never replaces anything

}  // namespace qv::save_sync
