// The crash report: what the guest thread was doing when a fatal error ended the program, in the
// log and in a file of its own.
#include <cstdio>
#include <cstdlib>
#include <string>

#include "platform/host_process.h"
#include "platform/host_thread.h"
#include "platform/x11_server.h"
#include "runtime/cpu/flags.h"
#include "runtime/imports/hle.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"
#include "runtime/threads/thread.h"

namespace recomp {
namespace {

// Bounds both the frames of the ebp walk and the lines of the 64-bit search, so that a damaged
// stack cannot flood the report.
constexpr int kMaxGuestFrames = 24;
constexpr int kMaxHostFrames = 64;

// Ctx keeps the flags packed in eflags, so they are unpacked into single ones first. A fatal error
// that comes before the process object exists gets the 32-bit form.
void WriteRegisters(std::FILE* out, const Ctx& ctx) {
  Flags flags;
  UnpackEFlags(flags, ctx.eflags);
  if (g_proc && g_proc->x64) {
    std::fprintf(out,
                 "  rax=%016llX rcx=%016llX rdx=%016llX rbx=%016llX\n"
                 "  rsp=%016llX rbp=%016llX rsi=%016llX rdi=%016llX\n"
                 "  r8 =%016llX r9 =%016llX r10=%016llX r11=%016llX\n"
                 "  r12=%016llX r13=%016llX r14=%016llX r15=%016llX\n"
                 "  flags: cf=%d zf=%d sf=%d of=%d df=%d  mxcsr=%04X\n",
                 Printable(ctx.rax), Printable(ctx.rcx), Printable(ctx.rdx), Printable(ctx.rbx),
                 Printable(ctx.rsp), Printable(ctx.rbp), Printable(ctx.rsi), Printable(ctx.rdi),
                 Printable(ctx.r8), Printable(ctx.r9), Printable(ctx.r10), Printable(ctx.r11),
                 Printable(ctx.r12), Printable(ctx.r13), Printable(ctx.r14), Printable(ctx.r15),
                 flags.cf, flags.zf, flags.sf, flags.of, flags.df, ctx.mxcsr);
  } else {
    std::fprintf(out,
                 "  eax=%08X ecx=%08X edx=%08X ebx=%08X\n"
                 "  esp=%08X ebp=%08X esi=%08X edi=%08X\n"
                 "  flags: cf=%d zf=%d sf=%d of=%d df=%d  fpu: cw=%04X sw=%04X\n",
                 ctx.eax, ctx.ecx, ctx.edx, ctx.ebx, ctx.esp, ctx.ebp, ctx.esi, ctx.edi, flags.cf,
                 flags.zf, flags.sf, flags.of, flags.df, x87::ControlWord(ctx.fpu),
                 x87::StatusWord(ctx.fpu));
  }
}

// Needs g_proc, which WriteReport tests beforehand. Follows the saved ebp values from frame to
// frame: the word at `frame` is the caller's ebp, the one at `frame + 4` the return address.
void WriteStack32(std::FILE* out, const Ctx& ctx) {
  // Tests the first and the last byte of a word, which may straddle two pages of which only one is
  // committed.
  const auto readable = [](uint32_t address) {
    return g_proc->mem.IsCommitted(address) && g_proc->mem.IsCommitted(address + 3);
  };
  std::fputs("  guest backtrace (ebp chain):\n", out);
  uint32_t frame = ctx.ebp;
  for (int i = 0; i < kMaxGuestFrames && readable(frame) && readable(frame + 4); ++i) {
    std::fprintf(out, "    #%-2d ret %08X  (frame %08X)\n", i, Rd32(frame + 4), frame);
    const uint32_t next = Rd32(frame);
    // The stack grows down, so a caller's frame lies higher. With a frame at 0018FF40, a saved ebp
    // of 0018FF70 goes on, while 0 or 0018FF40 itself ends the walk instead of looping.
    if (next <= frame) break;
    frame = next;
  }
  std::fputs("  stack top:", out);
  for (uint32_t i = 0; i < 8; ++i) {
    // Eight words from esp upward, 32 bytes in all. One that is not committed is left out, since
    // reading it would fault inside the report.
    const uint32_t address = ctx.esp + 4 * i;
    if (readable(address)) std::fprintf(out, " %08X", Rd32(address));
  }
  std::fputs("\n", out);
}

// A 64-bit guest keeps no chain of frame pointers, so its report lists what may be return
// addresses.
void WriteStack64(std::FILE* out, const Ctx& ctx) {
  // In bytes: at most 1024 stack words are looked at, however few of them point into an image.
  constexpr uint64_t kSearched = 0x2000;
  std::fputs("  stack (image addresses):\n", out);
  int lines = 0;
  for (uint64_t offset = 0; offset < kSearched && lines < kMaxGuestFrames; offset += 8) {
    if (!g_proc->mem.IsCommitted(ctx.rsp + offset)) break;
    const uint64_t word = Rd64(ctx.rsp + offset);
    // Any word that falls into an image is listed, so pointers to an image's data and stale return
    // addresses show up beside the real ones.
    if (!ImageAt(word)) continue;
    std::fprintf(out, "    [rsp+%04llX] %016llX\n", Printable(offset), Printable(word));
    ++lines;
  }
}

// Runs once for the log and once for the file. The guest part needs a guest thread on this host
// thread; the host backtrace comes in either case.
void WriteReport(std::FILE* out, const char* message) {
  std::fprintf(out, "FATAL: %s\n", message);
  if (const Thread* thread = CurrentThread()) {
    std::fprintf(out, "  guest thread %04X\n", thread->tid);
    WriteRegisters(out, thread->ctx);
    if (g_proc) (g_proc->x64 ? WriteStack64 : WriteStack32)(out, thread->ctx);
  }
  std::fputs("  host backtrace:\n", out);
  // The backtrace goes straight to the descriptor, past the buffer of `out`. Unflushed text would
  // land after it.
  std::fflush(out);
  void* frames[kMaxHostFrames];
  platform::BacktraceSymbolsFd(frames, platform::Backtrace(frames, kMaxHostFrames), fileno(out));
}

// The first fatal error of the process is the one that is reported. One inside the report ends the
// process with what is written so far.
void ClaimReport(const char* message) {
  // One per thread, so that only an error raised by the report itself counts as nested. A fatal
  // error on another thread goes on to ClaimEnd.
  static thread_local bool reporting = false;
  if (reporting) {
    std::fprintf(stderr, "FATAL: %s (while writing the crash report)\n", message);
    std::_Exit(kFatalExitCode);
  }
  ClaimEnd();
  reporting = true;
}

void FatalReport(const char* message) {
  platform::EndIfX11ServerIsGone();
  ClaimReport(message);
  hle::t_hle_depth = 1;  // a fault in here must not go to the guest
  platform::TellTerminal("FATAL: %s\n", message);
  // The log comes first, so that the report is there even when the file cannot be opened or the
  // second pass fails.
  WriteReport(stderr, message);
  const std::string path = ReportPath("crash");
  if (std::FILE* file = std::fopen(path.c_str(), "w")) {
    std::fprintf(stderr, "  (report saved to %s)\n", path.c_str());
    std::fflush(stderr);
    platform::TellTerminal("  (report saved to %s)\n", path.c_str());
    WriteReport(file, message);
    // Must come before _Exit, which need not write out what is still buffered.
    std::fclose(file);
  }
  std::_Exit(kFatalExitCode);
}

// Sets the hook during static initialization, through the comma operator; the constant itself is
// only there to make that happen.
[[maybe_unused]] const bool g_installed = (g_fatal_report = FatalReport, true);

}  // namespace
}  // namespace recomp
