// Work in the background, on a thread that nobody joins. The program may end at any moment of it,
// so a worker touches only what it owns (captured by value, or through a shared pointer) and what
// is Lasting.
#pragma once

#include <functional>
#include <string>

namespace qv {

// No exception of `work` ends the program: it is logged under `name`, and `failed` hears of it.
// When no thread can be had, `failed` runs at once on the caller's, so hold no lock that it takes.
void StartWorker(const std::string& name, std::function<void()> work,
                 std::function<void(const std::string& why)> failed = {});

// The one object of this type: made at the first call, never destroyed.
template <class State>
State& Lasting() {
  static State& state = *new State;
  return state;
}

}  // namespace qv
