/*
 * Converts between file times, calendar fields and DOS stamps, and turns calendar times into text.
 * A std::tm stands in the middle of most conversions; its years count from 1900 and its months
 * from 0, so reading and writing the guest's SYSTEMTIME shifts both. The handlers at the end take
 * guest addresses, call these conversions and write the results back. Where a calendar time is
 * needed from a file time before 1970, there is none and the call fails.
 */
#include "hle/kernel32/dates.h"

#include <cstdio>

#include "hle/buffers.h"
#include "hle/kernel32/time_zone.h"
#include "hle/win32_errors.h"
#include "runtime/imports/hle.h"
#include "runtime/process/log.h"

namespace recomp {

std::optional<std::tm> CalendarOf(uint64_t file_time) {
  // Has to precede the unsigned subtraction, which would wrap to a huge number of seconds for an
  // earlier time.
  if (file_time < kFileTimeOf1970) return std::nullopt;
  const auto seconds = static_cast<std::time_t>((file_time - kFileTimeOf1970) / kFileTimeSecond);
  std::tm time{};
  return gmtime_r(&seconds, &time) ? std::optional(time) : std::nullopt;
}

std::optional<DosDateTime> DosDateTimeOf(uint64_t file_time) {
  const auto time = CalendarOf(file_time);
  if (!time) return std::nullopt;
  // The date has seven bits for the year, hence 0 to 127.
  const int year = time->tm_year - 80;  // since 1980
  if (year < 0 || year > 127) return std::nullopt;
  // March 5, 2024 gives 44 << 9 | 3 << 5 | 5 = 0x5865. The time has only five bits for the seconds
  // and counts them in pairs: 21:07:03 gives 21 << 11 | 7 << 5 | 1 = 0xA8E1, which reads back as
  // 21:07:02.
  return DosDateTime{
      static_cast<uint16_t>(year << 9 | (time->tm_mon + 1) << 5 | time->tm_mday),
      static_cast<uint16_t>(time->tm_hour << 11 | time->tm_min << 5 | time->tm_sec / 2)};
}

void WriteSystemTime(gaddr address, const std::tm& time, int milliseconds) {
  // Eight 16-bit fields in a row, with the weekday between month and day. ReadSystemTime relies on
  // the same order.
  for (const int field : {time.tm_year + 1900, time.tm_mon + 1, time.tm_wday, time.tm_mday,
                          time.tm_hour, time.tm_min, time.tm_sec, milliseconds}) {
    Wr16(address, static_cast<uint16_t>(field));
    address += 2;
  }
}

std::string FormatDate(const std::tm& time, bool long_form) {
  char text[96];
  if (long_form) {
    // The weekday's name comes from tm_wday and is not worked out from the date, so the caller
    // must have filled it in.
    std::strftime(text, sizeof text, "%A, %B %d, %Y", &time);
  } else {
    // Printed by hand because the month and day of strftime are padded to two digits.
    std::snprintf(text, sizeof text, "%d/%d/%d", time.tm_mon + 1, time.tm_mday,
                  time.tm_year + 1900);
  }
  return text;
}

std::string FormatTime(const std::tm& time, bool with_seconds) {
  // Hours 0 and 12 both leave 0 and are shown as 12: 0 is 12 AM, 12 is 12 PM and 21 is 9 PM.
  const int hour = time.tm_hour % 12 == 0 ? 12 : time.tm_hour % 12;
  const char* half = time.tm_hour < 12 ? "AM" : "PM";
  char text[48];
  if (with_seconds) {
    std::snprintf(text, sizeof text, "%d:%02d:%02d %s", hour, time.tm_min, time.tm_sec, half);
  } else {
    std::snprintf(text, sizeof text, "%d:%02d %s", hour, time.tm_min, half);
  }
  return text;
}

namespace hle {
namespace {

// Takes the fields as they are, without checking ranges. The milliseconds have no place in a
// std::tm, so a caller that needs them reads them separately.
std::tm ReadSystemTime(gaddr address) {
  const auto field = [address](int i) { return int{Rd16(address + 2 * gaddr(i))}; };
  std::tm time{};
  time.tm_year = field(0) - 1900;
  time.tm_mon = field(1) - 1;
  time.tm_wday = field(2);
  time.tm_mday = field(3);
  time.tm_hour = field(4);
  time.tm_min = field(5);
  time.tm_sec = field(6);
  return time;
}
// The eighth field, behind seven of two bytes each.
constexpr uint32_t kSystemTimeMilliseconds = 14;

uint64_t hle_CompareFileTime(Ctx& c) {
  const uint64_t first = Rd64(Arg(c, 0));
  const uint64_t second = Rd64(Arg(c, 1));
  // Answers -1, 0 or 1, the first as a 32-bit value.
  return first < second ? uint32_t{0xFFFFFFFF} : first > second;
}
const Registrar r_CompareFileTime("kernel32.dll", "CompareFileTime", 2, hle_CompareFileTime);

// Windows goes by today's clock, also for a date in another season.
uint64_t hle_FileTimeToLocalFileTime(Ctx& c) {
  const gaddr file_time = Arg(c, 0);
  const gaddr local_time_out = Arg(c, 1);
  // West of UTC the offset is negative and becomes a huge unsigned number, but the product and the
  // sum wrap back to the right result.
  Wr64(local_time_out, Rd64(file_time) + static_cast<uint64_t>(LocalOffset()) * kFileTimeSecond);
  return 1;
}
const Registrar r_FileTimeToLocalFileTime("kernel32.dll", "FileTimeToLocalFileTime", 2,
                                          hle_FileTimeToLocalFileTime, kAlso64);

uint64_t hle_FileTimeToDosDateTime(Ctx& c) {
  const uint64_t file_time = Rd64(Arg(c, 0));
  const gaddr date_out = Arg(c, 1);
  const gaddr time_out = Arg(c, 2);
  const auto dos = DosDateTimeOf(file_time);
  // Leaves both outputs untouched.
  if (!dos) return Fail(kErrorInvalidParameter);
  Wr16(date_out, dos->date);
  Wr16(time_out, dos->time);
  return 1;
}
const Registrar r_FileTimeToDosDateTime("kernel32.dll", "FileTimeToDosDateTime", 3,
                                        hle_FileTimeToDosDateTime, kAlso64);

uint64_t hle_FileTimeToSystemTime(Ctx& c) {
  const uint64_t file_time = Rd64(Arg(c, 0));
  const gaddr system_time_out = Arg(c, 1);
  const auto time = CalendarOf(file_time);
  if (!time) return 0;
  // CalendarOf drops the fraction of the second, so it is taken from the file time itself. That
  // works without subtracting the distance to 1970, which is a whole number of seconds.
  WriteSystemTime(system_time_out, *time,
                  static_cast<int>(file_time / kFileTimeMillisecond % 1000));
  return 1;
}
const Registrar r_FileTimeToSystemTime("kernel32.dll", "FileTimeToSystemTime", 2,
                                       hle_FileTimeToSystemTime);

uint64_t hle_SystemTimeToFileTime(Ctx& c) {
  const gaddr system_time = Arg(c, 0);
  const gaddr file_time_out = Arg(c, 1);
  std::tm time = ReadSystemTime(system_time);
  // timegm reads the fields as UTC, ignores the weekday and carries what is out of range, so
  // January 32 becomes February 1. It also writes the corrected fields back, which is why the time
  // is not const.
  Wr64(file_time_out, FileTimeOf(timegm(&time), Rd16(system_time + kSystemTimeMilliseconds)));
  return 1;
}
const Registrar r_SystemTimeToFileTime("kernel32.dll", "SystemTimeToFileTime", 2,
                                       hle_SystemTimeToFileTime);

// Answers both text functions, which take the same arguments: shows the time that the guest gives,
// or now. `format` gets the one flag that each of them knows.
uint64_t PutTimeText(Ctx& c, const char* function, std::string (*format)(const std::tm&, bool)) {
  constexpr uint32_t kLongDateOrNoSeconds = 2;
  const uint32_t flags = Arg32(c, 1);
  const gaddr system_time = Arg(c, 2);
  const gaddr picture = Arg(c, 3);
  const gaddr buffer = Arg(c, 4);
  const uint32_t size = Arg32(c, 5);
  std::tm time{};
  // A null address asks for the present moment, in local time.
  if (system_time) {
    time = ReadSystemTime(system_time);
  } else {
    const std::time_t now = std::time(nullptr);
    localtime_r(&now, &time);
  }
  if (picture) WarnF("%s: custom picture '%s' ignored\n", function, GStr(picture).c_str());
  return PutCounted(buffer, size, format(time, flags & kLongDateOrNoSeconds), false);
}

uint64_t hle_GetDateFormatA(Ctx& c) {
  return PutTimeText(c, "GetDateFormatA", FormatDate);
}
const Registrar r_GetDateFormatA("kernel32.dll", "GetDateFormatA", 6, hle_GetDateFormatA);

uint64_t hle_GetTimeFormatA(Ctx& c) {
  // The flag asks to leave the seconds out while FormatTime asks whether to show them, so it is
  // turned round.
  return PutTimeText(c, "GetTimeFormatA", [](const std::tm& time, bool no_seconds) {
    return FormatTime(time, !no_seconds);
  });
}
const Registrar r_GetTimeFormatA("kernel32.dll", "GetTimeFormatA", 6, hle_GetTimeFormatA);

}  // namespace
}  // namespace hle
}  // namespace recomp
