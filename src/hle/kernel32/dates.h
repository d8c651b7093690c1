// File times, calendar times and their texts. A file time counts units of 100 ns since 1601, UTC.
#pragma once

#include <cstdint>
#include <ctime>
#include <optional>
#include <string>

#include "runtime/memory/guest.h"

namespace recomp {

inline constexpr uint64_t kFileTimeOf1970 = 116444736000000000;
inline constexpr uint64_t kFileTimeSecond = 10'000'000;
inline constexpr uint64_t kFileTimeMillisecond = 10'000;

constexpr uint64_t FileTimeOf(int64_t unix_seconds, uint32_t milliseconds = 0) {
  return static_cast<uint64_t>(unix_seconds) * kFileTimeSecond +
         milliseconds * kFileTimeMillisecond + kFileTimeOf1970;
}

// The calendar time in UTC; none before 1970.
std::optional<std::tm> CalendarOf(uint64_t file_time);

struct DosDateTime {
  uint16_t date = 0;
  uint16_t time = 0;
};
std::optional<DosDateTime> DosDateTimeOf(uint64_t file_time);  // none outside 1980 to 2107

// Writes a SYSTEMTIME.
void WriteSystemTime(gaddr address, const std::tm& time, int milliseconds);

// "3/5/2024", or "Tuesday, March 05, 2024".
std::string FormatDate(const std::tm& time, bool long_form);

// "9:07:03 PM", or "9:07 PM".
std::string FormatTime(const std::tm& time, bool with_seconds);

}  // namespace recomp
