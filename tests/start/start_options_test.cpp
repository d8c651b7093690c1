/*
 * Checks how ReadStartOptions settles the command line and the environment against each other.
 * Each test sets the variables it needs, reads a list of arguments and looks at the resulting
 * options, or at the variable through which an option is handed on. The environment is shared by
 * the whole process, so the fixture empties these variables before each test.
 */
#include "start/start_options.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/host_process.h"

namespace qv {
namespace {

using recomp::platform::SetVariable;

class StartOptionsTest : public testing::Test {
 protected:
  StartOptionsTest() {
    for (const char* name :
         {"QV_DIRECTPLAY", "QV_GAME_DIR", "QV_INSTALL_AUTO", "QV_LANG", "QV_TEST_ZOOM"}) {
      SetVariable(name, "");
    }
  }
};

TEST_F(StartOptionsTest, LanPlayIsOnUnlessTheVariableIsExactlyZero) {
  struct Case {
    const char* variable;
    std::vector<std::string> args;
    bool on;
  };
  // Only the exact text "0" turns it off. The option beats the variable, but behind the dashes it
  // belongs to the game and changes nothing here.
  const Case cases[] = {
      {"", {}, true},
      {"0", {}, false},
      {"00", {}, true},
      {"0", {"--directplay"}, true},
      {"0", {"--", "--directplay"}, false},
  };
  for (const Case& c : cases) {
    SetVariable("QV_DIRECTPLAY", c.variable);
    const auto options = ReadStartOptions(c.args);
    ASSERT_TRUE(options);
    EXPECT_EQ(options->lan_play, c.on) << c.variable << " " << c.args.size();
  }
}

TEST_F(StartOptionsTest, GameGetsWhatFollowsTheDashesButNotOurOwnOptions) {
  const auto options = ReadStartOptions(
      {"--game-dir", "/a", "--game-dir", "/b", "--", "-x", "--lang=de", "--directplay", "--", "y"});
  ASSERT_TRUE(options);
  EXPECT_EQ(options->game_dir, "/b");
  // The first `--` is dropped and the second one kept. `--lang=de` is taken out even behind the
  // dashes, while `--directplay` stays.
  EXPECT_EQ(options->game_args, "-x --directplay -- y");
  EXPECT_STREQ(std::getenv("QV_LANG"), "de");

  EXPECT_EQ(ReadStartOptions({"--"})->game_args, "");
}

TEST_F(StartOptionsTest, EnvironmentSettlesTheInstallerModeAndTheCommandLineTheGame) {
  SetVariable("QV_INSTALL_AUTO", "gog");
  SetVariable("QV_GAME_DIR", "/from-environment");
  const auto options = ReadStartOptions({"--install-auto=files", "--game-dir", "/given"});
  ASSERT_TRUE(options);
  EXPECT_EQ(options->install_mode, "gog");
  EXPECT_EQ(options->game_dir, "/given");
  EXPECT_EQ(ReadStartOptions({})->game_dir, "/from-environment");
}

}  // namespace
}  // namespace qv
