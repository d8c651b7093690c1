/*
 * Tests the path of an imported call: a Registrar records a handler, ThunkFor or ImportThunk gives
 * the function a slot address, and CallThunk runs the handler there and adjusts the guest's
 * registers and stack. The handlers registered here return values that show which bits and
 * arguments came through. Cases that end the program run as death tests in a child process, so a
 * filled region or a changed trace setting does not reach the parent. The rest covers the
 * DirectDraw lock, the last error and the copying of texts.
 */
#include "runtime/imports/hle.h"

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "hle/buffers.h"
#include "runtime/guest_process.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp::hle {
namespace {

const auto kDies = testing::ExitedWithCode(3);

uint64_t hle_Result(Ctx&) {
  // The halves differ, so a test can tell whether 32 or 64 bits of the result arrived.
  return 0x1122334455667788;
}
const Registrar r_Result0("test.dll", "Result0", 0, hle_Result);
const Registrar r_Result3("test.dll", "Result3", 3, hle_Result);
const Registrar r_ResultCdecl("test.dll", "ResultCdecl", kCallerCleans, hle_Result);
const Registrar r_ResultWide("test.dll", "ResultWide", 5, hle_Result, kAlso64);

uint64_t hle_Sum6(Ctx& c) {
  uint64_t sum = 0;
  // Each argument becomes a decimal digit, so 1 to 6 give 123456 and a swapped or missing one
  // shows up.
  for (int32_t i = 0; i < 6; ++i) sum = 10 * sum + Arg(c, i);
  return sum;
}
const Registrar r_Sum6("test.dll", "Sum6", 6, hle_Sum6, kAlso64);

TEST(Registry, PrefersThePortsHandlersThenTheLater) {
  const Fn a = [](Ctx&) -> uint64_t { return 1; };
  const Fn b = [](Ctx&) -> uint64_t { return 2; };
  // At equal priority the later registration wins; otherwise the higher one does, whichever came
  // first.
  const struct {
    const char* name;
    int32_t first, second;  // priorities
    Fn holds;
  } cases[] = {{"Equal", 0, 0, b},
               {"PortAfter", 0, kPortPriority, b},
               {"PortBefore", kPortPriority, 0, a},
               {"PortTwice", kPortPriority, kPortPriority, b}};
  for (const auto& [name, first, second, holds] : cases) {
    SCOPED_TRACE(name);
    // The two registrations differ in argument count and 64-bit flag too, to show that the
    // definition changes as a whole or not at all.
    const Registrar r_a("priority.dll", name, 1, a, kAlso64, first);
    const Def* const def = FindHandler("priority.dll", name);
    const Registrar r_b("priority.dll", name, 2, b, false, second);
    // The second registration must reuse the same Def object, or slots bound earlier would keep
    // the old handler.
    ASSERT_EQ(FindHandler("priority.dll", name), def) << "import slots point there";
    EXPECT_EQ(def->fn, holds);
    EXPECT_EQ(def->nargs, holds == a ? 1 : 2);
    EXPECT_EQ(def->x64, holds == a);
  }
}

class Imports : public testing::Test {
 protected:
  GuestProcess guest;
};

TEST_F(Imports, ReturnAsTheRealFunctionsDo) {
  Ctx& c = guest.ctx();
  // Leaves room on the stack, since the calls below remove up to 16 bytes without anything having
  // been pushed.
  c.esp -= 64;
  const uint32_t esp = c.esp;
  // The return address takes 4 bytes and each argument 4 more, so three arguments make 16. With
  // kCallerCleans only the return address goes.
  for (const auto& [name, removed] :
       {std::pair("Result0", 4u), {"Result3", 16u}, {"ResultCdecl", 4u}}) {
    SCOPED_TRACE(name);
    c.esp = esp;
    c.rax = c.rdx = 0xAAAAAAAAAAAAAAAA;
    CallThunk(c, ThunkFor("test.dll", name));
    EXPECT_EQ(c.esp, esp + removed);
    // A 32-bit call replaces only the low half of rax; the upper half and rdx keep their fill.
    EXPECT_EQ(c.rax, 0xAAAAAAAA55667788);
    EXPECT_EQ(c.rdx, 0xAAAAAAAAAAAAAAAA);
  }
  EXPECT_EQ(guest.Call("test.dll", "Sum6", 1, 2, 3, 4, 5, 6), 123456u);
}

TEST_F(Imports, HaveOneSlotForEachFunction) {
  const gaddr slot = ImportThunk("KERNEL32.DLL", "GetTickCount");
  EXPECT_EQ(slot % 16, 0u);
  // Module names match without regard to case or a missing ".dll", while function names are
  // case-sensitive, as the last check shows.
  EXPECT_EQ(ImportThunk("kernel32", "GetTickCount"), slot);
  EXPECT_EQ(ThunkFor("kernel32.dll", "GetTickCount"), slot);
  EXPECT_EQ(ProcAddress(ModuleHandle("kernel32.dll"), "GetTickCount"), slot);
  EXPECT_NE(ThunkFor("kernel32.dll", "gettickcount"), slot);
}

TEST_F(Imports, GetTheSameSlotOnSeveralThreads) {
  constexpr int kThreads = 4, kNames = 500;
  std::array<std::vector<gaddr>, kThreads> slots;
  {
    std::vector<std::jthread> threads;
    for (auto& own : slots) {
      threads.emplace_back([&own] {
        for (int i = 0; i < kNames; ++i) own.push_back(ThunkFor("many.dll", std::to_string(i)));
      });
    }
  }
  for (const auto& own : slots) EXPECT_EQ(own, slots.front());
}

TEST_F(Imports, FillTheWholeRegionAndNoMore) {
  const auto fill = [] {
    gaddr last = 0;
    // Takes new slots until it gets the region's last one.
    for (int i = 0; last != 0x7F07FFF0; ++i) last = ThunkFor("many.dll", std::to_string(i));
    ThunkFor("many.dll", "0");  // an old one is still to be had
    // Marks in the expected output that the lookup of an old name succeeded and that only the new
    // name was fatal.
    std::fputs("full\n", stderr);
    ThunkFor("many.dll", "further");
  };
  EXPECT_EXIT(fill(), kDies, "full\nFATAL: thunk region exhausted\n");
}

TEST_F(Imports, EndTheProgramWhereNothingHandlesThem) {
  Ctx& c = guest.ctx();
  // CallThunk finds the return address at the top of the stack, and the message reports it.
  Wr32(c.esp, 0x401234);
  const gaddr bound = ImportThunk("Test", "#52");  // binding is no error
  EXPECT_EXIT(CallThunk(c, bound), kDies,
              "FATAL: unimplemented import test.dll!#52 called \\(return address 00401234\\)\n");
  // An address inside a slot, the region's last slot, which nothing has taken, and two addresses
  // behind the region.
  for (const gaddr wrong : {bound + 8, gaddr{0x7F07FFF0}, gaddr{0x7F080000}, gaddr{0x7F0FFFF0}}) {
    char message[100];
    std::snprintf(message, sizeof message,
                  "FATAL: call to unknown thunk %08llX \\(return address 00401234\\)\n",
                  Printable(wrong));
    EXPECT_EXIT(CallThunk(c, wrong), kDies, message);
  }
}

// There is no 64-bit guest here, but the calls of one look like this.
TEST_F(Imports, ServeSixtyFourBitGuestsToo) {
  Ctx& c = guest.ctx();
  c.rsp -= 128;
  const uint64_t rsp = c.rsp;
  Wr64(rsp, 0x140001234);
  c.rcx = 1;
  c.rdx = 2;
  c.r8 = 3;
  c.r9 = 4;
  // The first four arguments travel in registers. The fifth lies above the return address and the
  // 32 bytes of home space, thus at rsp + 40.
  Wr64(rsp + 40, 5);
  Wr64(rsp + 48, 6);
  g_proc->x64 = true;
  const gaddr sum = ThunkFor("test.dll", "Sum6");
  EXPECT_EQ(sum & ~gaddr{0x7FFFF}, 0xFFF000000u);
  CallThunk(c, sum);
  EXPECT_EQ(c.rax, 123456u);
  // Only the 8-byte return address is removed; in this convention the caller cleans up the
  // arguments.
  EXPECT_EQ(c.rsp, rsp + 8);

  c.rsp = rsp;
  CallThunk(c, ThunkFor("test.dll", "ResultWide"));
  EXPECT_EQ(c.rax, 0x1122334455667788u);

  // Result0 was registered without kAlso64, so a 64-bit call must end the program instead of
  // running it.
  c.rsp = rsp;
  EXPECT_EXIT(CallThunk(c, ThunkFor("test.dll", "Result0")), kDies,
              "FATAL: import test.dll!Result0 called from x64 code: its handler is not audited for "
              "x64 guests \\(return address 140001234\\)\n");
  g_proc->x64 = false;
}

TEST_F(Imports, AppearInTheTrace) {
  // The filter is read once, so each case takes a process of its own.
  const auto trace = [&](const char* filter) {
    if (filter) ::setenv("QV_TRACE_FILTER", filter, 1);
    g_trace = true;
    ImportThunk("Test.dll", "Missing");
    guest.Call("test.dll", "Sum6", 1, 0, 0xAB, 0, 0, 2);
    guest.Call("test.dll", "ResultCdecl", 7);
    // Ends the child with a code other than that of a fatal error, so the two cannot be confused.
    std::_Exit(0);
  };
  char tid[16];
  std::snprintf(tid, sizeof tid, "\\[%04X\\]", guest.thread().tid);
  const std::string missing = "^hle: import test.dll!Missing has no handler\n";
  // Arguments and result appear in hexadecimal: the digits 1, 0, 171, 0, 0, 2 sum up to 271002,
  // which is 4229A.
  const std::string sum = std::string(tid) +
                          " test.dll!Sum6\\(1, 0, AB, 0, 0, 2\\) from 7F0FFFF0\n" + tid +
                          "   -> 4229A\n";
  // The argument 7 does not appear, because the handler's registration gives no count for it.
  const std::string result = std::string(tid) + " test.dll!ResultCdecl\\(\\) from 7F0FFFF0\n" +
                             tid + "   -> 1122334455667788\n";
  // An unset and an empty filter let everything through. Others must occur in "dll!Name" with the
  // same case, so "sum" finds nothing. The line on the missing handler ignores the filter.
  const struct {
    const char* filter;
    std::string log;
  } cases[] = {{nullptr, missing + sum + result + "$"},
               {"", missing + sum + result + "$"},
               {"dll!Res", missing + result + "$"},
               {"sum", missing + "$"}};
  for (const auto& [filter, log] : cases) {
    EXPECT_EXIT(trace(filter), testing::ExitedWithCode(0), log);
  }
}

std::atomic<int> g_inside = 0;
std::atomic<bool> g_overlapped = false;

// A DirectDraw function that calls the guest back while it runs.
uint64_t hle_Enumerate(Ctx& c) {
  const gaddr callback = Arg(c, 0);
  const int outer = g_inside.exchange(1);
  // The nested call from the callback leaves here, before the overlap check, since the same thread
  // may enter again.
  if (callback == 0) return 1;
  if (outer != 0) g_overlapped = true;
  // Gives other threads a chance to get in, so that a missing lock would be noticed.
  std::this_thread::yield();
  const uint64_t result = CallGuest(c, callback, {});
  g_inside = 0;
  return result;
}
const Registrar r_Enumerate("ddraw.dll", "Enumerate", 1, hle_Enumerate);

TEST_F(Imports, RunOneDirectDrawFunctionAtATime) {
  const gaddr enumerate = ThunkFor("ddraw.dll", "Enumerate");
  const gaddr callback = guest.Function(0, [&](Ctx& c) -> uint32_t {
    // While the callback runs, the thread counts as guest code again, although a handler is below
    // it on the stack.
    EXPECT_EQ(t_hle_depth, 0);
    const auto result = static_cast<uint32_t>(CallGuest(c, enumerate, {0}));  // the same thread may
    std::this_thread::yield();
    return result;
  });
  // A jump out of the callback leaves the function as well, and others can go on.
  const gaddr leaves = guest.Function(0, [](Ctx&) -> uint32_t {
    // The exception skips the reset in hle_Enumerate, so it happens here, before the function is
    // left.
    g_inside = 0;
    throw GuestResume{};
  });
  {
    std::vector<std::jthread> threads;
    for (int t = 0; t < 4; ++t) {
      threads.emplace_back([&] {
        EnterThread(CreateGuestThread(0));
        Ctx& c = CurrentThread()->ctx;
        // The fixture's own scope belongs to the test's thread, so each new thread needs one.
        const DepthScope host_code(1);
        for (int i = 0; i < 100; ++i) {
          EXPECT_EQ(CallGuest(c, enumerate, {callback}), 1u);
          EXPECT_THROW(CallGuest(c, enumerate, {leaves}), GuestResume);
          // Both the normal return and the exception must bring the depth back to that of
          // host_code.
          EXPECT_EQ(t_hle_depth, 1);
        }
      });
    }
  }
  EXPECT_FALSE(g_overlapped);
}

TEST_F(Imports, LeaveTheirErrorInTheThreadBlock) {
  const gaddr teb = guest.thread().teb;
  SetLastError(5);
  // The last error lies at 0x34 in the 32-bit thread block and at 0x68 in the 64-bit one, so the
  // later 6 does not disturb the 5.
  EXPECT_EQ(Rd32(teb + 0x34), 5u);
  g_proc->x64 = true;
  SetLastError(6);
  g_proc->x64 = false;
  EXPECT_EQ(Rd32(teb + 0x68), 6u);
  EXPECT_EQ(GetLastError(), 5u);
}

TEST_F(Imports, WriteTextsOnlyWhereTheyFit) {
  constexpr uint32_t kInsufficientBuffer = 122;
  const std::string untouched(8, '#');
  const uint32_t buffer = guest.Text(untouched);
  // Returns the buffer's 8 bytes and fills it with # again, so each check starts from the same
  // state.
  const auto written = [&] {
    const std::string bytes(reinterpret_cast<const char*>(GPtr(buffer)), 8);
    PutStr(buffer, untouched);
    return bytes;
  };
  using namespace std::string_literals;

  // A buffer that is too small stays untouched, and the result is the size needed with the
  // terminator, 4. On success it is the length without it, 3.
  EXPECT_EQ(CopyOut(buffer, 0, "abc"), 4u);
  EXPECT_EQ(CopyOut(buffer, 3, "abc"), 4u);
  EXPECT_EQ(written(), untouched);
  EXPECT_EQ(CopyOut(buffer, 4, "abc"), 3u);
  EXPECT_EQ(written(), "abc\0####"s);

  SetLastError(0);
  // A size of 0 only asks for the size needed and is no error; a size that is too small but not 0
  // gives 0 and sets error 122.
  EXPECT_EQ(PutCounted(buffer, 0, "abc", false), 4u);
  EXPECT_EQ(GetLastError(), 0u);
  EXPECT_EQ(PutCounted(buffer, 3, "abc", false), 0u);
  EXPECT_EQ(GetLastError(), kInsufficientBuffer);
  EXPECT_EQ(written(), untouched);
  EXPECT_EQ(PutCounted(buffer, 4, "abc", false), 4u);
  EXPECT_EQ(written(), "abc\0####"s);
  // Each of the two bytes becomes a 16-bit unit of its own, which with the terminator makes 3
  // units, or 6 bytes, and leaves two # in place.
  EXPECT_EQ(PutCounted(buffer, 3, "\xC3\xA9", true), 3u);  // byte by byte
  EXPECT_EQ(written(), "\xC3\0\xA9\0\0\0##"s);
}

}  // namespace
}  // namespace recomp::hle
