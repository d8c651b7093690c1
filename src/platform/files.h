// What the standard library cannot do with files: durable writes, moves that never replace, and
// names found without regard to letter case.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "base/ascii.h"

namespace recomp::platform {

// Moves a finished file into place and makes the move itself durable. `from` must lie in the same
// file system as `to`.
std::error_code MoveReplacing(const std::filesystem::path& from, const std::filesystem::path& to);

// The same, but an existing `to` stays as it is and gives std::errc::file_exists.
std::error_code MoveWithoutReplacing(const std::filesystem::path& from,
                                     const std::filesystem::path& to);

// A file, never a folder.
std::error_code RemoveFile(const std::filesystem::path& file);

// The names in the folder, in no order; as many as could be read.
std::vector<std::string> NamesIn(const std::filesystem::path& folder);

// The name of the entry of `folder` that equals `name`, exactly or else by its key, which leaves
// out the letter case; empty when there is none.
using KeyOfName = std::string (*)(std::string_view);
std::string FindEntry(const std::filesystem::path& folder, std::string_view name,
                      KeyOfName key = ascii::Lower);

// The path of that entry; with the name as it is given when there is none.
inline std::filesystem::path PathIn(const std::filesystem::path& folder, const std::string& name) {
  const std::string found = FindEntry(folder, name);
  return folder / (found.empty() ? name : found);
}

}  // namespace recomp::platform
