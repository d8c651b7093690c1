#include "platform/file_dates.h"

#include <sys/stat.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "platform/linux/last_error.h"

namespace recomp::platform {
namespace {

using std::chrono::nanoseconds;
using std::chrono::seconds;
using SteadyClock = std::chrono::steady_clock;

// Dates that are two seconds apart still count as equal, and some drives round them to as many.
constexpr nanoseconds kClearlyLater = seconds(5);
// Dates by the clock are left alone, also where a slow disk took a while to finish the file.
constexpr nanoseconds kTolerance = std::chrono::milliseconds(500);

// The dates that DateAfter gave within the last moments.
std::mutex g_given_mu;
std::map<FileDate, SteadyClock::time_point> g_given;

void NoteGiven(FileDate date) {
  const auto now = SteadyClock::now();
  const std::lock_guard lock(g_given_mu);
  std::erase_if(g_given, [now](const auto& given) { return now - given.second > kClearlyLater; });
  g_given[date] = now;
}

nanoseconds SinceGiven(FileDate date) {
  const std::lock_guard lock(g_given_mu);
  const auto given = g_given.find(date);
  return given == g_given.end() ? kClearlyLater : SteadyClock::now() - given->second;
}

FileDate DateOf(const timespec& time) {
  return FileDate(seconds(time.tv_sec) + nanoseconds(time.tv_nsec));
}

FileDates DatesOf(const struct stat& host) {
  return {DateOf(host.st_mtim), DateOf(host.st_ctim)};
}

}  // namespace

FileDate DateNow() {
  return std::chrono::system_clock::now();
}

std::error_code SetDate(int fd, FileDate date) {
  const auto second = std::chrono::floor<seconds>(date);
  const timespec time{second.time_since_epoch().count(), (date - second).count()};
  // Many drives ignore a call that sets only one of the two, and report success.
  const timespec accessed_and_modified[] = {time, time};
  return ::futimens(fd, accessed_and_modified) != 0 ? LastError() : std::error_code();
}

FileDates DatesOf(int fd) {
  struct stat host {};
  ::fstat(fd, &host);
  return DatesOf(host);
}

FileDates DatesOf(const std::string& path) {
  struct stat host {};
  ::stat(path.c_str(), &host);
  return DatesOf(host);
}

FileDate FileDates::ClockServesFrom() const {
  return modified > changed ? modified + kClearlyLater : changed;
}

bool DateAfter(int fd, const FileDates& replaced) {
  // By as much as the old state has stood: what is written over and over must not run away from the
  // clock, and no other machine has seen what stood for a moment.
  const bool dated_by_clock = replaced.modified <= replaced.changed;
  nanoseconds stood = DateNow() - replaced.changed;
  if (!dated_by_clock || stood < nanoseconds(0)) stood = SinceGiven(replaced.modified);
  const FileDate earliest = replaced.modified + std::min(stood, kClearlyLater);
  if (DatesOf(fd).modified + kTolerance >= earliest) return false;
  SetDate(fd, earliest);
  NoteGiven(earliest);
  return true;
}

}  // namespace recomp::platform
