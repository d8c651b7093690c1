// Structured exception handling of 64-bit guests: handlers belong to functions, not to a chain on
// the stack, and are found by unwinding.
#pragma once

#include <cstdint>

#include "runtime/cpu/ctx.h"
#include "runtime/images/unwind.h"
#include "runtime/memory/guest.h"

namespace recomp::hle::seh64 {

// The registers as they will be when the call being handled has returned.
unwind::Regs AtReturn(const Ctx& ctx);

// The guest's CONTEXT record, written whole.
void WriteContext(gaddr address, const unwind::Regs& regs, const Ctx& ctx);
unwind::Regs ReadContext(gaddr address);

// An exception whose handlers are being called.
struct Dispatching {
  gaddr record = 0;   // its EXCEPTION_RECORD
  gaddr context = 0;  // the CONTEXT at the raise
  unwind::Regs at;
};

// The innermost one of the calling thread, or null.
const Dispatching* Current();

// Offers an exception to the handlers of the functions on the guest's stack. Returns when one of
// them continues execution; `regs` are the registers at the raise.
void Raise(Ctx& ctx, uint32_t code, uint32_t flags, const uint64_t* parameters, uint32_t count,
           const unwind::Regs& regs);

// Runs the termination handlers of all functions below the target frame and gives the registers
// inside that frame.
unwind::Regs UnwindBelow(Ctx& ctx, gaddr record, gaddr target_frame);

// The same, then the target frame's own, and goes on at `target_ip` with `value` in rax.
[[noreturn]] void UnwindTo(Ctx& ctx, gaddr record, gaddr target_frame, gaddr target_ip,
                           uint64_t value);
[[noreturn]] void ContinueAt(Ctx& ctx, const unwind::Regs& regs, gaddr target_frame,
                             gaddr target_ip, uint64_t value);

}  // namespace recomp::hle::seh64
