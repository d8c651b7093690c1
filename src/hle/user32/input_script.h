// A script of input for a run that nobody watches. Each line begins with its time in seconds:
//
//   1.0 pointer X Y            to this pixel of the game
//   1.5 move DX DY             by this distance
//   2.0 goto X Y               into the corner, and from there in steps
//   4.0 click [right [HOLD]]   any other word is the left button
//   5.0 key NAME [HOLD]        as SDL names it: Return, F1, A
//   # a comment
#pragma once

#include <SDL3/SDL_events.h>

#include <istream>
#include <vector>

namespace recomp::hle::user32 {

struct TestEvent {
  double t = 0;
  SDL_Event e{};  // without a window
};

// In the order of their times. Lines that make no sense are logged and left out.
std::vector<TestEvent> ReadInputScript(std::istream& script);

}  // namespace recomp::hle::user32
