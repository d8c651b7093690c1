// Guest threads, and the one way in which host code calls guest code.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <vector>

#include "runtime/cpu/ctx.h"
#include "runtime/memory/guest.h"

namespace recomp {

struct Thread {
  Ctx ctx;  // first, so that the one's address is the other's
  uint32_t tid = 0;
  gaddr teb = 0;
  gaddr stack_lo = 0;
  gaddr stack_hi = 0;
  gaddr called_at = ~gaddr{0};    // the stack pointer at the innermost CallGuest that is running
  std::vector<gaddr> tls_blocks;  // on the process heap
};
static_assert(offsetof(Thread, ctx) == 0);

// Offsets in the thread block of a 32-bit guest, and of a 64-bit one.
struct TebLayout {
  uint32_t stack_base, stack_limit, self, process_id, thread_id, tls_array, process_block;
  uint32_t last_error, tls_slots;
};
inline constexpr uint32_t kTebExceptionList = 0;  // 32-bit guests only
inline constexpr uint32_t kTebNoExceptionRecord = 0xFFFFFFFF;
inline constexpr TebLayout kTeb32{0x04, 0x08, 0x18, 0x20, 0x24, 0x2C, 0x30, 0x34, 0xE10};
inline constexpr TebLayout kTeb64{0x08, 0x10, 0x30, 0x40, 0x48, 0x58, 0x60, 0x68, 0x1480};
inline constexpr uint32_t kGuestProcessId = 0x1000;

// The host stack of every guest thread: a guest call costs a host frame.
inline constexpr size_t kHostStack = 256 << 20;

// Thrown to end the guest thread that throws it. It passes through host handlers and translated
// code alike, so nothing between may swallow it.
struct GuestThreadExit {
  uint32_t code = 0;
};

// The guest thread that the calling host thread runs; null on threads that run no guest code.
Thread* CurrentThread();

// Makes the calling host thread the one that runs this guest thread.
void EnterThread(Thread& thread);

// Makes a thread with its guest stack (1 MiB at least) and thread block; it starts nothing.
Thread& CreateGuestThread(uint64_t stack_size);

// Calls `visit` for every thread that has not ended. None is made or ends meanwhile.
void ForEachThread(const std::function<void(const Thread&)>& visit);

// Runs a guest function on a host thread of its own. At its end the thread is no more, and its
// stack and thread block serve the next one.
void StartHostThread(Thread& thread, gaddr entry, uint64_t param);

// Runs host code that may call guest code on a host thread of its own.
void StartServiceThread(Thread& thread, std::function<void()> body);

// Runs the entry on the calling host thread until it returns or ends its thread; gives the
// thread's exit code and reports it to the waiting guest threads.
uint32_t RunGuestThread(Thread& thread, gaddr entry, const uint64_t* param);

// Calls a guest function on the calling thread and gives its result register. Hold no lock that
// the guest's code may need.
uint64_t CallGuest(Ctx& ctx, gaddr target, std::initializer_list<uint64_t> args);

// Between 2 and 8, whatever the host has.
uint32_t GuestProcessorCount();

}  // namespace recomp
