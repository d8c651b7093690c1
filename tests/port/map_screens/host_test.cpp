// The screens as the game's frames and a player's input drive them.
#include "port/map_screens/host.h"

#include <SDL3/SDL.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <ctime>
#include <thread>

#include "base/bytes.h"
#include "game_folder.h"
#include "gfx/present_state.h"
#include "hle/user32/made_up_events.h"
#include "platform/files.h"
#include "port/game/wake.h"
#include "port/input/app_input.h"
#include "port/map_screens/map_screens.h"
#include "port/worker.h"
#include "random_map/storage.h"

namespace qv {
namespace {

namespace fs = std::filesystem;
namespace gfx = recomp::gfx;
using namespace recomp::hle::user32;
using namespace recomp::test;
using gfx::Rect;

// `made` is the host's path of the second folder, as the guest names it.
constexpr char kMaps[] = R"(C:\Varnholt\Maps\)", kRandomMaps[] = R"(C:\Varnholt\Maps\RandomMaps\)";

// Plays both sides of the screens. Input goes in through OnAppInput, Frame lets the screens act on
// it, and the picture's labels tell what came of it. A test calls Begin before it clicks, since
// pointing needs a picture to find the label in.
class HostTest : public GameFolderTest {
 protected:
  // Window and frame have the same size here, so pointer positions need no scaling.
  HostTest() { Present(1600, 1000); }
  void Begin(bool with_catalog = true) {
    Install({FontOf(16)}, with_catalog);
    Load();
    Frame();
  }
  static void Present(int w, int h) { gfx::NotePresentation({w, h, w, h, {0, 0, w, h}}); }
  // Time passes for the screens when a test moves `now`, so no test waits for a removal to lapse.
  MapScreens::Outcome Frame() { return screens.Pass(dialog, now); }
  MapScreens::Outcome FinishJob() {
    MapScreens::Outcome outcome;
    // Each frame replaces the outcome, so what is returned belongs to the frame in which the
    // Cancel button is gone.
    EXPECT_TRUE(WaitUntil([&] { return outcome = Frame(), !Shows("|Cancel|"); }));
    return outcome;
  }

  static const auto& Badge() { return gfx::present_state::Pictures()[gfx::present_state::kBadge]; }
  // Labels are set between bars: "|Random map|" asks for a whole label, "|Created " for the start
  // of one.
  bool Shows(const std::string& text) { return TextOf(*screens.picture()).find(text) != text.npos; }
  void PointAt(const std::string& text, bool end = false) {
    const Rect area = LabelOf(*screens.picture(), text).area;
    // Labels are measured in the picture's pixels, of which `density` go to one of the frame. With
    // the badge at 200 and a density of 2, column 100 lies at 250.
    const auto in_frame = [](int origin, int at) { return origin + at / Badge().density; };
    // `right` is one past the label, so its last pixel is one less.
    OnAppInput(MotionEvent(
        recomp::kTestPointer,
        {in_frame(Badge().x, end ? area.right - 1 : area.left), in_frame(Badge().y, area.top)},
        {}));
  }
  // By a player who looks first, and so a second later.
  static bool Button(bool down, uint8_t button = SDL_BUTTON_LEFT,
                     uint64_t time_ns = SDL_GetTicksNS() + SDL_NS_PER_SECOND) {
    SDL_Event event = ButtonEvent(button, down);
    // Replaces the time ButtonEvent gave. The default is worked out at each call, a second ahead
    // of the clock.
    event.common.timestamp = time_ns;
    return OnAppInput(event);
  }
  MapScreens::Outcome Click(const std::string& text) {
    PointAt(text);
    // Both halves must be taken by the screens. One frame then handles the whole click.
    EXPECT_TRUE(Button(true) && Button(false));
    return Frame();
  }
  // Stamped with the present time, unlike Click, so that a row of these is as quick as a double
  // click on different labels.
  void ClickAtOnce(const std::string& text) {
    PointAt(text);
    for (const bool down : {true, false}) Button(down, SDL_BUTTON_LEFT, SDL_GetTicksNS());
    Frame();
  }
  // At the text's end. Frames come after the clicks, or within them. The game gets neither.
  void DoubleClick(const std::string& text, bool frames_within) {
    PointAt(text, true);
    // One time for all four events, so they are one double click however slow the machine is.
    const uint64_t now_ns = SDL_GetTicksNS();
    for (const bool down : {true, false, true, false}) {
      EXPECT_TRUE(Button(down, SDL_BUTTON_LEFT, now_ns)) << text;
      // With frames within, one follows each press, while the button is held; otherwise one
      // follows each release.
      if (down == frames_within) Frame();
    }
    Frame();
  }
  void Press(SDL_Scancode key) {
    // Fails if the key would go on to the game.
    EXPECT_TRUE(OnAppInput(KeyEvent(key, true)));
    Frame();
  }

  // Leaves the panel open, and the map selected.
  void MakeMap() {
    // Needs the panel closed and "Random map" on a button. The chosen template and other settings
    // stay as they are.
    for (const char* text : {"Random map", "Small", "2", "No", "Create map"}) Click(text);
    const MapScreens::Outcome outcome = FinishJob();
    ASSERT_TRUE(outcome.written);
    ASSERT_EQ(outcome.made_folder, kRandomMaps);
    dialog->folder = kRandomMaps;
    // Takes the first map in the folder, so the test must not have left others there.
    dialog->selected = Maps().at(0);
  }
  std::vector<std::string> Maps() const {
    auto names = recomp::platform::NamesIn(made);
    // The folder of templates lies among the maps and is no map. Any other leftover counts.
    std::erase(names, "Templates");
    return names;
  }

  MapScreens& screens = Lasting<MapScreens>();
  std::optional<MapScreens::Dialog> dialog = {{{400, 200, 1200, 800}, kMaps, "Meadows.qvc"}};
  // In milliseconds.
  uint64_t now = 0;
  const fs::path made = overlay / "Maps/RandomMaps";
};

TEST_F(HostTest, AMapIsMadeEditedAndRemoved) {
  Begin();
  // The selected map was not made by these screens, so neither Edit nor Remove is offered.
  EXPECT_EQ(TextOf(*screens.picture()), "|Random map|");
  MakeMap();
  const std::string title = random_map::TitleOfFile(dialog->selected);
  const std::string first = Contents(made / dialog->selected);
  EXPECT_TRUE(Shows("|Created " + title + ": it is at the top of the list.|"));
  Click("OK");

  Click("Edit random map");
  EXPECT_TRUE(Shows("|Edit " + title + "|"));
  Click("Update map");
  const MapScreens::Outcome updated = FinishJob();
  // The map is updated in place, so there is no folder for the dialog to go to.
  EXPECT_TRUE(updated.written && updated.made_folder.empty());
  // EXPECT_TRUE keeps two whole maps out of the message when they differ.
  EXPECT_TRUE(Contents(made / dialog->selected) == first) << "the stored settings give another map";
  Press(SDL_SCANCODE_RETURN);
  // One changed setting must change the contents, while the file keeps its name.
  for (const char* text : {"Edit random map", "3", "Update map"}) Click(text);
  FinishJob();
  EXPECT_TRUE(Shows("|Updated " + title + "|") && Contents(made / dialog->selected) != first);
  Press(SDL_SCANCODE_ESCAPE);

  // The first click merely asks; the file goes with the second.
  EXPECT_FALSE(Click("Remove random map").written);
  EXPECT_EQ(Maps().size(), 1u);
  // Half a second is enough for the second click to count. In
  // NothingIsRemovedBeforeTheQuestionCanBeRead 400 ms are not.
  now += 500;
  EXPECT_TRUE(Click("Remove? Click again").written);
  EXPECT_TRUE(Maps().empty());
}

TEST_F(HostTest, ADoubleClickDoesWhatOneClickDoes) {
  Begin();
  MakeMap();
  const std::string name = dialog->selected;
  for (const bool within : {false, true}) {
    SCOPED_TRACE(within);
    // Long enough for a removal that the last round armed to lapse.
    now += 10'000;
    Frame();
    DoubleClick("OK", within);
    // The second click on OK must not reach the buttons that appear once the panel is closed.
    EXPECT_TRUE(Shows("|Remove random map|"));
    DoubleClick("Remove random map", within);
    // The second click must not answer the question that the first one raised.
    EXPECT_TRUE(Shows("|Remove? Click again|"));
    EXPECT_EQ(Maps(), std::vector{name});
    DoubleClick("Edit random map", within);
    DoubleClick("Close", within);

    // A second click that counted would work on whatever the first has just opened.
    DoubleClick("Random map", within);
    DoubleClick("Classic", within);
    Click("Duel");
    const std::vector<uint32_t> chosen = screens.picture()->image.argb;
    // Opens the list, goes back to Classic and opens it again, so that the double click starts
    // from where the single click did. The pictures must then be the same.
    for (const char* text : {"Duel", "Classic", "Classic"}) Click(text);
    DoubleClick("Duel", within);
    EXPECT_TRUE(screens.picture()->image.argb == chosen);
    for (const char* text : {"Duel", "Classic", "Small"}) Click(text);
    DoubleClick("Create map", within);
    // The job must come through, so the second click may not cancel it.
    EXPECT_TRUE(FinishJob().written);
    for (const std::string& map : Maps()) {
      // The next round relies on finding just the first map.
      if (map != name) fs::remove(made / map);
    }
  }
}

TEST_F(HostTest, NothingIsRemovedBeforeTheQuestionCanBeRead) {
  const struct {
    const char* by;
    bool moves;
    uint8_t clicks;
    int after_ms;
    bool removes;
  } cases[] = {{"a hand that does not keep still", true, 1, 400, false},
               {"a slow finger", false, 2, 600, false},
               {"one who has read it", false, 1, 600, true}};
  // The name is enough for Remove to be offered; the test makes no such file.
  dialog->selected = "_Random_Map_1.qvc";
  Begin();
  for (const auto& c : cases) {
    SCOPED_TRACE(c.by);
    now += 10'000;
    Frame();
    Click("Remove random map");
    // The screens' clock and the event's own time move on together, as they would for a player.
    now += c.after_ms;
    // The flag picks the label's end instead of its start, and so moves the pointer between the
    // clicks.
    PointAt("Remove? Click again", c.moves);
    for (const bool down : {true, false}) {
      SDL_Event event = ButtonEvent(SDL_BUTTON_LEFT, down, c.clicks);
      // `clicks` is what SDL counted: 2 marks a second click of a double click, which must not
      // remove even after 600 ms.
      event.common.timestamp = SDL_GetTicksNS() + SDL_MS_TO_NS(c.after_ms);
      OnAppInput(event);
    }
    Frame();
    // The question stays unless the map was removed, hence the inequality.
    EXPECT_NE(Shows("|Remove? Click again|"), c.removes);
  }
}

TEST_F(HostTest, QuickClicksAllCount) {
  Begin();
  ClickAtOnce("Random map");
  ClickAtOnce("New");
  // Typing after New replaces the seed. From 5, three steps up and one down make 7, so a lost
  // click would show.
  Press(SDL_SCANCODE_5);
  for (const char* arrow : {">", ">", ">", "<"}) ClickAtOnce(arrow);
  EXPECT_TRUE(Shows("|7|"));
  for (const char* text : {"Classic", "Duel", "Close"}) ClickAtOnce(text);
  EXPECT_TRUE(Shows("|Random map|") && !Shows("|Create map|"));
}

TEST_F(HostTest, SpeaksTheLanguageThatIsChosenBetweenTwoVisits) {
  Begin();
  EXPECT_TRUE(Shows("|Random map|"));
  // The closed button must change with the next frame, without a restart or a click.
  SetUiLanguageChoice("de");
  Frame();
  EXPECT_TRUE(Shows("|Zufallskarte|"));
  Click("Zufallskarte");
  EXPECT_TRUE(Shows("|Karte erstellen|"));
}

TEST_F(HostTest, TheNextMapHasAnotherSeed) {
  Begin();
  MakeMap();
  const std::string name = dialog->selected;
  // The seed is the file name's last part: "rm_26-12-17_07-56-42_12345.qvc" would give "|12345|".
  const std::string seed = "|" + fs::path(name.substr(name.rfind('_') + 1)).stem().string() + "|";
  // While the message about the new map is shown, the panel still has its seed. Opening it anew
  // has to draw another.
  EXPECT_TRUE(Shows(seed));
  Click("OK");
  Click("Random map");
  EXPECT_FALSE(Shows(seed));
}

TEST_F(HostTest, TheNextMapClearsAwayOneThatWasNeverFinished) {
  Begin();
  // Put there before the first frame, as an earlier run that was stopped would leave it.
  PutContents(made / "rm_26-12-17_07-56-42_12345.qvc.part", "half a map");
  MakeMap();
  EXPECT_EQ(Maps().size(), 1u);
}

TEST_F(HostTest, ATypedSeedsMapIsNotOverwritten) {
  Begin();
  Click("Random map");
  Press(SDL_SCANCODE_KP_1);
  Press(SDL_SCANCODE_0);
  // A map's name holds the second of its making and its seed. With the names of the next 300
  // seconds taken, the click finds its name in use even on a slow machine.
  for (int second = 0; second < 300; ++second) {
    PutContents(
        made / random_map::MapFileName(random_map::MapTitle(std::time(nullptr) + second, 10)), "");
  }
  Click("Create map");
  EXPECT_TRUE(Shows("_10.qvc already exists: choose another seed.|"));
}

TEST_F(HostTest, CancelLeavesNoMapAndNoMessage) {
  Begin();
  // On a busy machine a map may be ready before the key is pressed, but not every time.
  size_t too_late = 0;
  // If the map was ready first, OK puts away its message and the next round tries again, at most
  // ten times.
  for (;; Click("OK")) {
    for (const char* text : {"Random map", "Extra large", "Yes", "Create map"}) Click(text);
    Press(SDL_SCANCODE_ESCAPE);
    if (!FinishJob().written) break;
    ASSERT_LT(++too_late, 10u);
  }
  // The rounds that came too late left one map each; the cancelled one must add none.
  EXPECT_EQ(Maps().size(), too_late);
  EXPECT_TRUE(Shows("|Create map|") && !Shows("|Created ") && !Shows("Could not"));
}

TEST_F(HostTest, AMapThatIsWrittenCountsInSpiteOfCancel) {
  Begin();
  flockfile(stdout);  // holds the job at its log line, between the file and its end
  for (const char* text : {"Random map", "Small", "Create map"}) Click(text);
  EXPECT_TRUE(WaitUntil([&] { return std::ranges::any_of(Maps(), random_map::IsMapFileName); }));
  // Cancel comes when the file is already in the folder, so the job has to report it as written.
  Click("Cancel");
  // Must come before FinishJob, because the job cannot end while the lock is held.
  funlockfile(stdout);
  const MapScreens::Outcome outcome = FinishJob();
  EXPECT_TRUE(outcome.written && outcome.made_folder == kRandomMaps && Shows("|Created "));
}

TEST_F(HostTest, AJobEndsWhileTheDialogIsAway) {
  Begin();
  for (const char* text : {"Random map", "Small", "Create map"}) Click(text);
  std::string open;
  // These passes say that no dialog is there. They reach the same screens as Frame, since they end
  // the job begun above, and hand out the folder that the next dialog should open.
  EXPECT_TRUE(WaitUntil([&] { return RandomMapPass(false, 0, 0, 0, 0, "", "", &open); }));
  EXPECT_EQ(open, kRandomMaps);
  // Without a dialog there is no picture, and keys go to the game.
  EXPECT_FALSE(Badge().shown || OnAppInput(KeyEvent(SDL_SCANCODE_A, true)));

  // The badge is now the menu's.
  gfx::SetPresentBadge(std::array{0u}.data(), 1, 1);
  gfx::SetPresentBadgePos(1, 1, true);
  // A pass without the dialog may take down the screens' own picture, but not one that the menu
  // has put up since.
  RandomMapPass(false, 0, 0, 0, 0, "", "", nullptr);
  EXPECT_TRUE(Badge().shown);
  // With the dialog back, the screens put their picture in place of the menu's.
  Frame();
  EXPECT_EQ(Badge().image, screens.picture()->image.argb);
  Click("Random map");
  // The job ended unseen, so the panel opens ready for a new map and without a message.
  EXPECT_TRUE(Shows("|Create map|") && !Shows("Created"));
}

TEST_F(HostTest, AMapThatCannotBeWrittenIsAnError) {
  // With a plain file of that name, the folder cannot be made, and the system's reason must reach
  // the player.
  PutContents(made, "a file in the folder's place");
  Begin();
  for (const char* text : {"Random map", "Small", "Create map"}) Click(text);
  EXPECT_FALSE(FinishJob().written);
  EXPECT_TRUE(Shows("|Could not create the map: Not a directory|"));
}

TEST_F(HostTest, WithoutTheCatalogueThePanelTellsWhy) {
  Begin(false);
  for (const char* text : {"Random map", "Create map"}) Click(text);
  // Just the first ten characters are compared, so the test does not depend on how the panel sets
  // the rest.
  EXPECT_TRUE(Shows("|Could not create the map: " + GameDataError().substr(0, 10)));
}

TEST_F(HostTest, EditingTellsOfAChangedTemplateOrAnUnreadableMap) {
  Begin();
  // Chooses the template for MakeMap, which leaves it alone. Closing the panel keeps the choice.
  for (const char* text : {"Random map", "Classic", "Duel", "Close"}) Click(text);
  MakeMap();
  for (const char* text : {"OK", "Edit random map"}) Click(text);
  EXPECT_FALSE(Shows("not be the same"));

  std::string duel = Contents(made / "Templates/duel.txt");
  // Swaps eight characters for eight others. If the text were not found, replace would throw and
  // the test would fail instead of passing unchanged.
  PutContents(made / "Templates/duel.txt", duel.replace(duel.find("size=1.4"), 8, "size=1.5"));
  // The comparison is made when the panel opens, so it is closed first.
  for (const char* text : {"Close", "Edit random map"}) Click(text);
  EXPECT_TRUE(Shows("|Its template's file has changed"));

  PutContents(made / dialog->selected, "no map");
  for (const char* text : {"Close", "Edit random map"}) Click(text);
  // Without settings to edit, the panel offers a new map instead of an update.
  EXPECT_TRUE(Shows("|Could not read the map's settings.|") && Shows("|Create map|"));
}

TEST_F(HostTest, ATemplatesNameIsShownInTheGamesLetters) {
  const std::string rest = "\nplayers 2\nzone a start\nzone b start\nlink a b\n";
  // UTF-8 behind a byte order mark, where the letter takes two bytes. The other file has its
  // letter as the single byte E9.
  PutContents(made / "Templates/1.txt", "\xEF\xBB\xBFname Île" + rest);
  PutContents(made / "Templates/2.txt", "name Caf\xE9" + rest);
  Begin();
  for (const char* text : {"Random map", "Classic"}) Click(text);
  // Both come out with one byte to a letter: the first is converted, the second kept.
  EXPECT_TRUE(Shows("|\xCEle|") && Shows("|Caf\xE9|"));
  for (const char* text : {"\xCEle", "Close"}) Click(text);
  MakeMap();
  random_map::MapSetup made_of;
  const std::string map = Contents(made / dialog->selected);
  // Reads the settings back out of the map itself, to see that the converted name was stored.
  ASSERT_TRUE(ReadSetup(GameCatalog(), recomp::AsBytes(map), made_of));
  EXPECT_EQ(made_of.template_name, "\xCEle") << "the game shows a map's description as it is";

  for (const char* text : {"OK", "Edit random map"}) Click(text);
  // The stored name must still be matched with its UTF-8 file, or the template would seem to have
  // changed.
  EXPECT_TRUE(Shows("|\xCEle|") && !Shows("not be the same"));
  Click("Update map");
  EXPECT_TRUE(FinishJob().written);
}

TEST_F(HostTest, RemovalIsDisarmedByTimeAndByAnotherSelection) {
  dialog->selected = "_Random_Map_1.qvc";
  Begin();
  Click("Remove random map");
  // At 5000 ms the question is still on the screen; one more and it has lapsed. The click then
  // falls on the old label and asks anew instead of removing.
  now += 5000;
  Frame();
  now += 1;
  EXPECT_FALSE(Click("Remove? Click again").written);
  EXPECT_TRUE(Shows("Remove?"));
  dialog->selected = "_Random_Map_2.qvc";
  // The question was raised for the first map and must not be answered for the second.
  EXPECT_FALSE(Click("Remove? Click again").written);
}

TEST_F(HostTest, TheButtonsLieBelowTheDialogElseAboveElseOnIt) {
  Present(800, 600);
  Begin();
  const struct {
    Rect dialog;
    int x, y;
  } cases[] = {
      {{10, 50, 700, 566}, 18, 572}, {{10, 34, 700, 567}, 18, 0}, {{790, 33, 900, 580}, 712, 544}};
  // The buttons are 28 high and keep 6 from the dialog. Below 566 they begin at 572 and just end
  // at 600; below 567 they would not fit, so they go above: 34 - 6 - 28 = 0. With the top at 33
  // that fails too, and they lie 8 above the bottom edge: 580 - 8 - 28 = 544. There x is also held
  // back from 798 to 712 to stay in the frame.
  for (const auto& c : cases) {
    dialog->area = c.dialog;
    Frame();
    EXPECT_EQ(std::pair(Badge().x, Badge().y), std::pair(c.x, c.y));
  }
}

TEST_F(HostTest, ThePanelShrinksIntoASmallFrameAndIsStillHit) {
  Begin();
  Click("Random map");
  // The panel of 1200 by 640 is centred in 1600 by 1000: 400 / 2 = 200 and 360 / 2 = 180.
  EXPECT_EQ(std::tuple(Badge().x, Badge().y, Badge().density), std::tuple(200, 180, 1.f));
  for (const auto& [w, h] : {std::pair(800, 600), {1067, 600}, {1024, 768}, {1400, 600}}) {
    Present(w, h);
    Frame();
    // At 800 by 600 the width decides and needs a density of at least 1.5; at 1400 by 600 it is
    // the height.
    EXPECT_LE(Badge().x + std::lround(1200 / Badge().density), w);
    EXPECT_LE(Badge().y + std::lround(640 / Badge().density), h);
    // Found through the scaled position, so a click that ignored the density would miss.
    Click("Close");
    Click("Random map");
  }
}

TEST_F(HostTest, AnUntouchedPanelAsksForNothing) {
  Begin();
  Click("Random map");
  // Taking the request also clears it, so what is asked for later is new.
  EXPECT_TRUE(TakeRandomMapRedraw());
  const uint64_t pictures = Badge().gen;
  PointAt("Close");
  for (int frame = 0; frame < 3; ++frame) Frame();
  // `gen` changes with each new picture; pointing at a button must not cause one.
  EXPECT_EQ(Badge().gen, pictures);
  // But for the loader's last wake-up.
  EXPECT_FALSE(TakeRandomMapRedraw() && (Frame(), TakeRandomMapRedraw()));
}

TEST_F(HostTest, TheButtonsTakeOnlyTheirOwnClicksAndThePanelAllButMotion) {
  dialog->selected = "_Random_Map_1.qvc";
  Begin();
  PointAt("Remove random map");
  // Right clicks, a release whose press was not taken, and keys go on to the game while the panel
  // is closed.
  EXPECT_FALSE(Button(true, SDL_BUTTON_RIGHT) || Button(false) ||
               OnAppInput(KeyEvent(SDL_SCANCODE_F1, true)));
  EXPECT_TRUE(Button(true));
  PointAt("Edit random map");
  // The release belongs to a press that was taken, so the game must not see it. As it falls on
  // another button, neither one acts.
  EXPECT_TRUE(Button(false));
  Frame();
  EXPECT_TRUE(Shows("|Remove random map|"));

  Click("Random map");
  // The pointer is now outside the panel. Motion still reaches the game, but clicks and keys do
  // not.
  EXPECT_FALSE(OnAppInput(MotionEvent(recomp::kTestPointer, {1, 1}, {})));
  EXPECT_TRUE(Button(true) && Button(false) && OnAppInput(KeyEvent(SDL_SCANCODE_F1, true)));

  // The menu comes before the panel: Escape is taken by the hook, and the panel stays open.
  SetMenuInputHook([](const SDL_Event& event) { return event.type == SDL_EVENT_KEY_DOWN; });
  Press(SDL_SCANCODE_ESCAPE);
  EXPECT_TRUE(Shows("|Close|"));
}

// Adds a window of 1000 by 500 for events that carry a window, while the frame stays at 1600 by
// 1000.
class WindowTest : public HostTest {
 protected:
  WindowTest() {
    // Has to come before SDL_Init, which picks the driver. The override wins over the environment,
    // so no display is needed.
    SDL_SetHintWithPriority(SDL_HINT_VIDEO_DRIVER, "dummy", SDL_HINT_OVERRIDE);
    SDL_Init(SDL_INIT_VIDEO);
    window = SDL_CreateWindow("", 1000, 500, 0);
    id = SDL_GetWindowID(window);
  }
  static std::optional<SDL_MouseMotionEvent> NextMotion() {
    // Drops the other events on its way, and gives nothing once the queue is empty.
    for (SDL_Event event; SDL_PollEvent(&event);) {
      if (event.type == SDL_EVENT_MOUSE_MOTION) return event.motion;
    }
    return std::nullopt;
  }

  SDL_Window* window;
  SDL_WindowID id;
};

TEST_F(WindowTest, ThePointerGoesThroughTheFitAndTheZoom) {
  const auto at = [&](float x, float y, SDL_MouseID mouse = 0) {
    const FramePoint point = ToFrame(InWindow(MotionEvent(mouse, {x, y}, {}), id).motion);
    return std::pair(point.x, point.y);
  };
  // The frame fits at half its size, 800 wide, with a margin of 100 at each side: (150.6 - 100) /
  // 0.5 is 101, and 10 / 0.5 is 20.
  EXPECT_EQ(at(150.6f, 10), std::pair(101, 20));
  // The test pointer already speaks in the frame's pixels, so the fit does not apply.
  EXPECT_EQ(at(150.6f, 10, recomp::kTestPointer), std::pair(150, 10));
  gfx::SetView({0.5f, 0.25f, 0.5f, 0.5f});
  // The view begins at 800, 250 and is half as wide and high: 800 + 100 / 2 = 850 and 250 + 20 / 2
  // = 260.
  EXPECT_EQ(at(150, 10), std::pair(850, 260));
  Present(0, 0);
  // Without a frame there is nothing to divide by, and the point lies outside.
  EXPECT_EQ(at(150, 10), std::pair(-1, -1));
}

TEST_F(WindowTest, ADigitThatAlsoComesAsTextCountsOnce) {
  Begin();
  Click("Random map");
  Press(SDL_SCANCODE_9);
  // A click on the seed starts typing anew, so the next digit replaces the 9.
  Click("9");
  EXPECT_TRUE(RandomMapTyping());
  // From here digits arrive as text, and the key event of the same 7 must be left out, or the seed
  // would be 778.
  SDL_StartTextInput(window);
  OnAppInput(InWindow(KeyEvent(SDL_SCANCODE_7, true), id));
  // The letter and the backspace character are skipped, which leaves 78.
  SDL_Event text{.text = {.type = SDL_EVENT_TEXT_INPUT, .text = "7x\b8"}};
  EXPECT_TRUE(OnAppInput(text));
  Frame();
  EXPECT_TRUE(Shows("|78|"));
}

TEST_F(WindowTest, ASeedTakesTheDigitsThatTheKeysType) {
  Begin();
  Click("Random map");
  // Shift and 7 type no digit, nor does the keypad's 4 without Num Lock, so 5 and 6 remain.
  const std::pair<SDL_Scancode, SDL_Keymod> keys[] = {{SDL_SCANCODE_7, SDL_KMOD_SHIFT},
                                                      {SDL_SCANCODE_KP_4, SDL_KMOD_NONE},
                                                      {SDL_SCANCODE_KP_5, SDL_KMOD_NUM},
                                                      {SDL_SCANCODE_6, SDL_KMOD_NONE}};
  for (const auto& [key, modifiers] : keys) {
    SDL_Event press = KeyEvent(key, true);
    // Marks the key as not made up by a test, so that its modifiers count. In
    // ATypedSeedsMapIsNotOverwritten the keypad gives digits without Num Lock.
    press.key.which = 0;
    press.key.mod = modifiers;
    OnAppInput(press);
  }
  Frame();
  EXPECT_TRUE(Shows("|56|"));
}

TEST_F(WindowTest, AWakeUpLeavesThePointerWhereItIs) {
  // The window gets the focus some time after its creation, and events must be pumped for that.
  ASSERT_TRUE(WaitUntil([] { return SDL_PumpEvents(), SDL_GetKeyboardFocus() != nullptr; }));
  // Motion and redraw requests from the setup would otherwise be taken for the wake-up's.
  SDL_FlushEvent(SDL_EVENT_MOUSE_MOTION);
  TakeRandomMapRedraw();
  for (const SDL_MouseID mouse : {SDL_MouseID{0}, recomp::kTestPointer}) {
    OnAppInput(MotionEvent(mouse, {30, 40}, {}));
    // Two wake-ups, one from another thread, must leave a single event in the queue. It repeats
    // the last motion with its mouse and place, so the game sees no movement.
    std::thread(WakeIdleGame).join();
    WakeIdleGame();
    const SDL_MouseMotionEvent motion = NextMotion().value();
    EXPECT_EQ(std::tuple(motion.windowID, motion.which, motion.x, motion.y),
              std::tuple(id, mouse, 30.f, 40.f));
    EXPECT_FALSE(NextMotion());
    EXPECT_TRUE(TakeRandomMapRedraw() && !TakeRandomMapRedraw());
  }
  SetMenuInputHook([](const SDL_Event&) { return true; });
  OnAppInput(InWindow(KeyEvent(SDL_SCANCODE_A, true), id));
  // A key that the menu takes must wake the game as well.
  EXPECT_TRUE(NextMotion());
}

}  // namespace
}  // namespace qv
