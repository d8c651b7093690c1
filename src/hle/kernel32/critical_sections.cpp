// Critical sections lie in guest memory in the layout that the guest's own code expects. Entering
// and leaving a free one is a single atomic operation there; only a thread that has to wait touches
// a host object.
#include <condition_variable>
#include <map>

#include "hle/kernel32/sync.h"
#include "runtime/imports/hle.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"
#include "runtime/threads/chores.h"
#include "runtime/threads/thread.h"

namespace recomp::hle {
namespace {

// Byte offsets of the fields from the start of the section, and its whole size. The two sets
// differ because pointer-sized fields take 4 or 8 bytes: the lock count lies behind one pointer.
struct CsLayout {
  uint32_t lock_count, recursion, owner, spin, size;
};
constexpr CsLayout kCsLayout32{4, 8, 12, 20, 24};
constexpr CsLayout kCsLayout64{8, 12, 16, 32, 40};

// -1 when the section is free, and one more for every Enter under way: the owner's, its nested
// ones and those that wait.
constexpr uint32_t kFree = 0xFFFFFFFF;

// The working fields of one section, for the calling guest thread.
struct Section {
  // Needs a current guest thread, whose id it keeps for comparing with the owner.
  explicit Section(gaddr cs)
      : layout(g_proc->x64 ? kCsLayout64 : kCsLayout32),
        lock_count(GAtomic32(cs + layout.lock_count)),
        owner(GAtomic32(cs + layout.owner)),
        recursion(cs + layout.recursion),
        tid(CurrentThread()->tid) {}

  // Relaxed order is enough: only this thread ever stores its own id, so it finds that id here
  // exactly while it owns the section.
  bool Mine() const { return owner.load(std::memory_order_relaxed) == tid; }
  // Call it only once the section is won. The recursion field is written without atomics because
  // only the owner touches it.
  void TakeOver() {
    owner.store(tid, std::memory_order_relaxed);
    Wr32(recursion, 1);
  }
  void Nest() { Wr32(recursion, Rd32(recursion) + 1); }

  const CsLayout& layout;
  std::atomic_ref<uint32_t> lock_count;
  std::atomic_ref<uint32_t> owner;
  const gaddr recursion;
  const uint32_t tid;
};

// Whoever takes a unit owns the section: it is handed over, not fought for again.
class CsSemaphore {
 public:
  // The unit stays in count_ if nobody waits yet. LeaveCs may post after the other thread has
  // raised the lock count but before it has reached Wait, and that wake-up must not be lost.
  void Post() {
    {
      const std::lock_guard lock(m_);
      ++count_;
    }
    cv_.notify_one();
  }
  void Wait() {
    std::unique_lock lock(m_);
    // The condition is what counts, not the notification: after a wake-up without a unit the
    // thread goes on waiting, and count_ never drops below 0.
    Await(cv_, lock, kNoDeadline, [this] { return count_ > 0; });
    --count_;
  }

 private:
  std::mutex m_;
  std::condition_variable cv_;
  uint32_t count_ = 0;
};

// Guards the map only; each semaphore has a mutex of its own, so nobody waits for a section while
// holding this one.
std::mutex g_cs_mu;
std::map<gaddr, std::shared_ptr<CsSemaphore>> g_cs;  // made at the first contention

// Both the waiting and the leaving thread come here, and whichever is first makes the semaphore.
// The shared pointer keeps it alive for a thread inside Wait or Post when the entry is erased
// meanwhile.
std::shared_ptr<CsSemaphore> CsSemaphoreFor(gaddr cs) {
  const std::lock_guard lock(g_cs_mu);
  std::shared_ptr<CsSemaphore>& semaphore = g_cs[cs];
  if (!semaphore) semaphore = std::make_shared<CsSemaphore>();
  return semaphore;
}

// Zeroing leaves no owner and no recursion; the lock count has to be set afterwards, since 0 there
// would mean an owned section. The spin count is only stored: EnterCs does not spin.
void InitCs(gaddr cs, uint32_t spin) {
  const CsLayout& layout = g_proc->x64 ? kCsLayout64 : kCsLayout32;
  std::memset(GPtr(cs), 0, layout.size);
  Wr32(cs + layout.lock_count, kFree);
  Wr32(cs + layout.spin, spin);
}

}  // namespace

void EnterCs(gaddr cs) {
  Section section(cs);
  // The old value decides. A free section goes from -1 to 0 and belongs to this thread at once; a
  // second thread takes it from 0 to 1 and waits.
  if (section.lock_count.fetch_add(1) != kFree) {
    // The count raised above already stands for the nested entry, so only the recursion is left to
    // adjust.
    if (section.Mine()) return section.Nest();
    CsSemaphoreFor(cs)->Wait();
  }
  section.TakeOver();
}

void LeaveCs(gaddr cs) {
  Section section(cs);
  if (!section.Mine()) {
    // One flag for the whole process: only the first such call is reported, whichever section it
    // concerns.
    static std::atomic<bool> warned = false;
    if (!warned.exchange(true)) {
      WarnF("LeaveCriticalSection(%08llX) by a thread that does not own it; ignored\n",
            Printable(cs));
    }
    return;
  }
  const uint32_t nested = Rd32(section.recursion) - 1;
  Wr32(section.recursion, nested);
  // The owner entered twice and one thread waits: the lock count is 2 and the recursion 2. The
  // first Leave makes both 1 and ends here; the second goes on below.
  if (nested > 0) {
    section.lock_count.fetch_sub(1);
    return;
  }
  // Must come before the count is lowered. After that another thread may already have entered and
  // stored its id, which this 0 would wipe out.
  section.owner.store(0, std::memory_order_relaxed);
  // fetch_sub gives the old value, hence the second subtraction. An old value of 0 gives -1, so
  // the section is free and nobody is woken; 1 gives 0, so one thread waits and gets a unit.
  const auto others = static_cast<int32_t>(section.lock_count.fetch_sub(1) - 1);
  if (others >= 0) CsSemaphoreFor(cs)->Post();
}

namespace {

uint64_t hle_InitializeCriticalSection(Ctx& c) {
  InitCs(Arg(c, 0), 0);
  return 0;
}
const Registrar r_InitializeCriticalSection("kernel32.dll", "InitializeCriticalSection", 1,
                                            hle_InitializeCriticalSection, kAlso64);

uint64_t hle_InitializeCriticalSectionAndSpinCount(Ctx& c) {
  const gaddr cs = Arg(c, 0);
  const uint32_t spin = Arg32(c, 1);
  InitCs(cs, spin);
  return 1;
}
const Registrar r_InitializeCriticalSectionAndSpinCount("kernel32.dll",
                                                        "InitializeCriticalSectionAndSpinCount", 2,
                                                        hle_InitializeCriticalSectionAndSpinCount,
                                                        kAlso64);

uint64_t hle_DeleteCriticalSection(Ctx& c) {
  const gaddr cs = Arg(c, 0);
  const std::lock_guard lock(g_cs_mu);
  // Drops only the host object, if contention has ever made one; the guest's memory is left as it
  // is.
  g_cs.erase(cs);
  return 0;
}
const Registrar r_DeleteCriticalSection("kernel32.dll", "DeleteCriticalSection", 1,
                                        hle_DeleteCriticalSection, kAlso64);

uint64_t hle_EnterCriticalSection(Ctx& c) {
  EnterCs(Arg(c, 0));
  return 0;
}
const Registrar r_EnterCriticalSection("kernel32.dll", "EnterCriticalSection", 1,
                                       hle_EnterCriticalSection, kAlso64);

uint64_t hle_TryEnterCriticalSection(Ctx& c) {
  Section section(Arg(c, 0));
  uint32_t expected = kFree;
  // Goes from -1 to 0 only if the section is free. Adding blindly, as EnterCs does, would leave a
  // count behind on failure that LeaveCs would take for a waiting thread.
  if (section.lock_count.compare_exchange_strong(expected, 0)) {
    section.TakeOver();
    return 1;
  }
  if (!section.Mine()) return 0;
  section.lock_count.fetch_add(1);
  section.Nest();
  return 1;
}
const Registrar r_TryEnterCriticalSection("kernel32.dll", "TryEnterCriticalSection", 1,
                                          hle_TryEnterCriticalSection, kAlso64);

uint64_t hle_LeaveCriticalSection(Ctx& c) {
  LeaveCs(Arg(c, 0));
  return 0;
}
const Registrar r_LeaveCriticalSection("kernel32.dll", "LeaveCriticalSection", 1,
                                       hle_LeaveCriticalSection, kAlso64);

uint64_t hle_InitializeSListHead(Ctx& c) {
  // The empty list is all zeros; its head takes two pointers' worth of bytes.
  std::memset(GPtr(Arg(c, 0)), 0, g_proc->x64 ? 16 : 8);
  return 0;
}
const Registrar r_InitializeSListHead("kernel32.dll", "InitializeSListHead", 1,
                                      hle_InitializeSListHead, kAlso64);

uint64_t hle_InterlockedIncrement(Ctx& c) {
  const GuestSyncPoint sync;
  // The host operation gives the old value and the guest expects the new one. The sum wraps like
  // the memory does, from 0xFFFFFFFF to 0.
  return GAtomic32(Arg(c, 0)).fetch_add(1) + 1;
}
const Registrar r_InterlockedIncrement("kernel32.dll", "InterlockedIncrement", 1,
                                       hle_InterlockedIncrement);

uint64_t hle_InterlockedDecrement(Ctx& c) {
  const GuestSyncPoint sync;
  return GAtomic32(Arg(c, 0)).fetch_sub(1) - 1;
}
const Registrar r_InterlockedDecrement("kernel32.dll", "InterlockedDecrement", 1,
                                       hle_InterlockedDecrement);

uint64_t hle_InterlockedExchange(Ctx& c) {
  const GuestSyncPoint sync;
  const gaddr target = Arg(c, 0);
  const uint32_t value = Arg32(c, 1);
  // Unlike the two above, this one answers with the value from before.
  return GAtomic32(target).exchange(value);
}
const Registrar r_InterlockedExchange("kernel32.dll", "InterlockedExchange", 2,
                                      hle_InterlockedExchange);

}  // namespace
}  // namespace recomp::hle
