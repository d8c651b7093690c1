/*
 * Finds the host's standard and summer seasons by probing localtime_r instead of reading zone
 * rules. TimeZoneAt walks through the year of the given moment day by day, ChangeWithin narrows a
 * day with a changed offset down to one second, and SeasonFrom turns that second into a yearly
 * weekday rule.
 */
#include "hle/kernel32/time_zone.h"

#include <optional>

namespace recomp {
namespace {

constexpr std::time_t kDay = 24 * 60 * 60;

std::tm LocalTime(std::time_t time) {
  std::tm local{};
  localtime_r(&time, &local);
  return local;
}

TimeZone::Season SeasonFrom(std::time_t change) {
  const std::tm after = LocalTime(change);
  // Broken down as UTC, since the clock of before no longer shows this second.
  const std::time_t old_clock = change + LocalTime(change - 1).tm_gmtoff;
  std::tm begin{};
  gmtime_r(&old_clock, &begin);
  const std::time_t week_later = old_clock + 7 * kDay;
  std::tm next{};
  gmtime_r(&week_later, &next);
  // A 10th gives (10 + 6) / 7 = 2, the second such weekday. When a week later falls into another
  // month it gives 5, the last.
  begin.tm_mday = next.tm_mon == begin.tm_mon ? (begin.tm_mday + 6) / 7 : 5;
  return {static_cast<int32_t>(after.tm_gmtoff), after.tm_zone, begin};
}

// The first second of the day behind `start` at which the clock has been changed.
std::time_t ChangeWithin(std::time_t start) {
  const long offset = LocalTime(start).tm_gmtoff;
  // The offset at `before` stays the old one and at `after` a different one, so `after` is the
  // change once they are adjacent.
  std::time_t before = start, after = start + kDay;
  while (after - before > 1) {
    const std::time_t middle = before + (after - before) / 2;
    (LocalTime(middle).tm_gmtoff == offset ? before : after) = middle;
  }
  return after;
}

}  // namespace

TimeZone TimeZoneAt(std::time_t now) {
  const std::tm local = LocalTime(now);
  std::tm new_year{.tm_mday = 1, .tm_year = local.tm_year};
  const std::time_t first = timegm(&new_year);
  std::optional<TimeZone::Season> standard, daylight;
  for (std::time_t day = first; day < first + 365 * kDay; day += kDay) {
    const long step = LocalTime(day + kDay).tm_gmtoff - LocalTime(day).tm_gmtoff;
    if (step > 0) daylight = SeasonFrom(ChangeWithin(day));
    if (step < 0) standard = SeasonFrom(ChangeWithin(day));
  }
  // Without both changes, or when neither offset is the current one, the zone counts as fixed.
  if (standard && daylight) {
    const bool is_daylight = local.tm_gmtoff == daylight->offset;
    if (is_daylight || local.tm_gmtoff == standard->offset) {
      return {*standard, *daylight, true, is_daylight};
    }
  }
  const TimeZone::Season always{static_cast<int32_t>(local.tm_gmtoff), local.tm_zone};
  return {always, always};
}

int64_t LocalOffset() {
  return LocalTime(std::time(nullptr)).tm_gmtoff;
}

}  // namespace recomp
