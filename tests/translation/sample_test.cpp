// The program itself runs the sample title.
#include <gtest/gtest.h>
#include <stdio.h>

#include <string>

#include "temp_folder.h"

namespace {

TEST(SampleTitle, TravelsToItsEnd) {
  const recomp::test::TempFolder home;
  const std::string command =
      "env -i HOME=" + home.path().string() + " '" KESTRUNE "' --game-dir '" GAME_DIR "' 2>&1";
  std::string log;
  FILE* const pipe = ::popen(command.c_str(), "r");
  for (int c; (c = std::fgetc(pipe)) != EOF;) log += static_cast<char>(c);
  EXPECT_EQ(::pclose(pipe), 0) << log;
  for (const char* line :
       {"246 tiles of water, 236 of sand, 1448 of grass, 737 of forest, 405 of mountains",
        "there is no saved game", "the hero arrived at 62, 46 after 121 days"}) {
    EXPECT_NE(log.find(line), std::string::npos) << line << " is missing in\n" << log;
  }
}

}  // namespace
