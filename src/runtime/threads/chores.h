// What the host has to do on one thread while the guest keeps that busy.
#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>

namespace recomp {

// Called before each handler, and every few milliseconds while a thread waits in one. Tells whether
// they are the calling thread's.
using Chores = bool (*)();
inline constinit std::atomic<Chores> g_chores = nullptr;  // null without any

inline bool DoChores() {
  const Chores chores = g_chores.load(std::memory_order_relaxed);
  return chores && chores();
}

inline constexpr std::chrono::milliseconds kChoreInterval(10);

// Sleeps until `ended` or the deadline, with chores meanwhile. False when the deadline came first.
inline constexpr auto kNoDeadline = std::chrono::steady_clock::time_point::max();
template <class Ended>
bool Await(std::condition_variable& wake, std::unique_lock<std::mutex>& lock,
           std::chrono::steady_clock::time_point deadline, Ended ended) {
  for (;;) {
    lock.unlock();
    const bool chores = DoChores();
    lock.lock();
    if (!chores && deadline == kNoDeadline) return wake.wait(lock, ended), true;
    const auto next = std::chrono::steady_clock::now() + kChoreInterval;
    const auto until = chores ? std::min(deadline, next) : deadline;
    if (wake.wait_until(lock, until, ended)) return true;
    if (until == deadline) return false;
  }
}

}  // namespace recomp
