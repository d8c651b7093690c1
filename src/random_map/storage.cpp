#include "random_map/storage.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <ctime>
#include <filesystem>
#include <system_error>

#include "ascii.h"
#include "platform/files.h"

namespace qv::random_map {
namespace {

namespace platform = recomp::platform;

// How the names begin; where a pattern has 0, a name has any digit.
constexpr std::string_view kShape = "rm_00-00-00_00-00-00_";
constexpr std::string_view kHead = "_random_map_";
constexpr std::string_view kTail = ".qvc";
constexpr std::string_view kOldTitle = "_Random_Map_";

bool Matches(std::string_view name, std::string_view pattern) {
  const std::string text = ascii::Lower(name);
  return std::equal(text.begin(), text.end(), pattern.begin(), pattern.end(),
                    [](char c, char p) { return p == '0' ? ascii::IsDigit(c) : c == p; });
}

// A head, a seed of 1 to 10 digits, and the map files' ending.
bool IsNameOf(std::string_view name, std::string_view head) {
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

std::error_code LastError() {
  return {errno != 0 ? errno : EIO, std::generic_category()};
}

bool Fail(const std::error_code& reason, std::string* error) {
  if (error) *error = reason == std::errc::file_exists ? "exists" : reason.message();
  return false;
}

// Creates a file beside the path. Another writer may be at work on the same path, as when two games
// start at once: each gets a file of its own.
std::FILE* CreateTemp(const std::string& path, std::string& temp) {
  for (int other = 0;; ++other) {
    temp = path + ".part" + (other == 0 ? "" : std::to_string(other));
    std::FILE* file = std::fopen(temp.c_str(), "wbx");
    if (file || errno != EEXIST) return file;
  }
}

// Writes the bytes to a new file beside the path, and on to the disk.
std::error_code WriteTemp(const std::string& path, std::span<const uint8_t> bytes,
                          std::string& temp) {
  std::FILE* file = CreateTemp(path, temp);
  if (!file) return LastError();
  std::error_code error;
  if (std::fwrite(bytes.data(), 1, bytes.size(), file) != bytes.size()) error = LastError();
  if (!error) error = platform::SyncFile(file);
  if (std::fclose(file) != 0 && !error) error = LastError();
  if (error) std::remove(temp.c_str());
  return error;
}

using Move = std::error_code(const std::filesystem::path&, const std::filesystem::path&);

bool WriteAndMove(const std::string& path, std::span<const uint8_t> bytes, Move& move,
                  std::string* error) {
  std::string temp;
  if (const std::error_code reason = WriteTemp(path, bytes, temp)) return Fail(reason, error);
  if (const std::error_code reason = move(temp, path)) {
    std::remove(temp.c_str());
    return Fail(reason, error);
  }
  return true;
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
  std::snprintf(title, sizeof title, "rm_%02d-%02d-%02d_%02d:%02d:%02d_%u", local.tm_year % 100,
                local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, local.tm_sec, seed);
  return title;
}

std::string MapFileName(std::string_view title) {
  std::string name(title);
  std::replace(name.begin(), name.end(), ':', '-');
  return name.append(kTail);
}

std::string TitleOfFile(std::string_view name) {
  if (IsNewName(name)) {
    std::string title(name.substr(0, name.size() - kTail.size()));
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
  if (std::filesystem::exists(path, ignored)) {
    return Fail(std::make_error_code(std::errc::file_exists), error);
  }
  return WriteAndMove(path, bytes, platform::MoveWithoutReplacing, error);
}

bool ReplaceFile(const std::string& path, std::span<const uint8_t> bytes, std::string* error) {
  return WriteAndMove(path, bytes, platform::MoveReplacing, error);
}

}  // namespace qv::random_map
