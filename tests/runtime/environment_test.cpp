/*
 * Checks how the program finds its variables and folders, and how it ends or warns. The tests
 * share the host's environment and the global g_proc: the first one sets the game's id, which the
 * folder tests after it use.
 */
#include "runtime/process/environment.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/host_process.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"
#include "temp_folder.h"

namespace recomp {
namespace {

using platform::SetVariable;

// A game with the id qv reads TRACE from QV_TRACE; before there is a process, that variable is not
// found.
TEST(Environment, VariablesBearTheGamesNameOnceItRuns) {
  SetVariable("QV_TRACE", "0");
  SetVariable("QV_FAULT_TRACE", "1");
  EXPECT_EQ(Env("TRACE"), nullptr);
  g_proc = new Process;
  g_proc->game.id = "qv";
  EXPECT_STREQ(Env("TRACE"), "0");
  EXPECT_FALSE(EnvSwitch("TRACE"));
  EXPECT_TRUE(EnvSwitch("FAULT_TRACE"));
  EXPECT_FALSE(EnvSwitch("NOT_SET"));
}

TEST(Environment, DataFolderFollowsTheUsersFolders) {
  SetVariable("XDG_DATA_HOME", "/data");
  SetVariable("HOME", "/home/u");
  EXPECT_EQ(DataDir(), "/data/qv");
  // Empty counts as not set: the search goes on to HOME, and from there to /tmp.
  SetVariable("XDG_DATA_HOME", "");
  EXPECT_EQ(DataDir(), "/home/u/AppData/Local/qv");
  SetVariable("HOME", "");
  EXPECT_EQ(DataDir(), "/tmp/qv");
}

TEST(Environment, ReportsHaveAFolderForEachKind) {
  const test::TempFolder home;
  // None of these folders exists yet; ReportPath has to make them.
  SetVariable("XDG_DATA_HOME", home / "not/made/yet");
  for (const auto& [kind, folder] : {std::pair("crash", "crashes"), {"dump", "dumps"}}) {
    const std::filesystem::path report = ReportPath(kind);
    EXPECT_EQ(report.parent_path(), home / "not/made/yet/qv/" + folder);
    EXPECT_TRUE(std::filesystem::is_directory(report.parent_path()));
    EXPECT_TRUE(report.filename().string().starts_with(std::string(kind) + "-"));
  }
}

TEST(Log, FatalErrorEndsTheProgramAlsoWithoutACrashReport) {
  g_fatal_report = nullptr;
  EXPECT_EXIT(FatalF("%s at %d", "stuck", 7), testing::ExitedWithCode(3), "^FATAL: stuck at 7\n$");
}

TEST(Log, WarningsAreMarked) {
  testing::internal::CaptureStderr();
  WarnF("%s is odd\n", "this");
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "warning: this is odd\n");
}

}  // namespace
}  // namespace recomp
