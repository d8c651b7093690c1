// What other libraries may ask of the Miles interface.
#pragma once

namespace recomp::hle {

// Takes the audio lock.
bool MilesDriverOpen();

}  // namespace recomp::hle
