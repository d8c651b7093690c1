// The guest's exception handlers, called for exceptions that the guest raises itself and for real
// access violations of functions in the form of translated code.
#include <gtest/gtest.h>

#include <array>
#include <future>
#include <memory>
#include <string>
#include <vector>

#include "hle/buffers.h"
#include "runtime/guarded_call.h"
#include "runtime/guest_process.h"
#include "runtime/lifted.h"
#include "runtime/memory/lazy_mem.h"
#include "runtime/process/process.h"

namespace recomp {
namespace {

using lift::u32;
using namespace test;

// A handler returns one of these two values. Execution goes on with the registers in the context
// record, or the search moves to the next frame of the chain.
constexpr u32 kContinueExecution = 0, kContinueSearch = 1;
constexpr u32 kAccessViolation = 0xC0000005;

// Rd and guest.Put copy this struct as raw bytes, so the order and widths of its fields are part
// of the guest's layout: five words, then room for 15 parameters, 80 bytes in all.
struct ExceptionRecord {
  u32 code, flags, nested, address, count;
  std::array<u32, 15> parameters;
};

// What a handler is called with.
struct Raised {
  // The record is copied, so a test can keep it after the handler returns. The context stays a
  // guest address, because a handler changes the interrupted registers by writing through it.
  explicit Raised(const Ctx& c)
      : record(Rd<ExceptionRecord>(hle::Arg32(c, 0))),
        frame(hle::Arg32(c, 1)),
        context(hle::Arg32(c, 2)) {}

  ExceptionRecord record;
  u32 frame;
  u32 context;
};
// Byte offsets into the x86 context record whose address is a handler's third argument.
constexpr u32 kContextEdx = 0xA8, kContextEcx = 0xAC, kContextEax = 0xB0, kContextEbp = 0xB4,
              kContextEip = 0xB8;

// A registration record on the guest's stack, the first of the chain while it lives.
class Registration {
 public:
  // The old head of the chain is read in the initializer list, before the body overwrites it. The
  // record is two words on the stack, the next record's address and then the handler, and the word
  // at fs_base points to it.
  Registration(GuestProcess& guest, gaddr handler) : ctx_(guest.ctx()), next_(Rd32(ctx_.fs_base)) {
    ctx_.esp -= 8;
    Wr(ctx_.esp, std::array{next_, static_cast<u32>(handler)});
    Wr32(ctx_.fs_base, ctx_.esp);
    address_ = ctx_.esp;
  }
  // Takes esp from the saved address instead of adding to the current value, so the stack is level
  // again whatever esp was in between. Registrations must end in reverse order of their creation,
  // as locals do, or the head would point to a dead record.
  ~Registration() {
    Wr32(ctx_.fs_base, next_);
    ctx_.esp = address_ + 8;
  }
  // A copy would pop the same record a second time.
  Registration(const Registration&) = delete;
  Registration& operator=(const Registration&) = delete;

  u32 address() const { return address_; }

 private:
  // Must stay declared before next_, whose initializer reads through it.
  Ctx& ctx_;
  u32 next_;
  u32 address_;
};

// Calls the guest function that it gets.
uint64_t hle_Call(Ctx& c) {
  return CallGuest(c, hle::Arg(c, 0), {});
}
const hle::Registrar r_Call("test.dll", "Call", 1, hle_Call);

// Writes from host code to an address that the guest chooses, so that a test can fault outside of
// the guest's own functions.
uint64_t hle_Write(Ctx& c) {
  Wr32(hle::Arg(c, 0), 1);
  return 0;
}
const hle::Registrar r_Write("test.dll", "Write", 1, hle_Write);

class GuestExceptions : public testing::Test {
 protected:
  // Puts the values into guest memory and passes their count and address. The result is the eax
  // with which the guest goes on, so a handler that edits the context decides what Raise returns.
  u32 Raise(u32 code, u32 flags = 0, std::vector<u32> values = {}) {
    const u32 array = guest.Alloc(4 * values.size());
    for (size_t i = 0; i < values.size(); ++i) Wr32(array + 4 * i, values[i]);
    return guest.Kernel("RaiseException", code, flags, values.size(), array);
  }

  GuestProcess guest{{kGuardedCallFunctions.begin(), kGuardedCallFunctions.end()}};
};

// The handler edits the context and also its own live registers; just the edits to the context may
// show up after Raise.
TEST_F(GuestExceptions, ContinueWithTheRegistersThatTheHandlerLeft) {
  ExceptionRecord seen{};
  const gaddr handler = guest.Function(0, [&](Ctx& c) {
    const Raised raised(c);
    seen = raised.record;
    Wr32(raised.context + kContextEax, 0xA);
    Wr32(raised.context + kContextEcx, 0xC);
    Wr32(raised.context + kContextEbp, 0xB);
    c.edx = c.ebx = 0xBAD;  // the handler's own registers have no effect
    return kContinueExecution;
  });
  const Registration registration(guest, handler);
  guest.ctx().edx = 0xD;
  // Five values more than a record has room for. The count must be cut to 15, which makes 100 + 14
  // = 114 the last parameter seen.
  std::vector<u32> values(20);
  for (u32 i = 0; i < values.size(); ++i) values[i] = 100 + i;
  EXPECT_EQ(Raise(0x1234, 0, values), 0xAu);
  EXPECT_EQ(guest.ctx().ecx, 0xCu);
  EXPECT_EQ(guest.ctx().ebp, 0xBu);
  // The handler left edx in the context alone, so the value from before the call returns and not
  // 0xBAD.
  EXPECT_EQ(guest.ctx().edx, 0xDu);
  EXPECT_EQ(seen.code, 0x1234u);
  // The return address that calls from the test carry; the messages expected further down name it
  // too.
  EXPECT_EQ(seen.address, 0x7F0FFFF0u);
  EXPECT_EQ(seen.count, 15u);
  EXPECT_EQ(seen.parameters.back(), 114u);
}

TEST_F(GuestExceptions, SearchTheChainFromTheInnermostFrame) {
  std::string order;
  const auto handler = [&](char name, u32 disposition) {
    return guest.Function(0, [&order, name, disposition](Ctx&) {
      order += name;
      return disposition;
    });
  };
  // The outermost handler has to continue, since an exception that no frame takes ends the
  // program.
  const Registration outer(guest, handler('a', kContinueExecution));
  // 2 is neither of the two known answers. It must be reported on stderr and then treated like a
  // continued search.
  const Registration middle(guest, handler('b', 2));
  const Registration inner(guest, handler('c', kContinueSearch));
  testing::internal::CaptureStderr();
  Raise(1);
  EXPECT_EQ(order, "cba");
  EXPECT_NE(
      testing::internal::GetCapturedStderr().find("returned disposition 2; continuing search"),
      std::string::npos);
  // Dispatching must leave the head of the chain as it was, or later exceptions would miss frames.
  EXPECT_EQ(Rd32(guest.ctx().fs_base), inner.address());
}

// An exception inside a handler is offered to every frame again, the handler's own included.
TEST_F(GuestExceptions, NestInsideHandlers) {
  std::vector<u32> codes;
  const gaddr handler = guest.Function(0, [&](Ctx& c) {
    codes.push_back(Raised(c).record.code);
    // Raises for the first code alone; raising for code 2 as well would recurse without end.
    if (codes.back() == 1) Raise(2);
    return kContinueExecution;
  });
  const Registration registration(guest, handler);
  Raise(1);
  EXPECT_EQ(codes, (std::vector<u32>{1, 2}));
}

// The three frames share one handler and are told apart by the frame address that each call gets.
TEST_F(GuestExceptions, UnwindToAFrame) {
  struct Call {
    u32 frame, code, flags;
    bool operator==(const Call&) const = default;
  };
  std::vector<Call> calls;
  const gaddr handler = guest.Function(0, [&](Ctx& c) {
    const Raised raised(c);
    calls.push_back({raised.frame, raised.record.code, raised.record.flags});
    return kContinueSearch;
  });
  const Registration outer(guest, handler);
  const Registration middle(guest, handler);
  const Registration inner(guest, handler);

  // The target frame stays in the chain and is not called, so just the inner handler hears of the
  // unwinding. Without a record the handlers see code C0000027 with flag 2, and the last argument
  // comes back as the result.
  EXPECT_EQ(guest.Kernel("RtlUnwind", middle.address(), 0, 0, 99), 99u);
  EXPECT_EQ(calls, (std::vector<Call>{{inner.address(), 0xC0000027, 2}}));
  EXPECT_EQ(Rd32(guest.ctx().fs_base), middle.address());

  calls.clear();
  // Frame 0 unwinds the whole chain, starting at middle, where the first unwinding stopped. The
  // record's own flag 1 is kept and 2 and 4 are added, which gives the 7 expected below.
  const u32 record = guest.Put(ExceptionRecord{.code = 5, .flags = 1});
  guest.Kernel("RtlUnwind", 0, 0, record, 0);
  EXPECT_EQ(calls, (std::vector<Call>{{middle.address(), 5, 7}, {outer.address(), 5, 7}}));
  // FFFFFFFF marks an empty chain.
  EXPECT_EQ(Rd32(guest.ctx().fs_base), 0xFFFFFFFF);
}

TEST_F(GuestExceptions, EndTheProgramWhereTheGuestCannotGoOn) {
  // EXPECT_EXIT runs its statement in a child process, so the guest of this test survives each
  // fatal error and can be used for the next check.
  const auto dies = testing::ExitedWithCode(3);
  // The message gives the full count of 3 but prints no more than the first two parameters.
  EXPECT_EXIT(Raise(0xE0000001, 0, {7, 8, 9}), dies,
              "FATAL: unhandled guest exception E0000001 raised from 7F0FFFF0 "
              "\\(params 3: 00000007 00000008\\)\n");

  const gaddr continues = guest.Function(0, [](Ctx&) { return kContinueExecution; });
  const gaddr moves = guest.Function(0, [](Ctx& c) {
    Wr32(Raised(c).context + kContextEip, 0x401234);
    return kContinueExecution;
  });
  {
    const Registration registration(guest, continues);
    // Flag 1 forbids going on, so the handler's answer is itself the error.
    EXPECT_EXIT(Raise(5, 1), dies,
                "FATAL: handler 004[0-9A-F]+ continued a noncontinuable exception 00000005\n");
  }
  {
    const Registration registration(guest, moves);
    EXPECT_EXIT(Raise(5), dies,
                "FATAL: handler 004[0-9A-F]+ changed EIP to 00401234: not supported\n");
  }
  // The second argument names where to go on after unwinding. Zero is accepted in the test above;
  // an address other than the call's own return address is refused.
  EXPECT_EXIT(guest.Kernel("RtlUnwind", 0, 0x401234, 0, 0), dies,
              "FATAL: RtlUnwind to 00401234, not its return address 7F0FFFF0: unsupported\n");
  // Comes last because it destroys the head of the chain. No Registration is alive here that would
  // still have to restore it.
  Wr32(guest.ctx().fs_base, 0x5000);
  EXPECT_EXIT(Raise(5), dies, "FATAL: corrupt SEH chain: record 00005000 outside the stack\n");
}

TEST_F(GuestExceptions, DescribeWhatNobodyCaught) {
  // Builds a type entry whose second word leads to a descriptor; the type's name starts 8 bytes
  // into that.
  const auto type = [&](const char* name) {
    const u32 descriptor = guest.Alloc(64);
    PutStr(descriptor + 8, name);
    return guest.Words({0, descriptor});
  };
  // The list begins with its length, 2, and the names are printed in the order of the list.
  const u32 types = guest.Words({2, type(".?AVruntime_error@std@@"), type(".?AVexception@std@@")});
  // The address of the type list is the fourth word of the throw information.
  const u32 throw_info = guest.Words({0, 0, 0, types});
  // The text of the message is found through the object's second word, behind a first word that
  // stands for its table of virtual functions.
  const u32 object = guest.Words({0x500000, guest.Text("no such map")});
  // The filter takes the address of a pair of pointers and not of the record itself, hence the
  // extra word around it.
  const auto filter = [&](ExceptionRecord record) {
    guest.Kernel("UnhandledExceptionFilter", guest.Words({guest.Put(record)}));
  };
  const auto dies = testing::ExitedWithCode(3);
  EXPECT_EXIT(filter({.code = 0xC000001D, .address = 0x401000}), dies,
              "FATAL: UnhandledExceptionFilter: exception C000001D at 00401000\n");
  // E06D7363 is the code of a C++ exception. Its second parameter is the thrown object and its
  // third the throw information.
  EXPECT_EXIT(
      filter({.code = 0xE06D7363, .count = 3, .parameters = {0, object, throw_info}}), dies,
      "types: \\.\\?AVruntime_error@std@@ \\.\\?AVexception@std@@; text: \"no such map\"\n");
  // A null argument must still produce a message, with zeros for code and address.
  EXPECT_EXIT(guest.Kernel("UnhandledExceptionFilter", 0), dies,
              "FATAL: UnhandledExceptionFilter: exception 00000000 at 00000000\n");
  // Nothing of it lies in memory that the guest has.
  EXPECT_EXIT(filter({.code = 0xE06D7363, .count = 3, .parameters = {0, 0x6000000, 0x7000000}}),
              dies, "C\\+\\+ object 06000000, types:\n");
}

class AccessViolations : public GuestExceptions {
 protected:
  // Nonzero flags mean that the chain is being unwound, and then there is nothing to catch. On the
  // first offer it unwinds to its own frame, passing the record on, and lets the guest go on in
  // that frame's handler block, so no disposition is returned.
  static u32 Catch(Ctx& c) {
    const Raised raised(c);
    if (raised.record.flags != 0) return kContinueSearch;
    CallGuest(c, hle::ThunkFor("kernel32.dll", "RtlUnwind"), {raised.frame, 0, hle::Arg(c, 0), 0});
    ContinueInHandlerBlock(c, raised.frame);
  }

  // Uses the current thread's context instead of the fixture's, because service threads call this
  // too. With function 0 the guarded function itself reads through ecx; otherwise it calls the
  // function with that ecx.
  u32 CallGuarded(gaddr function, u32 ecx, gaddr handler) {
    return static_cast<u32>(CallGuest(CurrentThread()->ctx, kGuarded, {function, ecx, handler}));
  }

  // Where the guest has no memory, and where a handler supplies some.
  static constexpr u32 kNothing = 0x60000004;
  static constexpr u32 kSupplied = 0x61000004;

  // Initialized after the base class has built guest, which Function needs.
  const gaddr catches = guest.Function(0, Catch);
  const gaddr declines = guest.Function(0, [](Ctx&) { return kContinueSearch; });
};

TEST_F(AccessViolations, ContinueOnceTheHandlerSuppliesThePage) {
  ExceptionRecord seen{};
  const gaddr supplies = guest.Function(0, [&](Ctx& c) {
    seen = Raised(c).record;
    // Rounds 61000004 down to 61000000 and commits that one page. The interrupted read is then
    // repeated and finds 4711.
    g_proc->mem.Commit(kSupplied & ~0xFFFu, 0x1000, Prot::RW);
    Wr32(kSupplied, 4711);
    // The interrupted code may rely on what the context held: all this must be undone.
    c.eflags = 0x202;
    c.edi = 0xBAD;
    x87::SetControlWord(c.fpu, 0x37F);
    return kContinueExecution;
  });
  Ctx& c = guest.ctx();
  // Differs from the handler's 0x202 in bits 0x844, so flags that leak out of the handler are
  // noticed.
  c.eflags = 0xA46;
  c.edi = 0xD1;
  const u32 esp = c.esp;
  EXPECT_EQ(CallGuarded(0, kSupplied, supplies), 4711u);
  EXPECT_EQ(seen.code, kAccessViolation);
  EXPECT_EQ(seen.count, 2u);
  // Parameter 0 is 0 for a read, and parameter 1 is the address that was read.
  EXPECT_EQ(seen.parameters[0], 0u);
  EXPECT_EQ(seen.parameters[1], kSupplied);
  EXPECT_EQ(c.eflags, 0xA46u);
  EXPECT_EQ(c.edi, 0xD1u);
  EXPECT_EQ(c.esp, esp);
  EXPECT_EQ(x87::ControlWord(c.fpu), 0x27F);
}

TEST_F(AccessViolations, ContinueInTheFrameThatCatchesThem) {
  // The inner frame declines, so the fault goes on to the outer frame, which catches it.
  // Everything after the call is abandoned, and reaching it is a failure.
  const gaddr behind_a_frame = guest.Function(0, [&](Ctx& c) {
    CallGuarded(kRead, c.ecx, declines);
    ADD_FAILURE() << "went on in a frame that the guest left";
    return 0;
  });
  // Puts an import between the fault and the frame that catches it, so that leaving the inner
  // frames must also leave host code.
  const gaddr behind_an_import = guest.Function(0, [&](Ctx& c) {
    CallGuest(c, hle::ThunkFor("test.dll", "Call"), {behind_a_frame});
    ADD_FAILURE() << "went on in a frame that the guest left";
    return 0;
  });
  // Here it is the runtime that touches the address, on behalf of a guest instruction, and the
  // guest must be able to catch that like a fault of its own.
  const gaddr in_the_runtime = guest.Function(0, [](Ctx& c) {
    x87::Save(c.fpu, GPtr(c.ecx));
    return 0;
  });
  const struct {
    const char* where;
    gaddr function;
  } cases[] = {{"in the catching function itself", 0},
               {"in an x87 instruction that the runtime carries out", in_the_runtime},
               {"in the first access of a leaf", kRead},
               {"behind a frame whose handler declines", behind_a_frame},
               {"behind an import that calls back", behind_an_import}};
  const Ctx before = guest.ctx();
  // All cases run on the same guest, so whatever one of them leaves behind would disturb the next.
  for (const auto& [where, function] : cases) {
    SCOPED_TRACE(where);
    EXPECT_EQ(CallGuarded(function, kNothing, catches), kCaught);
    EXPECT_EQ(guest.ctx().esp, before.esp);
    EXPECT_EQ(guest.ctx().ebp, before.ebp);
    EXPECT_EQ(Rd32(before.fs_base), 0xFFFFFFFF);
    // The import that was left early had raised this depth; it must be back at the level of the
    // test body.
    EXPECT_EQ(hle::t_hle_depth, 1);
  }
}

// While a handler handles a fault, another one is caught inside it.
TEST_F(AccessViolations, NestInsideHandlers) {
  std::vector<u32> results;
  const gaddr handler = guest.Function(0, [&](Ctx& c) {
    // Faults on the first offer alone, so that a call during unwinding would not start another
    // fault.
    if (Raised(c).record.flags == 0) results.push_back(CallGuarded(kRead, kNothing, catches));
    return Catch(c);
  });
  EXPECT_EQ(CallGuarded(kRead, kNothing, handler), kCaught);
  EXPECT_EQ(results, std::vector{kCaught});
}

TEST_F(AccessViolations, ReachEachThreadByItself) {
  std::vector<std::future<u32>> results;
  for (int t = 0; t < 4; ++t) {
    // A promise can be moved but not copied; the shared pointer keeps the lambda copyable.
    auto caught = std::make_shared<std::promise<u32>>();
    results.push_back(caught->get_future());
    // Each service thread gets a guest thread of its own, so the faults of four threads are
    // handled at the same time on separate stacks and chains.
    StartServiceThread(CreateGuestThread(0), [=, this] {
      u32 count = 0;
      for (int i = 0; i < 2000; ++i) count += CallGuarded(kRead, kNothing, catches) == kCaught;
      caught->set_value(count);
    });
  }
  for (auto& result : results) EXPECT_EQ(result.get(), 2000u);
}

TEST_F(AccessViolations, EndTheProgramWhenNobodyTakesThem) {
  const auto dies = testing::ExitedWithCode(3);
  EXPECT_EXIT(
      CallGuarded(kRead, kNothing, declines), dies,
      "FATAL: access violation: read of guest address 60000004 by the guest, and no handler "
      "took it\n");
  // Host code made this access, which is why the message names it instead of the guest.
  EXPECT_EXIT(guest.Call("test.dll", "Write", kNothing), dies,
              "FATAL: access violation: write of guest address 60000004 by host code\n");

  // Each handler faults in turn, until the ninth fault is no longer offered.
  const gaddr faults = guest.Function(0, [](Ctx& c) { return Rd32(kNothing + 4 * Rd32(c.esp)); });
  EXPECT_EXIT(CallGuarded(kRead, kNothing, faults), dies, "and no handler took it\n");

  // Puts esp close to the low end of the stack before the fault, so that too little room is left
  // to call a handler.
  const gaddr deep = guest.Function(0, [&](Ctx& c) {
    c.esp = static_cast<u32>(CurrentThread()->stack_lo) + 0xBFF0;
    return Rd32(kNothing);
  });
  EXPECT_EXIT(guest.Call(deep), dies,
              "FATAL: guest stack exhausted delivering an access violation at 60000004 \\(esp ");
}

// The guest must not see, let alone catch, what goes wrong while a locked picture is fetched.
TEST_F(AccessViolations, DoNotReachTheGuestFromTheDrawingDevice) {
  constexpr u32 kPicture = 0x62000000;
  ASSERT_TRUE(g_proc->mem.Commit(kPicture, 0x1000, Prot::RW));
  // The callback that fetches the picture writes where there is no memory, so it faults in host
  // code.
  lazy::LazyImage picture(g_proc->mem, kPicture, 64, 16, 64, 4,
                          [](const auto&, uint8_t*, u32) { Wr32(kNothing, 1); });
  picture.Begin({0, 0, 16, 64}, false);
  // The guest's read of the picture starts the fetch. Although a handler that would catch is
  // registered, the fault inside must end the program.
  EXPECT_EXIT(CallGuarded(kRead, kPicture, catches), testing::ExitedWithCode(3),
              "FATAL: access violation: write of guest address 60000004 by host code\n");
}

TEST_F(AccessViolations, LetHostCodeReadWhatTheGuestSupplies) {
  Ctx& c = guest.ctx();
  const gaddr supplies = guest.Function(0, [&](Ctx& c) {
    const u32 page = Raised(c).record.parameters[1] & ~0xFFFu;
    // Supplies the pages at 62000000 and 62001000 and declines from 62002000 on.
    if (page >= 0x62002000) return kContinueSearch;
    g_proc->mem.Commit(page, 0x1000, Prot::RW);
    return kContinueExecution;
  });
  const Registration registration(guest, supplies);
  // 0x1000 bytes from 62000004 end at 62001003, so the second page is needed as well.
  EXPECT_TRUE(hle::EnsureReadable(c, 0x62000004, 0x1000));
  EXPECT_TRUE(g_proc->mem.IsCommitted(0x62001000));
  // This range reaches into 62002000, which the handler declines. The answer is then false, where
  // a plain access would end the program.
  EXPECT_FALSE(hle::EnsureReadable(c, 0x62000004, 0x2000));
  // The range runs past the end of the 32-bit address space and must not wrap around to low
  // addresses.
  EXPECT_FALSE(hle::EnsureReadable(c, 0xFFFFFFF0, 0x20));
  // An empty range needs no memory.
  EXPECT_TRUE(hle::EnsureReadable(c, 0x62000004, 0));
}

}  // namespace
}  // namespace recomp
