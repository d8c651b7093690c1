// There is no joystick and no MIDI input.
#include "runtime/imports/hle.h"

namespace recomp::hle {
namespace {

constexpr uint32_t kBadDeviceId = 2;
constexpr uint32_t kInvalidDeviceHandle = 5;
constexpr uint32_t kNoDriver = 6;

uint64_t hle_NoDevices(Ctx&) {
  return 0;
}
const Registrar r_joyGetNumDevs("winmm.dll", "joyGetNumDevs", 0, hle_NoDevices);
const Registrar r_midiInGetNumDevs("winmm.dll", "midiInGetNumDevs", 0, hle_NoDevices);

uint64_t hle_NoJoystick(Ctx&) {
  return kNoDriver;
}
const Registrar r_joyGetDevCapsA("winmm.dll", "joyGetDevCapsA", 3, hle_NoJoystick);
const Registrar r_joyGetPosEx("winmm.dll", "joyGetPosEx", 2, hle_NoJoystick);

uint64_t hle_NoMidiDevice(Ctx&) {
  return kBadDeviceId;
}
const Registrar r_midiInGetDevCapsA("winmm.dll", "midiInGetDevCapsA", 3, hle_NoMidiDevice);
const Registrar r_midiInOpen("winmm.dll", "midiInOpen", 5, hle_NoMidiDevice);

uint64_t hle_NoMidiHandle(Ctx&) {
  return kInvalidDeviceHandle;
}
const Registrar r_midiInStart("winmm.dll", "midiInStart", 1, hle_NoMidiHandle);
const Registrar r_midiInStop("winmm.dll", "midiInStop", 1, hle_NoMidiHandle);
const Registrar r_midiInClose("winmm.dll", "midiInClose", 1, hle_NoMidiHandle);

}  // namespace
}  // namespace recomp::hle
