// The preparation changes the whole process, so each run of it gets a process of its own.
#include "start/player_folder.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include <map>
#include <sstream>

#include "file_contents.h"
#include "temp_folder.h"

namespace qv {
namespace {

using namespace recomp::test;
using Variables = std::map<std::string, std::string>;

// Runs within one test share the home folder, so a later Prepare finds the settings, logs and
// games of the earlier ones.
class PlayerFolderTest : public testing::Test {
 protected:
  // The environment afterwards, with the result as "game".
  Variables Prepare(Variables variables = {}, const StartOptions& options = {}) const {
    // insert leaves names that are already there alone, so a test can pass its own HOME or
    // QV_FILES_DIR.
    variables.insert({{"HOME", home.path()}, {"QV_FILES_DIR", files}});
    const pid_t child = ::fork();
    if (child == 0) {
      ::clearenv();
      for (const auto& [name, value] : variables) ::setenv(name.c_str(), value.c_str(), 1);
      std::string after = "game=" + MobileSetup(options).value() + "\n";
      for (char** entry = ::environ; *entry; ++entry) after.append(*entry).append("\n");
      // The child has its own memory, so the answer comes back through a file. _exit then skips
      // the test program's clean-up, which belongs to the parent.
      PutContents(home / "after", after);
      ::_exit(0);
    }
    int status = -1;
    ::waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    Variables after;
    std::istringstream lines(Contents(home / "after"));
    // Splits at the first equals sign, so a value may hold more of them but no line break: A=b=c
    // gives the name A and the value b=c.
    for (std::string name, value; std::getline(lines, name, '=') && std::getline(lines, value);)
      after[name] = value;
    return after;
  }

  std::string Log() const { return Contents(player + "/logs/qv.log"); }
  bool Logged(const std::string& text) const { return Log().find(text) != std::string::npos; }

  const TempFolder home;
  const std::string storage = home / ".local/share/Kestrune", player = storage + "/player";
  const std::string files = home / "files";
};

TEST_F(PlayerFolderTest, FirstRunGetsItsFoldersAndDefaultsAndKeepsItsLogOnce) {
  PutContents(files + "/readme", "");
  Variables after = Prepare();
  const Variables expected = {{"game", ""},
                              {"XDG_DATA_HOME", player + "/data"},
                              {"QV_RESOLUTION", "wide"},
                              {"QV_LAYOUT", "desktop"},
                              {"QV_FILTER", "fsr"},
                              {"QV_DEBAND", "1"},
                              {"QV_SHARPNESS", "0.2"},
                              {"QV_SIDE_PANELS_FILE", player + "/side-panels.txt"}};
  for (const auto& [name, value] : expected) EXPECT_EQ(after[name], value) << name;
  EXPECT_TRUE(std::filesystem::is_directory(player + "/data"));
  EXPECT_TRUE(Logged("qv: no game in " + files + "/game; " + files + " holds: readme\n")) << Log();

  const std::string first = Log();
  // A plain file in place of the folder makes the listing fail, and this second run moves the
  // first log to qv.log.1 before it writes its own.
  Prepare({{"QV_FILES_DIR", files + "/readme"}});
  EXPECT_EQ(Contents(player + "/logs/qv.log.1"), first);
  EXPECT_FALSE(Logged("holds: readme"));
  EXPECT_TRUE(Logged(" holds: (cannot be read: Not a directory)\n")) << Log();
}

TEST_F(PlayerFolderTest, EnvironmentFileHoldsOverTheEnvironmentAndKeepsItsValuesOutOfTheLog) {
  // LONG= and 250 letters make 255 characters, which fill a 256-byte line buffer. A reader that
  // works in such pieces would take B=c for a line of its own, hence the check for B below.
  const std::string path = std::string(250, 'a') + "B=c";
  // Lines without a name or an equals sign, and those that begin with #, are passed over. The
  // space and carriage return after nearest are dropped; spaces in a name, tabs and quotes are
  // kept. GONE= removes the variable, and the last line counts without a line break.
  PutContents(player + "/env",
              "#NO=1\n=2\nNO\n\n \r\nQV_FILTER=nearest \r\n A =\t\"b\"\t\nGONE=\n"
              "https_proxy=me:secret@host/?a=b\nLONG=" +
                  path + "\nLAST=1");
  Variables after = Prepare({{"QV_FILTER", "linear"}, {"QV_DEBAND", "0"}, {"GONE", "1"}});
  const Variables expected = {{"QV_FILTER", "nearest"}, {"QV_DEBAND", "0"},
                              {" A ", "\t\"b\"\t"},     {"https_proxy", "me:secret@host/?a=b"},
                              {"LONG", path},           {"LAST", "1"}};
  for (const auto& [name, value] : expected) EXPECT_EQ(after[name], value) << name;
  for (const char* name : {"#NO", "NO", "", "GONE", "B"})
    EXPECT_FALSE(after.contains(name)) << name;
  EXPECT_TRUE(Logged("qv: env https_proxy\n"));
  // The log names the variable but not its value, which here holds a password.
  EXPECT_FALSE(Logged("secret"));
}

TEST_F(PlayerFolderTest, SavedSettingsComeAfterTheEnvironmentFileAndBeforeTheDefaults) {
  const Variables settings = {
      {"env", "QV_SKIP_INTRO=1"}, {"ui_language", "fr"}, {"layout", "1024"},
      {"filter", "nearest"},      {"windowed", "1"},     {"sync.conf", "off"},
  };
  for (const auto& [name, text] : settings) PutContents(player + "/" + name, text);
  PutContents(files + "/varnholt.exe", "");
  PutContents(files + "/kestrune-language", "de");

  Variables after = Prepare();
  EXPECT_EQ(after["QV_LAYOUT"], "1024");
  EXPECT_EQ(after["QV_FILTER"], "nearest");
  EXPECT_EQ(after["QV_LANG"], "de");
  const std::string log = Log();
  size_t place = 0;
  for (const char* line : {"qv: env QV_SKIP_INTRO\n", "qv: intro movies skipped",
                           "qv: interface language fr\n", "qv: layout 1024", "qv: in a window",
                           "qv: save sync off", "qv: game ", "qv: language de"}) {
    // Searching on from the last match makes this fail for a line that comes too early.
    place = log.find(line, place);
    ASSERT_NE(place, log.npos) << line << " is missing or out of its turn in\n" << log;
  }

  const Variables asked = {{"QV_LAYOUT", "800"}, {"QV_FILTER", "lanczos"}};
  after = Prepare(asked);
  for (const auto& [name, value] : asked) EXPECT_EQ(after[name], value) << name;
}

TEST_F(PlayerFolderTest, FindsTheNearestGame) {
  std::filesystem::create_directories(files + "/game");  // an empty one hides nothing
  // From the farthest place to the nearest. Earlier games stay where they are, so each round shows
  // that the new one goes before them. The program is found although its name is in capitals.
  for (const std::string& game :
       {storage + "/Game", storage + "/game-de", files + "/game", files + "/game-de", files}) {
    PutContents(game + "/VARNHOLT.exe", "");
    EXPECT_EQ(Prepare({{"QV_LANG", "de"}})["game"], game);
    EXPECT_TRUE(Logged("qv: game " + game + ", player files " + player + "\n")) << Log();
  }
  EXPECT_EQ(Prepare({}, {.game_dir = "/named"})["game"], "/named");

  // game-en now holds a game, yet English passes it over for plain Game, unlike German with
  // game-de above.
  std::filesystem::rename(files, storage + "/game-en");
  EXPECT_EQ(Prepare({{"QV_LANG", "en"}})["game"], storage + "/Game");
}

TEST_F(PlayerFolderTest, SettlesBothLanguages) {
  PutContents(files + "/varnholt.exe", "");
  PutContents(files + "/kestrune-language", "de");
  PutContents(player + "/ui_language", "fr");
  // The game's language and the interface's are settled apart: de from the file beside the game,
  // fr from the player's setting.
  EXPECT_EQ(Prepare()["QV_LANG"], "de");
  EXPECT_TRUE(Logged("qv: interface language fr\n")) << Log();
}

TEST_F(PlayerFolderTest, StorageFollowsTheUsersDataHome) {
  PutContents(home / "data/Kestrune/game/varnholt.exe", "");
  Variables after = Prepare({{"XDG_DATA_HOME", home / "data"}});
  EXPECT_EQ(after["game"], home / "data/Kestrune/game");
  // The user's own data home is left as it is, whereas the first test, which sets none, gets
  // player/data.
  EXPECT_EQ(after["XDG_DATA_HOME"], home / "data");
  EXPECT_FALSE(std::filesystem::exists(home / ".local"));
}

TEST_F(PlayerFolderTest, SidePicturesAreFoundAndTheirFirstChoiceIsSaved) {
  EXPECT_FALSE(Prepare({{"QV_SIDE_PANELS", "black"}}).contains("QV_WINGS_DIR"));
  std::filesystem::create_directory(files + "/wings");
  EXPECT_EQ(Prepare({{"QV_SIDE_PANELS", "wings"}})["QV_WINGS_DIR"], files + "/wings");
  EXPECT_EQ(Prepare({{"QV_WINGS_DIR", "/mine"}})["QV_WINGS_DIR"], "/mine");
  // The first run saved black; the choice of wings in the second did not replace it.
  EXPECT_EQ(Contents(player + "/side-panels.txt"), "black\n");
}

}  // namespace
}  // namespace qv
