// The program itself runs the sample title.
#include <gtest/gtest.h>

#include <string>

#include "run_command.h"
#include "temp_folder.h"

namespace {

// Each test gets a home folder of its own: what one Play saves is there for the next Play of the
// same test, but not for other tests.
class SampleTitle : public testing::Test {
 protected:
  // Its log, after a run that ended well.
  std::string Play(const std::string& arguments) {
    // env -i empties the environment, so the machine's own HOME or settings cannot slip in.
    const recomp::test::Outcome run = recomp::test::RunCommand(
        "env -i HOME='" + home.path().string() + "' QV_GAME_DIR='" GAME_DIR "' '" KESTRUNE "' -- " +
        arguments + " 2>&1");
    EXPECT_EQ(run.exit_code, 0) << run.output;
    return run.output;
  }

  const recomp::test::TempFolder home;
};

void Expect(const std::string& log, const char* line) {
  EXPECT_NE(log.find(line), std::string::npos) << line << " is missing in\n" << log;
}

constexpr const char* kEnd = "the hero arrived at 62, 46 after 121 days";

TEST_F(SampleTitle, TravelsToItsEnd) {
  const std::string log = Play("");
  Expect(log, "246 tiles of water, 236 of sand, 1448 of grass, 737 of forest, 405 of mountains");
  Expect(log, "there is no saved game");
  Expect(log, kEnd);
}

// The first run leaves a saved game, the second goes on from it to the end, and the third shows
// that arriving leaves none behind.
TEST_F(SampleTitle, GoesOnWithASavedGame) {
  Expect(Play("rest"), "there is no saved game");
  const std::string log = Play("");
  Expect(log, "the journey goes on after");
  Expect(log, kEnd);
  Expect(Play(""), "there is no saved game");
}

}  // namespace
