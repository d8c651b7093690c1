#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>

#include "file_contents.h"
#include "play/title.h"
#include "wait_until.h"

namespace recomp::test {
namespace {

TEST(SavedGame, FollowsThePlayerToASecondMachine) {
  const TempFolder shared;
  Session desk;
  PutContents(desk.player_folder() + "/sync.conf", "folder=" + shared.path().string());
  desk.Start();
  desk.NewGame();
  const std::string saved = desk.Save("trip");
  desk.Quit();

  // A while later. The game ends without a last pass, so its next start sends the file.
  const std::string file = desk.overlay() + "/games/trip.qvs";
  std::filesystem::last_write_time(
      file, std::filesystem::last_write_time(file) - std::chrono::minutes(1));
  desk.Start();
  ASSERT_TRUE(WaitUntil([&] { return Contents(shared / "trip.qvs") == saved; }));

  Session laptop;
  laptop.variables["QV_SYNC_FOLDER"] = shared.path();
  laptop.Start();
  ASSERT_TRUE(WaitUntil([&] { return laptop.Log().find("0 sent, 1 received") != saved.npos; }));
  laptop.SkipIntro();
  laptop.Click("Load");
  laptop.Xdotool("type trip");
  laptop.Key("Return");
  ASSERT_TRUE(laptop.Logs("loaded games\\trip.qvs"));
  EXPECT_EQ(laptop.Save("again"), saved);
}

}  // namespace
}  // namespace recomp::test
