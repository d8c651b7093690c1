// Access violations and other crashes of the host process.
#pragma once

#include <cstdint>

namespace recomp::platform {

struct FaultContext {
  uint64_t address = 0;  // the host address that was accessed
  uint64_t pc = 0;       // the instruction that accessed it
  bool write = false;
};

// Runs on the faulting thread, on its own stack, inside the signal handler. True lets the faulting
// instruction run again. It may throw: the exception unwinds from the faulting instruction, which
// works only through code built with -fnon-call-exceptions.
using FaultHandler = bool (*)(const FaultContext&);

// Runs for every fault that the handler declined and for every other deadly signal, with a
// sentence that names it. It must not return.
using CrashHandler = void (*)(const char* what);

void InstallFaultHandlers(FaultHandler on_fault, CrashHandler on_crash);

}  // namespace recomp::platform
