/*
 * Checks what a guest thread is given before it runs and the ways in which it can end. Most tests
 * set up a guest process, add threads to it or register host lambdas as guest functions, and then
 * read the thread blocks and stacks back from guest memory. Exits and jumps travel as C++
 * exceptions through the nested guest calls. Fatal cases run in child processes, so neither the
 * end of the program nor a changed floating-point mode reaches the other tests.
 */
#include "runtime/threads/thread.h"

#include <gtest/gtest.h>
#include <xmmintrin.h>

#include <array>
#include <cfenv>
#include <future>
#include <string>

#include "base/format.h"
#include "runtime/guest_process.h"
#include "runtime/process/process.h"

namespace recomp {
namespace {

TEST(GuestThread, GetsStackAndThreadBlock) {
  GuestProcess guest;
  const Thread& main = guest.thread();
  const Thread& second = CreateGuestThread(0x10000);
  const Thread& third = CreateGuestThread(0x24FFF1);
  // Thread ids rise by 4, and thread blocks go down by a page of 0x1000 for each thread.
  EXPECT_EQ((std::array{main.tid, second.tid, third.tid}), (std::array{256u, 260u, 264u}));
  EXPECT_EQ((std::array{main.teb, second.teb, third.teb}),
            (std::array<gaddr, 3>{0x7FFDD000, 0x7FFDC000, 0x7FFDB000}));
  // 0x10000 was asked for, but a stack has at least 0x100000 bytes. Larger sizes are rounded up to
  // 64 KiB: 0x24FFF1 becomes 0x250000.
  EXPECT_EQ(second.stack_hi - second.stack_lo, 0x100000u);
  EXPECT_EQ(third.stack_hi - third.stack_lo, 0x250000u);

  EXPECT_EQ(second.ctx.esp, second.stack_hi - 16);
  EXPECT_EQ(second.ctx.fs_base, second.teb);
  EXPECT_EQ(second.ctx.eflags, 0x202u);
  // All SSE exceptions masked, rounding to nearest; below, the x87 unit is set to 53-bit
  // precision.
  EXPECT_EQ(second.ctx.mxcsr, 0x1F80u);
  EXPECT_EQ(x87::ControlWord(second.ctx.fpu), 0x27F);

  const auto field = [&](uint32_t offset) { return Rd32(second.teb + offset); };
  // Marks the end of the chain of exception handlers, which is empty at the start.
  EXPECT_EQ(field(0x00), 0xFFFFFFFF);
  EXPECT_EQ(field(0x04), second.stack_hi);
  EXPECT_EQ(field(0x08), second.stack_lo);
  EXPECT_EQ(field(0x18), second.teb);
  EXPECT_EQ(field(0x20), 0x1000u);
  EXPECT_EQ(field(0x24), 260u);
  EXPECT_EQ(field(0x30), 0x7FFDF000u);
}

// A stack that overflows must fault instead of growing into another thread's.
TEST(GuestThread, HasClosedMemoryBelowItsStack) {
  GuestProcess guest;
  for (int i = 0; i < 3; ++i) {
    const Thread& thread = CreateGuestThread(0);
    EXPECT_TRUE(g_proc->mem.IsCommitted(thread.stack_lo));
    // The lower bound is inclusive, so the byte right below it is the first that must fault.
    EXPECT_FALSE(g_proc->mem.IsCommitted(thread.stack_lo - 1));
    EXPECT_FALSE(g_proc->mem.IsCommitted(thread.stack_lo - 0x10000));
  }
}

// The executable's thread-local variables start from its template, for each thread anew.
TEST(GuestThread, CopiesTheTlsTemplate) {
  GuestProcess guest;
  PeImage& image = g_proc->img;
  // The template has to be in place before the threads are created, as each gets its copy then.
  image.has_tls = true;
  image.tls.raw_start = guest.Words({11, 22, 33});
  image.tls.raw_end = image.tls.raw_start + 12;
  image.tls.zero_fill = 8;
  const auto variables = [](const Thread& thread) { return Rd32(Rd32(thread.teb + 0x2C)); };
  const uint32_t first = variables(CreateGuestThread(0));
  const uint32_t second = variables(CreateGuestThread(0));
  EXPECT_NE(first, second);
  for (const uint32_t copy : {first, second}) {
    // Twelve bytes from the template and eight of zero fill make five words.
    EXPECT_EQ((Rd<std::array<uint32_t, 5>>(copy)), (std::array{11u, 22u, 33u, 0u, 0u}));
  }
}

TEST(CallGuest, PassesArgumentsOnTheStack) {
  GuestProcess guest;
  std::array<uint32_t, 4> stack;
  // With 0 the caller has to clear the arguments away, with 3 the function does it. The stack
  // pointer must come back to the same place either way.
  for (const int32_t removed : {0, 3}) {
    const gaddr function = guest.Function(removed, [&](Ctx& c) {
      stack = Rd<std::array<uint32_t, 4>>(c.esp);
      return 0x12345678;
    });
    const uint32_t esp = guest.ctx().esp;
    EXPECT_EQ(guest.Call(function, 1, 2, 3), 0x12345678u);
    // The return address lies on top, then the arguments with the first one lowest.
    EXPECT_EQ(stack, (std::array{0x7F0FFFF0u, 1u, 2u, 3u}));
    EXPECT_EQ(guest.ctx().esp, esp);
  }
}

TEST(GuestThread, RunsOnAHostThreadOfItsOwn) {
  GuestProcess guest;
  std::promise<std::pair<Thread*, uint32_t>> ran;
  const gaddr entry = guest.Function(1, [&](Ctx& c) {
    ran.set_value({CurrentThread(), hle::Arg32(c, 0)});
    return 0;
  });
  Thread& thread = CreateGuestThread(0);
  StartHostThread(thread, entry, 77);
  // Waits until the guest function has run; only then may the captured promise go away.
  EXPECT_EQ(ran.get_future().get(), std::pair(&thread, 77u));
}

TEST(GuestThread, EndsWhereItAsksTo) {
  GuestProcess guest;
  const gaddr leave = guest.Function(0, [](Ctx&) -> uint32_t { throw GuestThreadExit{5}; });
  const gaddr entry = guest.Function(0, [&](Ctx& c) {
    // The exception must pass through this inner call to RunGuestThread, which turns it into the
    // exit code 5 instead of 6.
    CallGuest(c, leave, {});
    ADD_FAILURE() << "went on behind the end of the thread";
    return 6;
  });
  EXPECT_EQ(RunGuestThread(guest.thread(), entry, nullptr), 5u);
}

// Translated code computes with the host's floating-point unit as it stands.
TEST(GuestThread, RefusesAHostThatRoundsDifferently) {
  GuestProcess guest;
  const auto enter = [&](int rounding, unsigned mxcsr_bits) {
    std::fesetround(rounding);
    // Only adds bits, so the exception masks stay as they are. 0x8000 flushes denormal results to
    // zero, 0x40 treats denormal operands as zero.
    _mm_setcsr(_mm_getcsr() | mxcsr_bits);
    EnterThread(guest.thread());
  };
  const auto dies = testing::ExitedWithCode(3);
  const std::string head = "FATAL: host floating-point environment: ";
  const std::string thread = FormatText("  guest thread %04X\n", guest.thread().tid);
  EXPECT_EXIT(enter(FE_UPWARD, 0), dies, head + "rounding mode is not to nearest\n" + thread);
  EXPECT_EXIT(enter(FE_TONEAREST, 0x8000), dies, head + "denormal results are flushed to zero\n");
  EXPECT_EXIT(enter(FE_TONEAREST, 0x40), dies, head + "denormal operands are treated as zero\n");
}

// A guest jump for which no function's frame is left must not vanish in std::terminate.
TEST(GuestThread, EndsTheProgramOnAJumpThatNoFrameTakes) {
  GuestProcess guest;
  const gaddr jump = guest.Function(0, [](Ctx&) -> uint32_t {
    // Target, frame and origin, in this order; the message names the frame first, then the origin
    // and the target.
    throw GuestResume{0x401234, 0x10FF00, 0x405678};
  });
  constexpr const char* kMessage =
      "FATAL: no frame 0010FF00 for the guest jump from 00405678 to 00401234\n";
  EXPECT_EXIT(RunGuestThread(guest.thread(), jump, nullptr), testing::ExitedWithCode(3), kMessage);
  const auto serve = [&] {
    StartServiceThread(CreateGuestThread(0), [&] { CallGuest(CurrentThread()->ctx, jump, {}); });
    // Waits forever, so only the service thread can end the program. The temporary promise lives
    // until the end of the statement and thus is not broken early.
    std::promise<void>().get_future().wait();
  };
  EXPECT_EXIT(serve(), testing::ExitedWithCode(3), kMessage);
}

}  // namespace
}  // namespace recomp
