// The other machines of a session: a function of other_side.py, which checks every byte that it
// gets.
#pragma once

#include <string>

#include "child.h"
#include "wait_until.h"

namespace recomp::test {

class OtherSide : public Child {
 public:
  explicit OtherSide(const std::string& role) : Child(OTHER_SIDE " " + role) {}

  // Polls until the role is played out; true when it has found everything as it should be.
  template <class Poll>
  bool Succeeds(Poll poll) {
    return WaitUntil([&] { return poll(), !Running(); }) && Wait() == 0;
  }
};

}  // namespace recomp::test
