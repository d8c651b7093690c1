#include "platform/file_dates.h"

#include <sys/stat.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "base/find_in.h"
#include "platform/linux/last_error.h"

namespace recomp::platform {
namespace {

using std::chrono::nanoseconds;
using std::chrono::seconds;

// Dates that are two seconds apart still count as equal, and some drives round them to as many.
constexpr nanoseconds kClearlyLater = seconds(5);
// Dates by the clock are left alone, also where a slow disk took a while to finish the file, or a
// server's clock gave them.
constexpr nanoseconds kTolerance = std::chrono::milliseconds(500);

// By how much DateFrom has dated a file ahead of the clock, and the date that the drive has kept:
// it tells whether that still is the file with this serial number.
struct Lead {
  FileDate kept;
  nanoseconds lead;
};
std::mutex g_leads_mu;
std::map<uint64_t, Lead> g_leads;

FileDate DateOf(const timespec& time) {
  return FileDate(seconds(time.tv_sec) + nanoseconds(time.tv_nsec));
}

FileDates DatesOf(const struct stat& host) {
  return {DateOf(host.st_mtim), DateOf(host.st_ctim), host.st_ino};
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

FileDate EarliestAfter(const FileDates& replaced) {
  // Later by as much as the old state has stood: what is written over and over must not run away
  // from the clock, and no other machine has seen what stood for a moment.
  const FileDate now = DateNow();
  if (replaced.modified <= replaced.changed && replaced.changed <= now + kTolerance) {
    return replaced.modified + std::min(now - replaced.changed, kClearlyLater);
  }
  // A date ahead of the clock does not tell how long, unless it was given here: then what replaces
  // the file has the same lead.
  FileDate earliest = replaced.modified + kClearlyLater;
  const std::lock_guard lock(g_leads_mu);
  const Lead* const given = FindIn(g_leads, replaced.serial);
  if (given && given->kept == replaced.modified && now + given->lead >= replaced.modified) {
    earliest = std::min(earliest, now + given->lead);
  }
  return earliest;
}

bool DateFrom(int fd, FileDate earliest) {
  const FileDates dates = DatesOf(fd);
  if (dates.modified + kTolerance >= earliest) return false;
  SetDate(fd, earliest);
  const std::lock_guard lock(g_leads_mu);
  g_leads[dates.serial] = {DatesOf(fd).modified, earliest - DateNow()};
  return true;
}

}  // namespace recomp::platform
