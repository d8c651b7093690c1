// Slim reader/writer locks and condition variables. The guest keeps one word for each, which is
// only a name here: the state lies on the host, found by the word's address.
#include <chrono>
#include <condition_variable>
#include <deque>
#include <map>

#include "hle/kernel32/sync.h"
#include "hle/win32_errors.h"
#include "runtime/imports/hle.h"
#include "runtime/process/process.h"

namespace recomp::hle {
namespace {

struct SrwLock {
  std::mutex m;
  std::condition_variable cv;
  int readers = 0;
  bool writer = false;
};

struct Sleeper {
  std::condition_variable cv;
  bool woken = false;
};

// A wake belongs to a thread that sleeps when it is given: one that goes to sleep afterwards must
// not take it, or the two would sleep for ever.
struct CondVar {
  // Wakes who sleeps longest; false when nobody sleeps. Under the lock.
  bool WakeOne() {
    if (asleep.empty()) return false;
    asleep.front()->woken = true;
    asleep.front()->cv.notify_one();
    asleep.pop_front();
    return true;
  }

  std::mutex m;
  std::deque<Sleeper*> asleep;
};

template <class State>
class States {
 public:
  // Made at the first use of an address.
  std::shared_ptr<State> At(gaddr address) {
    const std::lock_guard lock(mu_);
    std::shared_ptr<State>& state = states_[address];
    if (!state) state = std::make_shared<State>();
    return state;
  }

  // The address begins a new life: what an earlier object there left behind must not hold it.
  void Init(gaddr address) {
    WritePointer(address, 0);
    const std::lock_guard lock(mu_);
    states_.erase(address);
  }

 private:
  std::mutex mu_;
  std::map<gaddr, std::shared_ptr<State>> states_;
};

States<SrwLock> g_srw_locks;
States<CondVar> g_cond_vars;

uint64_t hle_InitializeSRWLock(Ctx& c) {
  g_srw_locks.Init(Arg(c, 0));
  return 0;
}
const Registrar r_InitializeSRWLock("kernel32.dll", "InitializeSRWLock", 1, hle_InitializeSRWLock,
                                    kAlso64);

uint64_t hle_AcquireSRWLockExclusive(Ctx& c) {
  const GuestSyncPoint sync;
  const auto srw = g_srw_locks.At(Arg(c, 0));
  std::unique_lock lock(srw->m);
  srw->cv.wait(lock, [&] { return !srw->writer && srw->readers == 0; });
  srw->writer = true;
  return 0;
}
const Registrar r_AcquireSRWLockExclusive("kernel32.dll", "AcquireSRWLockExclusive", 1,
                                          hle_AcquireSRWLockExclusive, kAlso64);

uint64_t hle_TryAcquireSRWLockExclusive(Ctx& c) {
  const GuestSyncPoint sync;
  const auto srw = g_srw_locks.At(Arg(c, 0));
  const std::lock_guard lock(srw->m);
  if (srw->writer || srw->readers > 0) return 0;
  srw->writer = true;
  return 1;
}
const Registrar r_TryAcquireSRWLockExclusive("kernel32.dll", "TryAcquireSRWLockExclusive", 1,
                                             hle_TryAcquireSRWLockExclusive, kAlso64);

uint64_t hle_AcquireSRWLockShared(Ctx& c) {
  const GuestSyncPoint sync;
  const auto srw = g_srw_locks.At(Arg(c, 0));
  std::unique_lock lock(srw->m);
  srw->cv.wait(lock, [&] { return !srw->writer; });
  ++srw->readers;
  return 0;
}
const Registrar r_AcquireSRWLockShared("kernel32.dll", "AcquireSRWLockShared", 1,
                                       hle_AcquireSRWLockShared, kAlso64);

uint64_t hle_ReleaseSRWLockExclusive(Ctx& c) {
  const GuestSyncPoint sync;
  const auto srw = g_srw_locks.At(Arg(c, 0));
  {
    const std::lock_guard lock(srw->m);
    srw->writer = false;
  }
  srw->cv.notify_all();
  return 0;
}
const Registrar r_ReleaseSRWLockExclusive("kernel32.dll", "ReleaseSRWLockExclusive", 1,
                                          hle_ReleaseSRWLockExclusive, kAlso64);

uint64_t hle_ReleaseSRWLockShared(Ctx& c) {
  const GuestSyncPoint sync;
  const auto srw = g_srw_locks.At(Arg(c, 0));
  {
    const std::lock_guard lock(srw->m);
    if (srw->readers == 0 || --srw->readers > 0) return 0;
  }
  srw->cv.notify_all();
  return 0;
}
const Registrar r_ReleaseSRWLockShared("kernel32.dll", "ReleaseSRWLockShared", 1,
                                       hle_ReleaseSRWLockShared, kAlso64);

uint64_t hle_InitializeConditionVariable(Ctx& c) {
  g_cond_vars.Init(Arg(c, 0));
  return 0;
}
const Registrar r_InitializeConditionVariable("kernel32.dll", "InitializeConditionVariable", 1,
                                              hle_InitializeConditionVariable, kAlso64);

// True when a wake let the caller through.
bool SleepOn(CondVar& variable, gaddr cs, uint32_t timeout_ms) {
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::milliseconds(timeout_ms);
  Sleeper sleeper;
  const auto woken = [&sleeper] { return sleeper.woken; };
  std::unique_lock lock(variable.m);
  variable.asleep.push_back(&sleeper);
  // Left under the lock, so that no wake between leaving and sleeping is missed.
  LeaveCs(cs);
  if (timeout_ms == kInfinite) {
    sleeper.cv.wait(lock, woken);
  } else if (!sleeper.cv.wait_until(lock, deadline, woken)) {
    std::erase(variable.asleep, &sleeper);
  }
  return sleeper.woken;
}

uint64_t hle_SleepConditionVariableCS(Ctx& c) {
  const GuestSyncPoint sync;
  const auto variable = g_cond_vars.At(Arg(c, 0));
  const gaddr cs = Arg(c, 1);
  const uint32_t timeout_ms = Arg32(c, 2);
  const bool woken = SleepOn(*variable, cs, timeout_ms);
  EnterCs(cs);
  return woken ? 1 : Fail(kErrorTimeout);
}
const Registrar r_SleepConditionVariableCS("kernel32.dll", "SleepConditionVariableCS", 3,
                                           hle_SleepConditionVariableCS, kAlso64);

uint64_t hle_WakeConditionVariable(Ctx& c) {
  const GuestSyncPoint sync;
  const auto variable = g_cond_vars.At(Arg(c, 0));
  const std::lock_guard lock(variable->m);
  variable->WakeOne();
  return 0;
}
const Registrar r_WakeConditionVariable("kernel32.dll", "WakeConditionVariable", 1,
                                        hle_WakeConditionVariable, kAlso64);

uint64_t hle_WakeAllConditionVariable(Ctx& c) {
  const GuestSyncPoint sync;
  const auto variable = g_cond_vars.At(Arg(c, 0));
  const std::lock_guard lock(variable->m);
  while (variable->WakeOne()) {
  }
  return 0;
}
const Registrar r_WakeAllConditionVariable("kernel32.dll", "WakeAllConditionVariable", 1,
                                           hle_WakeAllConditionVariable, kAlso64);

}  // namespace
}  // namespace recomp::hle
