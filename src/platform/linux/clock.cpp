/*
 * Tells the time and waits by one monotonic clock in nanoseconds, so a deadline is a value of
 * MonotonicNs plus a span.
 */
#include "platform/clock.h"

#include <cerrno>
#include <ctime>

namespace recomp::platform {
namespace {

constexpr uint64_t kSecond = 1'000'000'000;

}  // namespace

uint64_t MonotonicNs() {
  timespec now{};
  ::clock_gettime(CLOCK_MONOTONIC, &now);
  return static_cast<uint64_t>(now.tv_sec) * kSecond + static_cast<uint64_t>(now.tv_nsec);
}

void SleepUntilNs(uint64_t deadline) {
  const timespec until{static_cast<time_t>(deadline / kSecond),
                       static_cast<long>(deadline % kSecond)};
  // The deadline is absolute, so a wait that a signal interrupts starts again without growing
  // longer.
  while (::clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &until, nullptr) == EINTR) {
  }
}

}  // namespace recomp::platform
