/*
 * Checks the guest's date functions against a table of known moments and against the host's own
 * idea of the time zone. Tests put structures into guest memory, call kernel32 functions by name
 * through GuestProcess and read the answers back; they share one scratch buffer, so a result must
 * be read before the next call overwrites it. FormatTime and TimeZoneAt are also called directly.
 * The zone comes from the TZ variable, which belongs to the whole process: a test that depends on
 * it sets it first, and nothing puts the old one back.
 */
#include "hle/kernel32/dates.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdlib>
#include <ctime>
#include <string>

#include "hle/kernel32/time_zone.h"
#include "run_command.h"
#include "runtime/guest_process.h"

namespace recomp {
namespace {

// A dos_date of 0 can mark a moment that DOS cannot tell, because day and month count from 1 and
// the earliest real value, 1 January 1980, is 0x0021. A dos_time of 0 is no such mark: it is
// midnight.
struct Moment {
  // Counts steps of 100 nanoseconds since the start of 1601.
  uint64_t file_time;
  std::array<uint16_t, 8> system_time;  // year, month, weekday, day, hour, minute, second, ms
  uint16_t dos_date, dos_time;          // 0 outside the years that they can tell
  const char* date;
  const char* long_date;
};

// Computed by Python's datetime.
constexpr Moment kMoments[] = {
    {116444736000000000, {1970, 1, 4, 1, 0, 0, 0}, 0, 0, "1/1/1970", "Thursday, January 01, 1970"},
    {119600063990000000,
     {1979, 12, 1, 31, 23, 59, 59},
     0,
     0,
     "12/31/1979",
     "Monday, December 31, 1979"},
    {119600064000000000,
     {1980, 1, 2, 1, 0, 0, 0},
     0x0021,
     0x0000,
     "1/1/1980",
     "Tuesday, January 01, 1980"},
    {125962992050000000,
     {2000, 2, 2, 29, 12, 0, 5},
     0x285D,
     0x6002,
     "2/29/2000",
     "Tuesday, February 29, 2000"},
    {133540722001230000,
     {2024, 3, 2, 5, 0, 30, 0, 123},
     0x5865,
     0x03C0,
     "3/5/2024",
     "Tuesday, March 05, 2024"},
    {137919572480000000,
     {2038, 1, 2, 19, 3, 14, 8},
     0x7433,
     0x19C4,
     "1/19/2038",
     "Tuesday, January 19, 2038"},
    {148304244730000000,
     {2070, 12, 2, 16, 10, 21, 13},
     0xB590,
     0x52A6,
     "12/16/2070",
     "Tuesday, December 16, 2070"},
    {159992927990000000,
     {2107, 12, 6, 31, 23, 59, 59},
     0xFF9F,
     0xBF7D,
     "12/31/2107",
     "Saturday, December 31, 2107"},
    {159992928000000000, {2108, 1, 0, 1, 0, 0, 0}, 0, 0, "1/1/2108", "Sunday, January 01, 2108"},
};

class Dates : public testing::Test {
 protected:
  GuestProcess guest;
  // Allocated from guest, so it must stay declared below it.
  const uint32_t buffer = guest.Alloc(100);
};

TEST_F(Dates, ConvertIntoAllForms) {
  for (const Moment& moment : kMoments) {
    SCOPED_TRACE(moment.date);
    const uint32_t file_time = guest.Put(moment.file_time);
    const uint32_t system_time = guest.Put(moment.system_time);

    EXPECT_EQ(guest.Kernel("FileTimeToSystemTime", file_time, buffer), 1u);
    EXPECT_EQ((Rd<std::array<uint16_t, 8>>(buffer)), moment.system_time);
    Wr16(system_time + 4, 99);  // the weekday does not count
    EXPECT_EQ(guest.Kernel("SystemTimeToFileTime", system_time, buffer), 1u);
    EXPECT_EQ(Rd64(buffer), moment.file_time);
    // The same structure goes to GetDateFormatA below, so the true weekday is put back.
    Wr16(system_time + 4, moment.system_time[2]);

    // The date goes to buffer and the time two bytes further. A date packs the years since 1980,
    // month and day: 29 February 2000 is 20 << 9 | 2 << 5 | 29 = 0x285D. Seconds are halved, so
    // 12:00:05 gives 0x6002, whose last field of 2 stands for 4 seconds.
    EXPECT_EQ(guest.Kernel("FileTimeToDosDateTime", file_time, buffer, buffer + 2),
              moment.dos_date != 0);
    if (moment.dos_date) {
      EXPECT_EQ(Rd16(buffer), moment.dos_date);
      EXPECT_EQ(Rd16(buffer + 2), moment.dos_time);
    } else {
      EXPECT_EQ(hle::GetLastError(), 87u);
    }

    guest.Kernel("GetDateFormatA", 0, 0, system_time, 0, buffer, 100);
    EXPECT_EQ(GStr(buffer), moment.date);
    // Flag 2 asks for the long form, flag 0 above for the short one.
    guest.Kernel("GetDateFormatA", 0, 2, system_time, 0, buffer, 100);
    EXPECT_EQ(GStr(buffer), moment.long_date);
  }
  // One step before 1970 is already refused.
  EXPECT_EQ(guest.Kernel("FileTimeToSystemTime", guest.Put(kFileTimeOf1970 - 1), buffer), 0u);
}

TEST_F(Dates, TellTheTimeByTheTwelveHourClock) {
  const auto at = [](int hour, int minute, int second, bool with_seconds) {
    std::tm time{};
    time.tm_hour = hour;
    time.tm_min = minute;
    time.tm_sec = second;
    return FormatTime(time, with_seconds);
  };
  EXPECT_EQ(at(0, 30, 0, true), "12:30:00 AM");
  EXPECT_EQ(at(11, 59, 9, true), "11:59:09 AM");
  EXPECT_EQ(at(12, 0, 5, true), "12:00:05 PM");
  EXPECT_EQ(at(13, 5, 0, false), "1:05 PM");
  const uint32_t noon = guest.Put(std::array<uint16_t, 8>{2024, 3, 2, 5, 12});
  // A size of 0 only asks for the room needed: the eight characters of "12:00 PM" and the closing
  // null. One byte less fails with 122, ERROR_INSUFFICIENT_BUFFER.
  EXPECT_EQ(guest.Kernel("GetTimeFormatA", 0, 2, noon, 0, 0, 0), 9u);
  EXPECT_EQ(guest.Kernel("GetTimeFormatA", 0, 2, noon, 0, buffer, 8), 0u);
  EXPECT_EQ(hle::GetLastError(), 122u);
  EXPECT_EQ(guest.Kernel("GetTimeFormatA", 0, 2, noon, 0, buffer, 9), 9u);
  EXPECT_EQ(GStr(buffer), "12:00 PM");
}

void SetZone(const char* name) {
  ::setenv("TZ", name, 1);
  ::tzset();
}

// A TZ rule counts its offset westwards, so CET-1 is one hour ahead of UTC. M3.5.0 is the last
// Sunday of March, and a change without "/hour" happens at 2:00 local time.
constexpr const char* kBerlin = "CET-1CEST,M3.5.0,M10.5.0/3";
constexpr const char* kAuckland = "NZST-12NZDT,M9.5.0,M4.1.0/3";

// One of the last two has summer time whenever this runs.
TEST_F(Dates, AgreeOnTheZone) {
  for (const char* zone : {"UTC0", "EAST-13", "WEST5", "<+0545>-5:45", "<-0330>3:30", "<-0930>9:30",
                           kBerlin, kAuckland}) {
    SCOPED_TRACE(zone);
    SetZone(zone);
    const int told = std::stoi(test::RunCommand("date +%z").output);  // -330 is 3:30 h
    // Division and remainder both keep the sign, so -330 gives -3 * 60 - 30 = -210 minutes, and
    // 545 gives 345.
    const int offset = told / 100 * 60 + told % 100;

    // Today's clock counts, in whatever season the file was written.
    for (const Moment& moment : kMoments) {
      guest.Kernel("FileTimeToLocalFileTime", guest.Put(moment.file_time), buffer);
      EXPECT_EQ(static_cast<int64_t>(Rd64(buffer) - moment.file_time),
                offset * 60 * int64_t{kFileTimeSecond});
    }

    const uint32_t info = guest.Alloc(172), now = guest.Alloc(16);
    const uint32_t season = guest.Kernel("GetTimeZoneInformation", info);
    // The biases for standard and summer time lie at 84 and 168 in TIME_ZONE_INFORMATION. The call
    // returns 1 or 2 for the season in force and 0 for a zone without summer time. A bias is what
    // must be added to local time to get UTC, hence the opposite sign of offset; the unsigned sum
    // wraps to the right negative number.
    const uint32_t season_bias = season == 0 ? 0 : Rd32(info + (season == 1 ? 84 : 168));
    EXPECT_EQ(static_cast<int>(Rd32(info) + season_bias), -offset);

    const auto time_of = [&](const char* clock) {
      guest.Kernel(clock, now);
      guest.Kernel("SystemTimeToFileTime", now, buffer);
      return static_cast<int64_t>(Rd64(buffer) / kFileTimeSecond);
    };
    const int64_t utc = time_of("GetSystemTime");
    // The two clocks are read one after the other, so a few seconds between them are allowed.
    EXPECT_NEAR(time_of("GetLocalTime"), utc + offset * 60, 5);
  }
}

TEST_F(Dates, KnowWhenSummerTimeBegins) {
  struct Change {
    int month, weekday, week, hour;  // counted as in a SYSTEMTIME
  };
  struct Case {
    const char* zone;
    int standard, daylight;  // minutes
    Change summer, winter;
  };
  // The third zone shifts by only half an hour. The last one's rule calls the summer's time
  // standard and has a "daylight" time that is an hour behind in winter; the expected result still
  // has the smaller offset as standard, with summer beginning in March.
  const Case cases[] = {
      {kBerlin, 60, 120, {3, 0, 5, 2}, {10, 0, 5, 3}},
      {"EST5EDT,M3.2.0,M11.1.0", -300, -240, {3, 0, 2, 2}, {11, 0, 1, 2}},
      {"<+1030>-10:30<+11>-11,M10.1.0,M4.1.0", 630, 660, {10, 0, 1, 2}, {4, 0, 1, 2}},
      {"IST-1GMT0,M10.5.0,M3.5.0/1", 0, 60, {3, 0, 5, 1}, {10, 0, 5, 2}},
  };
  constexpr std::time_t kJanuary2026 = 1768000000, kJuly2026 = 1784000000;
  for (const Case& test : cases) {
    SCOPED_TRACE(test.zone);
    SetZone(test.zone);
    const TimeZone january = TimeZoneAt(kJanuary2026), july = TimeZoneAt(kJuly2026);
    // In the south summer time begins later in the year than it ends, so January falls within it.
    const bool northern = test.summer.month < test.winter.month;
    EXPECT_EQ(january.is_daylight, !northern);
    EXPECT_EQ(july.is_daylight, northern);
    EXPECT_EQ(july.standard.offset, test.standard * 60);
    EXPECT_EQ(july.daylight.offset, test.daylight * 60);
    for (const auto& [change, begin] : {std::pair{test.summer, july.daylight.begin},
                                        std::pair{test.winter, july.standard.begin}}) {
      EXPECT_EQ(begin.tm_mon + 1, change.month);
      EXPECT_EQ(begin.tm_wday, change.weekday);
      // Here tm_mday holds the week of the month, where 5 means the last, and not a day.
      EXPECT_EQ(begin.tm_mday, change.week);
      EXPECT_EQ(begin.tm_hour, change.hour);
      EXPECT_EQ(begin.tm_min, 0);
    }
  }
}

TEST_F(Dates, TellTheTimeOfNowByTheLocalClock) {
  SetZone("EAST-13");
  const auto minute_of = [&](uint32_t system_time) {
    guest.Kernel("GetTimeFormatA", 0, 2, system_time, 0, buffer, 100);
    return GStr(buffer);
  };
  const uint32_t before = guest.Alloc(16), after = guest.Alloc(16);
  guest.Kernel("GetLocalTime", before);
  // A null time stands for the present. The minute may turn during the call, so the text may match
  // the clock read before it or the one read after.
  const std::string now = minute_of(0);
  guest.Kernel("GetLocalTime", after);
  EXPECT_TRUE(now == minute_of(before) || now == minute_of(after)) << now;
}

TEST_F(Dates, CompareAsUnsignedNumbers) {
  const uint32_t early = guest.Put(uint64_t{1});
  // With its top bit set this would be negative, and so the earlier one, if it were compared as
  // signed.
  const uint32_t late = guest.Put(uint64_t{1} << 63);
  EXPECT_EQ(guest.Kernel("CompareFileTime", late, early), 1u);
  EXPECT_EQ(guest.Kernel("CompareFileTime", early, late), 0xFFFFFFFF);
  EXPECT_EQ(guest.Kernel("CompareFileTime", late, late), 0u);
}

}  // namespace
}  // namespace recomp
