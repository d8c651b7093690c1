// What the program logs.
#pragma once

#include <gtest/gtest.h>

#include <string>

namespace recomp::test {

// All that goes to standard error while the action runs.
template <class Action>
std::string LogOf(Action action) {
  testing::internal::CaptureStderr();
  action();
  return testing::internal::GetCapturedStderr();
}

}  // namespace recomp::test
