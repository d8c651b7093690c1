// Multimedia timers. One service thread runs them all, one callback at a time.
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

#include "hle/kernel32/sync.h"
#include "hle/service_call.h"
#include "runtime/imports/hle.h"
#include "runtime/threads/thread.h"

namespace recomp::hle {
namespace {

using std::chrono::steady_clock;

constexpr uint32_t kTimePeriodic = 1;
constexpr uint32_t kTimeCallbackEventSet = 16;
constexpr uint32_t kTimeCallbackEventPulse = 32;
constexpr uint32_t kTimeKillSynchronous = 256;
constexpr uint32_t kTimerrNoError = 0;
constexpr uint32_t kTimerrNoSuchTimer = 11;

struct Timer {
  uint32_t id = 0;
  uint32_t period_ms = 0;
  uint32_t proc = 0;  // a guest function, or the handle of an event
  uint32_t user = 0;
  uint32_t flags = 0;
  steady_clock::time_point next;
};

std::mutex g_mu;  // guards all below; free while a callback runs
std::condition_variable g_cv;
std::map<uint32_t, Timer> g_timers;
uint32_t g_next_id = 1;
Timer g_running;  // the one whose callback runs now; its id is 0 when none does
std::thread::id g_host_id;

void Fire(Ctx& c, const Timer& timer) {
  if (timer.flags & (kTimeCallbackEventSet | kTimeCallbackEventPulse)) {
    SignalEventHandle(timer.proc, timer.flags & kTimeCallbackEventPulse);
    return;
  }
  CallOnServiceThread(c, timer.proc, {timer.id, 0, timer.user, 0, 0});
}

// A timer that is due, as it was before. Periods that were missed are dropped, not made up.
Timer TakeDue(Timer& due, steady_clock::time_point now) {
  const Timer timer = due;
  if (timer.flags & kTimePeriodic) {
    const std::chrono::milliseconds period(timer.period_ms);
    due.next += ((now - timer.next) / period + 1) * period;
  } else {
    g_timers.erase(timer.id);
  }
  return timer;
}

void ServeTimers(Ctx& c) {
  std::unique_lock lock(g_mu);
  g_host_id = std::this_thread::get_id();
  while (true) {
    g_cv.wait(lock, [] { return !g_timers.empty(); });
    Timer& first = std::ranges::min_element(g_timers, {}, [](const auto& entry) {
                     return entry.second.next;
                   })->second;
    const auto now = steady_clock::now();
    if (first.next > now) {
      const auto next = first.next;  // the timer may be killed meanwhile
      g_cv.wait_until(lock, next);
      continue;
    }
    const Timer timer = g_running = TakeDue(first, now);
    lock.unlock();
    Fire(c, timer);
    lock.lock();
    g_running = {};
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
  if (g_next_id == 1) {
    Thread& service = CreateGuestThread(kServiceStack);
    StartServiceThread(service, [&service] { ServeTimers(service.ctx); });
  }
  const uint32_t id = g_next_id++;
  const auto next = steady_clock::now() + std::chrono::milliseconds(delay_ms);
  g_timers[id] = {id, delay_ms, proc, user, flags, next};
  g_cv.notify_all();
  return id;
}
const Registrar r_timeSetEvent("winmm.dll", "timeSetEvent", 5, hle_timeSetEvent);

// Once a synchronous timer is killed, none of its callbacks runs any more, unless one is the
// caller.
uint64_t hle_timeKillEvent(Ctx& c) {
  const uint32_t id = Arg32(c, 0);
  std::unique_lock lock(g_mu);
  // A one-shot timer has left the table when its callback runs.
  const auto waiting = g_timers.find(id);
  if (waiting == g_timers.end() && (id == 0 || id != g_running.id)) return kTimerrNoSuchTimer;
  const Timer& timer = waiting == g_timers.end() ? g_running : waiting->second;
  const bool synchronous = timer.flags & kTimeKillSynchronous;
  g_timers.erase(id);
  if (synchronous && std::this_thread::get_id() != g_host_id) {
    g_cv.wait(lock, [id] { return g_running.id != id; });
  }
  return kTimerrNoError;
}
const Registrar r_timeKillEvent("winmm.dll", "timeKillEvent", 1, hle_timeKillEvent);

}  // namespace
}  // namespace recomp::hle
