/*
 * Plays the sample title beside a folder that stands for the one two machines share, and checks
 * what lies there once the program has gone. The folder is named before the start, through
 * sync.conf or QV_SYNC_FOLDER. Then a saved game appears, through the title or put there by the
 * test, and the program loses its window, its display or its player. Apart from the laptop's part,
 * the checks of the folder or the exit code come after the process has been waited for.
 */
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <thread>

#include "file_contents.h"
#include "held_file.h"
#include "play/title.h"
#include "wait_until.h"

namespace recomp::test {
namespace {

namespace fs = std::filesystem;

// Players save and quit at once.
TEST(SavedGame, FollowsThePlayerToASecondMachineHoweverTheGameEnds) {
  const TempFolder shared;
  Session desk;
  PutContents(desk.player_folder() + "/sync.conf", "folder=" + shared.path().string());
  // An empty way adds nothing to the command line. One Session plays both rounds, so the second
  // start finds the first save still in its home folder.
  const struct { std::string way, name; } endings[] = {{"", "exit"}, {"return", "return"}};
  std::string saved;
  for (const auto& [way, name] : endings) {
    desk.title_arguments = way;
    desk.Start();
    desk.NewGame();
    saved = desk.Save(name);
    EXPECT_EQ(desk.Quit(), 0);
    EXPECT_EQ(Contents(shared / (name + ".qvs")), saved);
  }

  // A while later.
  for (const auto& game : fs::directory_iterator(shared.path())) {
    // Each file's own time goes back a minute, which spares the test a real wait.
    fs::last_write_time(game, game.last_write_time() - std::chrono::minutes(1));
  }
  Session laptop;
  laptop.variables["QV_SYNC_FOLDER"] = shared.path();
  laptop.Start();
  // Two received for exit.qvs and return.qvs, none sent since this home is new. Searching Log()
  // leaves the place of Logs alone, so SkipIntro still finds the intro if it was logged earlier.
  ASSERT_TRUE(WaitUntil([&] { return laptop.Log().find("0 sent, 2 received") != saved.npos; }));
  laptop.SkipIntro();
  laptop.Click("Load");
  laptop.Xdotool("type return");
  laptop.Key("Return");
  ASSERT_TRUE(laptop.Logs("loaded games\\return.qvs"));
  // Here saved holds the last round's game, return.qvs. Saved again under another name, it must
  // give the same bytes.
  EXPECT_EQ(laptop.Save("again"), saved);
}

TEST(SavedGame, WaitsAtTheEndForNoFolderThatHangs) {
  const TempFolder shared;
  const std::string other = shared / "trip.qvs";
  Session game;
  game.variables["QV_SYNC_FOLDER"] = shared.path();
  game.Start();
  game.NewGame();
  // It is longer than what is saved now, so the sync compares the two.
  PutContents(other, std::string(1 << 20, 'x'));
  fs::last_write_time(other, fs::file_time_type::clock::now() - std::chrono::hours(1));
  const HeldFile held(other);
  game.Save("trip");

  const auto shown = [&] {
    // A search without a match exits with an error. Here that is an answer, so Xdotool, which
    // would fail the test, won't do.
    return game.TryXdotool("search --onlyvisible --name title").exit_code == 0;
  };
  // Without this, a search that never matches would pass for a closed window below.
  ASSERT_TRUE(shown());
  const auto closed = std::chrono::steady_clock::now();
  game.Key("alt+F4");
  EXPECT_TRUE(WaitUntil([&] { return !shown(); }));
  // The window has to vanish while the process still runs. Had it ended already, the held file
  // would have delayed nothing and the time limit would prove little.
  EXPECT_TRUE(game.program().Running()) << "nothing has hung";
  EXPECT_EQ(game.program().Wait(), 0);
  EXPECT_LT(std::chrono::steady_clock::now() - closed, std::chrono::seconds(15));
}

// As at the end of an X11 session.
TEST(SavedGame, IsSentAlsoWhenTheDisplayGoesInTheMiddleOfAFrame) {
  const TempFolder shared;
  Session game;
  game.variables["QV_SYNC_FOLDER"] = shared.path();
  game.variables["QV_GFX"] = "gpu";
  game.variables["QV_VSYNC"] = "1";  // the game's own thread waits for the display
  // Appended, so that options handed on from the environment stay in force.
  game.variables["ASAN_OPTIONS"] += ":detect_leaks=0";  // Mesa's
  game.Start();
  ASSERT_TRUE(game.Logs("title: intro"));
  PutContents(game.overlay() + "/games/trip.qvs", "just saved");
  // Ended without the pause, the server could go between two frames instead of within one.
  game.display().StopServer();
  std::this_thread::sleep_for(std::chrono::milliseconds(300));  // the intro goes on to a new frame
  game.display().EndServer();

  EXPECT_EQ(game.program().Wait(), 1);
  EXPECT_TRUE(game.Logs("X11: the connection to the display is lost"));
  EXPECT_EQ(Contents(shared / "trip.qvs"), "just saved");
  EXPECT_FALSE(fs::exists(game.player_folder() + "/data/qv/crashes"));
}

// As at the end of a Wayland session, before its X server ends.
TEST(SavedGame, IsSentAlsoWhenTheWindowIsTakenAway) {
  // Each round has its own folder and Session, so the first round's copy can't pass for the
  // second's.
  for (const std::string gfx : {"gpu", "soft"}) {
    const TempFolder shared;
    Session game;
    game.variables["QV_SYNC_FOLDER"] = shared.path();
    game.variables["QV_GFX"] = gfx;
    game.variables["ASAN_OPTIONS"] += ":detect_leaks=0";  // Mesa's
    game.Start();
    ASSERT_TRUE(game.Logs("title: intro"));
    PutContents(game.overlay() + "/games/trip.qvs", "just saved");
    // xdotool's windowclose destroys the window without asking the program, unlike alt+F4. Hence
    // the exit code 1 below.
    game.Xdotool("getactivewindow windowclose");

    EXPECT_EQ(game.program().Wait(), 1) << gfx;
    EXPECT_EQ(Contents(shared / "trip.qvs"), "just saved");
    EXPECT_FALSE(fs::exists(game.player_folder() + "/data/qv/crashes"));
  }
}

}  // namespace
}  // namespace recomp::test
