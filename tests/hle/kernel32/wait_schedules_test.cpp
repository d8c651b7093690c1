// Guest threads wait for events, mutexes and semaphores in random schedules, and a simple model
// says who may get through. Where the order in which threads wake up decides, it allows every
// order.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <random>
#include <semaphore>
#include <set>
#include <string>
#include <vector>

#include "hle/kernel32/sync.h"
#include "runtime/guest_process.h"

namespace recomp {
namespace {

constexpr uint32_t kTimeout = 258;
constexpr uint32_t kForever = 0xFFFFFFFF;
constexpr uint32_t kAnHour = 3'600'000;

// One kernel object as the model sees it. Fields that don't apply to a kind keep their defaults.
struct Object {
  enum Kind { kEvent, kMutex, kSemaphore } kind;
  bool manual_reset = false;
  int count = 0;  // of an event 0 or 1, of a mutex how often its owner holds it
  int max = 1;
  uint32_t owner = 0;
  uint32_t handle = 0;  // of the real one
};

// What one thread waits for, as indices into Model::objects. The position in this list, not the
// index, is the result of a wait for one of them.
struct Wait {
  std::vector<size_t> objects;
  bool all = false;
  bool ends_soon = false;  // by its deadline, when nothing lets it through before
  // Events that were pulsed during this wait. They stay open for it even though their count is 0
  // again, because its thread may not have woken up yet.
  std::set<size_t> pulsed = {};
};

struct Outcome {
  uint32_t tid;
  uint32_t result;
};

// Holds the state of all objects and of the waits that last. Operations change the objects at
// once, while waits end only through Accept, which is given what the real threads reported and
// looks for an order that explains it.
class Model {
 public:
  std::vector<Object> objects;
  std::map<uint32_t, Wait> waits;  // by thread

  // With a manual-reset event every thread that waits for it gets the pulse, otherwise just the
  // first in the map that hasn't had one from this event. So a second pulse goes on to the next
  // thread instead of being lost on the same one.
  void Pulse(size_t event) {
    objects[event].count = 0;
    for (auto& [tid, wait] : waits) {
      const bool waits_for_it = std::ranges::count(wait.objects, event) > 0;
      if (waits_for_it && wait.pulsed.insert(event).second && !objects[event].manual_reset) return;
    }
  }

  void EndThread(uint32_t tid) {
    for (Object& object : objects) {
      // The mutexes of a thread that ends become free at once, however often it held them.
      if (object.owner == tid) object.owner = object.count = 0;
    }
  }

  // What the thread's wait would give now, or nothing while it lasts.
  std::optional<uint32_t> ResultFor(uint32_t tid) const {
    const Wait& wait = waits.at(tid);
    const auto open = [&](size_t i) { return IsOpen(i, tid, wait); };
    // An open object comes before a timeout: kTimeout is the result only if the wait can't be
    // satisfied now. A wait for one object gets the lowest open position.
    if (wait.all && std::ranges::all_of(wait.objects, open)) return 0;
    const auto first = std::ranges::find_if(wait.objects, open);
    if (!wait.all && first != wait.objects.end()) return first - wait.objects.begin();
    if (wait.ends_soon) return kTimeout;
    return {};
  }

  // True when these waits, and no others, could end in some order. Then they have.
  bool Accept(const std::vector<Outcome>& ended) {
    if (ended.empty()) {
      // With nothing left to explain, no remaining wait may be able to end; otherwise its outcome
      // is still to come. This includes waits that end soon, which have a result from the start.
      return std::ranges::none_of(waits,
                                  [&](const auto& w) { return ResultFor(w.first).has_value(); });
    }
    for (size_t i = 0; i < ended.size(); ++i) {
      if (!waits.contains(ended[i].tid) || ResultFor(ended[i].tid) != ended[i].result) continue;
      // Work on a copy, so that an order that leads nowhere leaves no trace.
      Model after = *this;
      after.EndWait(ended[i]);
      std::vector<Outcome> others = ended;
      others.erase(others.begin() + static_cast<std::ptrdiff_t>(i));
      if (!after.Accept(others)) continue;
      *this = std::move(after);
      return true;
    }
    return false;
  }

 private:
  bool IsOpen(size_t i, uint32_t tid, const Wait& wait) const {
    const Object& object = objects[i];
    // The owner itself gets through again.
    if (object.kind == Object::kMutex) return object.owner == 0 || object.owner == tid;
    return object.count > 0 || wait.pulsed.contains(i);
  }

  void EndWait(const Outcome& outcome) {
    // Copied because the next line destroys the entry, and Take still needs to know which events
    // were pulsed.
    const Wait wait = waits.at(outcome.tid);
    waits.erase(outcome.tid);
    if (outcome.result == kTimeout) return;
    for (size_t i = 0; i < wait.objects.size(); ++i) {
      // A wait for all takes every object, a wait for one just that at the reported position.
      if (wait.all || i == outcome.result) Take(wait.objects[i], outcome.tid, wait);
    }
  }

  void Take(size_t i, uint32_t tid, const Wait& wait) {
    Object& object = objects[i];
    if (object.kind == Object::kMutex) {
      object.owner = tid;
      // An owner that waits twice has a count of 2 and must release twice before others get in.
      ++object.count;
    } else if (!object.manual_reset && !wait.pulsed.contains(i)) {
      // Auto-reset events and semaphores lose one. A pulse has already been paid for: its event
      // was put back to 0 when it was pulsed, so taking one here would make the count negative.
      --object.count;
    }
  }
};

// A queue between threads: orders go to a worker through one, and outcomes come back through
// another.
template <class T>
class Channel {
 public:
  void Push(T value) {
    const std::lock_guard lock(mu_);
    values_.push_back(std::move(value));
    cv_.notify_one();
  }
  // Gives nothing when patience runs out before a value arrives.
  std::optional<T> Pop(std::chrono::minutes patience = std::chrono::hours(24)) {
    std::unique_lock lock(mu_);
    if (!cv_.wait_for(lock, patience, [this] { return !values_.empty(); })) return {};
    T value = std::move(values_.front());
    values_.pop_front();
    return value;
  }

 private:
  std::mutex mu_;
  std::condition_variable cv_;
  std::deque<T> values_;
};

// Stands first in every list that is waited for, and tells when the wait has begun.
struct Probe : hle::Waitable {
  // An open probe never holds up a wait for all, and a closed one is never what a wait for one
  // gets. So the probe changes only the count and the positions, not who gets through.
  explicit Probe(bool open) : Waitable(Type::Thread), open_(open) {}
  bool Signalled(uint32_t) const override {
    // The exchange lets only the first look after arming release the semaphore. Signalled may be
    // called many times during a wait, and a binary semaphore must not be released beyond 1.
    if (awaited.exchange(false)) begun.release();
    return open_;
  }
  mutable std::atomic<bool> awaited = false;
  mutable std::binary_semaphore begun{0};

 private:
  const bool open_;
};

// A guest thread that does as it is told.
struct Worker {
  uint32_t tid = 0;
  uint32_t handle = 0;
  Channel<std::function<void()>> orders;

  // Runs something on the worker's thread and blocks until its result is there, which is why the
  // order may capture locals by reference. The worker must be idle: one that waits would not take
  // the order, and the caller would hang.
  uint32_t Do(std::function<uint32_t()> what) {
    std::promise<uint32_t> result;
    orders.Push([&] { result.set_value(what()); });
    return result.get_future().get();
  }
};

// Applies random operations to the real objects and to the model alike. The test's own thread
// makes the calls, except for waits, mutex releases and thread exits, which must happen on a
// worker. After an operation, Settle collects outcomes until the model can explain them, so the
// next step starts from a known state.
class Schedule {
 public:
  explicit Schedule(unsigned seed) : random_(seed) {
    // Creates the real object and its model from the same values, so both start out alike.
    const auto add = [this](Object object) {
      const int manual = object.manual_reset, count = object.count, max = object.max;
      object.handle =
          object.kind == Object::kEvent   ? guest_.Kernel("CreateEventA", 0, manual, count, 0)
          : object.kind == Object::kMutex ? guest_.Kernel("CreateMutexA", 0, 0, 0)
                                          : guest_.Kernel("CreateSemaphoreA", 0, count, max, 0);
      model_.objects.push_back(object);
    };
    // Indices 0 and 1 are auto-reset events, 2 and 3 manual-reset ones, 4 and 5 mutexes, 6 and 7
    // semaphores. The order of the mutexes matters to MayWaitFor.
    for (const bool manual : {false, false, true, true}) {
      add({.kind = Object::kEvent, .manual_reset = manual, .count = Any(2)});
    }
    add({.kind = Object::kMutex});
    add({.kind = Object::kMutex});
    add({.kind = Object::kSemaphore, .count = 0, .max = 1});
    add({.kind = Object::kSemaphore, .count = 2, .max = 3});

    // The thread's argument is its index in workers_. The loop has no end of its own; the thread
    // leaves when an order calls ExitThread.
    entry_ = guest_.Function(1, [this](Ctx& c) {
      while (true) (*workers_[hle::Arg32(c, 0)].orders.Pop())();
      return 0;
    });
    for (size_t i = 0; i < workers_.size(); ++i) StartWorker(i);
  }

  // False, with a failure, once the model and the real objects disagree.
  bool Step() {
    const size_t w = random_() % workers_.size();
    Worker& worker = workers_[w];
    const bool idle = !model_.waits.contains(worker.tid);
    // The cases from 9 on need a worker that can take orders. For one that waits, the number is
    // drawn below 9, which leaves the operations of the test's own thread.
    switch (const size_t i = random_() % model_.objects.size(); idle ? Any(16) : Any(9)) {
      case 0:
      case 1:
        return Set(i) && Settle("set");
      case 2:
        return Reset(i) && Settle("reset");
      case 3:
        return Pulse(i) && Settle("pulse");
      case 4:
        // The threads that the first of them releases may not have woken up yet.
        return Pulse(i) && Pulse(i) && Settle("two pulses");
      case 5:
        return SetAnd("SetEvent", i);
      case 6:
        return SetAnd("ResetEvent", i);
      case 7:
      case 8:
        // The count runs from 0 to 3, so that refusals occur too: 0 is never valid, and 3 does not
        // fit a semaphore with a maximum of 1.
        return ReleaseSemaphore(i, Any(4)) && Settle("release a semaphore");
      case 9:
      case 10:
        return ReleaseMutex(worker, i) && Settle("release a mutex");
      case 11:
        if (Any(8) != 0) return true;
        // The old thread must be gone before StartWorker overwrites its handle and number. The
        // mutexes it held may then let others through, hence Settle.
        EndThread(worker);
        StartWorker(w);
        return Settle("end a thread");
      default:
        BeginWait(worker);
        return Settle("wait");
    }
  }

  // Lets everybody through, and the threads end.
  void Finish() {
    // One round need not be enough: if three threads wait for the same auto-reset event, each Set
    // lets only one of them go.
    while (!model_.waits.empty() && !testing::Test::HasFailure()) {
      for (size_t i = 0; i < model_.objects.size(); ++i) {
        if (!Set(i) || !Settle("set") || !ReleaseSemaphore(i, 1) || !Settle("release")) return;
        for (Worker& worker : workers_) {
          // A thread that still waits can't take the order to release.
          if (model_.waits.contains(worker.tid)) continue;
          if (!ReleaseMutex(worker, i) || !Settle("release a mutex")) return;
        }
      }
    }
    for (Worker& worker : workers_) EndThread(worker);
  }

 private:
  int Any(int below) { return static_cast<int>(random_() % static_cast<unsigned>(below)); }

  // Records the failure and also returns it, so that the callers' chains of && stop at the first
  // disagreement.
  bool Agree(uint32_t real, uint32_t expected, const char* what, size_t object) {
    EXPECT_EQ(real, expected) << what << " " << object;
    return real == expected;
  }

  void StartWorker(size_t w) {
    Worker& worker = workers_[w];
    const uint32_t tid = guest_.Alloc(4);
    worker.handle = guest_.Kernel("CreateThread", 0, 0, entry_, w, 0, tid);
    // Known only once CreateThread has written it to guest memory. The new thread may already run
    // by then, but without orders it does nothing.
    worker.tid = Rd32(tid);
  }

  void EndThread(Worker& worker) {
    // Pushed rather than given to Do, because ExitThread doesn't come back and Do would wait for
    // its result forever.
    worker.orders.Push([this] { guest_.Kernel("ExitThread", 0); });
    // The model may free the mutexes only after the real thread has ended.
    guest_.Kernel("WaitForSingleObject", worker.handle, kForever);
    model_.EndThread(worker.tid);
  }

  // Waits until all those have got through who can, and as the model says.
  bool Settle(const char* after) {
    std::vector<Outcome> ended;
    while (!model_.Accept(ended)) {
      const std::optional<Outcome> outcome = outcomes_.Pop(std::chrono::minutes(2));
      if (!outcome) {
        ADD_FAILURE() << "after " << after << ": " << Describe(ended);
        return false;
      }
      ended.push_back(*outcome);
    }
    return true;
  }

  // For each wait that the model still has: its objects, the result it may get now and the one its
  // thread reported.
  std::string Describe(const std::vector<Outcome>& ended) const {
    std::string text;
    for (const auto& [tid, wait] : model_.waits) {
      text += "\nthread " + std::to_string(tid) + " waits for " + (wait.all ? "all of" : "one of");
      for (const size_t i : wait.objects) text += " " + std::to_string(i);
      if (const auto result = model_.ResultFor(tid)) text += ", may get " + std::to_string(*result);
      for (const Outcome& outcome : ended) {
        if (outcome.tid == tid) text += ", got " + std::to_string(outcome.result);
      }
    }
    return text;
  }

  bool Set(size_t i) {
    Object& object = model_.objects[i];
    const bool is_event = object.kind == Object::kEvent;
    // Set, Reset and Pulse are called on all kinds of objects; on one that is not an event, the
    // real call must fail and the model stays unchanged.
    if (is_event) object.count = 1;
    return Agree(guest_.Kernel("SetEvent", object.handle), is_event, "SetEvent", i);
  }

  bool Reset(size_t i) {
    Object& object = model_.objects[i];
    const bool is_event = object.kind == Object::kEvent;
    if (is_event) object.count = 0;
    return Agree(guest_.Kernel("ResetEvent", object.handle), is_event, "ResetEvent", i);
  }

  // The second call must not take back what the first has given to threads that still sleep.
  bool SetAnd(const char* second, size_t i) {
    if (model_.objects[i].kind != Object::kEvent) return true;
    guest_.Kernel("SetEvent", model_.objects[i].handle);
    guest_.Kernel(second, model_.objects[i].handle);
    // Both real calls are over by now, but the model takes them one at a time. With two threads
    // waiting for an auto-reset event, the first Settle lets one through. After SetEvent the
    // second Settle expects the other as well, after ResetEvent nobody.
    model_.objects[i].count = 1;
    if (!Settle("set")) return false;
    model_.objects[i].count = second == std::string("SetEvent");
    return Settle(second);
  }

  bool Pulse(size_t i) {
    const bool is_event = model_.objects[i].kind == Object::kEvent;
    if (is_event) model_.Pulse(i);
    return Agree(guest_.Kernel("PulseEvent", model_.objects[i].handle), is_event, "PulseEvent", i);
  }

  bool ReleaseSemaphore(size_t i, int count) {
    Object& object = model_.objects[i];
    // All or nothing: at a count of 2 and a maximum of 3, releasing 2 is refused and the count
    // stays 2.
    const bool fits =
        object.kind == Object::kSemaphore && count > 0 && object.count + count <= object.max;
    const int before = object.count;
    if (fits) object.count += count;
    // The marker must survive a refused release, since the previous count is written only on
    // success.
    const uint32_t previous = guest_.Words({0xABCD});
    const uint32_t released = guest_.Kernel("ReleaseSemaphore", object.handle, count, previous);
    return Agree(released, fits, "ReleaseSemaphore", i) &&
           Agree(Rd32(previous), fits ? static_cast<uint32_t>(before) : 0xABCD, "its count", i);
  }

  bool ReleaseMutex(Worker& worker, size_t i) {
    Object& object = model_.objects[i];
    const bool owned = object.kind == Object::kMutex && object.owner == worker.tid;
    // The count goes down only for the owner, and the mutex is free once it reaches 0.
    if (owned && --object.count == 0) object.owner = 0;
    const uint32_t handle = object.handle;
    // Ownership belongs to a thread, so the worker has to make the call itself.
    return Agree(worker.Do([=, this] { return guest_.Kernel("ReleaseMutex", handle); }), owned,
                 "ReleaseMutex", i);
  }

  // Threads take mutexes in the order of their numbers, so that they never wait for each other.
  bool MayWaitFor(const Worker& worker, size_t i) const {
    if (model_.objects[i].kind != Object::kMutex) return true;
    // Whoever holds mutex 5 may not wait for 4, but the holder of 4 may wait for 5, or for 4
    // again. So two threads can't each hold what the other wants.
    return std::none_of(model_.objects.begin() + static_cast<std::ptrdiff_t>(i) + 1,
                        model_.objects.end(),
                        [&](const Object& later) { return later.owner == worker.tid; });
  }

  // Records the wait in the model first and then gives the order. On return the wait is either one
  // whose result the model knew beforehand or one that has really begun.
  void BeginWait(Worker& worker) {
    Wait wait{.all = Any(3) == 0};
    for (int n = 1 + Any(4); n > 0; --n) {
      const size_t i = random_() % model_.objects.size();
      const bool again = std::ranges::count(wait.objects, i) > 0;
      // WaitForMultipleObjects refuses duplicates in a wait for all, but takes them in a wait for
      // one. Skipped picks make the list shorter, possibly empty, and then event 0 steps in.
      if (MayWaitFor(worker, i) && !(wait.all && again)) wait.objects.push_back(i);
    }
    if (wait.objects.empty()) wait.objects.push_back(0);
    // Timeouts of 0 and 1 end soon. An hour is far more than Settle's patience, so the model
    // treats it like forever.
    const uint32_t timeouts[] = {0, 1, kAnHour, kForever, kForever, kForever};
    const uint32_t timeout = timeouts[Any(6)];
    wait.ends_soon = timeout <= 1;
    model_.waits[worker.tid] = wait;

    const uint32_t tid = worker.tid;
    // This path has no probe to tell when the wait begins, so it is taken only if the wait can end
    // right away. Otherwise the next step might pulse an event before the thread waits for it, and
    // the model would expect a release that can't come.
    if (wait.objects.size() == 1 && model_.ResultFor(tid)) {
      const uint32_t handle = model_.objects[wait.objects[0]].handle;
      worker.orders.Push([=, this] {
        outcomes_.Push({tid, guest_.Kernel("WaitForSingleObject", handle, timeout)});
      });
      return;
    }
    const uint32_t handles = guest_.Alloc(4 * (wait.objects.size() + 1));
    // The probe takes the first place, so the list has one handle more than the model's.
    Wr32(handles, wait.all ? open_probe_handle_ : closed_probe_handle_);
    for (size_t n = 0; n < wait.objects.size(); ++n) {
      Wr32(handles + 4 * (n + 1), model_.objects[wait.objects[n]].handle);
    }
    Probe& probe = wait.all ? *open_probe_ : *closed_probe_;
    // Armed before the order goes out, or the first look at the probe could be missed and the
    // acquire below would hang.
    probe.awaited = true;
    worker.orders.Push([=, this, count = wait.objects.size() + 1] {
      const uint32_t result =
          guest_.Kernel("WaitForMultipleObjects", count, handles, wait.all, timeout);
      // Takes the probe's place off again: a real 1 is position 0 in the model. A wait for all
      // gives 0 and a timeout 258, and neither is a position.
      outcomes_.Push({tid, wait.all || result == kTimeout ? result : result - 1});
    });
    // Blocks until the wait has looked at the probe, so that the next operation meets a thread
    // that is waiting.
    probe.begun.acquire();
  }

  GuestProcess guest_;
  std::mt19937 random_;
  Model model_;
  std::array<Worker, 4> workers_;
  gaddr entry_ = 0;
  Channel<Outcome> outcomes_;
  const std::shared_ptr<Probe> open_probe_ = std::make_shared<Probe>(true);
  const std::shared_ptr<Probe> closed_probe_ = std::make_shared<Probe>(false);
  // The handles are made from the probes, and with the guest process in place, so these members
  // must come after both.
  const uint32_t open_probe_handle_ = NewHandle(open_probe_);
  const uint32_t closed_probe_handle_ = NewHandle(closed_probe_);
};

class WaitSchedules : public testing::TestWithParam<unsigned> {};

TEST_P(WaitSchedules, LetThoseThroughWhomTheModelLetsThrough) {
  auto* const schedule = new Schedule(GetParam());  // after a failure its threads still wait
  // A failed step leaves the test at once, without Finish and without the delete.
  for (int step = 0; step < 2000; ++step) ASSERT_TRUE(schedule->Step()) << "step " << step;
  schedule->Finish();
  delete schedule;
}

// The upper end is excluded, so the seeds are 1 to 4. A seed fixes the random numbers, but the
// order in which threads wake can still lead a run to other steps.
INSTANTIATE_TEST_SUITE_P(Seeds, WaitSchedules, testing::Range(1u, 5u));

}  // namespace
}  // namespace recomp
