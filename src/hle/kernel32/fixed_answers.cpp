// Questions about a system that is always the same, and the ways in which the guest ends itself.
#include <atomic>
#include <cstdio>
#include <cstdlib>

#include "base/ascii.h"
#include "hle/answer.h"
#include "hle/buffers.h"
#include "hle/kernel32/pending_files.h"
#include "hle/kernel32/sync.h"
#include "hle/win32_errors.h"
#include "runtime/imports/hle.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"
#include "runtime/threads/thread.h"

namespace recomp::hle {
namespace {

// Only 32-bit guests ask for the version by a call.
const Registrar r_GetVersion(
    "kernel32.dll", "GetVersion", 0,
    Answer<kWindows32.build << 16 | kWindows32.minor << 8 | kWindows32.major>);

// Fills an OSVERSIONINFOA, whose first field the guest has set to the size of its structure. The
// fields up to offset 148 are written whatever that size says, and the text area is cleared first
// so that nothing stale follows the short service pack string.
uint64_t hle_GetVersionExA(Ctx& c) {
  constexpr uint32_t kExtendedSize = 156;
  constexpr uint32_t kServicePackText = 20;
  const gaddr info = Arg(c, 0);
  Wr32(info + 4, kWindows32.major);
  Wr32(info + 8, kWindows32.minor);
  Wr32(info + 12, kWindows32.build);
  Wr32(info + 16, kWindows32.platform);
  std::memset(GPtr(info + kServicePackText), 0, 128);
  PutStr(info + kServicePackText, "Service Pack 3");
  // The text ends at 20 + 128 = 148, which is the whole of the older structure. What follows
  // exists only in the extended form of 156 bytes, and writing it for a guest that passed 148
  // would overwrite whatever lies behind its buffer.
  if (Rd32(info) >= kExtendedSize) {
    Wr16(info + 148, 3);  // service pack
    Wr16(info + 150, 0);
    Wr16(info + 152, 0x100);  // suite
    Wr8(info + 154, 1);       // a workstation
  }
  return 1;
}
const Registrar r_GetVersionExA("kernel32.dll", "GetVersionExA", 1, hle_GetVersionExA);

// The size is read as the room in the buffer, with the closing zero, and written back as the
// length without it. An id of "abc" gives "ABCHOST" with 7 characters: a size of 7 fails and
// becomes 8, while a size of 8 succeeds and becomes 7.
uint64_t hle_GetComputerNameA(Ctx& c) {
  const gaddr buffer = Arg(c, 0);
  const gaddr size = Arg(c, 1);
  const std::string name = ascii::Upper(Game().id) + "HOST";
  const auto length = static_cast<uint32_t>(name.size());
  if (Rd32(size) <= length) {
    Wr32(size, length + 1);
    return Fail(kErrorBufferOverflow);
  }
  PutStr(buffer, name);
  Wr32(size, length);
  return 1;
}
const Registrar r_GetComputerNameA("kernel32.dll", "GetComputerNameA", 2, hle_GetComputerNameA);

uint64_t hle_GetSystemDirectoryA(Ctx& c) {
  const gaddr buffer = Arg(c, 0);
  const uint32_t size = Arg32(c, 1);
  return CopyOut(buffer, size, R"(C:\WINDOWS\system32)");
}
const Registrar r_GetSystemDirectoryA("kernel32.dll", "GetSystemDirectoryA", 2,
                                      hle_GetSystemDirectoryA);

// A pseudo handle, -1 in 32 bits, that stands for the calling process and needs no closing.
// TerminateProcess compares its argument with this same value.
constexpr uint32_t kCurrentProcessHandle = 0xFFFFFFFF;

uint64_t hle_GetCurrentProcess(Ctx&) {
  return HandleRet(kCurrentProcessHandle);
}
const Registrar r_GetCurrentProcess("kernel32.dll", "GetCurrentProcess", 0, hle_GetCurrentProcess,
                                    kAlso64);

uint64_t hle_GetCurrentThread(Ctx&) {
  return HandleRet(kCurrentThreadHandle);
}
const Registrar r_GetCurrentThread("kernel32.dll", "GetCurrentThread", 0, hle_GetCurrentThread,
                                   kAlso64);

const Registrar r_GetCurrentProcessId("kernel32.dll", "GetCurrentProcessId", 0,
                                      Answer<kGuestProcessId>, kAlso64);

uint64_t hle_GetCurrentThreadId(Ctx&) {
  return CurrentThread()->tid;
}
const Registrar r_GetCurrentThreadId("kernel32.dll", "GetCurrentThreadId", 0,
                                     hle_GetCurrentThreadId, kAlso64);

uint64_t hle_GetLastError(Ctx&) {
  return GetLastError();
}
const Registrar r_GetLastError("kernel32.dll", "GetLastError", 0, hle_GetLastError, kAlso64);

uint64_t hle_SetLastError(Ctx& c) {
  SetLastError(Arg32(c, 0));
  return 0;
}
const Registrar r_SetLastError("kernel32.dll", "SetLastError", 1, hle_SetLastError, kAlso64);

// Returns the mode set before, 0 on the first call. The exchange reads and replaces in one step,
// so two threads that call at once cannot both get the same old value. Nothing here acts on the
// mode.
uint64_t hle_SetErrorMode(Ctx& c) {
  static std::atomic<uint32_t> mode = 0;
  return mode.exchange(Arg32(c, 0));
}
const Registrar r_SetErrorMode("kernel32.dll", "SetErrorMode", 1, hle_SetErrorMode);

uint64_t hle_SetThreadExecutionState(Ctx& c) {
  constexpr uint32_t kContinuous = 0x80000000;
  static std::atomic<uint32_t> state = kContinuous;
  const uint32_t flags = Arg32(c, 0);
  // Only flags with the continuous bit replace the stored state; without it the call reports the
  // state and leaves it. After 0x80000002, a call with 0x1 returns 0x80000002, and so does the
  // next one.
  return flags & kContinuous ? state.exchange(flags) : state.load();
}
const Registrar r_SetThreadExecutionState("kernel32.dll", "SetThreadExecutionState", 1,
                                          hle_SetThreadExecutionState);

// The call reports success, but the handler is not kept and so is never run.
const Registrar r_SetConsoleCtrlHandler("kernel32.dll", "SetConsoleCtrlHandler", 2, Answer<1>);

// Only remembered: an exception that no handler takes ends in the runtime's own report.
uint64_t hle_SetUnhandledExceptionFilter(Ctx& c) {
  static std::atomic<uint64_t> filter = 0;
  return filter.exchange(Arg(c, 0));
}
const Registrar r_SetUnhandledExceptionFilter("kernel32.dll", "SetUnhandledExceptionFilter", 1,
                                              hle_SetUnhandledExceptionFilter, kAlso64);

const Registrar r_IsDebuggerPresent("kernel32.dll", "IsDebuggerPresent", 0, Answer<0>, kAlso64);

uint64_t hle_OutputDebugStringA(Ctx& c) {
  // The guest's text is an argument and not the format, so percent signs in it are printed as they
  // are. No line end is added; the guest supplies its own.
  std::fprintf(stderr, "[guest] %s", GStr(Arg(c, 0)).c_str());
  return 0;
}
const Registrar r_OutputDebugStringA("kernel32.dll", "OutputDebugStringA", 1,
                                     hle_OutputDebugStringA, kAlso64);

uint64_t hle_SetHandleCount(Ctx& c) {
  return Arg32(c, 0);
}
const Registrar r_SetHandleCount("kernel32.dll", "SetHandleCount", 1, hle_SetHandleCount);

// Features not listed count as absent, so that a guest which asks first keeps to its simpler code.
// SSE3, which is number 13, is denied in this way.
uint64_t hle_IsProcessorFeaturePresent(Ctx& c) {
  switch (Arg32(c, 0)) {
    case 3:   // MMX
    case 6:   // SSE
    case 8:   // RDTSC
    case 10:  // SSE2
      return 1;
    default:
      return 0;
  }
}
const Registrar r_IsProcessorFeaturePresent("kernel32.dll", "IsProcessorFeaturePresent", 1,
                                            hle_IsProcessorFeaturePresent, kAlso64);

// a * b / c, rounded half away from zero; -1 when the result does not fit.
int32_t MulDiv(int32_t a, int32_t b, int32_t c) {
  if (c == 0) return -1;
  // The product of two 32-bit numbers fits in 64 bits, also after half of the divisor is added, so
  // nothing overflows before the division.
  int64_t product = int64_t{a} * b;
  int64_t divisor = c;
  // With the sign moved to the product, the divisor is positive and the sign of the product alone
  // decides which way to round.
  if (divisor < 0) {
    product = -product;
    divisor = -divisor;
  }
  const int64_t half = divisor / 2;
  // Division in C++ cuts towards zero, so half of the divisor is first added away from zero. For 7
  // * 3 / 2 that is (21 + 1) / 2 = 11, and for -7 * 3 / 2 it is (-21 - 1) / 2 = -11.
  const int64_t quotient = (product >= 0 ? product + half : product - half) / divisor;
  // The range is symmetric, so a quotient of INT32_MIN also counts as one that does not fit.
  return quotient > INT32_MAX || quotient < -INT32_MAX ? -1 : static_cast<int32_t>(quotient);
}

uint64_t hle_MulDiv(Ctx& c) {
  const auto number = static_cast<int32_t>(Arg32(c, 0));
  const auto numerator = static_cast<int32_t>(Arg32(c, 1));
  const auto denominator = static_cast<int32_t>(Arg32(c, 2));
  // Going through uint32_t keeps the upper half of the return value zero: -1 is returned as
  // 0xFFFFFFFF and not extended to 64 bits.
  return static_cast<uint32_t>(MulDiv(number, numerator, denominator));
}
const Registrar r_MulDiv("kernel32.dll", "MulDiv", 3, hle_MulDiv);

// Does not return. quick_exit runs no static destructors, so the pending files must be finished
// and the output flushed by hand before it.
uint64_t hle_ExitProcess(Ctx& c) {
  const uint32_t code = Arg32(c, 0);
  ClaimEnd();
  FinishAllPending();
  std::fflush(stdout);
  std::fprintf(stderr, "ExitProcess(%u)\n", code);
  std::fflush(stderr);
  std::quick_exit(static_cast<int>(code));
}
const Registrar r_ExitProcess("kernel32.dll", "ExitProcess", 1, hle_ExitProcess, kAlso64);

uint64_t hle_TerminateProcess(Ctx& c) {
  const uint32_t process = Arg32(c, 0);
  const uint32_t code = Arg32(c, 1);
  // Only the pseudo handle of the guest's own process is accepted. Any other handle gets 0, and
  // the guest runs on.
  if (process != kCurrentProcessHandle) return 0;
  ClaimEnd();
  std::fprintf(stderr, "TerminateProcess(self, %u)\n", code);
  // Some games always end so. Any other code tells of a failure, perhaps in the middle of a save.
  if (code != 0) std::_Exit(static_cast<int>(code));
  // Reached only with code 0, which is treated as an orderly end like that of ExitProcess. With
  // another code _Exit has already ended the process, and the pending files were left unfinished.
  FinishAllPending();
  std::quick_exit(0);
}
const Registrar r_TerminateProcess("kernel32.dll", "TerminateProcess", 2, hle_TerminateProcess,
                                   kAlso64);

}  // namespace
}  // namespace recomp::hle
