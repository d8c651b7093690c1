/*
 * Writes messages to standard error and ends the process on fatal errors, after the reporter, if
 * one is set, has had the message.
 */
#include "runtime/process/log.h"

#include <atomic>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <thread>

namespace recomp {

constinit bool g_trace = false;
constinit FatalReportFn g_fatal_report = nullptr;

void FatalF(const char* format, ...) {
  char message[2048];
  va_list args;
  va_start(args, format);
  std::vsnprintf(message, sizeof message, format, args);
  va_end(args);
  // _Exit does not promise to flush open streams, so output still in the buffer could be lost
  // without this.
  std::fflush(stdout);
  if (g_fatal_report) g_fatal_report(message);
  std::fprintf(stderr, "FATAL: %s\n", message);
  std::_Exit(kFatalExitCode);
}

void ClaimEnd() {
  // The flag is never cleared. The thread that won it is remembered in `ours`, so it can call
  // again without waiting for itself.
  static std::atomic_flag claimed;
  static thread_local bool ours = false;
  while (!ours && claimed.test_and_set()) std::this_thread::sleep_for(std::chrono::seconds(1));
  ours = true;
}

void WarnF(const char* format, ...) {
  std::fputs("warning: ", stderr);
  va_list args;
  va_start(args, format);
  std::vfprintf(stderr, format, args);
  va_end(args);
}

void TraceF(const char* format, ...) {
  va_list args;
  va_start(args, format);
  std::vfprintf(stderr, format, args);
  va_end(args);
}

}  // namespace recomp
