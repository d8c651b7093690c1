/*
 * Checks how the sync reads its settings, and what it does from the start of a process to its end.
 * The fixture makes a home with one saved game and points the environment at it. The death tests
 * call StartAndExit in a child process, which starts the sync, plays the player's part and then
 * ends in one way or another. What the child did is seen from its exit, its messages and the files
 * on disk, since its memory is not shared with the test.
 */
#include "port/save_sync/save_sync.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <cstdlib>
#include <functional>
#include <tuple>

#include "display.h"
#include "hle/user32/host.h"
#include "platform/host_process.h"
#include "port/save_sync/config.h"
#include "port/save_sync/machines.h"
#include "wait_until.h"

namespace qv::test {
namespace {

using recomp::platform::SetVariable;

class SaveSync : public testing::Test {
 protected:
  SaveSync() {
    SetVariable("HOME", home.path());
    SetVariable("XDG_DATA_HOME", home / "elsewhere");
    // Values from the environment that the tests are run in would otherwise choose the settings or
    // the folder.
    for (const char* name : {"XDG_CONFIG_HOME", "QV_SYNC_FOLDER", "QV_SYNC_RCLONE"}) {
      SetVariable(name, "");
    }
    Put(games / "a.qvs", "first", 1h);
  }

  void Configure(const std::string& lines) { PutContents(player + "/sync.conf", lines); }

  using Exit = void (*)(int);

  // To be called inside EXPECT_EXIT only, as it ends the process. What is given as between runs
  // after the sync has started and before the exit.
  void StartAndExit(
      const std::function<void()>& between = [] {}, Exit exit = std::exit) {
    recomp::platform::KeepGlobalsAtExit();
    StartSaveSync(player);
    between();
    exit(0);
  }

  // First, because the two paths below are built from it.
  const TempFolder home;
  const std::string player = home / "player";
  // Below XDG_DATA_HOME as the constructor sets it, so the saved games are found only if that
  // variable is heeded.
  const fs::path games = home / "elsewhere/qv/install/games";
};
using SaveSyncDeathTest = SaveSync;

TEST_F(SaveSync, ReadsItsSettings) {
  const struct {
    // Names are read without regard to case or the blanks around them, and a value starts after
    // the first "=", so "/a=b c" keeps its own. A later line wins, even an empty one: "folder=/a"
    // and then "folder=" leave no folder. "off=1" and a "folder" without "=" set nothing. A "~"
    // stands for the home only at the start, so "~/a~" becomes "a~" in it.
    std::string lines;
    SyncConfig expected;
  } cases[] = {
      {"", {}},
      {" \tOfF \r\n", {.off = true}},
      {"off=1\n#off\n  # folder=/a\nfolder\nother=/b\n\xFF\xFE", {}},
      {"FOLDER \t= /a=b c\t\r\nRclone=drive:KESTRUNE", {"/a=b c", "drive:KESTRUNE"}},
      {"folder=/a\nfolder=\n", {}},
      {"folder=~/a~", {home / "a~", ""}},
  };
  for (const auto& [lines, expected] : cases) {
    Configure(lines);
    const SyncConfig read = ReadSyncConfig(player);
    EXPECT_EQ(std::tie(read.folder, read.rclone, read.off),
              std::tie(expected.folder, expected.rclone, expected.off))
        << lines;
  }
  // The file still says "folder=~/a~" from the last case, so this also shows that the variable
  // goes before the file.
  SetVariable("QV_SYNC_FOLDER", "~/b");
  SetVariable("QV_SYNC_RCLONE", "box:");
  EXPECT_EQ(ReadSyncConfig(player).folder, home / "b");
  EXPECT_EQ(ReadSyncConfig(player).rclone, "box:");
}

TEST_F(SaveSyncDeathTest, PassesAtTheStartAndAtEachEndBetweenTheDataFolderAndTheDocuments) {
  PutContents(home / ".config/user-dirs.dirs", "XDG_DOCUMENTS_DIR=\"$HOME/Papers\"\n");
  const fs::path shared = home / "Papers/KESTRUNE";
  const struct {
    Exit exit;
    std::function<bool(int)> ends;
  } endings[] = {{std::exit, testing::ExitedWithCode(0)},
                 {std::quick_exit, testing::ExitedWithCode(0)},
                 {[](int) {
                    ::raise(SIGTERM);  // the player logs out
                    ::sleep(60);
                  },
                  testing::KilledBySignal(SIGTERM)}};
  for (const auto& [exit, ends] : endings) {
    const auto save_again = [&] {
      // Once a.qvs has arrived, the pass at the start has done its work, so in the first round the
      // two files saved below can only go up with the pass at the end. One of them is moments old
      // and the other an hour ahead, and neither may be put off.
      EXPECT_TRUE(WaitUntil([&] { return fs::exists(shared / "a.qvs"); }));
      PutContents(games / "b.qvs", "just saved");
      Put(games / "c.qvs", "by a clock that is ahead", -1h);
    };
    EXPECT_EXIT(StartAndExit(save_again, exit), ends,
                "qv: save sync with " + shared.string() + "\n");
    EXPECT_EQ(FilesIn(shared), (Files{{"a.qvs", "first"},
                                      {"b.qvs", "just saved"},
                                      {"c.qvs", "by a clock that is ahead"}}));
    // Otherwise the next round would find the old a.qvs and not wait for its own first pass.
    fs::remove_all(shared);
  }
}

TEST_F(SaveSyncDeathTest, PassesAlsoWhenTheDisplayGoesOverTheHidingOfTheWindows) {
  recomp::test::Display display;
  SetVariable("SDL_VIDEO_DRIVER", "x11");
  const fs::path shared = home / "KESTRUNE";
  const auto lose_display = [&] {
    EXPECT_TRUE(WaitUntil([&] { return fs::exists(shared / "a.qvs"); }));
    PutContents(games / "b.qvs", "just saved");
    // The connection to the display has to be open before the server ends, or there would be
    // nothing to lose.
    recomp::EnsureSdlVideo();
    display.EndServer();
  };
  // StartAndExit asks for code 0, so code 1 shows that the process ended through the lost display.
  // The last game must have gone up all the same.
  EXPECT_EXIT(StartAndExit(lose_display, std::quick_exit), testing::ExitedWithCode(1),
              "X11: the connection to the display is lost\n");
  EXPECT_EQ(Contents(shared / "b.qvs"), "just saved");
}

TEST_F(SaveSyncDeathTest, OffIsOff) {
  Configure("off\n");
  // A folder is named too, to show that "off" outweighs it: the folder is not even made.
  SetVariable("QV_SYNC_FOLDER", home / "shared");
  EXPECT_EXIT(StartAndExit(), testing::ExitedWithCode(0), "qv: save sync off \\(sync.conf\\)\n");
  EXPECT_FALSE(fs::exists(home / "shared"));
}

TEST_F(SaveSyncDeathTest, SaysThatItHasNoRcloneWithoutTellingThePassword) {
  Configure("rclone=:sftp,host=h,pass=secret:KESTRUNE\n");
  // Both messages cut the remote off after its first comma, so the host and the password don't
  // appear. The lack of rclone doesn't stop the sync with the folder.
  EXPECT_EXIT(StartAndExit(), testing::ExitedWithCode(0),
              "KESTRUNE and rclone :sftp,\\.\\.\\.\n"
              "qv: save sync: rclone remote sync is not available in this build "
              "\\(:sftp,\\.\\.\\.\\)\n");
  EXPECT_EQ(Contents(home / "KESTRUNE/a.qvs"), "first");
}

}  // namespace
}  // namespace qv::test
