/*
 * Checks what a guest program finds at its start: its command line, its heap and its environment
 * variables. Each test calls the kernel functions as the guest would and compares the texts in
 * guest memory, some of them also with the host's own list of variables. The narrow and wide
 * functions work on the same state, so a change made through one must show in the other.
 */
#include "hle/kernel32/start_state.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "runtime/guest_process.h"
#include "runtime/process/process.h"

namespace recomp {
namespace {

using Variables = std::vector<std::string>;

class StartState : public testing::Test {
 protected:
  GuestProcess guest;
  const uint32_t buffer = guest.Alloc(100);
};

TEST_F(StartState, NamesTheExecutableAndItsArguments) {
  EXPECT_EQ(GStr(guest.Kernel("GetCommandLineA")), R"("C:\Varnholt\varnholt.exe")");
  g_proc->game_args = "a \xE9";
  // The command line is built here, so new arguments need another run.
  InitKernel32State();
  EXPECT_EQ(GStr(guest.Kernel("GetCommandLineA")), "\"C:\\Varnholt\\varnholt.exe\" a \xE9");
  EXPECT_EQ(GWStr(guest.Kernel("GetCommandLineW")), u"\"C:\\Varnholt\\varnholt.exe\" a é");
  EXPECT_EQ(Rd32(0x7FFDF018), g_proc->process_heap);
}

TEST_F(StartState, HasAnEnvironmentOfItsOwn) {
  const Variables at_start = {R"(PATH=C:\WINDOWS\system32;C:\WINDOWS)", R"(SystemRoot=C:\WINDOWS)",
                              R"(windir=C:\WINDOWS)", R"(TEMP=C:\TEMP)", R"(TMP=C:\TEMP)"};
  EXPECT_EQ(EnvironmentVars(), at_start);
  const uint32_t old_block = guest.Kernel("GetEnvironmentStrings");

  // The value has 10 characters. A buffer of 10 lacks room for the terminator, so the size needed,
  // 11, is returned; on success the length without the terminator is.
  EXPECT_EQ(guest.Kernel("GetEnvironmentVariableA", "WINDIR", buffer, 10), 11u);
  EXPECT_EQ(GStr(buffer), "");
  EXPECT_EQ(guest.Kernel("GetEnvironmentVariableA", "WINDIR", buffer, 11), 10u);
  EXPECT_EQ(GStr(buffer), R"(C:\WINDOWS)");
  // The start of a name must not match.
  EXPECT_EQ(guest.Kernel("GetEnvironmentVariableA", "WIN", buffer, 11), 0u);
  EXPECT_EQ(hle::GetLastError(), 203u);

  // Names are compared without case. The old PATH goes away and the new entry is added at the end,
  // in its new spelling.
  EXPECT_EQ(guest.Kernel("SetEnvironmentVariableA", "path", "\x80"), 1u);
  // A null value removes the variable, and removing an absent one succeeds too.
  EXPECT_EQ(guest.Kernel("SetEnvironmentVariableW", u"TEMP", 0), 1u);
  EXPECT_EQ(guest.Kernel("SetEnvironmentVariableA", "absent", 0), 1u);
  // An equals sign is allowed as the first character of a name, but not later.
  EXPECT_EQ(guest.Kernel("SetEnvironmentVariableA", "=C:", "C:\\x"), 1u);
  for (const char* name : {"", "a=b"}) {
    EXPECT_EQ(guest.Kernel("SetEnvironmentVariableA", name, "x"), 0u);
    EXPECT_EQ(hle::GetLastError(), 87u);
  }
  EXPECT_EQ(EnvironmentVars(),
            (Variables{at_start[1], at_start[2], at_start[4], "path=\x80", "=C:=C:\\x"}));
  EXPECT_EQ(GStr(old_block), at_start[0]) << "the guest may still read the old block";

  // The wide block, as the guest walks it.
  std::u16string names;
  // Each step skips the text, two bytes per character, and its two-byte terminator; an empty text
  // ends the block.
  for (gaddr next = guest.Kernel("GetEnvironmentStringsW"); Rd16(next);
       next += 2 * GWStr(next).size() + 2) {
    names += GWStr(next).substr(0, 5);
  }
  EXPECT_EQ(names, u"SystewindiTMP=Cpath==C:=C");
  SetEnvironmentBlock({});
  EXPECT_EQ(Rd8(guest.Kernel("GetEnvironmentStrings")), 0);
}

TEST_F(StartState, ReadsVariablesWhileAnotherThreadSetsThem) {
  SetEnvironmentBlock({"HERO=Mara"});
  const gaddr entry = guest.Function(1, [&](Ctx&) {
    // Alternates between two lengths, so that the block changes its size while it is read.
    for (int i = 0; i < 500; ++i) guest.Kernel("SetEnvironmentVariableA", "TMP", i % 2 ? "" : "?");
    return 0;
  });
  const uint32_t thread = guest.Kernel("CreateThread", 0, 0, entry, 0, 0, 0);
  // 258 means that the thread still runs.
  while (guest.Kernel("WaitForSingleObject", thread, 0) == 258) {
    EXPECT_EQ(guest.Kernel("GetEnvironmentVariableA", "hero", buffer, 100), 4u);
    EXPECT_EQ(GStr(guest.Kernel("GetEnvironmentStrings")), "HERO=Mara");
  }
}

TEST_F(StartState, LeavesTextsUnexpanded) {
  // The text has 8 characters and needs 9 bytes with its terminator.
  EXPECT_EQ(guest.Kernel("ExpandEnvironmentStringsA", R"(%TEMP%\x)", buffer, 8), 9u);
  EXPECT_EQ(GStr(buffer), "");
  EXPECT_EQ(guest.Kernel("ExpandEnvironmentStringsA", R"(%TEMP%\x)", buffer, 9), 9u);
  EXPECT_EQ(GStr(buffer), R"(%TEMP%\x)");
}

}  // namespace
}  // namespace recomp
