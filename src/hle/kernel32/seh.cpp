// Structured exception handling as a 32-bit guest expects it: a chain of registration records on
// the guest's own stack, whose handlers are called one after the other until one continues the
// guest, here or in an earlier frame.
#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <string>

#include "hle/answer.h"
#include "hle/kernel32/exception_record.h"
#include "hle/kernel32/seh.h"
#include "hle/kernel32/seh64.h"
#include "platform/host_thread.h"
#include "runtime/imports/hle.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"
#include "runtime/threads/thread.h"

namespace recomp::hle {
namespace {

constexpr uint32_t kAccessViolation = 0xC0000005;
constexpr uint32_t kStatusUnwind = 0xC0000027;
constexpr uint32_t kCxxException = 0xE06D7363;  // the guest compiler's typed exceptions

using Exception = ExceptionRecord<uint32_t>;

// A registration record: the next record, then the handler.
constexpr uint32_t kRecordHandler = 4;

// The processor's state as handlers see and change it. The debug registers and the extended
// register area stay zero.
struct ContextRecord {
  uint32_t flags = 0x1003F;  // every part is valid
  uint32_t debug[6] = {};
  uint8_t fpu[x87::kSaveBytes] = {};
  uint32_t fpu_extra = 0;
  uint32_t gs = 0, fs = 0x3B, es = 0x23, ds = 0x23;
  uint32_t edi = 0, esi = 0, ebx = 0, edx = 0, ecx = 0, eax = 0;
  uint32_t ebp = 0, eip = 0, cs = 0x1B, eflags = 0, esp = 0, ss = 0x23;
  uint8_t extended[512] = {};
};
static_assert(sizeof(ContextRecord) == 716 && offsetof(ContextRecord, edi) == 0x9C &&
              offsetof(ContextRecord, eip) == 0xB8 && offsetof(ContextRecord, esp) == 0xC4);

// What a dispatch or an unwind shows to the handlers lies in 2 KiB just below the guest's stack
// pointer; the handlers' own frames follow below that.
class Scratch {
 public:
  explicit Scratch(Ctx& ctx) : top_(ctx.esp) { ctx.esp = top_ - kSize; }

  uint32_t registration() const { return top_ - 0x7F8; }
  uint32_t exception() const { return top_ - 0x7F0; }
  uint32_t context() const { return top_ - 0x7A0; }
  // The guest's stack pointer after RaiseException or RtlUnwind has removed its four arguments.
  uint32_t esp_after_call() const { return top_ + 20; }
  uint32_t top() const { return top_; }

 private:
  static constexpr uint32_t kSize = 0x800;
  uint32_t top_;
};

uint32_t ChainHead(const Ctx& ctx) {
  return Rd32(ctx.fs_base + kTebExceptionList);
}
void SetChainHead(const Ctx& ctx, uint32_t record) {
  Wr32(ctx.fs_base + kTebExceptionList, record);
}
bool EndsChain(uint32_t record) {
  return record == 0 || record == kTebNoExceptionRecord;
}

void FillContext(uint32_t address, const Ctx& ctx, uint32_t eip, uint32_t esp) {
  ContextRecord context;
  x87::State fpu = ctx.fpu;  // saving an x87 unit also initialises it
  x87::Save(fpu, context.fpu);
  context.edi = ctx.edi;
  context.esi = ctx.esi;
  context.ebx = ctx.ebx;
  context.edx = ctx.edx;
  context.ecx = ctx.ecx;
  context.eax = ctx.eax;
  context.ebp = ctx.ebp;
  context.eip = eip;
  context.eflags = ctx.eflags;
  context.esp = esp;
  Wr(address, context);
}

uint32_t CallHandler(Ctx& ctx, const Scratch& scratch, uint32_t exception, uint32_t record) {
  const uint32_t handler = Rd32(record + kRecordHandler);
  return static_cast<uint32_t>(CallGuest(ctx, handler, {exception, record, scratch.context(), 0}));
}

// Calls a handler behind a registration record of our own. An exception that the handler raises
// then walks the chain from there, as it stood when this one was raised.
uint32_t CallHandlerGuarded(Ctx& ctx, const Scratch& scratch, uint32_t record) {
  Wr32(scratch.registration(), ChainHead(ctx));
  Wr32(scratch.registration() + kRecordHandler,
       static_cast<uint32_t>(ThunkFor("kernel32.dll", "@dispatcher_frame")));
  SetChainHead(ctx, scratch.registration());
  const uint32_t disposition = CallHandler(ctx, scratch, scratch.exception(), record);
  SetChainHead(ctx, Rd32(scratch.registration()));
  return disposition;
}

void CheckContinuable(const Exception& exception, const Scratch& scratch, uint32_t handler) {
  if (exception.flags != 0) {
    FatalF("handler %08X continued a noncontinuable exception %08X", handler, exception.code);
  }
  const uint32_t eip = Rd32(scratch.context() + offsetof(ContextRecord, eip));
  if (eip != exception.address) {
    FatalF("handler %08X changed EIP to %08X: not supported", handler, eip);
  }
}

// True when a handler continues execution.
bool WalkChain(Ctx& ctx, const Scratch& scratch, const Exception& exception) {
  const Thread& thread = *CurrentThread();
  for (uint32_t record = ChainHead(ctx); !EndsChain(record); record = Rd32(record)) {
    if (record < thread.stack_lo || record >= thread.stack_hi) {
      FatalF("corrupt SEH chain: record %08X outside the stack", record);
    }
    const uint32_t handler = Rd32(record + kRecordHandler);
    const uint32_t disposition = CallHandlerGuarded(ctx, scratch, record);
    if (disposition == kContinueExecution) {
      CheckContinuable(exception, scratch, handler);
      return true;
    }
    if (disposition != kContinueSearch) {
      WarnF("SEH handler %08X returned disposition %u; continuing search\n", handler, disposition);
    }
  }
  return false;
}

// Offers an exception to the guest's handlers; true when one of them continues execution. The
// general registers are then as it left them in the context record. All else is as it was at the
// raise, also after a search in vain: the interrupted code may rely on it.
bool DispatchException(Ctx& ctx, const Exception& exception) {
  const Ctx raised = ctx;
  const Scratch scratch(ctx);
  Wr(scratch.exception(), exception);
  FillContext(scratch.context(), ctx, exception.address, scratch.esp_after_call());
  if (g_trace) {
    TraceF("  exception %08X at %08X (params %u: %08X %08X), walking SEH chain\n", exception.code,
           exception.address, exception.count, exception.parameters[0], exception.parameters[1]);
  }
  const bool continued = WalkChain(ctx, scratch, exception);
  ctx = raised;
  if (!continued) return false;
  const auto context = Rd<ContextRecord>(scratch.context());
  ctx.edi = context.edi;
  ctx.esi = context.esi;
  ctx.ebx = context.ebx;
  ctx.edx = context.edx;
  ctx.ecx = context.ecx;
  ctx.eax = context.eax;
  ctx.ebp = context.ebp;
  return true;
}

bool OfferAccessViolation(Ctx& ctx, bool write, uint32_t address) {
  return DispatchException(
      ctx, {.code = kAccessViolation, .count = 2, .parameters = {write ? 1u : 0u, address}});
}

// The host opens whole pages of its own. Where those are larger than the guest's, the rest of the
// page would no longer fault, so the guest fills all of it now.
void CompleteHostPage(Ctx& ctx, uint32_t address) {
  const uint64_t host_page = g_proc->mem.host_page();
  GuestAllocator::Region region;
  if (host_page <= kGuestPage || !g_proc->vm.Find(address, region)) return;
  const gaddr start = RoundDown(address, host_page);
  const gaddr end = std::min(start + host_page, region.base + region.size);
  for (gaddr page = std::max(start, region.base); page < end; page += kGuestPage) {
    if (g_proc->mem.IsCommitted(page)) continue;
    OfferAccessViolation(ctx, false, static_cast<uint32_t>(page));
    static std::atomic_flag warned;
    if (!g_proc->mem.IsCommitted(page) && !warned.test_and_set()) {
      WarnF(
          "guest page %08X shares a host page with demand-paged %08X but was not paged in; it "
          "reads as zeros\n",
          static_cast<uint32_t>(page), address);
    }
  }
}

void TraceFault(const Ctx& ctx, bool write, uint32_t address) {
  static const bool traced = EnvSwitch("FAULT_TRACE");
  if (!traced) return;
  WarnF("fault: %s at %08X (esp %08X ebp %08X)\n", write ? "write" : "read", address, ctx.esp,
        ctx.ebp);
  std::fflush(stderr);
  void* frames[32];
  platform::BacktraceSymbolsFd(frames, platform::Backtrace(frames, 32), fileno(stderr));
}

// For descriptions only, so it stops where the guest has no memory.
std::string GuestText(uint32_t address, size_t limit) {
  constexpr uint32_t kLowestPointer = 0x10000;
  std::string text;
  if (address < kLowestPointer) return text;
  for (; g_proc->mem.IsCommitted(address); ++address) {
    if (text.size() == limit) return text + "...";
    const char c = static_cast<char>(Rd8(address));
    if (c == 0) return text;
    if (c > 0 && c < ' ' && c != '\t' && c != '\n') return {};
    text += c;
  }
  return text;
}

// Also for descriptions: zeros where the guest has no memory.
template <class T>
T Peek(uint32_t address) {
  const gaddr last = gaddr{address} + sizeof(T) - 1;
  return g_proc->mem.IsCommitted(address) && g_proc->mem.IsCommitted(last) ? Rd<T>(address) : T{};
}

// The types of a thrown object, from the tables that the guest's compiler made for it, and the
// message that standard exceptions keep behind their vtable pointer.
std::string DescribeCxxException(const Exception& exception) {
  constexpr uint32_t kMostTypes = 8;
  constexpr uint32_t kThrowInfoTypes = 12;  // a count, then the types
  constexpr uint32_t kTypeDescriptor = 4;
  constexpr uint32_t kDescriptorName = 8;
  constexpr uint32_t kObjectMessage = 4;
  if (exception.code != kCxxException || exception.count <= 2) return {};
  const uint32_t object = exception.parameters[1];
  const uint32_t throw_info = exception.parameters[2];
  if (throw_info == 0) return " (a rethrow)";

  char head[48];
  std::snprintf(head, sizeof head, " C++ object %08X, types:", object);
  std::string description = head;
  const uint32_t types = Peek<uint32_t>(throw_info + kThrowInfoTypes);
  for (uint32_t i = 1; i <= std::min(Peek<uint32_t>(types), kMostTypes); ++i) {
    const uint32_t type = Peek<uint32_t>(types + 4 * i);
    const uint32_t descriptor = type ? Peek<uint32_t>(type + kTypeDescriptor) : 0;
    description += ' ';
    description += descriptor ? GuestText(descriptor + kDescriptorName, 128) : "?";
  }
  if (object != 0) {
    const std::string message = GuestText(Peek<uint32_t>(object + kObjectMessage), 256);
    if (!message.empty()) description += "; text: \"" + message + '"';
  }
  return description;
}

uint64_t RaiseException64(Ctx& c) {
  const uint32_t code = Arg32(c, 0);
  const uint32_t flags = Arg32(c, 1);
  const uint32_t given = Arg32(c, 2);
  const gaddr values = Arg(c, 3);
  const uint32_t count = values != 0 ? std::min(given, kMaxParameters) : 0;
  std::array<uint64_t, kMaxParameters> parameters{};
  for (uint32_t i = 0; i < count; ++i) parameters[i] = Rd64(values + 8 * i);
  seh64::Raise(c, code, flags, parameters.data(), count, seh64::AtReturn(c));
  return c.rax;
}

uint64_t hle_RaiseException(Ctx& c) {
  if (g_proc->x64) return RaiseException64(c);
  const uint32_t return_address = static_cast<uint32_t>(ReturnAddress(c));
  const uint32_t code = Arg32(c, 0);
  const uint32_t flags = Arg32(c, 1);
  const uint32_t count = Arg32(c, 2);
  const uint32_t values = Arg32(c, 3);

  Exception exception{
      .code = code, .flags = flags & kExceptionNoncontinuable, .address = return_address};
  if (values != 0) exception.count = std::min(count, kMaxParameters);
  for (uint32_t i = 0; i < exception.count; ++i) exception.parameters[i] = Rd32(values + 4 * i);
  if (DispatchException(c, exception)) return c.eax;
  FatalF("unhandled guest exception %08X raised from %08X (params %u: %08X %08X)", code,
         return_address, count, exception.parameters[0], exception.parameters[1]);
}
const Registrar r_RaiseException("kernel32.dll", "RaiseException", 4, hle_RaiseException, kAlso64);

// Tells the handlers in front of the target frame that their frames end, and takes their records
// off the chain. The guest itself then jumps to where it goes on.
uint64_t hle_RtlUnwind(Ctx& c) {
  const uint32_t return_address = static_cast<uint32_t>(ReturnAddress(c));
  const uint32_t target_frame = Arg32(c, 0);
  const uint32_t target_eip = Arg32(c, 1);
  uint32_t exception = Arg32(c, 2);
  const uint32_t result = Arg32(c, 3);
  if (target_eip != 0 && target_eip != return_address) {
    FatalF("RtlUnwind to %08X, not its return address %08X: unsupported", target_eip,
           return_address);
  }

  const Scratch scratch(c);
  if (exception == 0) {
    exception = scratch.exception();
    Wr(exception, Exception{.code = kStatusUnwind});
  }
  FillContext(scratch.context(), c, return_address, scratch.esp_after_call());
  const uint32_t flags = kExceptionUnwinding | (target_frame == 0 ? kExceptionExitUnwind : 0);
  Wr32(exception + kExceptionFlags, Rd32(exception + kExceptionFlags) | flags);
  for (uint32_t record = ChainHead(c); !EndsChain(record) && record != target_frame;
       record = ChainHead(c)) {
    CallHandler(c, scratch, exception, record);
    SetChainHead(c, Rd32(record));
  }
  c.esp = scratch.top();
  return result;
}
const Registrar r_RtlUnwind("kernel32.dll", "RtlUnwind", 4, hle_RtlUnwind);

uint64_t hle_UnhandledExceptionFilter(Ctx& c) {
  const uint32_t pointers = Arg32(c, 0);  // to the record and the context
  const auto exception = Peek<Exception>(Peek<uint32_t>(pointers));
  FatalF("UnhandledExceptionFilter: exception %08X at %08X%s", exception.code, exception.address,
         DescribeCxxException(exception).c_str());
}
const Registrar r_UnhandledExceptionFilter("kernel32.dll", "UnhandledExceptionFilter", 1,
                                           hle_UnhandledExceptionFilter);

const Registrar r_DispatcherFrameHandler("kernel32.dll", "@dispatcher_frame", kCallerCleans,
                                         Answer<kContinueSearch>);

}  // namespace

bool RaiseAccessViolation(Ctx& ctx, bool write, uint32_t address) {
  // The registers are those of the guest's last call or return. Since then it may have pushed more
  // than `esp` tells, so the handlers start well below.
  constexpr uint32_t kUntoldStack = 0x8000;
  constexpr uint32_t kNeededStack = 0xC000;

  TraceFault(ctx, write, address);
  const Thread& thread = *CurrentThread();
  if (ctx.esp < thread.stack_lo + kNeededStack) {
    FatalF(
        "guest stack exhausted delivering an access violation at %08X (esp %08X, stack "
        "%08X-%08X)",
        address, ctx.esp, static_cast<uint32_t>(thread.stack_lo),
        static_cast<uint32_t>(thread.stack_hi));
  }
  const uint32_t esp = ctx.esp;
  ctx.esp = esp - kUntoldStack;
  const bool continued = OfferAccessViolation(ctx, write, address);
  if (continued) CompleteHostPage(ctx, address);
  ctx.esp = esp;
  return continued;
}

}  // namespace recomp::hle
