// The host's monotonic clock.
#pragma once

#include <cstdint>

namespace recomp::platform {

uint64_t MonotonicNs();

// Returns at or after the deadline, at once when it has passed.
void SleepUntilNs(uint64_t deadline);

}  // namespace recomp::platform
