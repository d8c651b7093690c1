// Tests wait for what they expect, not for the clock: the machine may be busy.
#pragma once

#include <chrono>
#include <thread>

namespace recomp::test {

// False when the condition still does not hold after far longer than anything should take.
template <class Condition>
bool WaitUntil(Condition condition, std::chrono::seconds patience = std::chrono::seconds(60)) {
  const auto deadline = std::chrono::steady_clock::now() + patience;
  while (!condition()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  }
  return true;
}

}  // namespace recomp::test
