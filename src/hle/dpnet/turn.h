// The game may call DirectPlay on any thread, and such calls take turns. Whoever has the turn uses
// the peer, the addresses and the transport. Nobody has it while the game's own code runs or
// something is waited for, so whatever may have changed by then is looked at again.
#pragma once

#include <cstdint>
#include <mutex>

#include "base/scope_exit.h"
#include "runtime/imports/hle.h"

namespace recomp::hle::dpnet {

inline constinit std::mutex g_turn;

struct Turn : std::lock_guard<std::mutex> {
  Turn() : lock_guard(g_turn) {}
};

// Gives the turn up for the length of the work, also when a guest jump ends that.
template <class Work>
auto OutOfTurn(const Work& work) {
  g_turn.unlock();
  const ScopeExit take_it_again([] { g_turn.lock(); });
  return work();
}

template <Fn method>
uint64_t InTurn(Ctx& c) {
  const Turn turn;
  return method(c);
}

}  // namespace recomp::hle::dpnet
