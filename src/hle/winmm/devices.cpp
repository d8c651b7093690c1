// There is no joystick and no MIDI input.
#include "hle/answer.h"
#include "runtime/imports/hle.h"

namespace recomp::hle {
namespace {

// These are winmm's own result codes, a numbering apart from the Win32 last-error values.
constexpr uint32_t kBadDeviceId = 2;
constexpr uint32_t kInvalidDeviceHandle = 5;
constexpr uint32_t kNoDriver = 6;

const Registrar r_joyGetNumDevs("winmm.dll", "joyGetNumDevs", 0, Answer<0>);
const Registrar r_midiInGetNumDevs("winmm.dll", "midiInGetNumDevs", 0, Answer<0>);

// A caller that skips the device count and asks at once still learns that there is no joystick,
// and nothing is written to its structure.
const Registrar r_joyGetDevCapsA("winmm.dll", "joyGetDevCapsA", 3, Answer<kNoDriver>);
const Registrar r_joyGetPosEx("winmm.dll", "joyGetPosEx", 2, Answer<kNoDriver>);

const Registrar r_midiInGetDevCapsA("winmm.dll", "midiInGetDevCapsA", 3, Answer<kBadDeviceId>);
const Registrar r_midiInOpen("winmm.dll", "midiInOpen", 5, Answer<kBadDeviceId>);

// Since midiInOpen fails for every device, no handle passed here can have come from it.
const Registrar r_midiInStart("winmm.dll", "midiInStart", 1, Answer<kInvalidDeviceHandle>);
const Registrar r_midiInStop("winmm.dll", "midiInStop", 1, Answer<kInvalidDeviceHandle>);
const Registrar r_midiInClose("winmm.dll", "midiInClose", 1, Answer<kInvalidDeviceHandle>);

}  // namespace
}  // namespace recomp::hle
