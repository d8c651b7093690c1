// The guest's clocks. The interval clocks count from the program's start, so that message times,
// timers and GetTickCount agree.
#pragma once

#include <cstdint>

namespace recomp {

uint64_t Milliseconds();  // never wraps: compare deadlines with this one
uint32_t TickCount();     // the same as the guest sees it
uint64_t PerfCounter();   // in units of 100 ns

}  // namespace recomp
