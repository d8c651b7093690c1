// Leads every guest branch that is not a direct call to its translated function, and ends the
// program where translated code cannot go on.
#pragma once

#include <cstdint>

#include "runtime/cpu/ctx.h"
#include "runtime/memory/guest_base.h"

namespace recomp {

// One translated entry point. The table of a translation ascends by address.
struct LiftedFn {
  uint64_t va;
  GuestFn fn;
};

// Called by a static initialiser of the table's own unit; keeps the pointer.
void RegisterLiftedFunctions(const LiftedFn* table, uint32_t count);

// Builds the dispatch tables of the mapped images and installs the fault handler.
void InitDispatch();

// Runs the code at `target` and returns when it returns. `from` is the address of the branch.
void Dispatch(Ctx& ctx, gaddr target, gaddr from);

// A guest jump out of its own frame, on its way up the host stack to the translated function whose
// frame pointer is `ebp`.
struct GuestResume {
  uint64_t target = 0;
  uint64_t ebp = 0;
  uint64_t from = 0;
};

// Goes on inside the frame that the jump names; the function that claimed it returns afterwards.
//
// Catch blocks and __finally blocks are called, with the ebp of the function that they are part of.
// One may have claimed a jump that is meant for the function. The guest's stack pointer tells: it
// goes on at `outer_stack`, where the stack of the block's caller begins, or above. Such a jump is
// thrown again.
void Resume(Ctx& ctx, GuestResume resume, gaddr outer_stack);

// For translations that do not say where that is; the innermost CallGuest stands in. It is right
// for catch blocks, which run only for an exception that host code has offered to the guest, but
// not for a __finally block that the function calls itself.
void Resume(Ctx& ctx, GuestResume resume);

// Where the translation ends. `va` is the address of the instruction concerned.
[[noreturn]] void Unimplemented(Ctx& ctx, gaddr va, const char* mnemonic);
[[noreturn]] void BadJump(Ctx& ctx, gaddr va, gaddr target);
[[noreturn]] void Unreachable(Ctx& ctx, gaddr va);
// Translated code carries instructions after these two, so they are declared as if they returned.
void Trap(Ctx& ctx, gaddr va);
void RaiseDivideError(Ctx& ctx, gaddr va);

// The guest's processor: identification, time stamps, extended control registers.
void Cpuid(Ctx& ctx);
uint64_t Rdtsc(Ctx& ctx);
void Xgetbv(Ctx& ctx);

// Writes the arguments of a guest function to the log, with the texts that they point at.
void Probe(Ctx& ctx, gaddr va, const char* name);

}  // namespace recomp
