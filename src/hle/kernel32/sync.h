// How guest threads wait for each other: kernel objects that can be waited for, and the critical
// sections that live in guest memory.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <span>
#include <string>

#include "hle/kernel32/objects.h"
#include "runtime/memory/guest.h"

namespace recomp {

// For the length of a scope in which guest threads hand data to each other: a full fence at both
// ends.
class GuestSyncPoint {
 public:
  GuestSyncPoint() { std::atomic_thread_fence(std::memory_order_seq_cst); }
  ~GuestSyncPoint() { std::atomic_thread_fence(std::memory_order_seq_cst); }
  GuestSyncPoint(const GuestSyncPoint&) = delete;
  GuestSyncPoint& operator=(const GuestSyncPoint&) = delete;
};

// Records the exit code of a guest thread and wakes its waiters.
void OnGuestThreadFinished(uint32_t tid, uint32_t exit_code);

}  // namespace recomp

namespace recomp::hle {

// One lock guards every field of every Waitable. Whoever changes an object so that a waiter may get
// through calls SignalChanged before letting go of the lock. That ends the waits that can end now:
// a thread has what it waited for before it wakes up, and what happens until then does not take it
// away again.
extern std::mutex g_wait_mu;
void SignalChanged();

struct Waitable : KObject {
  using KObject::KObject;

  // Would the object let this thread through now?
  virtual bool Signalled(uint32_t tid) const = 0;
  // Takes what let the thread through.
  virtual void Acquire(uint32_t) {}
};

inline constexpr uint32_t kWaitObject0 = 0;
inline constexpr uint32_t kWaitTimeout = 258;
inline constexpr uint32_t kWaitFailed = 0xFFFFFFFF;
inline constexpr uint32_t kInfinite = 0xFFFFFFFF;

// Waits for one or for all of the objects. Nothing is taken before the wait is satisfied as a
// whole; of several signalled objects the first counts. Gives its index, or kWaitTimeout.
uint32_t WaitObjects(std::span<const std::shared_ptr<Waitable>> objects, bool wait_all,
                     uint32_t timeout_ms);

// What a guest handle names, or none. The pseudo handle names the calling thread.
inline constexpr uint32_t kCurrentThreadHandle = 0xFFFFFFFE;
std::shared_ptr<Waitable> AsWaitable(uint32_t handle);

// Sets or pulses an event; false when the handle names none.
bool SignalEventHandle(uint32_t handle, bool pulse);

// The object of a running thread that the guest has created, or none. Only under the wait lock.
std::shared_ptr<Waitable> ThreadObjectOf(uint32_t tid);

// Waits for the end of the thread and gives its exit code; false when the handle names no thread.
bool JoinThread(uint32_t handle, uint32_t& exit_code);

// An object can be found by its name as long as the guest holds it. An empty name makes an unnamed
// object.
using MakeObject = std::function<std::shared_ptr<KObject>()>;
uint32_t CreateNamed(const std::string& name, const MakeObject& make);
uint32_t OpenNamed(gaddr name, KObject::Type type);

// Enter and leave a guest critical section for the calling guest thread.
void EnterCs(gaddr cs);
void LeaveCs(gaddr cs);

}  // namespace recomp::hle
