/*
 * Makes the program die in child processes and compares the crash reports that this leaves in the
 * guest's data folder. REPORT_OF runs a statement as a death test, and TakeReport then fetches the
 * one file it wrote and clears the folder for the next case; GuestPart cuts off the host's frames,
 * which differ between builds. The tests cover the guest's registers and stack, threads without a
 * guest, host signals and an exhausted host stack.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <filesystem>
#include <functional>
#include <future>
#include <string>
#include <thread>

#include "base/format.h"
#include "file_contents.h"
#include "platform/host_thread.h"
#include "platform/virtual_memory.h"
#include "runtime/guest_process.h"
#include "runtime/process/log.h"

namespace recomp {
namespace {

const auto kDies = testing::ExitedWithCode(3);

// Runs the statement in a child process, which must end with a report, and gives the report file.
#define REPORT_OF(guest, statement, message) \
  [&] {                                      \
    EXPECT_EXIT(statement, kDies, message);  \
    return TakeReport(guest);                \
  }()

std::string TakeReport(const GuestProcess& guest) {
  const auto folder = guest.data_dir() / "crashes";
  std::string text;
  int files = 0;
  for (const auto& entry : std::filesystem::directory_iterator(folder)) {
    text = test::Contents(entry.path());
    ++files;
  }
  EXPECT_EQ(files, 1);
  // A second case with the same guest would otherwise count two files.
  std::filesystem::remove_all(folder);
  return text;
}

// Splits off the host's call stack, which must have some frames.
std::string GuestPart(const std::string& report) {
  constexpr std::string_view kHostPart = "  host backtrace:\n";
  const size_t host_part = report.find(kHostPart);
  EXPECT_NE(host_part, report.npos);
  const std::string frames = report.substr(host_part + kHostPart.size());
  EXPECT_GT(std::ranges::count(frames, '\n'), 3) << frames;
  return report.substr(0, host_part);
}

TEST(CrashReport, ShowsTheGuestThread) {
  GuestProcess guest;
  Ctx& c = guest.ctx();
  // A page boundary at least one page below esp, clear of what the guest's stack holds: esp
  // 7EFFE123 would give 7EFFD000.
  const uint32_t top = (c.esp & ~0xFFFu) - 0x1000;
  // Two frames, and one that lies below its caller's and so ends the chain.
  Wr(top, std::array{top + 0x20, 0x401111u});
  Wr(top + 0x20, std::array{top + 0x40, 0x401222u});
  // Its return address is still reported as #2, but its saved ebp leads back down to top, and
  // following it would loop for ever.
  Wr(top + 0x40, std::array{top, 0x7F0FFFF0u});
  c.eax = 0xA;
  c.ecx = 0xC;
  c.edx = 0xD;
  c.ebx = 0xB;
  // The dump of the stack's top must stop at the stack's end instead of reading on.
  c.esp = static_cast<uint32_t>(guest.thread().stack_hi) - 8;  // two words are left
  Wr(c.esp, std::array{0x11u, 0x22u});
  c.ebp = top;
  c.esi = 0x51;
  c.edi = 0xD1;
  // Sets carry (1), direction (0x400) and overflow (0x800); zero and sign stay clear.
  c.eflags = 0x202 | 1 | 0x800 | 0x400;
  const std::string report = REPORT_OF(
      guest, FatalF("cannot go on at %d", 7),
      "FATAL: cannot go on at 7\n(.*\n)*  \\(report saved to .*/crashes/crash-.*.txt\\)\n");
  char expected[600];
  std::snprintf(expected, sizeof expected,
                "FATAL: cannot go on at 7\n"
                "  guest thread %04X\n"
                "  eax=0000000A ecx=0000000C edx=0000000D ebx=0000000B\n"
                "  esp=%08X ebp=%08X esi=00000051 edi=000000D1\n"
                "  flags: cf=1 zf=0 sf=0 of=1 df=1  fpu: cw=027F sw=0000\n"
                "  guest backtrace (ebp chain):\n"
                "    #0  ret 00401111  (frame %08X)\n"
                "    #1  ret 00401222  (frame %08X)\n"
                "    #2  ret 7F0FFFF0  (frame %08X)\n"
                "  stack top: 00000011 00000022\n",
                guest.thread().tid, c.esp, top, top, top + 0x20, top + 0x40);
  EXPECT_EQ(GuestPart(report), expected);
}

TEST(CrashReport, ServesThreadsWithoutAGuest) {
  GuestProcess guest;
  const std::string report = REPORT_OF(
      guest, std::thread([] { FatalF("%s", std::string(3000, 'x').c_str()); }).join(), "FATAL: x");
  // No registers or guest frames are shown, and of the 3000 characters 2047 are kept.
  EXPECT_EQ(GuestPart(report), "FATAL: " + std::string(2047, 'x') + "\n");
}

// Also a crash that has nothing to do with the guest ends in a report.
TEST(CrashReport, FollowsEveryCrashOfTheHost) {
  GuestProcess guest;
  // Volatile, so that the compiler cannot see the address and drop or change the faulting access.
  volatile uintptr_t nowhere = 0x18;
  const struct {
    std::function<void()> crash;
    const char* message;
  } cases[] = {
      {[&] { *reinterpret_cast<volatile int*>(nowhere) = 1; },
       "FATAL: access violation: write of host address 0x18 by the code at 0x"},
      {[&] { (void)*reinterpret_cast<volatile int*>(nowhere); },
       "FATAL: access violation: read of host address 0x18 by the code at 0x"},
      {[] { std::abort(); }, "FATAL: the program aborted at 0x"},
      {[] { std::terminate(); }, "FATAL: the program aborted at 0x"},
      {[] { std::raise(SIGFPE); }, "FATAL: arithmetic error at 0x"},
      {[] { std::raise(SIGILL); }, "FATAL: illegal instruction at 0x"},
  };
  const std::string thread = FormatText("  guest thread %04X\n", guest.thread().tid);
  for (const auto& [crash, message] : cases) {
    EXPECT_NE(GuestPart(REPORT_OF(guest, crash(), message)).find(thread), std::string::npos);
  }
}

// Descend counts up from 0 and so runs out of stack long before it could meet -1; being volatile,
// the value tells the compiler nothing of that.
volatile int g_levels = -1;

// The addition after the inner call keeps it from becoming a jump, which would use no stack.
int Descend(int level) {
  return level == g_levels ? 0 : Descend(level + 1) + g_levels;
}

// Access violations are handled on the stack that they happen on, and here none is left.
TEST(CrashReport, TellsOfAHostStackThatOverflows) {
  constexpr size_t kStack = 1 << 20;
  GuestProcess guest;
  void* const stack = platform::ReserveMemory(kStack, nullptr);
  ASSERT_TRUE(stack && platform::OpenMemory(stack, kStack));
  const std::function<void()> cases[] = {
      [&] { platform::RunOnStack(stack, kStack, [] { Descend(0); }); },
      [&] {
        platform::StartDetachedThread(kStack, [] { Descend(0); });
        // Nobody fulfils this promise: the thread waits until the other one's overflow ends the
        // process.
        std::promise<void>().get_future().wait();
      }};
  for (const auto& crash : cases) {
    // The result is dropped; the call checks that even here the host's frames were written.
    GuestPart(REPORT_OF(guest, crash(), "FATAL: host stack overflow at 0x"));
  }
}

}  // namespace
}  // namespace recomp
