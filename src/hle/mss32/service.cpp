// The service thread, and the calls for its timers.
#include "hle/mss32/service.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>
#include <vector>

#include "base/find_in.h"
#include "hle/mss32/calls.h"
#include "hle/service_call.h"

namespace recomp::hle::miles {
namespace {

using std::chrono::steady_clock;

// The pause between rounds, which also bounds the timers: one with a period of 1 ms still fires at
// most once in each round, so no more than 250 times a second.
constexpr std::chrono::milliseconds kRound{4};

// A callback that is due.
struct Event {
  enum class Kind { kTimer, kSample, kStream } kind;
  uint32_t handle;
  uint32_t cb;
  // For a timer this is the game's user value, for a sample or stream its own handle.
  uint32_t arg;
  // Stays 0 for timers, whose check does not look at it.
  uint32_t seq = 0;
};

// A timer fires once in a round at most, and does not make up for being late.
void CollectTimers(State& s, std::vector<Event>& events) {
  const auto now = steady_clock::now();
  for (auto& [handle, timer] : s.timers) {
    if (!timer.running || !timer.cb || timer.period.count() == 0 || timer.next > now) continue;
    events.push_back({Event::Kind::kTimer, handle, timer.cb, timer.user});
    // Counting from the due time keeps the rhythm: with a period of 10 ms, a timer due at 100 and
    // seen at 103 is next due at 110. Seen at 150, it is next due at 150, not 110, so the missed
    // firings shrink to one.
    timer.next = std::max(timer.next + timer.period, now);
  }
}

template <class Sounds>
void CollectEnds(Sounds& sounds, Event::Kind kind, std::vector<Event>& events) {
  for (auto& [handle, sound] : sounds) {
    // The exchange must come first: it clears the mark even when there is no callback, so a
    // callback registered later is not called for an old end.
    if (std::exchange(sound.v.eos, false) && sound.callback) {
      events.push_back({kind, handle, sound.callback, handle, sound.seq});
    }
  }
}

void Collect(State& s, std::vector<Event>& events) {
  // Emptied before the driver is checked, or the events of the last round would run again once the
  // driver is closed.
  events.clear();
  if (!s.driver) return;
  CollectTimers(s, events);
  CollectEnds(s.samples, Event::Kind::kSample, events);
  CollectEnds(s.streams, Event::Kind::kStream, events);
}

// Since it was collected, an earlier callback or another thread may have done anything.
bool StillHolds(const State& s, const Event& event) {
  // Timer handles come from a counter and are not handed out again at once, so being present is
  // enough.
  if (event.kind == Event::Kind::kTimer) return s.timers.contains(event.handle);
  if (event.kind == Event::Kind::kSample) {
    const auto sample = s.samples.find(event.handle);
    // The number rules out a restart or another sample under the same handle; done() also drops
    // the event if the sample is no longer at its end.
    return sample != s.samples.end() && sample->second.seq == event.seq && sample->second.done();
  }
  const auto stream = s.streams.find(event.handle);
  return stream != s.streams.end() && stream->second.seq == event.seq;
}

[[noreturn]] void ServiceLoop(Ctx& c) {
  std::vector<Event> events;
  while (true) {
    std::this_thread::sleep_for(kRound);
    Collect(*LockedState(), events);
    for (const Event& event : events) {
      // The lock lasts for this statement only. The callback runs without it, so that other
      // threads are not held up by the game's code, and each event is checked just before its own
      // call.
      const bool holds = StillHolds(*LockedState(), event);
      if (holds) CallOnServiceThread(c, event.cb, {event.arg});
    }
  }
}

// Timers. They need no driver to be made, only to fire; to stop one is to release it.

uint64_t hle_AIL_register_timer(Ctx& c) {
  const uint32_t callback = Arg32(c, 0);
  const LockedState s;
  s->timers[s->next_timer].cb = callback;
  return s->next_timer++;
}
const Export r_AIL_register_timer("_AIL_register_timer@4", hle_AIL_register_timer);

uint64_t hle_AIL_set_timer_user(Ctx& c) {
  const uint32_t user = Arg32(c, 1);
  const LockedState s;
  Timer* timer = FindIn(s->timers, Arg32(c, 0));
  // An event that is already collected still carries the old value.
  return timer ? std::exchange(timer->user, user) : 0;
}
const Export r_AIL_set_timer_user("_AIL_set_timer_user@8", hle_AIL_set_timer_user);

uint64_t hle_AIL_set_timer_period(Ctx& c) {
  const std::chrono::microseconds period(Arg32(c, 1));
  const LockedState s;
  if (Timer* timer = FindIn(s->timers, Arg32(c, 0))) {
    timer->period = period;
    // The wait begins anew from now, even for a timer that is running.
    timer->next = steady_clock::now() + period;
  }
  return 0;
}
const Export r_AIL_set_timer_period("_AIL_set_timer_period@8", hle_AIL_set_timer_period);

uint64_t hle_AIL_start_timer(Ctx& c) {
  const LockedState s;
  // Starting a running timer again changes nothing; otherwise repeated calls would keep pushing
  // its due time back.
  if (Timer* timer = FindIn(s->timers, Arg32(c, 0)); timer && !timer->running) {
    timer->running = true;
    timer->next = steady_clock::now() + timer->period;
  }
  return 0;
}
const Export r_AIL_start_timer("_AIL_start_timer@4", hle_AIL_start_timer);

uint64_t hle_AIL_release_timer_handle(Ctx& c) {
  const uint32_t timer = Arg32(c, 0);
  // An event already collected for this timer is then dropped by StillHolds, unless its check has
  // already passed.
  LockedState()->timers.erase(timer);
  return 0;
}
const Export r_AIL_release_timer_handle("_AIL_release_timer_handle@4",
                                        hle_AIL_release_timer_handle);

}  // namespace

void StartService() {
  Thread& service = CreateGuestThread(kServiceStack);
  // The loop never returns, and callbacks run on this guest thread's own context. Each call of
  // StartService would make another such thread.
  StartServiceThread(service, [&service] { ServiceLoop(service.ctx); });
}

}  // namespace recomp::hle::miles
