// Multimedia timers. One service thread runs them all, one callback at a time.
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

#include "runtime/hle/hle.h"
#include "runtime/hle/kernel32/sync.h"
#include "runtime/thread.h"

namespace recomp::hle {
namespace {

using std::chrono::steady_clock;

constexpr uint32_t kTimePeriodic = 1;
constexpr uint32_t kTimeCallbackEventSet = 16;
constexpr uint32_t kTimeCallbackEventPulse = 32;
constexpr uint32_t kTimeKillSynchronous = 256;
constexpr uint32_t kTimerrNoError = 0;
constexpr uint32_t kTimerrNoSuchTimer = 11;
constexpr uint64_t kServiceStack = 0x100000;

struct Timer {
  // Also the first delay. It is never 0, because timeSetEvent refuses that, and TakeDue relies on
  // it when it divides.
  uint32_t period_ms;
  uint32_t proc;  // a guest function, or the handle of an event
  uint32_t user;
  uint32_t flags;
  steady_clock::time_point next;
};

std::mutex g_mu;  // guards all below; free while a callback runs
std::condition_variable g_cv;
std::map<uint32_t, Timer> g_timers;
// Ids start at 1 because 0 means failure to the guest and "none" in g_running. The value 1 also
// tells that the service thread has not been started.
uint32_t g_next_id = 1;
uint32_t g_running = 0;  // the timer whose callback runs now
// Lets timeKillEvent recognise a call made from inside a callback.
std::thread::id g_host_id;

// Runs without g_mu held, so a callback may itself set or kill timers.
void Fire(Ctx& service, uint32_t id, const Timer& timer) {
  if (timer.flags & (kTimeCallbackEventSet | kTimeCallbackEventPulse)) {
    SignalEventHandle(timer.proc, timer.flags & kTimeCallbackEventPulse);
  } else {
    CallGuest(service, timer.proc, {id, 0, timer.user, 0, 0});
  }
}

// The copy of a due timer; periods that were missed are dropped, not made up.
Timer TakeDue(std::map<uint32_t, Timer>::iterator due, steady_clock::time_point now) {
  const Timer timer = due->second;
  if (timer.flags & kTimePeriodic) {
    const std::chrono::milliseconds period(timer.period_ms);
    // Keeps to the original rhythm: with a period of 10 ms, due at 100 and served at 125, next
    // moves by (25 / 10 + 1) * 10 = 30 to 130.
    due->second.next += ((now - timer.next) / period + 1) * period;
  } else {
    g_timers.erase(due);
  }
  return timer;
}

void ServeTimers(Ctx& service) {
  std::unique_lock lock(g_mu);
  g_host_id = std::this_thread::get_id();
  while (true) {
    g_cv.wait(lock, [] { return !g_timers.empty(); });
    const auto due =
        std::ranges::min_element(g_timers, {}, [](const auto& entry) { return entry.second.next; });
    const auto now = steady_clock::now();
    if (due->second.next > now) {
      // The deadline is copied because the wait lets go of the lock, and the entry may be erased
      // meanwhile. Afterwards the search starts afresh, as an earlier timer may have arrived.
      g_cv.wait_until(lock, steady_clock::time_point(due->second.next));
      continue;
    }
    // Set under the same lock that takes the timer, so timeKillEvent finds a timer in the map,
    // running, or both.
    const uint32_t id = g_running = due->first;
    const Timer timer = TakeDue(due, now);
    lock.unlock();
    Fire(service, id, timer);
    lock.lock();
    g_running = 0;
    // Wakes a synchronous timeKillEvent that waits for this callback to end.
    g_cv.notify_all();
  }
}

uint64_t hle_timeSetEvent(Ctx& c) {
  const uint32_t delay_ms = Arg32(c, 0);
  const uint32_t proc = Arg32(c, 2);
  const uint32_t user = Arg32(c, 3);
  const uint32_t flags = Arg32(c, 4);
  if (delay_ms == 0 || proc == 0) return 0;

  const std::lock_guard lock(g_mu);
  // The new thread blocks on g_mu until this call has entered its timer and returned.
  if (g_next_id == 1) {
    Thread& service = CreateGuestThread(kServiceStack);
    StartServiceThread(service, [&service] { ServeTimers(service.ctx); });
  }
  const uint32_t id = g_next_id++;
  const auto next = steady_clock::now() + std::chrono::milliseconds(delay_ms);
  g_timers.emplace(id, Timer{delay_ms, proc, user, flags, next});
  g_cv.notify_all();
  return id;
}
const Registrar r_timeSetEvent("winmm.dll", "timeSetEvent", 5, hle_timeSetEvent);

uint64_t hle_timeKillEvent(Ctx& c) {
  const uint32_t id = Arg32(c, 0);
  std::unique_lock lock(g_mu);
  const auto timer = g_timers.find(id);
  // A one-shot timer has already left the map when its callback runs; killing it then still counts
  // as success.
  if (timer == g_timers.end()) return id == g_running && id ? kTimerrNoError : kTimerrNoSuchTimer;
  const bool synchronous = timer->second.flags & kTimeKillSynchronous;
  g_timers.erase(timer);
  // On the service thread the wait would never end, since the callback would be waiting for
  // itself.
  if (synchronous && std::this_thread::get_id() != g_host_id) {
    g_cv.wait(lock, [id] { return g_running != id; });
  }
  return kTimerrNoError;
}
const Registrar r_timeKillEvent("winmm.dll", "timeKillEvent", 1, hle_timeKillEvent);

}  // namespace
}  // namespace recomp::hle
