// What the runtime tells the guest's kernel objects about threads, and the clock they share.
#pragma once

#include <atomic>
#include <cstdint>

namespace recomp {

// Records the exit code of a guest thread and wakes its waiters.
void OnGuestThreadFinished(uint32_t tid, uint32_t exit_code);

// Milliseconds since the program started.
uint32_t TickCount();

// For the length of a scope in which guest threads hand data to each other: a full fence at both
// ends.
class GuestSyncPoint {
 public:
  GuestSyncPoint() { std::atomic_thread_fence(std::memory_order_seq_cst); }
  ~GuestSyncPoint() { std::atomic_thread_fence(std::memory_order_seq_cst); }
  GuestSyncPoint(const GuestSyncPoint&) = delete;
  GuestSyncPoint& operator=(const GuestSyncPoint&) = delete;
};

}  // namespace recomp
