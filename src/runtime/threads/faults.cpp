#include "runtime/threads/faults.h"

#include <cstdint>

#include "base/scoped_value.h"
#include "platform/faults.h"
#include "platform/host_process.h"
#include "runtime/dispatch.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/lazy_mem.h"
#include "runtime/process/kernel.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"
#include "runtime/threads/thread.h"

namespace recomp {
namespace {

// A handler that faults whenever it handles a fault would otherwise go on until the stack is gone.
constexpr int kMaxFaultDepth = 8;
thread_local int t_fault_depth = 0;

// True when a guest handler made the access possible. A handler that instead continues in an
// earlier frame throws, and the exception leaves the faulting access itself.
bool OfferToGuest(Thread& thread, bool write, uint32_t address) {
  const ScopedValue depth(t_fault_depth, t_fault_depth + 1);
  const hle::DepthScope host_code(1);  // the handlers are guest code, what calls them is not
  try {
    return g_kernel.access_violation(thread.ctx, write, address);
  } catch (const GuestResume& jump) {
    if (g_trace) {
      TraceF("  resume from a fault: to %08llX in frame %08llX (from %08llX)\n",
             Printable(jump.target), Printable(jump.ebp), Printable(jump.from));
    }
    throw;
  }
}

bool FetchPicture(uint64_t address) {
  const hle::DepthScope host_code(1);  // the guest has no part in a fault of the drawing device
  return lazy::HandleFault(address);
}

// The faulting code may hold a lock that the crash report needs.
void LimitReportTime() {
  constexpr unsigned kSeconds = 10;
  platform::ExitWithin(kSeconds, kFatalExitCode);
}

bool FaultHandler(const platform::FaultContext& fault) {
  constexpr uint64_t kArena = uint64_t{1} << 32;
  const uint64_t address = fault.address - reinterpret_cast<uint64_t>(g_guest_base);
  if (!g_proc || g_proc->x64 || address >= kArena) return false;
  if (FetchPicture(address)) return true;

  Thread* const thread = CurrentThread();
  const bool in_guest_code = thread && hle::t_hle_depth == 0;
  if (in_guest_code && t_fault_depth < kMaxFaultDepth &&
      OfferToGuest(*thread, fault.write, static_cast<uint32_t>(address))) {
    return true;
  }
  LimitReportTime();
  FatalF("access violation: %s of guest address %08llX by %s", fault.write ? "write" : "read",
         Printable(address), in_guest_code ? "the guest, and no handler took it" : "host code");
}

void OnCrash(const char* what) {
  LimitReportTime();
  FatalF("%s", what);
}

}  // namespace

void InstallFaultHandler() {
  platform::InstallFaultHandlers(FaultHandler, OnCrash);
}

}  // namespace recomp
