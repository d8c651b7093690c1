/*
 * Answers the guest's questions about time from the host's clocks, and puts guest threads to
 * sleep. Tick counts and the performance counter both measure the time since one steady starting
 * point, only in different units, so they agree with each other and are not disturbed when the
 * host's date is set. Dates come from the system clock instead, as a file time or broken down in
 * UTC or local time. Each handler takes its arguments from the guest context, writes its results
 * to guest memory and is bound to its DLL name by the Registrar beside it.
 */
#include "hle/kernel32/clocks.h"

#include <chrono>
#include <ctime>
#include <thread>

#include "hle/kernel32/dates.h"
#include "hle/kernel32/sync.h"
#include "hle/kernel32/time_zone.h"
#include "runtime/imports/hle.h"
#include "runtime/threads/chores.h"

namespace recomp {
namespace {

using std::chrono::steady_clock;
using Ticks100Ns = std::chrono::duration<int64_t, std::ratio<1, 10'000'000>>;

// Set once while statics are initialised and constant from then on, so it needs no lock.
const steady_clock::time_point g_start = steady_clock::now();

// The cast cuts off the fraction: 1.9 ms since the start count as 1 in milliseconds and as 19000
// in Ticks100Ns.
template <class Duration>
uint64_t SinceStart() {
  return static_cast<uint64_t>(
      std::chrono::duration_cast<Duration>(steady_clock::now() - g_start).count());
}

}  // namespace

uint64_t Milliseconds() {
  return SinceStart<std::chrono::milliseconds>();
}
// Keeps the low 32 bits, so it begins again at 0 after 2^32 ms, about 49.7 days. Unsigned 32-bit
// differences stay right across that point.
uint32_t TickCount() {
  return static_cast<uint32_t>(Milliseconds());
}
uint64_t PerfCounter() {
  return SinceStart<Ticks100Ns>();
}

namespace hle {
namespace {

// Has to match the ratio of Ticks100Ns, in which PerfCounter counts: the guest divides one by the
// other to get seconds.
constexpr uint64_t kPerfFrequency = 10'000'000;

constexpr uint32_t kTimerrNoCanDo = 97;

// TIME_ZONE_INFORMATION. Its biases are the minutes that bring a local time to UTC.
constexpr uint32_t kTimeZoneSize = 172;
constexpr uint32_t kTimeZoneStandard = 4;
constexpr uint32_t kTimeZoneDaylight = 88;
// Each of these two is a name, the date of the change and a bias beyond the common one.
constexpr uint32_t kSeasonDate = 64;
constexpr uint32_t kSeasonBias = 80;
constexpr size_t kLongestZoneName = 31;

uint64_t hle_GetTickCount(Ctx&) {
  return TickCount();
}
const Registrar r_GetTickCount("kernel32.dll", "GetTickCount", 0, hle_GetTickCount);
const Registrar r_timeGetTime("winmm.dll", "timeGetTime", 0, hle_GetTickCount);

uint64_t hle_QueryPerformanceFrequency(Ctx& c) {
  Wr64(Arg(c, 0), kPerfFrequency);
  return 1;
}
const Registrar r_QueryPerformanceFrequency("kernel32.dll", "QueryPerformanceFrequency", 1,
                                            hle_QueryPerformanceFrequency, kAlso64);

uint64_t hle_QueryPerformanceCounter(Ctx& c) {
  Wr64(Arg(c, 0), PerfCounter());
  return 1;
}
const Registrar r_QueryPerformanceCounter("kernel32.dll", "QueryPerformanceCounter", 1,
                                          hle_QueryPerformanceCounter, kAlso64);

// The clock has one resolution, whatever the guest asks for.
uint64_t hle_timePeriod(Ctx& c) {
  const uint32_t period = Arg32(c, 0);
  // A period of 0 is refused; any other one succeeds without changing anything.
  return period == 0 ? kTimerrNoCanDo : 0;
}
const Registrar r_timeBeginPeriod("winmm.dll", "timeBeginPeriod", 1, hle_timePeriod);
const Registrar r_timeEndPeriod("winmm.dll", "timeEndPeriod", 1, hle_timePeriod);

uint64_t hle_GetSystemTimeAsFileTime(Ctx& c) {
  const auto since_1970 =
      std::chrono::duration_cast<Ticks100Ns>(std::chrono::system_clock::now().time_since_epoch());
  // The system clock counts from 1970 and a file time from 1601, so the distance between the two
  // is added.
  Wr64(Arg(c, 0), kFileTimeOf1970 + static_cast<uint64_t>(since_1970.count()));
  return 0;
}
const Registrar r_GetSystemTimeAsFileTime("kernel32.dll", "GetSystemTimeAsFileTime", 1,
                                          hle_GetSystemTimeAsFileTime, kAlso64);

// The caller chooses UTC or local time by passing gmtime_r or localtime_r. One reading of the
// clock gives both parts, so they belong together: 1700000000123 ms become 1700000000 s and 123
// ms.
uint64_t WriteNow(gaddr address, std::tm* (*broken_down)(const std::time_t*, std::tm*)) {
  const auto now = std::chrono::duration_cast<std::chrono::milliseconds>(
                       std::chrono::system_clock::now().time_since_epoch())
                       .count();
  const std::time_t seconds = now / 1000;
  std::tm time{};
  broken_down(&seconds, &time);
  WriteSystemTime(address, time, static_cast<int>(now % 1000));
  return 0;
}

uint64_t hle_GetSystemTime(Ctx& c) {
  return WriteNow(Arg(c, 0), gmtime_r);
}
const Registrar r_GetSystemTime("kernel32.dll", "GetSystemTime", 1, hle_GetSystemTime);

uint64_t hle_GetLocalTime(Ctx& c) {
  return WriteNow(Arg(c, 0), localtime_r);
}
const Registrar r_GetLocalTime("kernel32.dll", "GetLocalTime", 1, hle_GetLocalTime);

void WriteSeason(gaddr address, const TimeZone::Season& season, int32_t common_offset) {
  // The name has the 64 bytes before the date, which is 32 UTF-16 units; 31 leave one for the
  // terminator.
  PutWStr(address, season.name.substr(0, kLongestZoneName));
  // Offsets are in seconds and biases in minutes with the opposite sign. With standard time at
  // 3600 and summer time at 7200, the summer bias is (3600 - 7200) / 60 = -60, and the standard
  // one is 0.
  Wr32(address + kSeasonBias, static_cast<uint32_t>((common_offset - season.offset) / 60));
  // A negative month marks a season without a date of change; its field keeps the zeros that the
  // caller has put there.
  if (season.begin.tm_mon < 0) return;
  // Changed in a copy: WriteSystemTime adds 1900 to the year, so -1900 arrives in the guest's
  // record as 0.
  std::tm begin = season.begin;
  begin.tm_year = -1900;  // every year
  WriteSystemTime(address + kSeasonDate, begin, 0);
}

uint64_t hle_GetTimeZoneInformation(Ctx& c) {
  enum : uint32_t { kNoSummerTime, kStandard, kDaylight };
  const gaddr info = Arg(c, 0);
  const TimeZone zone = TimeZoneAt(std::time(nullptr));
  // Cleared first, because WriteSeason may leave out the date and does not fill the names to their
  // end.
  std::memset(GPtr(info), 0, kTimeZoneSize);
  // An offset of -18000 s, five hours behind UTC, gives a bias of 300 minutes.
  Wr32(info, static_cast<uint32_t>(-zone.standard.offset / 60));
  WriteSeason(info + kTimeZoneStandard, zone.standard, zone.standard.offset);
  WriteSeason(info + kTimeZoneDaylight, zone.daylight, zone.standard.offset);
  return !zone.changes ? kNoSummerTime : zone.is_daylight ? kDaylight : kStandard;
}
const Registrar r_GetTimeZoneInformation("kernel32.dll", "GetTimeZoneInformation", 1,
                                         hle_GetTimeZoneInformation);

uint64_t hle_Sleep(Ctx& c) {
  // Stands before the early return, so that Sleep(0) is a sync point too.
  const GuestSyncPoint sync;
  const uint32_t milliseconds = Arg32(c, 0);
  if (milliseconds == 0) return 0;
  const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
  // Sleeps in short pieces to get chores done in between. A piece is begun only while more than
  // one interval is left, so the loop itself does not aim past the end; when DoChores returns
  // false, the whole rest is slept in one go below.
  while (DoChores() && end - std::chrono::steady_clock::now() > kChoreInterval) {
    std::this_thread::sleep_for(kChoreInterval);
  }
  std::this_thread::sleep_until(end);
  return 0;
}
const Registrar r_Sleep("kernel32.dll", "Sleep", 1, hle_Sleep);

}  // namespace
}  // namespace hle
}  // namespace recomp
