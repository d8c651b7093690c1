// The log is the process's standard error. Formats end with their own line feed.
#pragma once

#include <cstdint>

namespace recomp {

// Callers test this before they call TraceF, so that nothing is formatted while tracing is off.
extern bool g_trace;

// Writes the crash report and ends the process; null until a reporter has been set.
using FatalReportFn = void (*)(const char* message);
extern FatalReportFn g_fatal_report;

inline constexpr int kFatalExitCode = 3;

// An error that the game cannot survive: ends the process at once with kFatalExitCode.
[[noreturn]] void FatalF(const char* format, ...) __attribute__((format(printf, 1, 2)));

// To be called before the process is ended. The first thread that does so goes on; any other waits
// for that end, also if it has crashed meanwhile.
void ClaimEnd();

void WarnF(const char* format, ...) __attribute__((format(printf, 1, 2)));
void TraceF(const char* format, ...) __attribute__((format(printf, 1, 2)));

// An address or a size for the formats "%llX" and "%llu": the type of 64-bit numbers differs
// between hosts.
constexpr unsigned long long Printable(uint64_t value) {
  return value;
}

}  // namespace recomp
