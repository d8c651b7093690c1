// Every screen of the sample title as it is by itself, on both drawing devices.
#include "play/title.h"

#include <gtest/gtest.h>

#include "file_contents.h"
#include "private_lan.h"
#include "wait_until.h"

namespace recomp::test {
namespace {

using namespace title;
using enum Session::Kind;

// Plays the sample title as a running program: a Session starts it and sends it keys and clicks,
// and the tests judge it by lines of its log, the places of its windows and colours on the
// display. The tests of this fixture run once for each drawing device, which goes into the
// session's variables before Start. The suites after them need one run each and set up their own
// Session for sound, scripted input, damaged saves and play between two programs. Input goes in
// step by step, mostly after a log line or a window has shown that the title is ready.
class Title : public testing::TestWithParam<const char*> {
 protected:
  Title() { game.variables["QV_GFX"] = GetParam(); }

  // The device is part of the name, so the two runs of a test keep separate pictures: "menu"
  // becomes title-menu-soft and title-menu-gpu.
  void Keep(const std::string& name) { game.Keep("title-" + name + "-" + GetParam()); }

  Session game;
};
INSTANTIATE_TEST_SUITE_P(On, Title, testing::Values("soft", "gpu"),
                         [](const auto& info) { return info.param; });

TEST_P(Title, ShowsItsIntroAndItsMenuAndQuits) {
  game.Start(kBare);
  ASSERT_TRUE(game.Logs("the intro ends at frame 30 of 30"));
  ASSERT_TRUE(game.Logs("main menu of 1024 x 768"));
  EXPECT_TRUE(game.Shows({500, 2}, kMenuSky));

  const Box button = game.Window("Options");
  game.MoveTo(button.middle());
  // The balloon is looked for while the right button is still down, so the release has to wait
  // until the picture is kept.
  game.Xdotool("mousedown 3");
  const Box balloon = game.Window("Click here for: Options");
  EXPECT_TRUE(game.Shows({balloon.r - 4, balloon.t + 4}, 0xFFF6DC));
  Keep("menu");
  game.Xdotool("mouseup 3");

  game.Click("Quit");
  EXPECT_EQ(game.program().Wait(), 0);
}

TEST_P(Title, IsLaidOutForEachOfItsModesAndRemembersTheLast) {
  game.Start(kBare);
  game.NewGame();
  for (const std::string mode : {"1280 x 1024", "1024 x 768", "800 x 600"}) {
    game.Key("o");
    EXPECT_TRUE(game.Shows(Face(game.Window("Back")), kButton));
    Keep("options");
    game.Click(mode);
    ASSERT_TRUE(game.Logs("adventure screen of " + mode));
    EXPECT_TRUE(game.Shows(CellAt(game, 0, 0), kOwnArmy));
    EXPECT_TRUE(game.Shows(Face(game.Window("Main menu")), kButton));
    Keep("adventure-" + mode.substr(0, mode.find(' ')));
  }
  EXPECT_EQ(game.Quit(), 0);
  // The same session starts again, so the mode picked last in the loop, 800 x 600, has to outlast
  // the program. The list ends with a mode other than the 1024 x 768 of a first start, or this
  // would prove nothing.
  game.Start(kBare);
  game.SkipIntro();
  EXPECT_EQ(game.RestOfLine(), " of 800 x 600");
}

TEST_P(Title, WalksWhereThePlayerClicksAndComesBackFromASavedGame) {
  game.Start(kBare);
  game.SkipIntro();
  game.Click("New game");
  ASSERT_TRUE(game.Logs("has 2 entries, selected: Meadows.qvc"));
  EXPECT_TRUE(game.Shows(Face(game.Window("Start")), kButton));
  Keep("maps");
  game.Click("Start");
  const Point start = LoggedPoint(game, "the army at ");
  // CellAt counts from the army's cell, so a click on cell 3, 1 must end three to the right and
  // one down from the logged start.
  const Point goal = {start.x + 3, start.y + 1};
  game.Click(CellAt(game, 3, 1));
  EXPECT_EQ(LoggedPoint(game, "the army stands at "), goal);
  // The click left the pointer on the army's new cell, where it could cover the colour looked for
  // next. Slot 0 is also where the drag below begins.
  game.MoveTo(game.Window("slot 0").middle());
  EXPECT_TRUE(game.Shows(CellAt(game, 3, 1), kOwnArmy));

  game.Xdotool("mousedown 1");
  game.MoveTo(game.Window("slot 5").middle());
  game.Xdotool("mouseup 1");
  ASSERT_TRUE(game.Logs("a stack moves from slot 0 to slot 5"));
  const std::string saved = game.Save("first");
  ASSERT_EQ(game.Quit(), 0);

  game.Start(kBare);
  game.SkipIntro();
  game.Click("Load");
  // The wrong last letter is meant: BackSpace takes the x away, t completes "first", and Return
  // loads it, so editing in the field is tested too.
  game.Xdotool("type firsx");
  EXPECT_TRUE(game.Shows(Face(game.Window("OK")), kButton));
  Keep("load");
  game.Key("BackSpace t Return");
  ASSERT_TRUE(game.Logs("loaded games\\first.qvs on day 3"));
  EXPECT_EQ(LoggedPoint(game, "the army at "), goal);
  EXPECT_TRUE(game.Shows(game.Window("slot 5").middle(), kOwnArmy));
  // Saving what was just loaded must give the same contents as before, which covers all that a
  // save holds, also what no check here names.
  EXPECT_EQ(game.Save("second"), saved);
}

TEST_P(Title, Scrolls) {
  game.Start(kBare);
  game.NewGame();
  const Box land = game.Window("land");
  game.Xdotool("keydown Right");
  // The view moves right, so the army moves left on the display. The search begins 50 pixels left
  // of the land's middle, and the army must have left all of that part.
  EXPECT_TRUE(WaitUntil([&] {
    return !game.Find(kOwnArmy, {land.middle().x - 50, land.t, land.r, land.b});
  }));
  game.Xdotool("keyup Right");
  EXPECT_TRUE(game.Logs("the view begins at"));
}

TEST_P(Title, HasATownAndABattle) {
  game.Start(kBare);
  game.NewGame();
  game.Click("Town");
  ASSERT_TRUE(game.Logs("town of life"));
  EXPECT_TRUE(game.Shows(Face(game.Window("Back")), kButton));
  EXPECT_TRUE(game.Shows({900, 2}, 0x78B4E8));
  Keep("town");
  game.Click("Back");

  game.Click("Battle");
  ASSERT_TRUE(game.Logs("battle against order"));
  const Box field = game.Window("battle");
  const Box left = {0, 0, field.r / 2, field.b}, right = {field.r / 2, 0, field.r, field.b};
  EXPECT_TRUE(WaitUntil([&] { return game.Find(kFlyer, left).has_value(); }));
  game.Click("Attack");
  ASSERT_TRUE(game.Logs("the round is over"));
  EXPECT_TRUE(WaitUntil([&] {
    return game.Find(kFlyer, right) && !game.Find(kFlyer, left) && !game.Find(kMissile, field);
  }));
  Keep("battle");
}

// The software device draws no triangles.
TEST_P(Title, TurnsACubeAndGoesBackToItsMenu) {
  game.Start(kBare);
  game.SkipIntro();
  game.Click("Scene");
  EXPECT_TRUE(game.Shows({20, 20}, kFog));
  if (GetParam() == std::string("gpu")) {
    // Its top is lit, and only the depth test keeps its dark back from being drawn over that.
    const auto top = [&] { return game.display().Rgb(512, 260); };
    const auto lit = [](uint32_t rgb) { return rgb >> 16 > 0x80; };
    EXPECT_TRUE(WaitUntil([&] { return lit(top()); }));
    Keep("scene");
    const uint32_t first = top();
    // The cube turns if the same pixel drifts more than 40 away from its first colour. It must
    // still be lit after that, so a top that merely went dark does not pass.
    EXPECT_TRUE(WaitUntil([&] { return !Near(top(), first, 40); }));
    EXPECT_TRUE(lit(top()));
  }
  game.Key("space");
  EXPECT_TRUE(game.Shows({500, 2}, kMenuSky));
}

TEST(TitleSound, PlaysMusicInItsMenu) {
  const TempFolder folder;
  Session game;
  // SDL's disk driver writes the samples to a file instead of playing them, so the test can read
  // what would be heard.
  game.variables["SDL_AUDIO_DRIVER"] = "disk";
  game.variables["SDL_AUDIO_DISK_OUTPUT_FILE"] = folder / "heard";
  game.Start(kBare);
  game.SkipIntro();

  // The movie's track is a constant, and the music is all that swings below zero.
  EXPECT_TRUE(WaitUntil([&] {
    const std::string heard = Contents(folder / "heard");
    // The file grows while it is read, so the bound leaves out half a sample at its end.
    for (size_t at = 0; at + sizeof(int16_t) <= heard.size(); at += sizeof(int16_t)) {
      // The second byte of a little-endian sample is its high one, with the sign. Below -4 means a
      // sample of -1025 or less, so small ripples around zero do not count as music.
      if (static_cast<int8_t>(heard[at + 1]) < -4) return true;
    }
    return false;
  }));
}

// The title heeds only the order of its input, so a script that is due all at once plays the same
// on any machine.
TEST(TitleScript, PlaysWithoutAnybodyAtTheMachine) {
  const TempFolder folder;
  PutContents(folder / "script",
              "0 key Space 0\n0 key N 0\n0 key Return 0\n0 pointer 380 384\n0 click\n");
  Session game;
  game.variables["QV_TEST_INPUT"] = folder / "script";
  game.Start(kBare);
  const Point start = LoggedPoint(game, "the army at ");
  EXPECT_EQ(LoggedPoint(game, "the army stands at "), (Point{start.x + 2, start.y}));
}

TEST(TitleInput, AKeyEndsAClickOrADragThatHasBegun) {
  Session game;
  game.Start(kBare);
  game.NewGame();
  game.MoveTo(game.Window("Battle").middle());
  // The key comes between press and release, so the release must no longer count as a click on
  // Battle.
  game.Xdotool("mousedown 1 key o mouseup 1");
  EXPECT_FALSE(game.Windows().contains("battle"));
  game.Key("Escape");

  game.MoveTo(game.Window("slot 0").middle());
  game.Xdotool("mousedown 1");
  game.MoveTo(game.Window("slot 5").middle());
  ASSERT_TRUE(game.Windows().contains("dragged"));
  game.Xdotool("key m mouseup 1");
  const auto windows = game.Windows();
  EXPECT_TRUE(windows.contains("main menu") && windows.contains("pointer"));
  EXPECT_FALSE(windows.contains("dragged"));
}

TEST(TitleInput, StopsScrollingUnderADialog) {
  Session game;
  game.Start(kBare);
  game.NewGame();
  // The dialog opens while Right is still held, and the release comes only after it. The view must
  // come to a stop all the same and log where it begins.
  game.Xdotool("keydown Right key o keyup Right");
  EXPECT_TRUE(game.Logs("the view begins at"));
}

TEST(TitleSaving, RefusesDamagedGames) {
  constexpr size_t kEndOfMap = 259, kTopOfColumn = 263;
  Session game;
  game.Start(kBare);
  game.NewGame();
  const std::string sound = game.Save("a");
  // This changes one byte in a copy and keeps the length, while substr(1) above all shifts every
  // byte by one place.
  const auto with_byte = [&](size_t at) { return std::string(sound).replace(at, 1, "x"); };
  // This opens the dialog and types the name once. A refused load leaves the dialog open with the
  // name in it, so each round needs just Return.
  game.Key("m F3 a");
  for (const std::string& damaged :
       {sound.substr(1), with_byte(0), with_byte(kEndOfMap), with_byte(kTopOfColumn)}) {
    PutContents(game.overlay() + "/games/a.qvs", damaged);
    game.Key("Return");
    ASSERT_TRUE(game.Windows().contains("Load a game"));
    EXPECT_TRUE(game.Logs("could not load"));
  }
}

TEST(TitleLan, TwoPlayersSeeEachOtherWalk) {
  const PrivateLan lan;
  Session host, guest;
  host.Start(kBare);
  guest.Start(kBare);
  host.NewGame();
  // The guest's army begins at the same point as the host's, so this one logged point serves both
  // expectations below.
  const Point start = LoggedPoint(host, "the army at ");
  host.Click("Host");
  guest.SkipIntro();
  guest.Click("Join");
  ASSERT_TRUE(host.Logs("another player has come"));
  ASSERT_TRUE(guest.Logs("another player has come"));

  host.Click(CellAt(host, 3, 1));
  guest.Click(CellAt(guest, 2, 0));
  EXPECT_EQ(LoggedPoint(guest, "the other army stands at "), (Point{start.x + 3, start.y + 1}));
  EXPECT_EQ(LoggedPoint(host, "the other army stands at "), (Point{start.x + 2, start.y}));
  EXPECT_TRUE(host.Shows(CellAt(host, 2, 0), kOtherArmy));
  host.Keep("title-lan");

  // A killed guest cannot say goodbye, so the host has to notice the loss by itself.
  guest.program().Signal(SIGKILL);
  EXPECT_TRUE(host.Logs("the other player has gone"));
}

TEST(TitleLan, IsSwitchedOffByItsVariable) {
  Session game;
  game.variables["QV_DIRECTPLAY"] = "0";
  game.Start(kBare);
  game.NewGame();
  game.Click("Host");
  EXPECT_TRUE(game.Logs("no LAN play"));
  EXPECT_EQ(game.Quit(), 0);
}

}  // namespace
}  // namespace recomp::test
