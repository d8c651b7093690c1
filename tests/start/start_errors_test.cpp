// Starts the program itself and compares what a user would see.
#include <gtest/gtest.h>

#include <string>

#include "file_contents.h"
#include "port/build_settings.h"
#include "run_command.h"
#include "temp_folder.h"

namespace {

using recomp::test::Outcome;

// What it writes to its standard error. `variables` and `args` are as a shell takes them, and
// nothing else of the environment is handed on.
Outcome Start(const std::string& variables, const std::string& args) {
  // The folder lives until the command has ended, so each call starts with an empty home.
  // `variables` stands behind this HOME on env's command line, so a HOME given there wins.
  const recomp::test::TempFolder home;
  // The order of the redirections matters: standard error first takes the place of standard
  // output, and only then is standard output thrown away. The other way round both would be lost.
  return recomp::test::RunCommand("env -i HOME=" + home.path().string() + " " + variables +
                                  " '" KESTRUNE "' " + args + " 2>&1 >/dev/null");
}

TEST(StartErrors, SayWhatIsWrongAndEndWithTwo) {
  const std::string usage =
      std::string("usage: ") + KESTRUNE + " [--game-dir DIR] [-- GAME ARGS...]\n";
  const std::string no_game = "qv: pass --game-dir or set QV_GAME_DIR\n";
  const std::string advice = "qv: name the folder in which the game is installed\n";
  struct Case {
    std::string variables, args, errors;
  };
  // An empty `--game-dir` still beats the variable, so the second case names no folder at all.
  // Slashes at the end are dropped down to the root's own: `/nowhere///` gives
  // `/nowhere/varnholt.exe`, but `///` gives `//varnholt.exe`. `--fullscreen` is refused as an
  // option of the program and accepted behind the dashes.
  const Case cases[] = {
      {"", "--game-dir ''", no_game},
      {"QV_GAME_DIR=/nowhere", "--game-dir ''", no_game},
      {"", "--fullscreen", usage},
      {"", "/nowhere", usage},
      {"", "--game-dir", usage},
      {"QV_GAME_DIR=/nowhere", "", "qv: /nowhere/varnholt.exe not found\n" + advice},
      {"", "--game-dir /nowhere/// -- --fullscreen",
       "qv: /nowhere/varnholt.exe not found\n" + advice},
      {"", "--game-dir ///", "qv: //varnholt.exe not found\n" + advice},
  };
  for (const Case& c : cases) {
    const Outcome outcome = Start(c.variables, c.args);
    // The whole text is compared, so a further line on standard error fails the test too.
    EXPECT_EQ(outcome.output, c.errors) << c.variables << " " << c.args;
    EXPECT_EQ(outcome.exit_code, 2) << c.variables << " " << c.args;
  }
}

TEST(StartErrors, AHomeThatCannotHoldSavedGamesIsToldBeforeTheGameStarts) {
  const recomp::test::TempFolder folder;
  // Without an MZ header the start must end at this file, and that message proves below that it
  // got past the check of the saved games' folder.
  recomp::test::PutContents(folder / "game/varnholt.exe", "not a program");
  // A file in the folder's place stops root too, whom no permissions would.
  recomp::test::PutContents(folder / "file", "");
  const std::string game = folder / "game";
  struct Case {
    std::string variables, args, unwritable;
  };
  // `/` binds tighter than `+`, so each path is complete before the text is put in front of it.
  // Without XDG_DATA_HOME the folder is looked for below HOME, with it directly below that
  // variable's folder. Folders that do not exist yet are no reason to complain.
  const Case cases[] = {
      {"HOME=" + folder / "file", "--game-dir " + game,
       folder / "file/.local/share/Kestrune/player/data/qv"},
      {"QV_GAME_DIR=" + game + " XDG_DATA_HOME=" + folder / "file", "", folder / "file/qv"},
      {"QV_GAME_DIR=" + game + " XDG_DATA_HOME=" + folder / "not/there/yet", "", ""},
      {"", "--game-dir " + game, ""},
  };
  for (const Case& c : cases) {
    const std::string told = Start(c.variables, c.args).output;
    // For an empty `unwritable` this looks for the bare start of the sentence, so no such message
    // may appear, whatever path it names.
    EXPECT_EQ(told.find("games cannot be saved in " + c.unwritable) != told.npos,
              !c.unwritable.empty())
        << told;
    EXPECT_NE(told.find("missing MZ header"), told.npos) << "the start goes on:\n" << told;
  }
}

TEST(StartErrors, AWrongExecutableIsNamedWhereverItLies) {
  const recomp::test::TempFolder folder;
  // The files of earlier rounds stay. In the last round the one below the home is therefore still
  // there, and naming the one in `files` shows that QV_FILES_DIR goes before it.
  for (const std::string place : {"named", "home/.local/share/Kestrune/game", "files/game"}) {
    const std::string exe = folder / (place + "/varnholt.exe");
    recomp::test::PutContents(exe, "not a program");
    const std::string files = place.starts_with("files") ? "QV_FILES_DIR=" + folder / "files" : "";
    const Outcome outcome = Start("HOME=" + folder / "home " + files,
                                  place == "named" ? "--game-dir " + folder / place : "");
    EXPECT_EQ(outcome.exit_code, 3);
    EXPECT_NE(outcome.output.find("FATAL: " + exe + ": missing MZ header"), std::string::npos)
        << outcome.output;
    // The hint at a damaged file is expected only of a build that knows digests of the game; with
    // an empty list it must be absent.
    EXPECT_EQ(
        outcome.output.find("qv: " + exe + " is damaged, or not the one") != std::string::npos,
        !qv::Build().game_digests.empty())
        << outcome.output;
  }
}

TEST(StartErrors, AFatalOneIsToldOnTheTerminalWithItsReport) {
  const recomp::test::TempFolder folder;
  // Found in this letter case too, so the start gets as far as reading the file.
  recomp::test::PutContents(folder / "game/Varnholt.EXE", "not a program");
  // The report has to lie in this test's folder: the home that Start makes is already removed when
  // it returns.
  const Outcome outcome =
      Start("XDG_DATA_HOME=" + folder / "data", "--game-dir " + folder / "game");
  EXPECT_EQ(outcome.exit_code, 3);
  EXPECT_NE(outcome.output.find("FATAL: "), std::string::npos) << outcome.output;
  const size_t path = outcome.output.find(folder / "data/qv/crashes/");
  ASSERT_NE(path, std::string::npos) << outcome.output;
  // The path ends before the last closing parenthesis of the output, so nothing with a parenthesis
  // may be printed after it.
  const std::string report =
      recomp::test::Contents(outcome.output.substr(path, outcome.output.rfind(')') - path));
  // This is the beginning of a mangled C++ name: `2qv` and `5Start` are the lengths and names of
  // the namespace and of what lies in it.
  EXPECT_NE(report.find("(_ZN2qv5Start"), std::string::npos)
      << "the crash report does not name the functions on the host's stack:\n"
      << report;
}

}  // namespace
