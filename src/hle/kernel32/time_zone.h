// The host's time zone, as Windows describes one.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>

namespace recomp {

struct TimeZone {
  struct Season {
    int32_t offset = 0;  // seconds east of Greenwich
    std::string name;
    // When it begins each year, by the clock that holds until then. The day of the month is a
    // number of weeks: the first such weekday up to the fifth, which means the last. No month
    // (-1) when the clock never changes.
    std::tm begin{.tm_mon = -1};
  };

  Season standard;
  Season daylight;  // the same without summer time
  bool changes = false;
  bool is_daylight = false;  // at the moment that was asked for
};

// The zone by the rules of the year in which the moment lies.
TimeZone TimeZoneAt(std::time_t now);

// What the local clock is ahead of UTC today, in seconds.
int64_t LocalOffset();

}  // namespace recomp
