// The emulated libraries as modules: names, handles, procedure addresses, exported variables.
#include <gtest/gtest.h>

#include <string>
#include <thread>
#include <vector>

#include "runtime/guest_process.h"
#include "runtime/imports/hle.h"

namespace recomp::hle {
namespace {

// Fatal errors end the process with this code. EXPECT_EXIT runs its statement in a child process,
// so the test goes on afterwards.
const auto kDies = testing::ExitedWithCode(3);

// Adds to the byte instead of setting it, so a second filling would leave 14 where the test
// expects 7.
const DataExport r_byte("winmm.dll", "byte", 1, [](gaddr at) { Wr8(at, Rd8(at) + 7); });
const DataExport r_twenty("winmm.dll", "twenty", 20, nullptr);
// Variables are placed in order of request, at multiples of 16: `byte` at 0, `twenty` at 0x10 and
// this at 0x30. It therefore ends exactly at 0x7F000, and one more byte no longer fits.
const DataExport r_rest("winmm.dll", "rest", 0x7F000 - 0x30, nullptr);
const DataExport r_too_much("winmm.dll", "too much", 1, nullptr);
const Exports r_declared("opengl32.dll", {"glFinish", "glFlush"});

TEST(LibraryNames, HaveOneForm) {
  // Folders go at either slash, letters become small, and a name without a dot gets ".dll". The
  // dot in "v1.0" belongs to a folder and does not count, while a final dot does.
  const struct {
    const char* given;
    const char* canonical;
  } cases[] = {{"kernel32.dll", "kernel32.dll"},
               {"KERNEL32", "kernel32.dll"},
               {"C:\\WINDOWS\\System32\\Kernel32.DLL", "kernel32.dll"},
               {"c:/windows\\system32/user32", "user32.dll"},
               {"C:\\v1.0\\mss32", "mss32.dll"},
               {"MSS32.DRV", "mss32.drv"},
               {"mss32.", "mss32."},
               {"API-MS-Win-Crt-Heap-l1-1-0.dll", "ucrtbase.dll"},
               {"api-ms-win-crt-", "ucrtbase.dll"},
               {"api-ms-win-core-file-l1-1-0", "api-ms-win-core-file-l1-1-0.dll"},
               {"", ".dll"}};
  for (const auto& [given, canonical] : cases) EXPECT_EQ(NormaliseDll(given), canonical) << given;
}

class Libraries : public testing::Test {
 protected:
  GuestProcess guest;
};

// The handles here are multiples of 0x10000 from 0x70000000 on.
TEST_F(Libraries, HaveFixedHandles) {
  EXPECT_EQ(ModuleHandle("kernel32.dll"), 0x70000000u);
  EXPECT_EQ(ModuleHandle("c:/windows/USER32"), 0x70010000u);
  EXPECT_EQ(ModuleHandle("ddraw"), 0x70080000u);
  EXPECT_EQ(ModuleHandle("opengl32.dll"), 0x700F0000u);
  EXPECT_EQ(ModuleHandle("dsound.dll"), 0u);  // has handlers, but no handle
  EXPECT_EQ(ModuleHandle("mss32.drv"), 0u);
}

TEST_F(Libraries, GiveTheAddressesOfTheirFunctions) {
  testing::internal::CaptureStderr();
  const gaddr tick_count = ThunkFor("kernel32.dll", "GetTickCount");
  EXPECT_EQ(ProcAddress(0x70000000, "GetTickCount"), tick_count);
  // The last address of kernel32's 0x10000 bytes still finds the module; 0x70100000 below is the
  // first address behind opengl32.
  EXPECT_EQ(ProcAddress(0x7000FFFF, "GetTickCount"), tick_count);
  for (const gaddr no_module : {gaddr{0}, gaddr{0x6FFFFFFF}, gaddr{0x70100000}}) {
    EXPECT_EQ(ProcAddress(no_module, "GetTickCount"), 0u);
  }
  // A declared function without a handler gets an address silently; the call is what ends the
  // process.
  const gaddr declared = ProcAddress(0x700F0000, "glFinish");
  EXPECT_EQ(declared, ThunkFor("opengl32.dll", "glFinish"));
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  EXPECT_EXIT(guest.Call(declared), kDies, "FATAL: unimplemented import opengl32.dll!glFinish ");

  testing::internal::CaptureStderr();
  EXPECT_EQ(ProcAddress(0x70010000, "GetTickCount"), 0u);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "warning: GetProcAddress(user32.dll, GetTickCount): not implemented, returning NULL\n");
}

TEST_F(Libraries, PlaceTheirVariablesAtTheFirstRequest) {
  constexpr gaddr kWinmm = 0x70060000;
  {
    // The threads race for the first request. They are joined at the end of this block, before the
    // byte is read.
    std::vector<std::jthread> threads;
    for (int t = 0; t < 4; ++t) {
      threads.emplace_back([] { EXPECT_EQ(ProcAddress(kWinmm, "byte"), 0x7F080000u); });
    }
  }
  EXPECT_EQ(Rd8(0x7F080000), 7u) << "filled once";
  EXPECT_EQ(ImportThunk("WINMM", "twenty"), 0x7F080010u);
  EXPECT_EQ(ImportThunk("WINMM", "byte"), 0x7F080000u);
  EXPECT_EQ(ProcAddress(kWinmm, "rest"), 0x7F080030u);  // up to the very end
  EXPECT_EXIT(ProcAddress(kWinmm, "too much"), kDies, "FATAL: data export region exhausted\n");
}

}  // namespace
}  // namespace recomp::hle
