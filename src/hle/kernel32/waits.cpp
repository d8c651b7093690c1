// Events, mutexes and semaphores, and the one wait that serves them all.
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "hle/kernel32/sync.h"
#include "hle/kernel32/text.h"
#include "hle/win32_errors.h"
#include "runtime/imports/hle.h"
#include "runtime/process/process.h"
#include "runtime/threads/chores.h"
#include "runtime/threads/thread.h"

namespace recomp::hle {

// Guards the state of the objects as well as g_named and g_waits. One lock for everything lets a
// wait test and take several objects in a single step.
std::mutex g_wait_mu;

namespace {

// The pointers are weak, so that a name does not keep its object alive.
std::map<std::string, std::weak_ptr<KObject>> g_named;  // under the wait lock

std::shared_ptr<KObject> FindNamed(const std::string& name) {
  const auto named = g_named.find(name);
  if (named == g_named.end()) return nullptr;
  auto object = named->second.lock();
  // A thread in a wait still owns a pointer to its object, so the object can outlive its last
  // holder. Its name then counts as free.
  return object && object->holders > 0 ? object : nullptr;
}

struct EventObject : Waitable {
  EventObject(bool manual, bool initial)
      : Waitable(Type::Event), manual_reset(manual), signalled(initial) {}

  bool Signalled(uint32_t) const override { return signalled; }
  // Letting a thread through clears an event that resets itself, while a manual one stays
  // signalled for the next thread.
  void Acquire(uint32_t) override { signalled = manual_reset; }

  const bool manual_reset;
  bool signalled;
};

struct MutexObject : Waitable {
  MutexObject() : Waitable(Type::Mutex) {}

  // A thread that ends lets go of its mutexes.
  bool Signalled(uint32_t tid) const override {
    // Free, already held by this thread, or left behind by an owner whose thread object is
    // signalled.
    return owner == 0 || owner == tid || (thread && thread->Signalled(tid));
  }
  void Acquire(uint32_t tid) override {
    if (owner != tid) {
      // The mutex may come from a thread that ended while holding it several times. Its count must
      // not carry over, or the new owner would have to release more often than it acquired.
      count = 0;
      thread = ThreadObjectOf(tid);
    }
    owner = tid;
    ++count;
  }

  uint32_t owner = 0;
  uint32_t count = 0;
  std::shared_ptr<Waitable> thread;  // the owner's, if it has one
};

struct SemaphoreObject : Waitable {
  SemaphoreObject(int32_t initial, int32_t maximum)
      : Waitable(Type::Semaphore), count(initial), max(maximum) {}

  bool Signalled(uint32_t) const override { return count > 0; }
  // The count must be above 0 here. TryTake ensures that by testing and taking under the same
  // lock.
  void Acquire(uint32_t) override { --count; }

  int32_t count;
  const int32_t max;
};

// The object of that kind behind a handle, or none.
template <class T>
std::shared_ptr<T> ObjectOf(uint32_t handle, KObject::Type type) {
  auto object = GetHandle(handle);
  // The type has to be compared first, since the cast below does no check of its own.
  if (!object || object->type != type) return nullptr;
  return std::static_pointer_cast<T>(std::move(object));
}

// AsWaitable casts on the strength of this answer, so a type may be listed here just when its
// objects derive from Waitable.
bool IsWaitable(KObject::Type type) {
  return type == KObject::Type::Event || type == KObject::Type::Mutex ||
         type == KObject::Type::Semaphore || type == KObject::Type::Thread;
}

// One sleeping or polling call of WaitObjects. It lives on that thread's stack, and `objects`
// refers to the caller's array, so both must last until the call returns.
struct Wait {
  std::span<const std::shared_ptr<Waitable>> objects;
  bool all = false;
  uint32_t tid = 0;
  std::condition_variable wake = {};      // of its own, so that nobody else wakes up in vain
  std::optional<uint32_t> result = {};    // once the objects have let the thread through
  std::set<const Waitable*> pulsed = {};  // events that let it through, whatever becomes of them

  bool Passes(const std::shared_ptr<Waitable>& object) const {
    return object->Signalled(tid) || pulsed.contains(object.get());
  }
  void Take(const std::shared_ptr<Waitable>& object) const {
    // The pulse has already reset the event. Acquiring it as well would use up a signal that was
    // set after the pulse.
    if (!pulsed.contains(object.get())) object->Acquire(tid);
  }
};

std::vector<Wait*> g_waits;  // of the threads that sleep, the longest wait first

// Releases who waits now: everybody, or one thread when the event resets itself. That is the one
// with the lowest id that has no pulse yet: the others still wait for the rest of their objects.
void Pulse(EventObject& event) {
  // The event ends up unsignalled whether or not anybody waits. The pulse lives on in the waits
  // marked below, and the caller must run SignalChanged to let them through.
  event.signalled = false;
  // Sorts a copy, because g_waits itself has to keep the longest wait first.
  auto waits = g_waits;
  std::ranges::sort(waits, {}, &Wait::tid);
  for (Wait* const wait : waits) {
    const auto is_event = [&event](const auto& object) { return object.get() == &event; };
    if (std::ranges::none_of(wait->objects, is_event)) continue;
    // Inserting fails for a wait that already has a pulse from this event, and the search goes on.
    // With threads 4, 8 and 12 waiting and 4 already marked, 8 gets the pulse and 12 gets none.
    if (wait->pulsed.insert(&event).second && !event.manual_reset) break;
  }
}

// Takes what the thread waits for if it can be had now, and gives the wait's result.
std::optional<uint32_t> TryTake(const Wait& wait) {
  const auto passes = [&wait](const auto& object) { return wait.Passes(object); };
  if (wait.all) {
    // Nothing is taken until everything can be, so a thread that must go on waiting holds no part
    // of its objects. An empty list passes at once.
    if (!std::ranges::all_of(wait.objects, passes)) return {};
    for (const auto& object : wait.objects) wait.Take(object);
    return kWaitObject0;
  }
  // The first object in the list that passes wins. If the second and third of three are signalled,
  // the result is kWaitObject0 + 1 and the third stays untouched.
  const auto first = std::ranges::find_if(wait.objects, passes);
  if (first == wait.objects.end()) return {};
  wait.Take(*first);
  return kWaitObject0 + static_cast<uint32_t>(first - wait.objects.begin());
}

}  // namespace

// Must be called with g_wait_mu held after each change that could let a thread through. It takes
// the objects on behalf of the sleepers, so they are already theirs when they wake and no other
// thread can get in between. A semaphore raised to 2 lets the two longest single waits through and
// leaves the third asleep.
void SignalChanged() {
  std::erase_if(g_waits, [](Wait* wait) {
    wait->result = TryTake(*wait);
    // Notified under the lock, because the Wait is on the sleeper's stack and would be gone once
    // that thread returned.
    if (wait->result) wait->wake.notify_one();
    return wait->result.has_value();
  });
}

uint32_t WaitObjects(std::span<const std::shared_ptr<Waitable>> objects, bool wait_all,
                     uint32_t timeout_ms) {
  // Fixed before the lock is taken, so time spent on getting the lock counts towards the timeout.
  const auto deadline = timeout_ms == kInfinite ? kNoDeadline
                                                : std::chrono::steady_clock::now() +
                                                      std::chrono::milliseconds(timeout_ms);
  Wait wait{objects, wait_all, CurrentThread()->tid};

  std::unique_lock lock(g_wait_mu);
  // Tried before sleeping, so a timeout of 0 is a plain poll that can still succeed.
  wait.result = TryTake(wait);
  if (!wait.result && timeout_ms != 0) {
    g_waits.push_back(&wait);
    if (!Await(wait.wake, lock, deadline, [&wait] { return wait.result.has_value(); })) {
      // After a timeout the pointer to this stack frame must leave the list. After a success
      // SignalChanged has already removed it.
      std::erase(g_waits, &wait);
    }
  }
  return wait.result.value_or(kWaitTimeout);
}

std::shared_ptr<Waitable> AsWaitable(uint32_t handle) {
  // This handle stands for whichever thread calls, so it is resolved by thread id and not through
  // GetHandle.
  if (handle == kCurrentThreadHandle) {
    const std::lock_guard lock(g_wait_mu);
    return ThreadObjectOf(CurrentThread()->tid);
  }
  auto object = GetHandle(handle);
  if (!object || !IsWaitable(object->type)) return nullptr;
  return std::static_pointer_cast<Waitable>(std::move(object));
}

bool SignalEventHandle(uint32_t handle, bool pulse) {
  const auto event = ObjectOf<EventObject>(handle, KObject::Type::Event);
  if (!event) return false;
  const std::lock_guard lock(g_wait_mu);
  if (pulse) {
    Pulse(*event);
  } else {
    // If no sleeper takes it in SignalChanged, the event stays signalled for a later wait.
    event->signalled = true;
  }
  SignalChanged();
  return true;
}

uint32_t CreateNamed(const std::string& name, const MakeObject& make) {
  // The handle is made under the lock, since without one nobody else would find the object.
  const std::lock_guard lock(g_wait_mu);
  std::shared_ptr<KObject> object = FindNamed(name);
  // Set in both cases, since the caller gets a valid handle either way and can tell a new object
  // from an existing one just by this. For an existing one `make` is not called, so the new
  // arguments have no effect.
  SetLastError(object ? kErrorAlreadyExists : kErrorSuccess);
  if (!object) {
    object = make();
    // Entries of dead objects are swept out with each new one, so the map does not grow with every
    // name ever used.
    std::erase_if(g_named, [](const auto& named) { return named.second.expired(); });
    // Unnamed objects stay out of the map, or two of them would be taken for the same one.
    if (!name.empty()) g_named[name] = object;
  }
  return NewHandle(std::move(object));
}

uint32_t OpenNamed(gaddr name, KObject::Type type) {
  const std::lock_guard lock(g_wait_mu);
  std::shared_ptr<KObject> object = FindNamed(GStr(name));
  // A name that belongs to an object of another type is reported like one that does not exist.
  if (!object || object->type != type) return static_cast<uint32_t>(Fail(kErrorFileNotFound));
  return NewHandle(std::move(object));
}

namespace {

std::string NameOf(gaddr name, bool wide) {
  return wide ? win32::Narrow(GWStr(name)) : GStr(name);
}

uint64_t CreateEvent(Ctx& c, bool wide) {
  const bool manual_reset = Arg32(c, 1) != 0;
  const bool initial_state = Arg32(c, 2) != 0;
  const gaddr name = Arg(c, 3);
  return HandleRet(CreateNamed(NameOf(name, wide), [=] {
    return std::make_shared<EventObject>(manual_reset, initial_state);
  }));
}

uint64_t hle_CreateEventA(Ctx& c) {
  return CreateEvent(c, false);
}
const Registrar r_CreateEventA("kernel32.dll", "CreateEventA", 4, hle_CreateEventA, kAlso64);

uint64_t hle_CreateEventW(Ctx& c) {
  return CreateEvent(c, true);
}
const Registrar r_CreateEventW("kernel32.dll", "CreateEventW", 4, hle_CreateEventW, kAlso64);

uint64_t hle_SetEvent(Ctx& c) {
  const GuestSyncPoint sync;
  return SignalEventHandle(Arg32(c, 0), false);
}
const Registrar r_SetEvent("kernel32.dll", "SetEvent", 1, hle_SetEvent, kAlso64);

uint64_t hle_PulseEvent(Ctx& c) {
  const GuestSyncPoint sync;
  return SignalEventHandle(Arg32(c, 0), true);
}
const Registrar r_PulseEvent("kernel32.dll", "PulseEvent", 1, hle_PulseEvent, kAlso64);

uint64_t hle_ResetEvent(Ctx& c) {
  const GuestSyncPoint sync;
  const auto event = ObjectOf<EventObject>(Arg32(c, 0), KObject::Type::Event);
  if (!event) return 0;
  const std::lock_guard lock(g_wait_mu);
  // Needs no SignalChanged, as clearing an event cannot let anybody through.
  event->signalled = false;
  return 1;
}
const Registrar r_ResetEvent("kernel32.dll", "ResetEvent", 1, hle_ResetEvent, kAlso64);

uint64_t hle_CreateMutexA(Ctx& c) {
  const GuestSyncPoint sync;
  const bool initial_owner = Arg32(c, 1) != 0;
  const std::string name = GStr(Arg(c, 2));
  const uint32_t handle = CreateNamed(name, [] { return std::make_shared<MutexObject>(); });
  const auto mutex = ObjectOf<MutexObject>(handle, KObject::Type::Mutex);
  if (initial_owner && mutex) {
    const uint32_t tid = CurrentThread()->tid;
    const std::lock_guard lock(g_wait_mu);
    // The lock was free since CreateNamed, and the mutex may be an existing one, so another thread
    // can own it by now. In that case the caller gets the handle without the ownership and does
    // not wait.
    if (mutex->Signalled(tid)) mutex->Acquire(tid);
  }
  return handle;
}
const Registrar r_CreateMutexA("kernel32.dll", "CreateMutexA", 3, hle_CreateMutexA);

uint64_t hle_OpenMutexA(Ctx& c) {
  const gaddr name = Arg(c, 2);
  return OpenNamed(name, KObject::Type::Mutex);
}
const Registrar r_OpenMutexA("kernel32.dll", "OpenMutexA", 3, hle_OpenMutexA);

uint64_t hle_ReleaseMutex(Ctx& c) {
  const GuestSyncPoint sync;
  const auto mutex = ObjectOf<MutexObject>(Arg32(c, 0), KObject::Type::Mutex);
  if (!mutex) return 0;
  const std::lock_guard lock(g_wait_mu);
  if (mutex->owner != CurrentThread()->tid) return 0;
  // A mutex acquired three times becomes free with the third release.
  if (--mutex->count == 0) mutex->owner = 0;
  SignalChanged();
  return 1;
}
const Registrar r_ReleaseMutex("kernel32.dll", "ReleaseMutex", 1, hle_ReleaseMutex);

uint64_t CreateSemaphore(Ctx& c, bool wide) {
  const auto initial = static_cast<int32_t>(Arg32(c, 1));
  const auto maximum = static_cast<int32_t>(Arg32(c, 2));
  const gaddr name = Arg(c, 3);
  // Establishes 0 <= count <= max, on which the subtraction in ReleaseSemaphore relies.
  if (maximum < 1 || initial < 0 || initial > maximum) return Fail(kErrorInvalidParameter);
  return HandleRet(CreateNamed(
      NameOf(name, wide), [=] { return std::make_shared<SemaphoreObject>(initial, maximum); }));
}

uint64_t hle_CreateSemaphoreA(Ctx& c) {
  return CreateSemaphore(c, false);
}
const Registrar r_CreateSemaphoreA("kernel32.dll", "CreateSemaphoreA", 4, hle_CreateSemaphoreA,
                                   kAlso64);

uint64_t hle_CreateSemaphoreW(Ctx& c) {
  return CreateSemaphore(c, true);
}
const Registrar r_CreateSemaphoreW("kernel32.dll", "CreateSemaphoreW", 4, hle_CreateSemaphoreW,
                                   kAlso64);

uint64_t hle_ReleaseSemaphore(Ctx& c) {
  const GuestSyncPoint sync;
  const uint32_t handle = Arg32(c, 0);
  const auto release = static_cast<int32_t>(Arg32(c, 1));
  const gaddr previous = Arg(c, 2);
  const auto semaphore = ObjectOf<SemaphoreObject>(handle, KObject::Type::Semaphore);
  if (!semaphore) return Fail(kErrorInvalidHandle);
  const std::lock_guard lock(g_wait_mu);
  // Compares with the room that is left, as adding first could overflow. With a maximum of 5 and a
  // count of 3, a release of 3 exceeds the 2 left and changes nothing.
  if (release < 1 || release > semaphore->max - semaphore->count) return Fail(kErrorTooManyPosts);
  if (previous) Wr32(previous, static_cast<uint32_t>(semaphore->count));
  // Comes after the write above, which has to report the count before the release.
  semaphore->count += release;
  SignalChanged();
  return 1;
}
const Registrar r_ReleaseSemaphore("kernel32.dll", "ReleaseSemaphore", 3, hle_ReleaseSemaphore,
                                   kAlso64);

uint64_t hle_WaitForSingleObject(Ctx& c) {
  const GuestSyncPoint sync;
  const uint32_t handle = Arg32(c, 0);
  const uint32_t timeout_ms = Arg32(c, 1);
  const auto object = AsWaitable(handle);
  if (!object) return Fail(kErrorInvalidHandle, kWaitFailed);
  return WaitObjects({&object, 1}, false, timeout_ms);
}
const Registrar r_WaitForSingleObject("kernel32.dll", "WaitForSingleObject", 2,
                                      hle_WaitForSingleObject, kAlso64);
// Nothing is ever queued to an alertable wait.
const Registrar r_WaitForSingleObjectEx("kernel32.dll", "WaitForSingleObjectEx", 3,
                                        hle_WaitForSingleObject, kAlso64);

uint64_t hle_WaitForMultipleObjects(Ctx& c) {
  const GuestSyncPoint sync;
  const uint32_t count = Arg32(c, 0);
  const gaddr handles = Arg(c, 1);
  const bool wait_all = Arg32(c, 2) != 0;
  const uint32_t timeout_ms = Arg32(c, 3);
  if (count == 0 && !wait_all && timeout_ms == kInfinite) {
    return Fail(kErrorInvalidParameter, kWaitFailed);  // nothing could ever end it
  }
  const uint32_t handle_size = g_proc->x64 ? 8 : 4;
  std::vector<std::shared_ptr<Waitable>> objects;
  for (uint32_t i = 0; i < count; ++i) {
    // Handles are 8 bytes apart for a 64-bit guest, but the low 32 bits are all that AsWaitable
    // takes.
    auto object = AsWaitable(Rd32(handles + gaddr{handle_size} * i));
    if (!object) return Fail(kErrorInvalidHandle, kWaitFailed);
    // One semaphore unit must not let the thread through twice.
    if (wait_all && std::ranges::find(objects, object) != objects.end()) {
      return Fail(kErrorInvalidParameter, kWaitFailed);
    }
    objects.push_back(std::move(object));
  }
  // The vector shares ownership of the objects, so they survive even if another thread closes the
  // handles during the wait.
  return WaitObjects(objects, wait_all, timeout_ms);
}
const Registrar r_WaitForMultipleObjects("kernel32.dll", "WaitForMultipleObjects", 4,
                                         hle_WaitForMultipleObjects, kAlso64);

}  // namespace
}  // namespace recomp::hle
