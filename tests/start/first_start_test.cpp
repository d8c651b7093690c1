// A player's first start of the program itself, with the sample title as their copy of the game.
#include <gtest/gtest.h>

#include "display.h"
#include "fake_program.h"
#include "held_file.h"
#include "port/ui/palette.h"

namespace {

using namespace recomp::test;
namespace fs = std::filesystem;

class FirstStart : public testing::Test {
 protected:
  FirstStart() {
    display.StartWindowManager();
    PutContents(copy / "Data/a.qvr", "data");
    fs::copy_file(SAMPLE_TITLE, copy / "varnholt.exe");
  }

  // env -i keeps the tester's own settings out; PATH stays because SDL runs zenity for its folder
  // dialogue. The shell expands $PATH and $DISPLAY, and stderr goes to a file that tests can read.
  std::string Command(const std::string& args = "") const {
    return "env -i PATH=\"$PATH\" DISPLAY=$DISPLAY SDL_FILE_DIALOG_DRIVER=zenity HOME='" +
           home.path().string() + "' '" KESTRUNE "' " + args + " 2>'" + home / "terminal" + "'";
  }

  bool Shows(uint32_t color) const {
    return WaitUntil([&] { return display.Find(color).has_value(); });
  }

  // The wait stores the place of a marked pixel in at. The click goes five pixels right and down
  // from it, off the button's edge.
  void ClickLitButton() const {
    std::optional<std::pair<int, int>> at;
    ASSERT_TRUE(
        WaitUntil([&] { return (at = display.Find(qv::random_map::kMarked)).has_value(); }));
    RunCommand("xdotool mousemove " + std::to_string(at->first + 5) + " " +
               std::to_string(at->second + 5) + " click 1");
  }
  void Press(const std::string& keys) const {
    // Keys go to the window in focus, so the program's window is awaited and activated first.
    RunCommand(
        "xdotool search --sync --onlyvisible --name Kestrune windowactivate --sync; xdotool key " +
        keys);
  }

  bool Logs(const std::string& text) const {
    return WaitUntil(
        [&] { return Contents(storage + "/player/logs/qv.log").find(text) != std::string::npos; });
  }

  Display display{800, 600};
  // The folders come before the strings, whose initialisers read their paths.
  const TempFolder home, copy;
  const std::string storage = home / ".local/share/Kestrune";
  const std::string from_copy = "'--install-auto=folder:" + copy.path().string() + "'";
  const std::string playing = "title: started";
};

TEST_F(FirstStart, AsksForTheGameOnceAndThenJustStartsIt) {
  // Data lies inside the copy but does not hold the program, so the first answer is refused.
  const FakeProgram dialog("zenity", "echo '" + copy / "Data" + "'");
  {
    Child first(Command());
    ClickLitButton();
    ASSERT_TRUE(Logs("This folder does not hold varnholt.exe."));
    ASSERT_TRUE(Shows(qv::random_map::kWarn));
    dialog.Become("echo '" + copy.path().string() + "'");
    Press("Return");
    ASSERT_TRUE(Logs(playing));
  }
  EXPECT_EQ(Contents(storage + "/game/Data/a.qvr"), "data");

  // With the copy gone, the second start has just the installed files to run from. The old log
  // must go as well, or Logs could find the first run's line in it.
  fs::remove_all(copy.path());
  fs::remove(storage + "/player/logs/qv.log");
  const Child second(Command());
  EXPECT_TRUE(Logs(playing));
}

TEST_F(FirstStart, ABoxTellsThatGamesCannotBeSaved) {
  PutContents(storage + "/player/data/qv", "a file in the folder's place stops root, too");
  const Child program(Command("--game-dir '" + copy.path().string() + "'"));
  ASSERT_TRUE(WaitUntil([] {
    return RunCommand("xdotool search --onlyvisible --name '^Kestrune$'").exit_code == 0;
  }));
  EXPECT_TRUE(Logs("games cannot be saved in " + storage + "/player/data/qv;"));
  Press("Return");
  EXPECT_TRUE(Logs(playing));
}

TEST_F(FirstStart, OtherWaysOfInstallingAreDeclinedAndLeavingIsToldOnTheTerminal) {
  Child program(Command("--install-auto=gog"));
  ASSERT_TRUE(Shows(qv::random_map::kWarn));
  Press("Tab Return");
  EXPECT_EQ(program.Wait(), 2);
  EXPECT_NE(Contents(home / "terminal").find("This build cannot"), std::string::npos);
  EXPECT_NE(Contents(home / "terminal").find("the game is not installed"), std::string::npos);
}

TEST_F(FirstStart, AKillWhileCopyingLeavesNoHalfGame) {
  {
    const HeldFile held(copy / "Data/a.qvr");
    const Child killed(Command(from_copy));
    // From here the program is stuck reading a.qvr, so it ends in the middle of the copy: the
    // block destroys killed before held.
    ASSERT_TRUE(held.WaitForReader());
    EXPECT_TRUE(Shows(qv::random_map::kField));  // the progress bar
  }
  EXPECT_FALSE(fs::exists(storage + "/game"));

  // The kill may leave game.part behind; this run has to finish in spite of it and leave none.
  const Child again(Command(from_copy));
  EXPECT_TRUE(Logs(playing));
  EXPECT_EQ(Contents(storage + "/game/Data/a.qvr"), "data");
  EXPECT_FALSE(fs::exists(storage + "/game.part"));
}

TEST_F(FirstStart, ClosingEndsACopyThatIsStuckAndLeavesNoHalfGame) {
  {
    const HeldFile held(copy / "Data/a.qvr");
    Child closed(Command(from_copy));
    ASSERT_TRUE(held.WaitForReader());
    ASSERT_TRUE(Shows(qv::random_map::kField));  // until then, SDL may still replace the window
    // The limit of 15 seconds below lies well under the 45, so an exit in time is the program's
    // own doing and not due to the file coming free.
    Press("alt+F4");
    // The system would break the hold after 45 seconds.
    ASSERT_TRUE(WaitUntil([&] { return !closed.Running(); }, std::chrono::seconds(15)));
    EXPECT_EQ(closed.Wait(), 2);
  }
  EXPECT_FALSE(fs::exists(storage + "/game"));

  const Child again(Command(from_copy));
  EXPECT_TRUE(Logs(playing));
  EXPECT_FALSE(fs::exists(storage + "/game.part"));
}

TEST_F(FirstStart, TakesAHomeFolderWithSpacesAndAccents) {
  const std::string odd = home / "Zoë van Müller";
  // Built by hand, since Command and Logs are tied to the plain home folder. A folder named on the
  // command line needs no dialogue, hence no PATH.
  const Child program("env -i DISPLAY=$DISPLAY HOME='" + odd + "' '" KESTRUNE "' " + from_copy);
  const std::string ours = odd + "/.local/share/Kestrune";
  EXPECT_TRUE(WaitUntil(
      [&] { return Contents(ours + "/player/logs/qv.log").find(playing) != std::string::npos; }));
  EXPECT_EQ(Contents(ours + "/game/Data/a.qvr"), "data");
}

TEST_F(FirstStart, WithoutADisplayOnlyANamedFolderCanBeInstalled) {
  ::unsetenv("DISPLAY");
  // Command takes DISPLAY from this process, so the program now gets an empty one.
  EXPECT_EQ(Child(Command()).Wait(), 2);
  EXPECT_NE(Contents(home / "terminal").find("no window can be opened"), std::string::npos);

  const Child named(Command(from_copy));
  // Without a display the test waits for the line that names the installed game, not for the
  // started title.
  EXPECT_TRUE(Logs("qv: game " + storage + "/game,"));
}

}  // namespace
