#include "platform/faults.h"

#include <execinfo.h>
#include <signal.h>
#include <ucontext.h>

#include <cerrno>
#include <cstdio>
#include <initializer_list>

#include "platform/linux/stack_end.h"

namespace recomp::platform {
namespace {

FaultHandler g_on_fault = nullptr;
CrashHandler g_on_crash = nullptr;

constexpr greg_t kPageFaultWrite = 2;  // in the error code that the processor gives

void OnAccessViolation(int, siginfo_t* info, void* context) {
  const greg_t* registers = static_cast<const ucontext_t*>(context)->uc_mcontext.gregs;
  const FaultContext fault{reinterpret_cast<uint64_t>(info->si_addr),
                           static_cast<uint64_t>(registers[REG_RIP]),
                           (registers[REG_ERR] & kPageFaultWrite) != 0};
  const int interrupted_errno = errno;
  // An exception may leave this call. It unwinds through the signal frame to the faulting
  // instruction, on this very stack.
  if (g_on_fault(fault)) {
    errno = interrupted_errno;
    return;
  }
  char what[128];
  std::snprintf(what, sizeof what, "access violation: %s of host address %p by the code at %p",
                fault.write ? "write" : "read", info->si_addr,
                reinterpret_cast<void*>(registers[REG_RIP]));
  g_on_crash(what);
}

void OnDeadlySignal(int signal, siginfo_t* info, void* context) {
  const char* name = signal == SIGILL                 ? "illegal instruction"
                     : signal == SIGFPE               ? "arithmetic error"
                     : signal == SIGABRT              ? "the program aborted"
                     : StackEnd::Holds(info->si_addr) ? "host stack overflow"
                                                      : "bus error";
  char what[64];
  std::snprintf(
      what, sizeof what, "%s at %p", name,
      reinterpret_cast<void*>(static_cast<const ucontext_t*>(context)->uc_mcontext.gregs[REG_RIP]));
  g_on_crash(what);
}

}  // namespace

void InstallFaultHandlers(FaultHandler on_fault, CrashHandler on_crash) {
  g_on_fault = on_fault;
  g_on_crash = on_crash;

  // SA_NODEFER: a fault inside the handling of a fault is served too, and an exception that leaves
  // the handler leaves no signal blocked. No SA_ONSTACK: the exception must find the frames of the
  // faulting code above it.
  struct sigaction action {};
  action.sa_flags = SA_SIGINFO | SA_NODEFER;
  ::sigemptyset(&action.sa_mask);
  action.sa_sigaction = OnAccessViolation;
  ::sigaction(SIGSEGV, &action, nullptr);
  action.sa_sigaction = OnDeadlySignal;
  for (const int signal : {SIGILL, SIGFPE, SIGABRT}) ::sigaction(signal, &action, nullptr);
  action.sa_flags |= SA_ONSTACK;
  ::sigaction(SIGBUS, &action, nullptr);

  // The first backtrace loads a library, which a crashing program may no longer be able to do.
  void* frame;
  ::backtrace(&frame, 1);
}

}  // namespace recomp::platform
