#include "runtime/dispatch.h"

#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <functional>
#include <future>
#include <string>
#include <utility>
#include <vector>

#include "runtime/guest_process.h"
#include "runtime/imports/hle.h"
#include "runtime/lifted.h"
#include "runtime/process/process.h"

namespace recomp {
namespace {

using lift::Ld;
using lift::St;
using lift::u32;
using lift::u8;

void Push(u8* b, u32& esp, u32 value) {
  esp -= 4;
  St<u32>(b, esp, value);
}

// Handlers of a library of our own: one that only computes, one that calls the guest back.
uint64_t hle_Double(Ctx& c) {
  return 2 * hle::Arg32(c, 0);
}
const hle::Registrar r_Double("test.dll", "Double", 1, hle_Double);

uint64_t hle_Apply(Ctx& c) {
  return CallGuest(c, hle::Arg(c, 0), {hle::Arg(c, 1)}) + 1;
}
const hle::Registrar r_Apply("test.dll", "Apply", 2, hle_Apply);

constexpr u32 kSum = 0x401000, kAddOne = 0x401020, kStep = 0x401040;
constexpr u32 kImportDouble = 0x402000, kImportApply = 0x402004;  // import table entries

// int __stdcall AddOne(int n) { return n + 1; }
void f_00401020(Ctx& c) {
  u8* const b = g_guest_base;
  c.eax = Ld<u32>(b, c.esp + 4) + 1;
  c.esp += 8;
}

// int __stdcall Sum(int n) { return n == 0 ? 0 : Sum(n - 1) + Double(n) + Apply(AddOne, n); }
void f_00401000(Ctx& c) {
  u8* const b = g_guest_base;
  u32 esp = c.esp;
  const u32 n = Ld<u32>(b, esp + 4);
  u32 sum = 0;
  if (n != 0) {
    Push(b, esp, n - 1);
    Push(b, esp, 0x401005);
    c.esp = esp;
    f_00401000(c);
    esp = c.esp;
    sum = c.eax;

    Push(b, esp, n);
    u32 target = Ld<u32>(b, kImportDouble);
    Push(b, esp, 0x40100A);
    c.esp = esp;
    Dispatch(c, target, 0x401006);
    esp = c.esp;
    sum += c.eax;

    Push(b, esp, n);
    Push(b, esp, kAddOne);
    target = Ld<u32>(b, kImportApply);
    Push(b, esp, 0x401012);
    c.esp = esp;
    Dispatch(c, target, 0x40100C);
    esp = c.esp;
    sum += c.eax;
  }
  c.eax = sum;
  c.esp = esp + 8;
}

TEST(Dispatch, FunctionsImportsAndCallbacksCallEachOtherOnSeveralThreads) {
  GuestProcess guest({{kSum, f_00401000}, {kAddOne, f_00401020}});
  Wr32(kImportDouble, static_cast<u32>(hle::ImportThunk("TEST.DLL", "Double")));
  Wr32(kImportApply, static_cast<u32>(hle::ImportThunk("test", "Apply")));

  const auto expected = [](u32 n) { return 3 * n * (n + 1) / 2 + 2 * n; };
  std::vector<std::future<bool>> results;
  for (u32 t = 0; t < 4; ++t) {
    auto done = std::make_shared<std::promise<bool>>();
    results.push_back(done->get_future());
    StartServiceThread(CreateGuestThread(0), [=] {
      Ctx& c = CurrentThread()->ctx;
      const u32 esp = c.esp;
      bool right = true;
      for (u32 n = t; n < 500; n += 4) right &= CallGuest(c, kSum, {n}) == expected(n);
      done->set_value(right && c.esp == esp);
    });
  }
  for (auto& result : results) EXPECT_TRUE(result.get());
}

// A guest loop made of jumps: ecx counts down, and each round notes where the host stack is.
uintptr_t g_lowest_frame = UINTPTR_MAX;
uintptr_t g_highest_frame = 0;

void f_00401040(Ctx& c) {
  const auto frame = reinterpret_cast<uintptr_t>(__builtin_frame_address(0));
  g_lowest_frame = frame < g_lowest_frame ? frame : g_lowest_frame;
  g_highest_frame = frame > g_highest_frame ? frame : g_highest_frame;
  if (--c.ecx == 0) {
    c.esp += 4;
    return;
  }
  Dispatch(c, kStep, 0x401044);
}

TEST(Dispatch, JumpsDoNotGrowTheHostStack) {
  GuestProcess guest({{kStep, f_00401040}});
  guest.ctx().ecx = 1'000'000;
  guest.Call(kStep);
  EXPECT_EQ(guest.ctx().ecx, 0u);
  EXPECT_EQ(g_lowest_frame, g_highest_frame);
}

TEST(Dispatch, EndsTheProgramWhereNoCodeIs) {
  GuestProcess guest;
  const struct {
    gaddr target;
    const char* message;
  } cases[] = {
      {0x400FFF, "FATAL: indirect branch to 00400FFF from 00412345: not code\n"},
      {0x401001,
       "FATAL: indirect branch to unlifted address 00401001 from 00412345 \\(add it to the "
       "manifest as a function entry\\)\n"},
      {0xFFFFFFF0, "FATAL: indirect branch to FFFFFFF0 from 00412345: not code\n"},
      {0x7F07FFF0, "FATAL: call to unknown thunk 7F07FFF0 \\(return address 00000000\\)\n"},
      {0x7F0FFFFF, "FATAL: call to unknown thunk 7F0FFFFF \\(return address 00000000\\)\n"},
      {0x7F100000, "FATAL: indirect branch to 7F100000 from 00412345: not code\n"},
  };
  for (const auto& [target, message] : cases) {
    EXPECT_EXIT(Dispatch(guest.ctx(), target, 0x412345), testing::ExitedWithCode(3), message);
  }
}

TEST(FatalExits, NameTheInstruction) {
  GuestProcess guest;
  Ctx& c = guest.ctx();
  const auto dies = testing::ExitedWithCode(3);
  EXPECT_EXIT(Unimplemented(c, 0x401234, "enter"), dies,
              "FATAL: unimplemented instruction at 00401234: enter\n");
  EXPECT_EXIT(BadJump(c, 0x401234, 0xFEDCBA98), dies,
              "FATAL: branch at 00401234 to FEDCBA98 outside lifted code\n");
  EXPECT_EXIT(Unreachable(c, 0x401234), dies,
              "FATAL: returned from a no-return call at 00401234\n");
  EXPECT_EXIT(Trap(c, 0x401234), dies, "FATAL: breakpoint/trap instruction at 00401234\n");
  EXPECT_EXIT(RaiseDivideError(c, 0x401234), dies,
              "FATAL: integer divide error \\(#DE\\) at 00401234\n");
}

// Jumps into the frame that `Resume` continues are taken up there; others go on to their own frame.
TEST(Resume, GoesOnInOneFrame) {
  GuestProcess guest;
  std::vector<int> steps;
  const gaddr last = guest.Function(0, [&](Ctx&) {
    steps.push_back(3);
    return 7;
  });
  const gaddr second = guest.Function(0, [&](Ctx&) -> u32 {
    steps.push_back(2);
    throw GuestResume{last, 0x1000, 0};
  });
  const gaddr first = guest.Function(0, [&](Ctx&) -> u32 {
    steps.push_back(1);
    throw GuestResume{second, 0x1000, 0};
  });
  Resume(guest.ctx(), {first, 0x1000, 0});
  EXPECT_EQ(steps, (std::vector{1, 2, 3}));
  EXPECT_EQ(guest.ctx().eax, 7u);

  EXPECT_THROW(Resume(guest.ctx(), {first, 0x2000, 0}), GuestResume);
}

// A guest loop around an exception handler: each round ends in a jump to the next one, in the frame
// that the round itself runs in. Without a handler of its own it leaves that to the same `Resume`.
constexpr u32 kRound = 0x401060;
std::vector<const void*> g_rounds;  // where the host stack was

void f_00401060(Ctx& c) {
  g_rounds.push_back(__builtin_frame_address(0));
  if (g_rounds.size() < 5) throw GuestResume{kRound, c.ebp, 0};
  c.esp += 4;
}

TEST(Resume, DoesNotGrowTheHostStackFromRoundToRound) {
  GuestProcess guest({{kRound, f_00401060}});
  guest.ctx().ebp = 0x1000;
  Resume(guest.ctx(), {kRound, 0x1000, 0});
  EXPECT_EQ(g_rounds, std::vector(5, g_rounds.front()));
}

// Code of one guest function, whose frame pointer is kFrame, with the handler that a translation
// puts around it.
constexpr u32 kFrame = 0x1000;

u32 InFrame(Ctx& c, const std::function<u32()>& code) {
  try {
    return code();
  } catch (const GuestResume& jump) {
    if (jump.ebp != kFrame) throw;
    Resume(c, jump);
    return c.eax;
  }
}

// The second time round, the function runs below a `Resume` for its frame. A try block inside a
// catch block then ends in that catch block, which returns to the guest's run-time library.
TEST(Resume, ReturnsToWhatCalledACatchBlock) {
  GuestProcess guest;
  std::string steps;
  const gaddr behind_inner = guest.Function(0, [&](Ctx&) {
    steps += "3";
    return 40;
  });
  const gaddr catch_block = guest.Function(0, [&](Ctx& c) {
    return InFrame(c, [&]() -> u32 {
      steps += "2";
      throw GuestResume{behind_inner, kFrame, 0};
    });
  });
  const gaddr second_round = guest.Function(0, [&](Ctx& c) {
    return InFrame(c, [&] {
      steps += "1";
      const u32 result = guest.Call(catch_block);
      steps += "4";
      return result + 2;
    });
  });
  const u32 result = InFrame(guest.ctx(), [&]() -> u32 {
    throw GuestResume{second_round, kFrame, 0};
  });
  EXPECT_EQ(steps, "1234");
  EXPECT_EQ(result, 42u);
}

// The catch block has the same frame pointer as the function that it belongs to. A jump to code
// behind an outer try block ends it, also after it has gone on behind an inner one.
TEST(Resume, LeavesACatchBlockForTheFunctionItself) {
  for (const bool after_inner : {false, true}) {
    GuestProcess guest;
    Ctx& c = guest.ctx();
    const u32 stack = c.esp;
    std::string steps;
    const gaddr behind_outer = guest.Function(0, [&](Ctx&) {
      steps += "3";
      return 42;
    });
    const auto leave = [&]() -> u32 {
      steps += "2";
      c.esp = stack;
      throw GuestResume{behind_outer, kFrame, 0};
    };
    const gaddr behind_inner = guest.Function(0, [&](Ctx&) { return InFrame(c, leave); });
    const gaddr catch_block = guest.Function(0, [&](Ctx&) {
      steps += "1";
      if (!after_inner) return InFrame(c, leave);
      return InFrame(c, [&]() -> u32 { throw GuestResume{behind_inner, kFrame, 0}; });
    });
    const u32 result = InFrame(c, [&] {
      guest.Call(catch_block);
      steps += "X";
      return 0;
    });
    EXPECT_EQ(steps, "123");
    EXPECT_EQ(result, 42u);
  }
}

TEST(CpuIdentity, IsAnOlderIntelProcessor) {
  GuestProcess guest;
  Ctx& c = guest.ctx();
  const auto identify = [&](u32 leaf) {
    c.eax = leaf;
    Cpuid(c);
    return std::array{c.eax, c.ebx, c.ecx, c.edx};
  };
  const auto [highest, ebx, ecx, edx] = identify(0);
  EXPECT_EQ(highest, 2u);
  const std::array name{ebx, edx, ecx};
  EXPECT_EQ(std::string(reinterpret_cast<const char*>(name.data()), 12), "GenuineIntel");
  EXPECT_EQ(identify(1)[3] & 0x06800000, 0x06800000u);  // MMX, SSE, SSE2
  EXPECT_EQ(identify(7), (std::array{0u, 0u, 0u, 0u}));
}

TEST(CpuIdentity, IsAnAmdProcessorForA64BitGuest) {
  GuestProcess guest;
  Ctx& c = guest.ctx();
  using Registers = std::array<uint64_t, 4>;
  const std::pair<u32, Registers> cases[] = {
      {0, {1, 0x68747541, 0x444D4163, 0x69746E65}},
      {1, {0x700F01, GuestProcessorCount() << 16 | 0x800, 0, 0x0783F9FF}},
      {0x80000000, {0x80000001, 0x68747541, 0x444D4163, 0x69746E65}},
      {0x80000001, {0x700F01, 0, 0x21, 0x20100800}},
      {2, {}}};
  g_proc->x64 = true;
  for (const auto& [leaf, expected] : cases) {
    c.rax = c.rbx = c.rcx = c.rdx = ~uint64_t{0};
    c.eax = leaf;
    Cpuid(c);
    EXPECT_EQ((Registers{c.rax, c.rbx, c.rcx, c.rdx}), expected) << leaf;
  }
  g_proc->x64 = false;
}

TEST(CpuIdentity, TicksAtThreeGigahertzAndHasOneControlRegister) {
  GuestProcess guest;
  Ctx& c = guest.ctx();
  const auto now = [] { return std::chrono::steady_clock::now().time_since_epoch(); };
  const auto before = now();
  const std::chrono::nanoseconds counted(Rdtsc(c) / 3);
  EXPECT_LE(before, counted);
  EXPECT_LE(counted, now());

  c.rax = c.rcx = c.rdx = ~uint64_t{0};
  c.ecx = 0;
  Xgetbv(c);
  EXPECT_EQ(c.rax, 3u);
  EXPECT_EQ(c.rdx, 0u);
  c.ecx = 1;
  EXPECT_EXIT(Xgetbv(c), testing::ExitedWithCode(3), "FATAL: xgetbv of XCR1\n");
}

TEST(Probe, ShowsArgumentsAndTheirTexts) {
  GuestProcess guest;
  Ctx& c = guest.ctx();
  const u32 text = guest.Text("Castle");
  const u32 empty = guest.Text("");
  const u32 pointers[] = {guest.Words({text}), guest.Words({empty}), guest.Words({0})};
  c.esp -= 32;
  Wr(c.esp, std::array{0x401000u, text, pointers[0], pointers[1], pointers[2]});
  c.ecx = 0x1234;
  testing::internal::CaptureStderr();
  Probe(c, 0x402000, "load");
  char expected[200];
  std::snprintf(expected, sizeof expected,
                "probe: load (00402000) ecx 00001234 args %08X=\"Castle\" %08X->\"Castle\" "
                "%08X->\"\" %08X->null\n",
                text, pointers[0], pointers[1], pointers[2]);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), expected);
}

}  // namespace
}  // namespace recomp
