// A gamepad for a program on a machine that has none. The test writes a PadState into the file that
// the variable names, and the library of this folder, preloaded into the program, tells it to SDL.
#pragma once

#include <array>
#include <cstdint>

namespace recomp::test {

inline constexpr char kPadFileVariable[] = "KESTRUNE_PAD_FILE";

struct PadState {
  bool plugged_in = false;
  uint16_t buttons = 0;           // a bit for each, in SDL's order
  std::array<int16_t, 6> axes{};  // two sticks, two triggers
};

}  // namespace recomp::test
