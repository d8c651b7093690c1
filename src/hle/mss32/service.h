// The one thread on which the library calls the game back: for timers, and at the end of samples
// and streams. It runs as long as the program, and idles while no driver is open.
#pragma once

namespace recomp::hle::miles {

void StartService();

}  // namespace recomp::hle::miles
