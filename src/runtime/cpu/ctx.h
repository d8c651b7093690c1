// The register file of one guest thread. Every translated function and every host handler gets it
// by reference, so its layout is part of every compiled translation.
#pragma once

#include <cstddef>
#include <cstdint>

#include "runtime/x87/state.h"

namespace recomp {

struct Thread;

struct Xmm {
  uint8_t b[16] = {};
};

inline constexpr uint32_t kInitialEFlags = 0x202;

struct Ctx {
  union {
    uint64_t rax = 0;
    uint32_t eax;
  };
  union {
    uint64_t rcx = 0;
    uint32_t ecx;
  };
  union {
    uint64_t rdx = 0;
    uint32_t edx;
  };
  union {
    uint64_t rbx = 0;
    uint32_t ebx;
  };
  union {
    uint64_t rsp = 0;
    uint32_t esp;
  };
  union {
    uint64_t rbp = 0;
    uint32_t ebp;
  };
  union {
    uint64_t rsi = 0;
    uint32_t esi;
  };
  union {
    uint64_t rdi = 0;
    uint32_t edi;
  };
  uint64_t r8 = 0, r9 = 0, r10 = 0, r11 = 0, r12 = 0, r13 = 0, r14 = 0, r15 = 0;
  uint32_t eflags = kInitialEFlags;
  uint32_t fs_base = 0;  // the thread block of a 32-bit guest
  uint64_t gs_base = 0;  // the thread block of a 64-bit guest
  x87::State fpu{};
  Xmm xmm[16];
  Xmm ymm_hi[16];
  uint32_t mxcsr = 0;
  Thread* thread = nullptr;
};

static_assert(offsetof(Ctx, eax) == 0 && offsetof(Ctx, ecx) == 8 && offsetof(Ctx, edx) == 16 &&
              offsetof(Ctx, ebx) == 24 && offsetof(Ctx, esp) == 32 && offsetof(Ctx, ebp) == 40 &&
              offsetof(Ctx, esi) == 48 && offsetof(Ctx, edi) == 56);
static_assert(offsetof(Ctx, eflags) == 128 && offsetof(Ctx, fs_base) == 132 &&
              offsetof(Ctx, gs_base) == 136 && offsetof(Ctx, fpu) == 144);

using GuestFn = void (*)(Ctx&);

}  // namespace recomp
