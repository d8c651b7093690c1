// A machine that lacks all that the program can do without.
#include <gtest/gtest.h>

#include "play/title.h"

namespace recomp::test {
namespace {

TEST(BareMachine, PlaysAndSavesWithoutVulkanSoundOrNetwork) {
  Session game;
  game.variables.erase("QV_GFX");
  // The Vulkan loader takes its drivers from these variables, the second being the newer name, and
  // finds none at this path.
  game.variables["VK_ICD_FILENAMES"] = game.variables["VK_DRIVER_FILES"] = "/nowhere";
  game.variables["SDL_AUDIO_DRIVER"] = "none-of-them";
  // Nothing normally listens on port 1, so a request is refused at once and does not hang.
  game.variables["https_proxy"] = "http://127.0.0.1:1";
  game.Start();
  game.NewGame();
  EXPECT_FALSE(game.Save("first").empty());
  EXPECT_TRUE(game.Shows(title::Face(game.Window("Town")), title::kButton));
  // Each lack has to be told in the log, which also proves that the program really went without.
  for (const char* lack : {"no usable GPU", "warning: audio:", "no release list"}) {
    EXPECT_NE(game.Log().find(lack), std::string::npos) << lack;
  }
  EXPECT_EQ(game.Quit(), 0);
}

}  // namespace
}  // namespace recomp::test
