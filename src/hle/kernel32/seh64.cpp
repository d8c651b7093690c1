/*
 * Dispatches exceptions and unwinds for 64-bit guests by climbing the guest stack one function at
 * a time. Raise puts the exception record and the context in guest memory, then FunctionAt yields
 * frame after frame and CallHandler runs the handlers found, until one continues execution. A
 * handler may instead unwind: UnwindTo climbs again from the registers at the raise, runs the
 * termination handlers up to the target frame and leaves by a C++ throw. The two sides share a
 * per-thread stack of dispatches in progress, so an unwind needs a Raise still active on the same
 * thread.
 */
#include "hle/kernel32/seh64.h"

#include <algorithm>
#include <cstddef>
#include <optional>
#include <vector>

#include "hle/kernel32/exception_record.h"
#include "runtime/dispatch.h"
#include "runtime/imports/hle.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"
#include "runtime/threads/thread.h"

namespace recomp::hle::seh64 {
namespace {

// WriteContext fills the general registers, rip, the xmm registers, eflags and both mxcsr fields;
// the rest keeps these defaults. ReadContext takes back only the general registers, rip and xmm.
struct Context {
  uint64_t home[6] = {};
  uint32_t flags = 0x10001F;
  uint32_t mxcsr = 0;
  uint16_t cs = 0x33, ds = 0x2B, es = 0x2B, fs = 0x53, gs = 0x2B, ss = 0x2B;
  uint32_t eflags = 0;
  uint64_t debug[6] = {};
  uint64_t gpr[16] = {};
  uint64_t rip = 0;
  uint16_t fpu_control = 0x27F;  // here begins the save area of FXSAVE
  uint16_t fpu[11] = {};
  uint32_t fpu_mxcsr = 0;
  uint32_t fpu_registers[33] = {};
  Xmm xmm[16];
  uint8_t vectors[560] = {};
};
static_assert(sizeof(Context) == 1232 && offsetof(Context, gpr) == 120 &&
              offsetof(Context, fpu_control) == 256 && offsetof(Context, fpu_mxcsr) == 280 &&
              offsetof(Context, xmm) == 416);

// What a handler learns about its function.
struct DispatcherContext {
  uint64_t control_pc = 0;
  uint64_t image_base = 0;
  uint64_t function = 0;
  uint64_t frame = 0;
  // Stays zero except in the call that UnwindTo makes to the target frame's own handler.
  uint64_t target_ip = 0;
  uint64_t context = 0;
  uint64_t handler = 0;
  uint64_t handler_data = 0;
  uint64_t history = 0;
  uint64_t scope_index = 0;
};
static_assert(sizeof(DispatcherContext) == 80);

// The general registers lie in the context in the processor's numbering.
static_assert(offsetof(Ctx, rsp) == 8 * unwind::kRsp && offsetof(Ctx, r15) == 8 * 15);
// Copies of this length between Ctx and unwind::Regs rely on the general registers coming first in
// Ctx.
constexpr size_t kGprBytes = sizeof(unwind::Regs::gpr);

// A stack, because a handler may raise an exception of its own while an outer one is still being
// dispatched.
thread_local std::vector<Dispatching> t_dispatching;

// Guest memory below the stack pointer, for the records that handlers get. The handlers' own frames
// lie below that. Leave() puts the stack pointer back; a handler that goes on elsewhere has set its
// own.
class Scratch {
 public:
  // Rounds down to 16 bytes, as the records need. With rsp 0x20FF38 and size 0x900, the base is
  // 0x20F630 and the handlers start from rsp 0x20F5F0.
  Scratch(Ctx& ctx, uint64_t size)
      : ctx_(ctx), rsp_(ctx.rsp), base_((rsp_ - size) & ~uint64_t{15}) {
    constexpr uint64_t kNeededStack = 0x10000;
    constexpr uint64_t kHomeSlots = 0x40;
    if (base_ < CurrentThread()->stack_lo + kNeededStack) {
      FatalF("guest stack exhausted dispatching an exception (rsp %08llX)", Printable(rsp_));
    }
    // A callee in the Windows x64 convention may store its register arguments just above its
    // return address; this gap keeps such writes off the records.
    ctx_.rsp = base_ - kHomeSlots;
  }

  gaddr base() const { return base_; }
  void Leave() const { ctx_.rsp = rsp_; }

 private:
  Ctx& ctx_;
  const uint64_t rsp_;
  const gaddr base_;
};

// What the records take there.
constexpr uint64_t kRecordRoom = 0x100;
constexpr uint64_t kContextRoom = 0x500;
// Raise uses the record at 0, its context at 0x100, the caller's context at 0x600 and the
// dispatcher context at 0xB00, which ends at 0xB50. An unwind needs only the last two, at 0 and
// 0x500.
constexpr uint64_t kRaiseScratch = 0x1100;
constexpr uint64_t kUnwindScratch = 0x900;
static_assert(sizeof(ExceptionRecord<uint64_t>) <= kRecordRoom && sizeof(Context) <= kContextRoom);

class DispatchingScope {
 public:
  explicit DispatchingScope(const Dispatching& dispatching) {
    t_dispatching.push_back(dispatching);
  }
  ~DispatchingScope() { t_dispatching.pop_back(); }
  // A copy would pop a second time and take an outer dispatch off the stack.
  DispatchingScope(const DispatchingScope&) = delete;
  DispatchingScope& operator=(const DispatchingScope&) = delete;
};

// One function's frame, seen from inside and, in `caller`, from where it was called.
struct Frame {
  DispatcherContext about;
  unwind::Regs inside;
  unwind::Regs caller;
};

// The frame that the registers lie in; none at the end of the stack. Functions without an entry in
// their image's directory are leaves: their return address is all that they have on the stack.
std::optional<Frame> FunctionAt(unwind::Regs regs, uint8_t handler_types) {
  // Bounds the climb through return addresses that have no directory entry, so that a damaged
  // stack cannot keep it going for long.
  constexpr int kMostLeaves = 64;
  const Thread& thread = *CurrentThread();
  uint64_t& rsp = regs.gpr[unwind::kRsp];
  for (int i = 0; i < kMostLeaves; ++i) {
    const PeImage* image = ImageAt(regs.rip);
    // Checked anew after each leaf, before anything is read through rsp.
    if (!image || rsp < thread.stack_lo || rsp >= thread.stack_hi) return {};
    if (const gaddr function = unwind::Lookup(*image, regs.rip)) {
      Frame frame{
          .about = {.control_pc = regs.rip, .image_base = image->image_base, .function = function},
          .inside = regs,
          .caller = regs};
      // Turns `caller` from a copy of the inside registers into those after the function's return,
      // and fills in the handler, which is zero when there is none of the wanted type.
      frame.about.frame =
          unwind::VirtualUnwind(image->image_base, function, frame.caller, handler_types,
                                frame.about.handler, frame.about.handler_data);
      return frame;
    }
    // Returns from the leaf: with rsp 0x1000, rip comes from 0x1000 and rsp becomes 0x1008.
    regs.rip = Rd64(rsp);
    rsp += 8;
  }
  return {};
}

// `work` is where the handler's own records go: the caller's context and, behind it, the function.
uint32_t CallHandler(Ctx& ctx, Frame& frame, gaddr record, gaddr raise_context, gaddr work) {
  const gaddr dispatcher_context = work + kContextRoom;
  WriteContext(work, frame.caller, ctx);
  // Must be set before the record is copied to the guest, or the handler would see a null context.
  frame.about.context = work;
  Wr(dispatcher_context, frame.about);
  return static_cast<uint32_t>(CallGuest(
      ctx, frame.about.handler, {record, frame.about.frame, raise_context, dispatcher_context}));
}

void SetRegisters(Context& context, const unwind::Regs& regs) {
  std::ranges::copy(regs.gpr, context.gpr);
  context.rip = regs.rip;
  std::ranges::copy(regs.xmm, context.xmm);
}

void AddFlags(gaddr record, uint32_t flags) {
  Wr32(record + kExceptionFlags, Rd32(record + kExceptionFlags) | flags);
}

}  // namespace

unwind::Regs AtReturn(const Ctx& ctx) {
  unwind::Regs regs;
  std::memcpy(regs.gpr, &ctx, kGprBytes);
  // Expects rsp to point at the return address still, as on entry to the call; the return would
  // pop those 8 bytes.
  regs.gpr[unwind::kRsp] += 8;
  regs.rip = Rd64(ctx.rsp);
  std::ranges::copy(ctx.xmm, regs.xmm);
  return regs;
}

void WriteContext(gaddr address, const unwind::Regs& regs, const Ctx& ctx) {
  Context context;
  context.mxcsr = context.fpu_mxcsr = ctx.mxcsr;
  context.eflags = ctx.eflags;
  SetRegisters(context, regs);
  Wr(address, context);
}

unwind::Regs ReadContext(gaddr address) {
  const auto context = Rd<Context>(address);
  unwind::Regs regs;
  std::ranges::copy(context.gpr, regs.gpr);
  regs.rip = context.rip;
  std::ranges::copy(context.xmm, regs.xmm);
  return regs;
}

// The pointer holds only until the next dispatch starts or ends on this thread, since the vector
// may then move or drop the entry.
const Dispatching* Current() {
  return t_dispatching.empty() ? nullptr : &t_dispatching.back();
}

void Raise(Ctx& ctx, uint32_t code, uint32_t flags, const uint64_t* parameters, uint32_t count,
           const unwind::Regs& regs) {
  ExceptionRecord<uint64_t> exception{
      .code = code, .flags = flags & kExceptionNoncontinuable, .address = regs.rip};
  exception.count = std::min(count, kMaxParameters);
  std::copy_n(parameters, exception.count, exception.parameters.begin());

  const Scratch scratch(ctx, kRaiseScratch);
  const gaddr record = scratch.base();
  const gaddr raise_context = record + kRecordRoom;
  Wr(record, exception);
  WriteContext(raise_context, regs, ctx);
  if (g_trace) {
    TraceF("  x64 exception %08X at %08llX, dispatching\n", code, Printable(regs.rip));
  }

  // Also popped when a GuestResume is thrown through here, so an abandoned dispatch does not stay
  // behind.
  const DispatchingScope dispatching({record, raise_context, regs});
  unwind::Regs at = regs;
  for (uint32_t disposition = kContinueSearch; disposition == kContinueSearch;) {
    std::optional<Frame> frame = FunctionAt(at, unwind::kExceptionHandler);
    if (!frame) {
      FatalF("unhandled guest exception %08X raised at %08llX (params %u: %llX %llX)", code,
             Printable(regs.rip), count, Printable(exception.parameters[0]),
             Printable(exception.parameters[1]));
    }
    // Steps outward before the handler test, so that a function without a handler is passed and
    // not found again.
    at = frame->caller;
    if (frame->about.handler == 0) continue;
    disposition = CallHandler(ctx, *frame, record, raise_context, raise_context + kContextRoom);
    if (disposition > kContinueSearch) {
      FatalF("x64 exception %08X: handler %08llX returned disposition %u", code,
             Printable(frame->about.handler), disposition);
    }
  }

  // Tests the host's copy of the flags, which handlers cannot change through the guest's record.
  if (exception.flags != 0) {
    FatalF("a handler continued the noncontinuable exception %08X", code);
  }
  const unwind::Regs next = ReadContext(raise_context);
  // Handlers may change the other general registers, but execution has to go on exactly where the
  // exception was raised.
  if (next.rip != regs.rip || next.gpr[unwind::kRsp] != regs.gpr[unwind::kRsp]) {
    FatalF("a handler continued exception %08X elsewhere (rip %08llX): not supported", code,
           Printable(next.rip));
  }
  std::memcpy(static_cast<void*>(&ctx), next.gpr, kGprBytes);
  // Has to follow the copy, which set rsp to its value at the raise. For a call that is 8 above
  // the entry value, and the return address must still be on the stack when the call ends.
  scratch.Leave();
}

unwind::Regs UnwindBelow(Ctx& ctx, gaddr record, gaddr target_frame) {
  const Dispatching* const dispatching = Current();
  if (!dispatching) FatalF("unwind with no exception being dispatched");
  // Both fields are read before any handler runs, since a nested raise could move the vector's
  // entries and leave the pointer dangling.
  const gaddr raise_context = dispatching->context;
  AddFlags(record, kExceptionUnwinding);
  const Scratch scratch(ctx, kUnwindScratch);
  // Starting at the raise and not at the registers in `ctx` leaves out the frames of the handlers
  // running for this dispatch.
  unwind::Regs at = dispatching->at;
  for (;;) {
    std::optional<Frame> frame = FunctionAt(at, unwind::kTerminationHandler);
    // Frames lie at higher addresses the further out they are, so a frame above the target means
    // that the target was missed.
    if (!frame || target_frame < frame->about.frame) {
      FatalF("unwind: target frame %08llX not found on the stack", Printable(target_frame));
    }
    if (frame->about.frame == target_frame) {
      scratch.Leave();
      // The target's own handler has not run yet; UnwindTo calls it with the additional target
      // flag.
      return frame->inside;
    }
    at = frame->caller;
    if (frame->about.handler != 0) {
      CallHandler(ctx, *frame, record, raise_context, scratch.base());
    }
  }
}

void UnwindTo(Ctx& ctx, gaddr record, gaddr target_frame, gaddr target_ip, uint64_t value) {
  const unwind::Regs inside = UnwindBelow(ctx, record, target_frame);
  // These registers already lie inside the target function, so this finds the same frame again,
  // with its handler.
  std::optional<Frame> frame = FunctionAt(inside, unwind::kTerminationHandler);
  if (frame && frame->about.handler != 0) {
    const Scratch scratch(ctx, kUnwindScratch);
    AddFlags(record, kExceptionTargetUnwind);
    frame->about.target_ip = target_ip;
    CallHandler(ctx, *frame, record, Current()->context, scratch.base());
  }
  // The scratch needs no Leave() here, because rsp is replaced along with the other general
  // registers.
  ContinueAt(ctx, inside, target_frame, target_ip, value);
}

void ContinueAt(Ctx& ctx, const unwind::Regs& regs, gaddr target_frame, gaddr target_ip,
                uint64_t value) {
  std::memcpy(static_cast<void*>(&ctx), regs.gpr, kGprBytes);
  std::ranges::copy(regs.xmm, ctx.xmm);
  // Comes after the copy, which would otherwise overwrite the value with the old rax.
  ctx.rax = value;
  if (g_trace) {
    TraceF("  x64 unwind: continuing at %08llX (frame %08llX)\n", Printable(target_ip),
           Printable(target_frame));
  }
  throw GuestResume{target_ip, target_frame, regs.rip};
}

namespace {

uint64_t hle_RtlCaptureContext(Ctx& c) {
  WriteContext(Arg(c, 0), AtReturn(c), c);
  return 0;
}
const Registrar r_RtlCaptureContext("kernel32.dll", "RtlCaptureContext", 1, hle_RtlCaptureContext,
                                    kAlso64);

// Returns 0 and leaves the image base unwritten when the address is in no image or its function
// has no entry. The third argument is not read.
uint64_t hle_RtlLookupFunctionEntry(Ctx& c) {
  const gaddr control_pc = Arg(c, 0);
  const gaddr image_base = Arg(c, 1);
  const PeImage* image = ImageAt(control_pc);
  const gaddr function = image ? unwind::Lookup(*image, control_pc) : 0;
  if (function != 0 && image_base != 0) Wr64(image_base, image->image_base);
  return function;
}
const Registrar r_RtlLookupFunctionEntry("kernel32.dll", "RtlLookupFunctionEntry", 3,
                                         hle_RtlLookupFunctionEntry, kAlso64);

uint64_t hle_RtlVirtualUnwind(Ctx& c) {
  const auto handler_types = static_cast<uint8_t>(Arg(c, 0));
  const gaddr image_base = Arg(c, 1);
  const gaddr control_pc = Arg(c, 2);
  const gaddr function = Arg(c, 3);
  const gaddr context_record = Arg(c, 4);
  const gaddr handler_data_out = Arg(c, 5);
  const gaddr frame_out = Arg(c, 6);

  unwind::Regs regs = ReadContext(context_record);
  // The address given as an argument takes precedence over the rip in the record.
  regs.rip = control_pc;
  gaddr handler, handler_data;
  const gaddr frame =
      unwind::VirtualUnwind(image_base, function, regs, handler_types, handler, handler_data);
  // Reads the whole record again, so that the fields outside the unwound registers go back
  // unchanged.
  auto context = Rd<Context>(context_record);
  SetRegisters(context, regs);
  Wr(context_record, context);
  if (handler_data_out != 0) Wr64(handler_data_out, handler_data);
  Wr64(frame_out, frame);
  return handler;
}
const Registrar r_RtlVirtualUnwind("kernel32.dll", "RtlVirtualUnwind", 8, hle_RtlVirtualUnwind,
                                   kAlso64);

}  // namespace
}  // namespace recomp::hle::seh64
