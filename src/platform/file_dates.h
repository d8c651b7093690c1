// Dates of files. The newer of two states is known by them, also between machines: the sync of
// saved games relies on it. But clocks go wrong and are put right. So whatever takes a file's place
// is dated after it, even where the clock says otherwise.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <system_error>

namespace recomp::platform {

using FileDate = std::chrono::sys_time<std::chrono::nanoseconds>;

FileDate DateNow();
std::error_code SetDate(int fd, FileDate date);

struct FileDates {
  FileDate modified;
  FileDate changed;     // by this machine's clock; nobody can set this one
  uint64_t serial = 0;  // of the file on its device

  // From then on the clock alone gives the file's next state a later date.
  FileDate ClockServesFrom() const;
};
FileDates DatesOf(int fd);
FileDates DatesOf(const std::string& path);  // of 1970 when there is no such file

// The earliest date for what replaces that state now.
FileDate EarliestAfter(const FileDates& replaced);
// Sees to it that the file is not dated before. True if that took a change.
bool DateFrom(int fd, FileDate earliest);

}  // namespace recomp::platform
