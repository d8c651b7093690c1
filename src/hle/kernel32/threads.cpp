// The guest's threads as kernel objects.
#include "runtime/threads/thread.h"

#include <atomic>
#include <map>

#include "hle/answer.h"
#include "hle/kernel32/sync.h"
#include "hle/win32_errors.h"
#include "runtime/imports/hle.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp {
namespace hle {
namespace {

constexpr uint32_t kCreateSuspended = 4;
constexpr uint32_t kNormalPriorityClass = 32;

// What a thread handle refers to. It holds the thread until Start hands it to the host, and
// outlives it to keep the exit code. Acquire is not overridden, so a finished thread lets through
// every waiter, however many there are.
struct ThreadObject : Waitable {
  ThreadObject(Thread& thread, gaddr start, uint64_t argument)
      : Waitable(Type::Thread), suspended(&thread), entry(start), param(argument) {}

  bool Signalled(uint32_t) const override { return finished; }

  // False when the thread has been started before.
  bool Start() {
    // The exchange lets just one caller have the pointer, so two simultaneous resumes cannot start
    // the thread twice.
    Thread* const thread = suspended.exchange(nullptr);
    if (thread) StartHostThread(*thread, entry, param);
    return thread != nullptr;
  }

  std::atomic<Thread*> suspended;  // null once it runs, since its end is the end of the Thread
  const gaddr entry;
  const uint64_t param;
  // Written together with exit_code under g_wait_mu, and never reset. The exit code means
  // something only once this is true.
  bool finished = false;
  uint32_t exit_code = 0;
};

// Of the threads that have not ended, under the wait lock. The main thread and the service threads
// have none.
std::map<uint32_t, std::shared_ptr<ThreadObject>> g_thread_objs;

std::atomic<uint32_t> g_process_affinity = 0;  // 0 until the guest sets one

uint32_t SystemAffinityMask() {
  // One bit for each processor: 4 give 0xF. The count must stay below 32, the width of the shifted
  // value.
  return (1u << GuestProcessorCount()) - 1;
}

uint32_t ProcessAffinityMask() {
  // Read once, so that the value tested is the value returned even if another thread sets the mask
  // meanwhile.
  const uint32_t mask = g_process_affinity;
  return mask ? mask : SystemAffinityMask();
}

}  // namespace

std::shared_ptr<Waitable> ThreadObjectOf(uint32_t tid) {
  const auto entry = g_thread_objs.find(tid);
  return entry == g_thread_objs.end() ? nullptr : entry->second;
}

bool JoinThread(uint32_t handle, uint32_t& exit_code) {
  const std::shared_ptr<Waitable> object = AsWaitable(handle);
  // The type has to be checked before the cast below, since other kinds of object can be waited
  // for too.
  if (!object || object->type != KObject::Type::Thread) return false;
  WaitObjects({&object, 1}, false, kInfinite);
  // The wait has let go of the lock, so it is taken again to read the code. The object is still
  // there although the finished thread has left g_thread_objs, because the shared pointer holds
  // it.
  const std::lock_guard lock(g_wait_mu);
  exit_code = static_cast<const ThreadObject&>(*object).exit_code;
  return true;
}

namespace {

// The id is written before the thread runs, which may read it.
uint32_t NewThread(uint64_t stack_size, gaddr entry, uint64_t param, bool suspended,
                   gaddr tid_out) {
  const GuestSyncPoint sync;
  // A stack size of 0 means the one that the program's image asks for.
  Thread& thread = CreateGuestThread(stack_size ? stack_size : g_proc->img.stack_reserve);
  const auto object = std::make_shared<ThreadObject>(thread, entry, param);
  {
    const std::lock_guard lock(g_wait_mu);
    // Registered before the start: a thread that ends at once must already be found by
    // OnGuestThreadFinished, or its waiters would never wake up.
    g_thread_objs[thread.tid] = object;
  }
  if (tid_out) Wr32(tid_out, thread.tid);
  const uint32_t handle = NewHandle(object);
  if (g_trace) {
    TraceF("  new thread entry=%08llX param=%08llX -> tid %04X%s\n", Printable(entry),
           Printable(param), thread.tid, suspended ? " (suspended)" : "");
  }
  // Comes last, since the thread may run to its end right away and take its Thread with it. The
  // reference must not be used after this.
  if (!suspended) object->Start();
  return handle;
}

uint64_t hle_CreateThread(Ctx& c) {
  const uint64_t stack_size = Arg(c, 1);
  const gaddr entry = Arg(c, 2);
  const uint64_t param = Arg(c, 3);
  // A suspended thread is complete but for its start, which is left to ResumeThread.
  const bool suspended = Arg32(c, 4) & kCreateSuspended;
  const gaddr tid_out = Arg(c, 5);

  return NewThread(stack_size, entry, param, suspended, tid_out);
}
const Registrar r_CreateThread("kernel32.dll", "CreateThread", 6, hle_CreateThread);

// Gives the previous suspend count: a thread is suspended once or not at all.
uint64_t hle_ResumeThread(Ctx& c) {
  const GuestSyncPoint sync;
  const auto object = GetHandle(Arg32(c, 0));
  if (!object || object->type != KObject::Type::Thread) return uint32_t{0xFFFFFFFF};
  // True becomes 1, the count of a thread that was still suspended; a thread started earlier gives
  // 0.
  return static_cast<ThreadObject&>(*object).Start();
}
const Registrar r_ResumeThread("kernel32.dll", "ResumeThread", 1, hle_ResumeThread);

uint64_t hle_SuspendThread(Ctx&) {
  // The answer 0 tells the guest that the thread was not suspended before. It keeps running.
  WarnF("SuspendThread on a running thread is not supported; ignored\n");
  return 0;
}
const Registrar r_SuspendThread("kernel32.dll", "SuspendThread", 1, hle_SuspendThread);

uint64_t hle_TerminateThread(Ctx&) {
  WarnF("TerminateThread is not supported; ignored\n");
  // 0 is failure here, so the guest can tell that the thread lives on.
  return 0;
}
const Registrar r_TerminateThread("kernel32.dll", "TerminateThread", 2, hle_TerminateThread);

uint64_t hle_ExitThread(Ctx& c) {
  const uint32_t code = Arg32(c, 0);
  // The same fence as at the end of a GuestSyncPoint, so that what the thread wrote is visible to
  // those who wait for its end.
  std::atomic_thread_fence(std::memory_order_seq_cst);
  // Leaves by exception, which unwinds the host's frames and runs their destructors up to the
  // handler. The call does not return to the guest.
  throw GuestThreadExit{code};
}
const Registrar r_ExitThread("kernel32.dll", "ExitThread", 1, hle_ExitThread);

// Host threads keep their priority, whatever the guest asks for.
const Registrar r_GetThreadPriority("kernel32.dll", "GetThreadPriority", 1, Answer<0>);
// Reports success without keeping the value, so GetThreadPriority goes on answering 0, the normal
// priority.
const Registrar r_SetThreadPriority("kernel32.dll", "SetThreadPriority", 2, Answer<1>);
const Registrar r_SetPriorityClass("kernel32.dll", "SetPriorityClass", 2, Answer<1>);
const Registrar r_GetPriorityClass("kernel32.dll", "GetPriorityClass", 1,
                                   Answer<kNormalPriorityClass>);

uint64_t hle_GetProcessAffinityMask(Ctx& c) {
  const gaddr process_mask_out = Arg(c, 1);
  const gaddr system_mask_out = Arg(c, 2);
  Wr32(process_mask_out, ProcessAffinityMask());
  Wr32(system_mask_out, SystemAffinityMask());
  return 1;
}
const Registrar r_GetProcessAffinityMask("kernel32.dll", "GetProcessAffinityMask", 3,
                                         hle_GetProcessAffinityMask);

uint64_t hle_SetProcessAffinityMask(Ctx& c) {
  const uint32_t mask = Arg32(c, 1);
  // The mask must name at least one processor and none that is missing: with 4 processors 0x3
  // passes and 0x10 fails. It is only remembered for later answers; no thread is moved here.
  if (mask == 0 || (mask & ~SystemAffinityMask())) return Fail(kErrorInvalidParameter);
  g_process_affinity = mask;
  return 1;
}
const Registrar r_SetProcessAffinityMask("kernel32.dll", "SetProcessAffinityMask", 2,
                                         hle_SetProcessAffinityMask);

uint64_t hle_SetThreadAffinityMask(Ctx& c) {
  const uint32_t mask = Arg32(c, 1);
  const uint32_t process_mask = ProcessAffinityMask();
  if (mask == 0 || (mask & ~process_mask)) return Fail(kErrorInvalidParameter);
  // The result is meant as the thread's previous mask. No mask is kept per thread, so it is the
  // process's mask each time, even after a narrower one was accepted.
  return process_mask;
}
const Registrar r_SetThreadAffinityMask("kernel32.dll", "SetThreadAffinityMask", 2,
                                        hle_SetThreadAffinityMask);

// The guest may not look into itself or at other processes.
uint64_t hle_DenyInspection(Ctx&) {
  return Fail(kErrorAccessDenied);
}
const Registrar r_GetThreadContext("kernel32.dll", "GetThreadContext", 2, hle_DenyInspection);
const Registrar r_OpenProcess("kernel32.dll", "OpenProcess", 3, hle_DenyInspection);

uint64_t hle_CreateToolhelp32Snapshot(Ctx&) {
  // This call reports failure as an invalid handle rather than 0, so the value is passed
  // explicitly.
  return Fail(kErrorAccessDenied, kInvalidHandle);
}
const Registrar r_CreateToolhelp32Snapshot("kernel32.dll", "CreateToolhelp32Snapshot", 2,
                                           hle_CreateToolhelp32Snapshot);

// With no snapshot to be had, there is no first or next thread to list.
const Registrar r_Thread32First("kernel32.dll", "Thread32First", 2, Answer<0>);
const Registrar r_Thread32Next("kernel32.dll", "Thread32Next", 2, Answer<0>);

}  // namespace
}  // namespace hle

void OnGuestThreadFinished(uint32_t tid, uint32_t exit_code) {
  const GuestSyncPoint sync;
  const std::lock_guard lock(hle::g_wait_mu);
  // Taking the entry out ends the lookup by id, while open handles keep the object itself alive.
  // Threads without an object, such as the main thread, have nothing to record and leave at the
  // next line.
  const auto entry = hle::g_thread_objs.extract(tid);
  if (!entry) return;
  entry.mapped()->exit_code = exit_code;
  entry.mapped()->finished = true;
  // Called with the lock still held and after both fields are set, so a waiter that gets through
  // finds the exit code in place.
  hle::SignalChanged();
}

}  // namespace recomp
