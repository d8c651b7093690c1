/*
 * Names generated maps and writes them to the disk. MapTitle builds a title from time and seed,
 * MapFileName turns it into a file name, and TitleOfFile goes the opposite way for current and
 * older names. Both public writers go through WriteFile, which fills a ".part" file and commits
 * it; RemoveUnfinishedMaps later clears such files if they were left behind.
 */
#include "random_map/storage.h"

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <system_error>

#include "base/ascii.h"
#include "platform/descriptors.h"
#include "platform/files.h"
#include "platform/replacement.h"

namespace qv::random_map {
namespace {

namespace platform = recomp::platform;

// How the names begin; where a pattern has 0, a name has any digit.
constexpr std::string_view kShape = "rm_00-00-00_00-00-00_";
constexpr std::string_view kHead = "_random_map_";
constexpr std::string_view kTail = ".qvc";
constexpr std::string_view kOldTitle = "_Random_Map_";

constexpr std::string_view kPart = ".part";  // Ends the name of a file that is being written.

// Ignores the case of the name but not of the pattern, so patterns must be in lower case.
// Different lengths never match.
bool Matches(std::string_view name, std::string_view pattern) {
  return std::ranges::equal(name, pattern, [](char c, char p) {
    return p == '0' ? ascii::IsDigit(c) : ascii::Lower(c) == p;
  });
}

// A head, a seed of 1 to 10 digits, and the map files' ending.
bool IsNameOf(std::string_view name, std::string_view head) {
  // Requires at least one character for the seed, and keeps the subtraction below from wrapping
  // around.
  if (name.size() <= head.size() + kTail.size()) return false;
  const std::string_view seed = name.substr(head.size(), name.size() - head.size() - kTail.size());
  return Matches(name.substr(0, head.size()), head) && seed.size() <= 10 &&
         std::all_of(seed.begin(), seed.end(), ascii::IsDigit) &&
         Matches(name.substr(name.size() - kTail.size()), kTail);
}

bool IsNewName(std::string_view name) {
  return IsNameOf(name, kShape);
}

bool IsOldName(std::string_view name) {
  return IsNameOf(name, kHead);
}

// Returns false in every case, so callers can pass its result straight on; `error` may be null.
bool Fail(const std::error_code& reason, std::string* error) {
  if (error) *error = reason == std::errc::file_exists ? "exists" : reason.message();
  return false;
}

bool WriteFile(const std::string& path, std::span<const uint8_t> bytes, bool replace,
               std::string* error) {
  std::error_code reason;
  std::filesystem::create_directories(std::filesystem::path(path).parent_path(), reason);
  if (reason) return Fail(reason, error);
  // From here each step runs only if the ones before it succeeded, and the first error is the one
  // reported.
  platform::FileReplacement file(path, reason, kPart);
  size_t written = 0;
  if (!reason) reason = platform::Write(file.fd(), bytes.data(), bytes.size(), written);
  if (!reason) reason = file.Commit(replace);
  return !reason || Fail(reason, error);
}

}  // namespace

std::string MapTitle(int64_t when, uint32_t seed) {
  const std::time_t time = when;
  std::tm local{};
  if (!localtime_r(&time, &local)) {
    local = {};
    local.tm_mon = -1;  // Months count from 0; the title then shows zeros everywhere.
  }
  char title[48];
  // tm_year counts from 1900, so 2024 is 124 and shows as 24. The longest title for fields of two
  // digits has 31 characters.
  std::snprintf(title, sizeof title, "rm_%02d-%02d-%02d_%02d:%02d:%02d_%u", local.tm_year % 100,
                local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec, seed);
  return title;
}

std::string MapFileName(std::string_view title) {
  std::string name(title);
  // Only the time holds colons; they become dashes in the file name, and TitleOfFile puts them
  // back.
  std::replace(name.begin(), name.end(), ':', '-');
  return name.append(kTail);
}

std::string TitleOfFile(std::string_view name) {
  if (IsNewName(name)) {
    std::string title(name.substr(0, name.size() - kTail.size()));
    // The name may have matched in capitals, so the letters are set anew. Positions 14 and 17 are
    // the dashes within the time.
    title[0] = 'r';
    title[1] = 'm';
    title[14] = title[17] = ':';
    return title;
  }
  if (IsOldName(name)) {
    name.remove_suffix(kTail.size());
    return std::string(kOldTitle).append(name.substr(kHead.size()));
  }
  return "";
}

bool IsMapFileName(std::string_view name) {
  return IsNewName(name) || IsOldName(name);
}

bool WriteNewFile(const std::string& path, std::span<const uint8_t> bytes, std::string* error) {
  std::error_code ignored;
  // Reports "exists" before anything is written. A file that turns up later is left to the commit,
  // which is told not to replace.
  if (std::filesystem::exists(path, ignored)) {
    return Fail(std::make_error_code(std::errc::file_exists), error);
  }
  return WriteFile(path, bytes, false, error);
}

bool ReplaceFile(const std::string& path, std::span<const uint8_t> bytes, std::string* error) {
  return WriteFile(path, bytes, true, error);
}

void RemoveUnfinishedMaps(const std::string& folder) {
  namespace fs = std::filesystem;
  for (const std::string& name : platform::NamesIn(folder)) {
    const fs::path part = fs::path(folder) / name;
    std::error_code ignored;
    // Dropping ".part" must leave a map's name, as in "rm_..._7.qvc.part", so other programs' part
    // files stay. Symbolic links are not followed and do not count as regular files.
    if (!name.ends_with(kPart) || !IsMapFileName(part.stem().string()) ||
        !fs::is_regular_file(fs::symlink_status(part, ignored))) {
      continue;
    }
    // A replacement takes a part over only when nobody writes it, and removes it when given up.
    const platform::FileReplacement given_up(folder / part.stem(), ignored, kPart);
  }
}

}  // namespace qv::random_map
