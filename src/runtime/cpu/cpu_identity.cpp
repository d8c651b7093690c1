// The processor that the guest sees: a family 6 Pentium M for 32-bit guests, an AMD64 one for
// 64-bit guests. What it reports decides which code paths a game takes.
#include <cstdint>

#include "platform/clock.h"
#include "runtime/dispatch.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"
#include "runtime/threads/thread.h"

namespace recomp {
namespace {

struct CpuidResult {
  uint32_t eax = 0, ebx = 0, ecx = 0, edx = 0;
};

// x87, VME, DE, PSE, TSC, MSR, PAE, MCE, CX8, SEP, MTRR, PGE, MCA, CMOV, PAT, PSE36, MMX, FXSR,
// SSE and SSE2.
constexpr uint32_t kFeatures = 0x0783F9FF;

CpuidResult Cpuid32(uint32_t leaf) {
  switch (leaf) {
    case 0:
      return {2, 0x756E6547, 0x6C65746E, 0x49656E69};  // "GenuineIntel"
    case 1:
      return {0x6D8, 0, 0, kFeatures};
    default:
      return {};
  }
}

CpuidResult Cpuid64(uint32_t leaf) {
  constexpr uint32_t kModel = 0x700F01;
  constexpr uint32_t kCacheLine = 0x800;  // CLFLUSH size, in units of 8 bytes
  switch (leaf) {
    case 0:
      return {1, 0x68747541, 0x444D4163, 0x69746E65};  // "AuthenticAMD"
    case 1:
      return {kModel, GuestProcessorCount() << 16 | kCacheLine, 0, kFeatures};
    case 0x80000000:
      return {0x80000001, 0x68747541, 0x444D4163, 0x69746E65};
    case 0x80000001:
      return {kModel, 0, 0x21, 0x20100800};  // LAHF, LZCNT; SYSCALL, NX, long mode
    default:
      return {};
  }
}

}  // namespace

void Cpuid(Ctx& ctx) {
  if (g_proc && g_proc->x64) {
    const CpuidResult result = Cpuid64(ctx.eax);
    ctx.rax = result.eax;
    ctx.rbx = result.ebx;
    ctx.rcx = result.ecx;
    ctx.rdx = result.edx;
  } else {
    const CpuidResult result = Cpuid32(ctx.eax);
    ctx.eax = result.eax;
    ctx.ebx = result.ebx;
    ctx.ecx = result.ecx;
    ctx.edx = result.edx;
  }
}

uint64_t Rdtsc(Ctx&) {
  constexpr uint64_t kTicksPerNs = 3;
  return platform::MonotonicNs() * kTicksPerNs;
}

void Xgetbv(Ctx& ctx) {
  constexpr uint64_t kX87AndSse = 3;
  if (ctx.ecx != 0) FatalF("xgetbv of XCR%u", ctx.ecx);
  ctx.rax = kX87AndSse;
  ctx.rdx = 0;
}

}  // namespace recomp
