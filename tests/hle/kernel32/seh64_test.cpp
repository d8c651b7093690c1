// Unwinding and exceptions of 64-bit guests, on functions and tables written by hand.
#include "hle/kernel32/seh64.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <string>
#include <vector>

#include "hle/kernel32/connect.h"
#include "runtime/dispatch.h"
#include "runtime/images/unwind.h"
#include "runtime/imports/hle.h"
#include "runtime/process/process.h"
#include "runtime/process/process_start.h"
#include "runtime/threads/thread.h"
#include "temp_folder.h"

namespace recomp {
namespace {

using unwind::Regs;

// Tests stack unwinding and exception dispatch for 64-bit guests on an image that is built by hand
// in guest memory. Guest64 sets up the process, and its AddFunction lays out machine code together
// with the unwind data and the table entry that describe it. The tests of Unwinding imitate a
// function's instructions on a set of registers and ask the unwinder for the caller at each step.
// Those of Exceptions64 write a stack of return addresses, raise through the RaiseException thunk
// and watch which frames have their handler called. The guest's machine code is never run:
// language handlers lead to one host function, which passes the call on to g_handler.
constexpr gaddr kBase = 0x140000000;
constexpr gaddr kText = kBase + 0x1000, kTables = kBase + 0x10000;
constexpr uint32_t kImageSize = 0x20000;

// The processor's own numbers of the registers, which serve both as indices into Regs::gpr and as
// the info of unwind codes.
enum Gpr { kRax = 0, kRbx = 3, kRsp = 4, kRbp = 5, kR12 = 12 };

// The one translated function of the image: every language handler leads here.
constexpr gaddr kHandler = kText;
// A table of functions holds plain pointers, which cannot capture anything, so each test puts its
// handler here before it raises.
std::function<uint64_t(Ctx&)> g_handler;

void f_140001000(Ctx& c) {
  c.rax = g_handler(c);
  // Takes the return address off the stack, as the `ret` of a translated function would.
  c.rsp += 8;
}
constexpr LiftedFn kFunctions[] = {{kHandler, f_140001000}};

// A slot of unwind codes: the offset behind the prologue's instruction, the operation and its info.
constexpr uint16_t Slot(uint8_t offset, uint8_t op, uint8_t info = 0) {
  // The offset fills the low byte, the operation the next four bits and the info the top four:
  // Slot(13, 8, 6) gives 0x680D.
  return static_cast<uint16_t>(offset | op << 8 | info << 12);
}

struct UnwindData {
  uint8_t flags = 0;
  // The length of the prologue in bytes.
  uint8_t prolog = 0;
  uint8_t frame = 0;  // the register, and in the upper half its offset
  // The last instruction of the prologue comes first, since unwinding undoes them in that order.
  // An operation may take further slots for a large operand.
  std::vector<uint16_t> codes;
  std::vector<uint32_t> trailer;  // the handler and its data, or the chained entry
};

class Guest64 : public testing::Test {
 protected:
  Guest64() {
    ::setenv("XDG_DATA_HOME", data_folder_.path().c_str(), 1);
    // A new process for each test, so that images and functions of earlier tests do not show
    // through.
    g_proc = new Process;
    g_proc->game = {.id = "qv", .guest_dir = "C:\\Game", .exe_name = "game.exe"};
    OpenGuestSpace(true);
    // Describes by hand what loading a program's file would otherwise fill in.
    PeImage& image = g_proc->img;
    image.image_base = kBase;
    image.image_size = kImageSize;
    image.x64 = true;
    image.sections = {{.name = ".text", .va = kText, .vsize = 0x1000}};
    g_proc->mem.Commit(kBase, kImageSize, Prot::RWX);
    RegisterLiftedFunctions(kFunctions, std::size(kFunctions));
    hle::ConnectKernel32();
    FurnishGuest();
    EnterThread(CreateGuestThread(0));
  }

  // Puts a function behind the last one.
  const PeFunction& AddFunction(const std::string& code, const UnwindData& data) {
    PeFunction function{
        .begin = next_code_, .end = next_code_ + code.size(), .unwind = next_table_};
    std::memcpy(GPtr(function.begin), code.data(), code.size());
    // Rounds up to 16, so 8 bytes of code move the next function on by 16. The gap belongs to no
    // function.
    next_code_ += (code.size() + 15) & ~size_t{15};

    // The first byte has the version, 1, in its low three bits and the flags above them. The third
    // counts the codes without the padding added below.
    Wr(function.unwind, std::array{static_cast<uint8_t>(1 | data.flags << 3), data.prolog,
                                   static_cast<uint8_t>(data.codes.size()), data.frame});
    gaddr at = function.unwind + 4;
    // The format wants an even number of slots, so that what follows is aligned to 4 bytes. Three
    // codes, for example, are written as four slots, the last of them zero.
    for (size_t i = 0; i < (data.codes.size() + 1) / 2 * 2; ++i, at += 2) {
      Wr16(at, i < data.codes.size() ? data.codes[i] : 0);
    }
    for (const uint32_t word : data.trailer) {
      Wr32(at, word);
      at += 4;
    }
    // The entry lies right behind its own unwind data: begin, end and unwind data as offsets from
    // the image base, 12 bytes in all.
    function.entry = at;
    Wr(at, std::array{Rva(function.begin), Rva(function.end), Rva(function.unwind)});
    next_table_ = at + 12;
    // Addresses only grow from call to call, so the functions stay sorted as in a real image. The
    // tests keep copies of the result, which later calls cannot disturb.
    return g_proc->img.functions.emplace_back(function);
  }

  static uint32_t Rva(gaddr address) { return static_cast<uint32_t>(address - kBase); }
  Ctx& ctx() { return CurrentThread()->ctx; }

 private:
  test::TempFolder data_folder_;  // crash reports go there
  // Starts a page behind the handler, so that no function written here covers its address.
  gaddr next_code_ = kText + 0x1000;
  gaddr next_table_ = kTables;
};

// An instruction, and what it does.
struct Instruction {
  std::string code;
  // Does nothing by default, which suits `nop` and also a final `ret`, whose effect is not looked
  // at any more.
  std::function<void(Regs&)> run = [](Regs&) {};
};

Instruction Push(std::string code, int reg) {
  return {std::move(code), [reg](Regs& r) {
            r.gpr[kRsp] -= 8;
            Wr64(r.gpr[kRsp], r.gpr[reg]);
            // Spoils the register after saving it. An unwinder that forgets to read it back from
            // the stack then returns 0xBAD and is caught.
            r.gpr[reg] = 0xBAD;
          }};
}
Instruction Pop(std::string code, int reg) {
  return {std::move(code), [reg](Regs& r) {
            r.gpr[reg] = Rd64(r.gpr[kRsp]);
            r.gpr[kRsp] += 8;
          }};
}
Instruction AddToRsp(std::string code, int64_t value) {
  return {std::move(code), [value](Regs& r) { r.gpr[kRsp] += value; }};
}

class Unwinding : public Guest64 {
 protected:
  // Runs the function instruction by instruction and unwinds before each one: the result must be
  // the caller, whatever the function has done so far.
  void ExpectCallerFromEverywhere(const std::vector<Instruction>& function,
                                  const UnwindData& data) {
    std::string code;
    for (const Instruction& instruction : function) code += instruction.code;
    // A copy, as the entry is needed while the function is walked.
    const PeFunction entry = AddFunction(code, data);

    Regs caller;
    // Each register gets a value of its own, so that a mix-up between two of them shows.
    for (int i = 0; i < 16; ++i) caller.gpr[i] = 0x1000 + i;
    for (int i = 0; i < 16; ++i) caller.xmm[i].b[3] = static_cast<uint8_t>(0x60 + i);
    caller.gpr[kRsp] = ctx().rsp;
    caller.rip = kText + 0x123;

    Regs regs = caller;
    // Imitates the call: the return address is on the stack before the first instruction runs.
    regs.gpr[kRsp] -= 8;
    Wr64(regs.gpr[kRsp], caller.rip);
    regs.rip = entry.begin;
    for (const Instruction& instruction : function) {
      SCOPED_TRACE(regs.rip - entry.begin);
      ASSERT_EQ(unwind::Lookup(g_proc->img, regs.rip), entry.entry);
      // Unwinding changes the registers that it is given, so it works on a copy and the walk goes
      // on with the originals.
      Regs unwound = regs;
      gaddr handler, handler_data;
      unwind::VirtualUnwind(kBase, entry.entry, unwound, 0, handler, handler_data);
      // Only registers that a function must preserve, and that the tested functions use, are
      // compared. The stack pointer must be as it was before the call.
      for (const int reg : {kRbx, kRsp, kRbp, kR12}) {
        EXPECT_EQ(unwound.gpr[reg], caller.gpr[reg]) << "register " << reg;
      }
      EXPECT_EQ(unwound.rip, caller.rip);
      EXPECT_EQ(std::memcmp(&unwound.xmm[6], &caller.xmm[6], 16), 0);
      instruction.run(regs);
      regs.rip += instruction.code.size();
    }
    // The end of a function is exclusive: the address right behind its last instruction must not
    // find the entry.
    EXPECT_EQ(unwind::Lookup(g_proc->img, regs.rip), 0u);
  }
};

TEST_F(Unwinding, FollowsPushesAllocationsAndSavedRegisters) {
  const Instruction save_xmm{std::string("\x0F\x29\x74\x24\x10", 5), [](Regs& r) {
                               Wr(r.gpr[kRsp] + 16, r.xmm[6]);
                               // Cleared for the same reason as a pushed register, so only the
                               // copy on the stack still has the caller's value.
                               r.xmm[6] = {};
                             }};
  const Instruction load_xmm{std::string("\x0F\x28\x74\x24\x10", 5),
                             [](Regs& r) { r.xmm[6] = Rd<Xmm>(r.gpr[kRsp] + 16); }};
  // The saved xmm6 is described by two slots, its second being the offset in units of 16 bytes,
  // here 1 for rsp + 16. The small allocation stores 4 for (4 + 1) * 8 = 0x28 bytes. From the
  // addition to rsp onwards the codes no longer describe the stack, so the unwinder has to
  // recognize the epilogue by its instructions.
  ExpectCallerFromEverywhere({Push("\x55", kRbp),
                              Push("\x53", kRbx),
                              Push("\x41\x54", kR12),
                              AddToRsp("\x48\x83\xEC\x28", -0x28),
                              save_xmm,
                              {"\x90"},
                              load_xmm,
                              AddToRsp("\x48\x83\xC4\x28", 0x28),
                              Pop("\x41\x5C", kR12),
                              Pop("\x5B", kRbx),
                              Pop("\x5D", kRbp),
                              {"\xC3"}},
                             {.prolog = 13,
                              .codes = {Slot(13, 8, 6), 1, Slot(8, 2, 4), Slot(4, 0, kR12),
                                        Slot(2, 0, kRbx), Slot(1, 0, kRbp)}});
}

// An addition to r12 is encoded almost like one to rsp, which would begin an epilogue.
TEST_F(Unwinding, TellsR12FromRsp) {
  // Only the first byte differs from an addition to rsp, and a pop and a return follow as in an
  // epilogue. Taken for one, it would skip 0x10 bytes of stack and find a wrong r12 and return
  // address.
  ExpectCallerFromEverywhere({Push("\x41\x54", kR12),
                              {"\x49\x83\xC4\x10", [](Regs& r) { r.gpr[kR12] += 0x10; }},
                              Pop("\x41\x5C", kR12),
                              {"\xC3"}},
                             {.prolog = 2, .codes = {Slot(2, 0, kR12)}});
}

TEST_F(Unwinding, FollowsFramePointers) {
  using namespace std::string_literals;
  // The literals with `s` keep their zero bytes, at which a plain C string would end. The frame
  // field below stores the 0x80 as 8, in units of 16.
  const Instruction set_frame{"\x48\x8D\xAC\x24\x80\0\0\0"s,
                              [](Regs& r) { r.gpr[kRbp] = r.gpr[kRsp] + 0x80; }};
  // Sets rsp back to just above the 0x1000 bytes allocated: rbp lies 0x80 above their start, and
  // 0x80 + 0xF80 = 0x1000. In between, the extra 0x40 bytes are in no unwind code, so the caller
  // can be found only through rbp.
  const Instruction leave{"\x48\x8D\xA5\x80\x0F\0\0"s,
                          [](Regs& r) { r.gpr[kRsp] = r.gpr[kRbp] + 0xF80; }};
  // Between prologue and epilogue the stack pointer moves on.
  ExpectCallerFromEverywhere({Push("\x55", kRbp),
                              AddToRsp("\x48\x81\xEC\0\x10\0\0"s, -0x1000),
                              set_frame,
                              AddToRsp("\x48\x83\xEC\x40", -0x40),
                              {"\x90"},
                              leave,
                              Pop("\x5D", kRbp),
                              {"\xC3"}},
                             {.prolog = 16,
                              .frame = kRbp | 8 << 4,
                              .codes = {Slot(16, 3), Slot(8, 1), 0x1000 / 8, Slot(1, 0, kRbp)}});
}

// Part of a function that the compiler moved away: its entry leads to the function's own.
TEST_F(Unwinding, FollowsChainedEntries) {
  const PeFunction main =
      AddFunction("\x53\x48\x83\xEC\x20\x90", {.flags = unwind::kExceptionHandler,
                                               .prolog = 5,
                                               .codes = {Slot(5, 2, 3), Slot(1, 0, kRbx)},
                                               .trailer = {Rva(kHandler), 0x1234}});
  // Has no codes of its own. The prologue of `main` counts as completely done here, and its
  // handler holds for this part as well.
  const PeFunction part = AddFunction(
      "\x90\x90",
      {.flags = unwind::kChained, .trailer = {Rva(main.begin), Rva(main.end), Rva(main.unwind)}});
  Regs regs;
  regs.rip = part.begin + 1;
  // 0x20 bytes of locals, the saved rbx and the return address make 0x30, so unwinding must end at
  // ctx().rsp.
  regs.gpr[kRsp] = ctx().rsp - 0x30;
  Wr(regs.gpr[kRsp] + 0x20, std::array<uint64_t, 2>{0xB0B, 0x140001111});
  gaddr handler, data;
  unwind::VirtualUnwind(kBase, part.entry, regs, unwind::kExceptionHandler, handler, data);
  EXPECT_EQ(regs.gpr[kRbx], 0xB0Bu);
  EXPECT_EQ(regs.gpr[kRsp], ctx().rsp);
  EXPECT_EQ(regs.rip, 0x140001111u);
  EXPECT_EQ(handler, kHandler);
  // The handler's data begins right behind the handler's offset in the unwind data of `main`, not
  // in that of the part.
  EXPECT_EQ(Rd32(data), 0x1234u);
}

// Three functions call each other: `outer` has both kinds of handler, `middle` only one that runs
// when it is left, and `inner` raises.
class Exceptions64 : public Guest64 {
 protected:
  Exceptions64() {
    const std::string code("\x48\x83\xEC\x28\x90\x90\x90\x90", 8);
    const auto add = [&](uint8_t flags) {
      // The handler's offset is written even for flags of 0. Without a flag it has no meaning, so
      // `inner` has no handler.
      return AddFunction(
          code,
          {.flags = flags, .prolog = 4, .codes = {Slot(4, 2, 4)}, .trailer = {Rva(kHandler)}});
    };
    outer = add(unwind::kExceptionHandler | unwind::kTerminationHandler);
    middle = add(unwind::kTerminationHandler);
    inner = add(0);
    // Each frame has 0x28 bytes and a return address.
    top = ctx().rsp - 0x100;
    // Every return address points 6 bytes into its function, behind the prologue of 4, so the
    // whole frame of 0x28 bytes counts as allocated. The sentinel behind `outer` ends the walk.
    Wr64(top + 0x28, middle.begin + 6);
    Wr64(top + 0x58, outer.begin + 6);
    Wr64(top + 0x88, kLayout64.return_sentinel);
  }

  // The stack pointer in the body of a function, which identifies its frame to handlers: 0 is
  // `inner`, 1 `middle` and 2 `outer`.
  gaddr FrameOf(int depth) const { return top + 0x30 * depth; }

  // As `inner` calls RaiseException.
  uint64_t Raise(uint32_t code, uint32_t flags, std::vector<uint64_t> values = {}) {
    const gaddr array = top - 0x200;
    for (size_t i = 0; i < values.size(); ++i) Wr64(array + 8 * i, values[i]);
    Ctx& c = ctx();
    // The first four arguments of a 64-bit Windows call go in rcx, rdx, r8 and r9.
    c.rcx = code;
    c.rdx = flags;
    c.r8 = values.size();
    c.r9 = array;
    c.rsp = top - 8;
    // The return address of the call, inside `inner`, from where the search for handlers starts.
    Wr64(c.rsp, inner.begin + 5);
    hle::CallThunk(c, hle::ThunkFor("kernel32.dll", "RaiseException"));
    // Reached only if a handler lets the guest go on, and then holds the rax from the context that
    // the handler left.
    return c.rax;
  }

  PeFunction outer, middle, inner;
  gaddr top;
};

// Offsets in the guest's structures. The 16 registers lie in the order of their numbers from rax
// on, so rip follows at 120 + 16 * 8 = 248. The flags and the count of values belong to the
// exception record.
constexpr uint32_t kContextRax = 120, kContextRip = 248, kFlags = 4, kCount = 24;

TEST_F(Exceptions64, ContinueWithTheRegistersThatTheHandlerLeft) {
  int calls = 0;
  g_handler = [&](Ctx& c) {
    ++calls;
    EXPECT_EQ(Rd32(c.rcx), 0x1234u);
    // Of the 20 values passed, a record takes at most 15. The last one kept is number 14, at 32 +
    // 8 * 14.
    EXPECT_EQ(Rd32(c.rcx + kCount), 15u);
    EXPECT_EQ(Rd64(c.rcx + 32 + 8 * 14), 114u);
    // `middle` is passed over, as its handler runs only when the frame is left. The first to be
    // asked is `outer`.
    EXPECT_EQ(c.rdx, FrameOf(2));
    EXPECT_EQ(Rd64(c.r9), outer.begin + 6);
    Wr64(c.r8 + kContextRax, 0xA);
    // 0 asks to continue the execution, 1 in the other tests to continue the search.
    return 0;
  };
  std::vector<uint64_t> values(20);
  for (size_t i = 0; i < values.size(); ++i) values[i] = 100 + i;
  ctx().rbx = 0xB;
  EXPECT_EQ(Raise(0x1234, 0, values), 0xAu);
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(ctx().rsp, top);
  EXPECT_EQ(ctx().rbx, 0xBu);
  // A handled exception must not stay behind as the current one.
  EXPECT_EQ(hle::seh64::Current(), nullptr);
}

TEST_F(Exceptions64, UnwindToAFrame) {
  std::vector<std::pair<gaddr, uint32_t>> left;  // frames, and the flags that they saw
  g_handler = [&](Ctx& c) -> uint64_t {
    const uint32_t flags = Rd32(c.rcx + kFlags);
    // Flags of 0 mean the search, where the handler decides to unwind. UnwindTo does not return
    // but throws, so this first call is not recorded in `left`.
    if (flags == 0) hle::seh64::UnwindTo(c, c.rcx, c.rdx, 0x140005555, 99);
    left.emplace_back(c.rdx, flags);
    return 1;
  };
  try {
    Raise(1, 0);
    FAIL() << "went on behind the raise";
  } catch (const GuestResume& jump) {
    EXPECT_EQ(jump.target, 0x140005555u);
    EXPECT_EQ(jump.ebp, FrameOf(2));
  }
  // The unwinding runs from the inside out. Both calls see the flag 2 for unwinding, and the
  // target frame sees 0x20 in addition.
  EXPECT_EQ(left, (std::vector<std::pair<gaddr, uint32_t>>{{FrameOf(1), 2}, {FrameOf(2), 0x22}}));
  EXPECT_EQ(ctx().rax, 99u);
  EXPECT_EQ(ctx().rsp, FrameOf(2));
  EXPECT_EQ(hle::seh64::Current(), nullptr);
}

TEST_F(Exceptions64, EndTheProgramWhereTheGuestCannotGoOn) {
  const auto dies = testing::ExitedWithCode(3);
  // No frame takes the exception, so the search reaches the sentinel. EXPECT_EXIT raises in a
  // process of its own, and the test itself lives on.
  g_handler = [](Ctx&) { return 1; };
  EXPECT_EXIT(Raise(0xE0000001, 0, {7, 0xABC}), dies,
              "FATAL: unhandled guest exception E0000001 raised at 14000[0-9A-F]+ "
              "\\(params 2: 7 ABC\\)\n");
  g_handler = [](Ctx&) { return 0; };
  // The flag 1 marks the exception as noncontinuable, so the handler's answer of 0 is an error.
  EXPECT_EXIT(Raise(5, 1), dies, "a handler continued the noncontinuable exception 00000005\n");
  g_handler = [](Ctx& c) {
    // Going on is possible only behind the raise. A changed rip in the context must end the
    // program with a message instead of being ignored.
    Wr64(c.r8 + kContextRip, 0x140001234);
    return 0;
  };
  EXPECT_EXIT(
      Raise(5, 0), dies,
      "a handler continued exception 00000005 elsewhere \\(rip 140001234\\): not supported\n");
}

TEST_F(Exceptions64, LetTheGuestWalkItsOwnStack) {
  const auto call = [&](const char* name, std::initializer_list<uint64_t> args) {
    return CallGuest(ctx(), hle::ThunkFor("kernel32.dll", name), args);
  };
  const gaddr out = top - 0x1000, context = top - 0x800;
  // A mark that shows whether a failed lookup writes to the image base.
  Wr64(out, 7);
  EXPECT_EQ(call("RtlLookupFunctionEntry", {0x123456, out, 0}), 0u);
  EXPECT_EQ(Rd64(out), 7u);
  EXPECT_EQ(call("RtlLookupFunctionEntry", {middle.begin + 6, out, 0}), middle.entry);
  EXPECT_EQ(Rd64(out), kBase);

  call("RtlCaptureContext", {context});
  // The captured rip is the return address of the call itself, and CallGuest returns to the
  // sentinel.
  EXPECT_EQ(Rd64(context + kContextRip), kLayout64.return_sentinel);
  // Moves the captured context into the frame of `middle`, from which one step of unwinding must
  // lead to `outer`.
  Wr64(context + kContextRax + 8 * kRsp, FrameOf(1));
  // Asks for the handler that runs when a frame is left, the one kind that `middle` has. `out`
  // receives the address of the handler's data, and the word behind it the frame that was unwound.
  EXPECT_EQ(call("RtlVirtualUnwind", {unwind::kTerminationHandler, kBase, middle.begin + 6,
                                      middle.entry, context, out, out + 8, 0}),
            kHandler);
  EXPECT_EQ(Rd64(context + kContextRip), outer.begin + 6);
  EXPECT_EQ(Rd64(context + kContextRax + 8 * kRsp), FrameOf(2));
  EXPECT_EQ(Rd64(out + 8), FrameOf(1));
}

}  // namespace
}  // namespace recomp
