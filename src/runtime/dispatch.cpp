#include "runtime/dispatch.h"

#include <cstdlib>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "platform/clock.h"
#include "runtime/imports/hle.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"
#include "runtime/threads/faults.h"
#include "runtime/threads/thread.h"

namespace recomp {
namespace {

// The translated functions of one image's code section, one entry for each of its bytes, so that a
// guest branch costs a subtraction, a comparison and a load.
struct CodeRange {
  struct Free {
    void operator()(GuestFn* table) const { std::free(table); }
  };

  gaddr lo = 0;
  uint64_t size = 0;
  std::unique_ptr<GuestFn[], Free> table;

  bool Holds(gaddr va) const { return va - lo < size; }
};

// The table of the translation registers itself while static objects are initialised, perhaps
// before this unit's turn: constant initialisation keeps it.
constinit const LiftedFn* g_lifted = nullptr;
constinit uint32_t g_lifted_count = 0;

// Complete before the first guest instruction, and only read from then on.
CodeRange g_exe;
std::vector<CodeRange> g_dlls;
gaddr g_thunk_base = kLayout32.thunk_base;

CodeRange TextOf(const PeImage& image) {
  CodeRange code;
  for (const PeSection& section : image.sections) {
    if (section.name != ".text") continue;
    code.lo = section.va;
    code.size = section.vsize;
  }
  // Tens of megabytes. From calloc, the pages without a function are never touched.
  code.table.reset(static_cast<GuestFn*>(std::calloc(code.size, sizeof(GuestFn))));
  if (!code.table && code.size > 0) FatalF("no memory for the table of functions");
  for (uint32_t i = 0; i < g_lifted_count; ++i) {
    if (code.Holds(g_lifted[i].va)) code.table[g_lifted[i].va - code.lo] = g_lifted[i].fn;
  }
  return code;
}

// Kept out of Dispatch, so that its usual path needs no stack frame.
[[noreturn, gnu::noinline]] void NotCode(gaddr target, gaddr from) {
  FatalF("indirect branch to %08llX from %08llX: not code", Printable(target), Printable(from));
}

[[noreturn, gnu::noinline]] void NotLifted(gaddr target, gaddr from) {
  FatalF(
      "indirect branch to unlifted address %08llX from %08llX (add it to the manifest as a "
      "function entry)",
      Printable(target), Printable(from));
}

const CodeRange& DllCode(gaddr target, gaddr from) {
  for (auto code = g_dlls.rbegin(); code != g_dlls.rend(); ++code) {
    if (code->Holds(target)) return *code;
  }
  NotCode(target, from);
}

// Where the guest's stack stands when it has gone on. The blocks of structured exception handlers
// load the pointer themselves, from below their frame's record.
gaddr StackBehind(const Ctx& ctx, const GuestResume& jump) {
  constexpr uint32_t kRecord = 16, kSavedStack = 24;  // below the frame pointer
  const bool loads_it = ctx.fs_base != 0 &&           // a 64-bit guest has no list of records
                        Rd32(ctx.fs_base + kTebExceptionList) == jump.ebp - kRecord;
  return loads_it ? Rd32(jump.ebp - kSavedStack) : ctx.rsp;
}

}  // namespace

void RegisterLiftedFunctions(const LiftedFn* table, uint32_t count) {
  g_lifted = table;
  g_lifted_count = count;
}

void InitDispatch() {
  if (!g_lifted) {
    FatalF("no lifted code registered (link the unit lifted_table into the program)");
  }
  InstallFaultHandler();
  g_thunk_base = Layout().thunk_base;
  g_exe = TextOf(g_proc->img);
  g_dlls.clear();
  for (const Module& module : g_proc->modules) {
    const PeImage& image = module.img;
    const CodeRange& code = g_dlls.emplace_back(TextOf(image));
    if (image.entry != 0 && !(code.Holds(image.entry) && code.table[image.entry - code.lo])) {
      FatalF(
          "%s at %08llX: its entry point %08llX is not lifted (translate that module at the same "
          "base address)",
          module.name.c_str(), Printable(image.image_base), Printable(image.entry));
    }
  }
}

// Every way out of here is a host tail call: a guest loop that goes round by jumps must not use up
// the host stack.
void Dispatch(Ctx& ctx, gaddr target, gaddr from) {
  const CodeRange* code = &g_exe;
  if (!code->Holds(target)) {
    if (target - g_thunk_base < kThunkRegionSize) return hle::CallThunk(ctx, target);
    code = &DllCode(target, from);
  }
  const GuestFn fn = code->table[target - code->lo];
  if (!fn) NotLifted(target, from);
  fn(ctx);
}

void Resume(Ctx& ctx, GuestResume resume) {
  Resume(ctx, resume, ctx.thread->called_at);
}

void Resume(Ctx& ctx, GuestResume resume, gaddr outer_stack) {
  if (StackBehind(ctx, resume) >= outer_stack) throw resume;
  if (g_trace) {
    TraceF("  resume at %08llX in frame %08llX (from %08llX, esp %08X)\n", Printable(resume.target),
           Printable(resume.ebp), Printable(resume.from), ctx.esp);
  }
  for (bool again = true; again;) {
    again = false;
    try {
      Dispatch(ctx, resume.target, resume.from);
    } catch (const GuestResume& next) {
      if (next.ebp != resume.ebp || StackBehind(ctx, next) >= outer_stack) throw;
      resume = next;
      again = true;
    }
  }
}

void Unimplemented(Ctx&, gaddr va, const char* mnemonic) {
  FatalF("unimplemented instruction at %08llX: %s", Printable(va), mnemonic);
}

void BadJump(Ctx&, gaddr va, gaddr target) {
  FatalF("branch at %08llX to %08llX outside lifted code", Printable(va), Printable(target));
}

void Unreachable(Ctx&, gaddr va) {
  FatalF("returned from a no-return call at %08llX", Printable(va));
}

void Trap(Ctx&, gaddr va) {
  FatalF("breakpoint/trap instruction at %08llX", Printable(va));
}

void RaiseDivideError(Ctx&, gaddr va) {
  FatalF("integer divide error (#DE) at %08llX", Printable(va));
}

}  // namespace recomp
