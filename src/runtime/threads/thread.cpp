#include "runtime/threads/thread.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cfenv>
#include <cfloat>
#include <cstring>
#include <iterator>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>

#include "base/scoped_value.h"
#include "platform/host_thread.h"
#include "runtime/dispatch.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/kernel.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp {
namespace {

constexpr uint64_t kMinimumGuestStack = 0x100000;
constexpr uint64_t kStackHeadroom = 16;  // between the first stack pointer and the stack's top
constexpr uint64_t kStackGuard = 0x10000;
constexpr uint32_t kTlsArraySlots = 64;
constexpr uint16_t kInitialFpuControl = 0x27F;  // all exceptions masked, 53 bits, to nearest
constexpr uint32_t kInitialMxcsr = 0x1F80;

// Thread blocks lie below each other, from just under `top` down.
struct TebRegion {
  gaddr top;
  gaddr bottom;
  uint64_t step;
};
constexpr TebRegion kTebRegion32{0x7FFDE000, kLayout32.thunk_base + kThunkRegionSize, 0x1000};
constexpr TebRegion kTebRegion64{0xFFD000000, 0xFFC000000, 0x2000};

thread_local Thread* t_current = nullptr;

std::mutex g_threads_mu;
std::map<uint32_t, std::unique_ptr<Thread>> g_threads;  // by id, which is never used again
gaddr g_next_teb = 0;            // the next new block lies below this one; 0 before the first
std::vector<gaddr> g_free_tebs;  // of threads that have ended

gaddr PlaceTeb() {
  const TebRegion& region = g_proc->x64 ? kTebRegion64 : kTebRegion32;
  const std::lock_guard lock(g_threads_mu);
  if (!g_free_tebs.empty()) {
    const gaddr teb = g_free_tebs.back();
    g_free_tebs.pop_back();
    std::memset(GPtr(teb), 0, region.step);
    return teb;
  }
  const gaddr teb = (g_next_teb ? g_next_teb : region.top) - region.step;
  if (teb < region.bottom) FatalF("too many guest threads");
  if (!g_proc->mem.Commit(teb, region.step, Prot::RW)) FatalF("cannot commit a thread block");
  g_next_teb = teb;
  return teb;
}

gaddr NewTlsBlock(Thread& thread, uint64_t size) {
  return thread.tls_blocks.emplace_back(MustAllocProcess(size, true));
}

// The thread's copy of what an image wants each thread to have.
gaddr CopyTlsTemplate(Thread& thread, const PeTls& tls) {
  constexpr uint64_t kSlack = 16;
  const uint64_t raw_size = tls.raw_end - tls.raw_start;
  const gaddr block = NewTlsBlock(thread, raw_size + tls.zero_fill + kSlack);
  std::memcpy(GPtr(block), GPtr(tls.raw_start), raw_size);
  return block;
}

gaddr MakeTlsArray(Thread& thread) {
  const uint32_t width = g_proc->x64 ? 8 : 4;
  const gaddr array = NewTlsBlock(thread, uint64_t{kTlsArraySlots} * width);
  if (g_proc->img.has_tls) WritePointer(array, CopyTlsTemplate(thread, g_proc->img.tls));
  for (const Module& module : g_proc->modules) {
    if (module.tls_index < 0) continue;
    WritePointer(array + static_cast<uint64_t>(module.tls_index) * width,
                 CopyTlsTemplate(thread, module.img.tls));
  }
  return array;
}

// The lowest part stays closed. Without it, a stack that overflows would spoil what lies below,
// like the stack of the thread before.
void ReserveStack(Thread& thread, uint64_t wanted) {
  const uint64_t size =
      RoundUp(std::clamp(wanted, kMinimumGuestStack, g_proc->mem.size()), kGuestPage);
  const gaddr guard = g_proc->vm.Reserve(0, kStackGuard + size, false);
  thread.stack_lo = guard + kStackGuard;
  thread.stack_hi = thread.stack_lo + size;
  if (guard == 0 || !g_proc->vm.Commit(thread.stack_lo, size, Prot::RW)) {
    FatalF("cannot reserve a %llu byte guest stack", Printable(size));
  }
}

void InitTeb(Thread& thread) {
  const TebLayout& at = g_proc->x64 ? kTeb64 : kTeb32;
  if (!g_proc->x64) Wr32(thread.teb + kTebExceptionList, kTebNoExceptionRecord);
  WritePointer(thread.teb + at.stack_base, thread.stack_hi);
  WritePointer(thread.teb + at.stack_limit, thread.stack_lo);
  WritePointer(thread.teb + at.self, thread.teb);
  WritePointer(thread.teb + at.process_id, kGuestProcessId);
  WritePointer(thread.teb + at.thread_id, thread.tid);
  WritePointer(thread.teb + at.tls_array, MakeTlsArray(thread));
  WritePointer(thread.teb + at.process_block, Layout().process_block);
}

void ResetRegisters(Thread& thread) {
  Ctx& ctx = thread.ctx;
  ctx = {};
  if (g_proc->x64) {
    ctx.gs_base = thread.teb;
  } else {
    ctx.fs_base = static_cast<uint32_t>(thread.teb);
  }
  ctx.rsp = thread.stack_hi - kStackHeadroom;
  ctx.thread = &thread;
  x87::Init(ctx.fpu);
  x87::SetControlWord(ctx.fpu, kInitialFpuControl);
  ctx.mxcsr = kInitialMxcsr;
}

// Fast runs of x87 instructions compute on host doubles, and so rely on the host's defaults. Gives
// what is wrong with them, or null.
const char* HostFpFault() {
  if (std::fegetround() != FE_TONEAREST) return "rounding mode is not to nearest";
  std::fenv_t environment;
  if (std::fegetenv(&environment) != 0) return "fegetenv failed";

  // Volatile, so that the processor computes here and not the compiler.
  volatile double one = 1;
  volatile double half_ulp = DBL_EPSILON / 2;
  volatile double more_than_half = 3 * DBL_EPSILON / 4;
  if (one + half_ulp != one || one + more_than_half == one || -one - more_than_half == -one) {
    return "rounding is not to nearest even";
  }
  // A comparison would itself take a denormal for zero.
  const auto is_zero = [](double value) { return std::bit_cast<uint64_t>(value) == 0; };
  volatile double smallest_normal = DBL_MIN;
  if (is_zero(smallest_normal * 0.25)) return "denormal results are flushed to zero";
  volatile double denormal = std::bit_cast<double>(uint64_t{0x4000});
  if (is_zero(denormal * 0x1p100)) return "denormal operands are treated as zero";
  return nullptr;
}

void CheckHostFp() {
  if (const char* fault = HostFpFault()) FatalF("host floating-point environment: %s", fault);
}

[[noreturn]] void UnclaimedJump(const GuestResume& jump) {
  FatalF("no frame %08llX for the guest jump from %08llX to %08llX", Printable(jump.ebp),
         Printable(jump.from), Printable(jump.target));
}

// Gives back what CreateGuestThread took. The id stays taken, since handles may still know it.
void ReleaseGuestThread(Thread& thread) {
  std::unique_ptr<Thread> owner;
  {
    const std::lock_guard lock(g_threads_mu);
    owner = std::move(g_threads.extract(thread.tid).mapped());
    g_free_tebs.push_back(thread.teb);
  }
  g_proc->vm.Release(thread.stack_lo - kStackGuard, true);
  for (const gaddr block : thread.tls_blocks) HeapFreeProcess(block);
  t_current = nullptr;
}

uint32_t RunToItsEnd(Thread& thread, gaddr entry, const uint64_t* param) {
  std::atomic_thread_fence(std::memory_order_seq_cst);
  EnterThread(thread);
  try {
    return static_cast<uint32_t>(param ? CallGuest(thread.ctx, entry, {*param})
                                       : CallGuest(thread.ctx, entry, {}));
  } catch (const GuestThreadExit& exit) {
    return exit.code;
  } catch (const GuestResume& jump) {
    UnclaimedJump(jump);
  }
}

void SpawnHostThread(std::function<void()> body) {
  if (!platform::StartDetachedThread(kHostStack, std::move(body))) FatalF("pthread_create failed");
}

uint64_t CallGuest32(Ctx& ctx, gaddr target, std::initializer_list<uint64_t> args) {
  const uint32_t esp = ctx.esp;
  const auto push = [&ctx](uint64_t value) {
    ctx.esp -= 4;
    Wr32(ctx.esp, static_cast<uint32_t>(value));
  };
  for (auto arg = std::rbegin(args); arg != std::rend(args); ++arg) push(*arg);
  push(kLayout32.return_sentinel);
  Dispatch(ctx, target, kLayout32.return_sentinel);
  ctx.esp = esp;
  return ctx.eax;
}

uint64_t CallGuest64(Ctx& ctx, gaddr target, std::initializer_list<uint64_t> args) {
  constexpr size_t kRegisterArgs = 4;  // each has a stack slot too
  const uint64_t rsp = ctx.rsp;
  const gaddr frame = (rsp - 8 * std::max(args.size(), kRegisterArgs)) & ~uint64_t{15};
  uint64_t* const registers[kRegisterArgs] = {&ctx.rcx, &ctx.rdx, &ctx.r8, &ctx.r9};
  size_t i = 0;
  for (const uint64_t arg : args) {
    Wr64(frame + 8 * i, arg);
    if (i < kRegisterArgs) *registers[i] = arg;
    ++i;
  }
  ctx.rsp = frame - 8;
  Wr64(ctx.rsp, kLayout64.return_sentinel);
  Dispatch(ctx, target, kLayout64.return_sentinel);
  ctx.rsp = rsp;
  return ctx.rax;
}

}  // namespace

Thread* CurrentThread() {
  return t_current;
}

void EnterThread(Thread& thread) {
  t_current = &thread;
  CheckHostFp();
}

Thread& CreateGuestThread(uint64_t stack_size) {
  auto thread = std::make_unique<Thread>();
  ReserveStack(*thread, stack_size);
  thread->teb = PlaceTeb();
  thread->tid = g_proc->next_tid.fetch_add(4);
  InitTeb(*thread);
  ResetRegisters(*thread);

  const std::lock_guard lock(g_threads_mu);
  auto& owner = g_threads[thread->tid];
  owner = std::move(thread);
  return *owner;
}

void ForEachThread(const std::function<void(const Thread&)>& visit) {
  const std::lock_guard lock(g_threads_mu);
  for (const auto& [tid, thread] : g_threads) visit(*thread);
}

void StartHostThread(Thread& thread, gaddr entry, uint64_t param) {
  SpawnHostThread([&thread, entry, param] {
    const uint32_t tid = thread.tid;
    const uint32_t exit_code = RunToItsEnd(thread, entry, &param);
    // First, so that whoever waits for the end finds its memory free.
    ReleaseGuestThread(thread);
    g_kernel.thread_ended(tid, exit_code);
  });
}

void StartServiceThread(Thread& thread, std::function<void()> body) {
  SpawnHostThread([&thread, body = std::move(body)] {
    EnterThread(thread);
    // Host code runs here, and its faults are not the guest's.
    const hle::DepthScope host_code(1);
    try {
      body();
    } catch (const GuestThreadExit&) {
      // A callback ended the thread that it ran on.
    } catch (const GuestResume& jump) {
      UnclaimedJump(jump);
    }
  });
}

uint32_t RunGuestThread(Thread& thread, gaddr entry, const uint64_t* param) {
  const uint32_t exit_code = RunToItsEnd(thread, entry, param);
  g_kernel.thread_ended(thread.tid, exit_code);
  return exit_code;
}

uint64_t CallGuest(Ctx& ctx, gaddr target, std::initializer_list<uint64_t> args) {
  const hle::DepthScope guest_code(0);
  const ScopedValue called_at(ctx.thread->called_at, ctx.rsp);
  return g_proc->x64 ? CallGuest64(ctx, target, args) : CallGuest32(ctx, target, args);
}

uint32_t GuestProcessorCount() {
  return std::clamp(std::thread::hardware_concurrency(), 2u, 8u);
}

}  // namespace recomp
