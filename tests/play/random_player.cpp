#include "play/random_player.h"

#include <algorithm>
#include <cstdio>
#include <limits>
#include <thread>
#include <utility>

#include "file_contents.h"
#include "run_command.h"
#include "wait_until.h"

namespace recomp::test {
namespace {

using namespace std::chrono_literals;
using std::to_string;

constexpr Point kDisplay = {1024, 576};  // wide, and cheap to fill
constexpr int kPeerReach = 250;  // its clicks stay on the land, and left of the buttons of its menu
constexpr int kInputsInBurst = 8, kRoundsToAnErrand = 6;

// A stray click beside the window must find no menu and no button that closes it.
constexpr char kWindowManager[] = R"(<openbox_config xmlns="http://openbox.org/3.4/rc">
  <keyboard><keybind key="A-F4"><action name="Close"/></keybind></keyboard>
  <mouse/>
  <applications><application class="*"><decor>no</decor></application></applications>
</openbox_config>)";

// All that the title or the port has a use for, but Q, which quits.
constexpr const char* kKeys[] = {"n",         "o",   "t",     "b",    "a",      "h",      "j",
                                 "d",         "m",   "f",     "1",    "2",      "3",      "7",
                                 "x",         "F2",  "F3",    "F10",  "Return", "Return", "Escape",
                                 "BackSpace", "Tab", "space", "Left", "Right",  "Up",     "Down"};

void ExpectNoReports(const Session& session) {
  constexpr size_t kShown = 16000;
  const std::string log = session.Log();
  const size_t at = std::min(log.find("Sanitizer"), log.find("runtime error:"));
  EXPECT_EQ(at, log.npos) << log.substr(log.rfind('\n', at) + 1, kShown);
}

}  // namespace

RandomPlayer::RandomPlayer(uint32_t seed)
    : random_(seed), patience_(10s), game_(kDisplay.x, kDisplay.y, kWindowManager) {
  game_.PlayACopy();
  SetPad({});
  game_.variables["QV_GFX"] = "gpu";  // which has the filters
  game_.variables["QV_LAYOUT"] = "1024";
  game_.variables["PATH"] = folder_.path();  // so that the menu finds no browser
  game_.variables["LD_PRELOAD"] = VIRTUAL_PAD;
  game_.variables[kPadFileVariable] = folder_ / "pad";
  game_.variables["ASAN_OPTIONS"] += ":verify_asan_link_order=0";
  game_.Start();
}

void RandomPlayer::Tour() {
  const auto usual = std::exchange(patience_, kPatience);
  for (const Errand& errand : kErrands) {
    if (Look()) {
      EXPECT_TRUE(Run(errand)) << errand.name;
    }
  }
  patience_ = usual;
}

void RandomPlayer::Round() {
  if (!Look()) return;
  if (peer_runs_ && OneIn(3)) peer_->Click(Point{100 + Below(kPeerReach), 100 + Below(kPeerReach)});
  if (OneIn(2 * kRoundsToAnErrand)) DismissPeer();
  if (OneIn(kRoundsToAnErrand)) Run(AnyOf(kErrands));
  Burst();
}

void RandomPlayer::Quit() {
  if (Look()) {
    EXPECT_EQ(game_.Quit(), 0);
  }
  ExpectNoReports(game_);
  DismissPeer();
}

// Errands

const std::vector<RandomPlayer::Errand> RandomPlayer::kErrands = {
    {"saves and loads", &RandomPlayer::SaveAndLoad},
    {"maps", &RandomPlayer::MakeMap},
    {"pads", &RandomPlayer::UsePad},
    {"filter changes", &RandomPlayer::ChangeFilter},
    {"guests", &RandomPlayer::HostPeer},
    {"hosts", &RandomPlayer::JoinPeer},
    {"focus losses", &RandomPlayer::LoseFocus},
    {"window changes", &RandomPlayer::ChangeWindow},
    {"visits to the menu", &RandomPlayer::UseMenu}};

bool RandomPlayer::Run(const Errand& errand) {
  game_.SkipLog();
  const bool done = (this->*errand.run)();
  const std::string outcome = errand.name + std::string(done ? "" : " that came to nothing");
  const int count = ++tally_[outcome];
  if (!done) game_.Keep(outcome + " " + to_string(count));
  return done;
}

bool RandomPlayer::SaveAndLoad() {
  const std::string name = to_string(Below(10));
  if (!GoToLand()) return false;
  game_.Key("F2 " + name + " Return m F3 " + name + " Return");
  return Await("title: saved") && Await("title: loaded");
}

// Now and then with settings that chance has picked.
bool RandomPlayer::MakeMap() {
  constexpr int kIntoButton = 24;
  if (!GoToMainMenu()) return false;
  // A window may be as large as the game's mode, and the button would lie beyond the display.
  if (game_.shown_in.b > kDisplay.y) {
    game_.Xdotool("windowmove " + host_window_ + " 0 0 windowsize " + host_window_ + " 800 450");
    if (!Look()) return false;
  }
  game_.Key("n");
  if (!Await("entries, selected")) return false;
  windows_ = game_.Windows();
  const Box list = windows_["maps"];
  const bool below = list.b < windows_["top"].b;
  if (!WaitUntil([&] { return game_.Log().find("the game's data read") != std::string::npos; },
                 patience_))
    return false;

  // The panel is open once the title hears no more keys.
  const auto open = [&] {
    game_.Click(Point{list.l + kIntoButton, list.b + (below ? kIntoButton : -kIntoButton)});
    return game_.Windows(1s).empty();
  };
  const auto make = [&] {
    game_.Key("Return");
    return static_cast<bool>(game_.Logs("players: made", 1s));
  };
  if (!WaitUntil(open, patience_)) return false;
  if (tally_.contains("maps") && OneIn(2)) Burst();
  return WaitUntil(make, patience_);
}

// Up on its cross opens the town.
bool RandomPlayer::UsePad() {
  constexpr uint16_t kUp = 1 << 11;
  constexpr int16_t kAtRest = std::numeric_limits<int16_t>::min();  // for a trigger
  if (!GoToLand()) return false;
  SetPad({.plugged_in = true, .buttons = kUp, .axes = {0, 0, 0, 0, kAtRest, kAtRest}});
  const bool heard = Await("title: town of");
  for (int i = 0; i < kInputsInBurst; ++i) {
    PadState state{.plugged_in = true, .buttons = static_cast<uint16_t>(random_() & random_())};
    for (int16_t& axis : state.axes) axis = static_cast<int16_t>(random_());
    SetPad(state);
    std::this_thread::sleep_for(40ms);
  }
  SetPad({});  // pulled out with its buttons down
  return heard;
}

// The key is only looked at when a frame is shown.
bool RandomPlayer::ChangeFilter() {
  game_.Xdotool("keydown F10");
  const bool changed = WaitUntil(
      [&] {
        game_.Xdotool(MoveAnywhere());
        return static_cast<bool>(game_.Logs("gfx: filter", 0s));
      },
      patience_);
  game_.Xdotool("keyup F10");
  return changed;
}

// With a key and a button down. The next look brings the window back.
bool RandomPlayer::LoseFocus() {
  const std::string key = AnyOf(kKeys);
  game_.Xdotool(MoveAnywhere() + " mousedown 1 keydown " + key + " windowminimize " + host_window_);
  const bool lost = WaitUntil([&] { return !FindHostWindow(); }, patience_);
  game_.Xdotool("mouseup 1 keyup " + key);
  return lost;
}

bool RandomPlayer::HostPeer() {
  if (!GoToLand(true)) return false;
  game_.Key("h");
  StartPeer();
  peer_->SkipIntro();
  peer_->Key("j");
  return Await("another player has come");
}

// The host's word finds the title in its menu, in a dialog or in the scene.
bool RandomPlayer::JoinPeer() {
  constexpr const char* kMeanwhile[] = {"space", "d", "n", "o", "F3"};
  if (!GoToMainMenu()) return false;
  StartPeer();
  peer_->NewGame();
  game_.Key("j " + std::string(AnyOf(kMeanwhile)));
  peer_->Key("h");
  return Await("another player has come");
}

// Its icons are in the top right corner.
bool RandomPlayer::UseMenu() {
  constexpr int kMargin = 30, kRowWidth = 160, kBursts = 3;
  if (!GoToMainMenu()) return false;
  const Box menu = windows_["main menu"];
  game_.Click(Point{menu.r - kMargin - Below(kRowWidth), menu.t + kMargin});
  windows_ = {{"menu", menu}};
  for (int i = 0; i < kBursts * kInputsInBurst; ++i)
    game_.Xdotool(MoveAnywhere() + " click --delay 0 1");
  return true;
}

// Into a window of some size, or out of it; and into another layout.
bool RandomPlayer::ChangeWindow() {
  constexpr const char* kSizes[] = {"640 480", "1000 400", "333 555"};
  if (!GoToLand()) return false;
  game_.Key("o f o " + to_string(1 + Below(3)));
  if (!Await("title: display mode") || !Await("title: display mode") || !Look()) return false;
  game_.Xdotool("windowsize " + host_window_ + " " + AnyOf(kSizes));
  return true;
}

// Finding one's way

bool RandomPlayer::Look() {
  Child& program = game_.program();
  const auto answers = [&] {
    if (!FindHostWindow()) {
      game_.TryXdotool("search --all --pid " + to_string(pid()) + " --name . windowactivate");
      return false;
    }
    windows_ = game_.Windows(1s);
    if (windows_.empty()) game_.Key("Escape");  // a panel of the port's takes all keys
    return !windows_.empty();
  };
  if (testing::Test::HasFailure()) return false;
  EXPECT_TRUE(WaitUntil([&] { return !program.Running() || answers(); })) << "it does not answer";

  if (!program.Running()) {
    EXPECT_EQ(program.Wait(), 0);
    EXPECT_TRUE(game_.Logs("title: the end"));
    ExpectNoReports(game_);
    if (testing::Test::HasFailure()) return false;
    ++tally_["new starts after a click on Quit"];
    game_.Start();
    return Look();
  }
  if (const auto quit = windows_.find("Quit"); quit != windows_.end()) {
    const Point from = game_.OnDisplay({quit->second.l, quit->second.t});
    const Point to = game_.OnDisplay({quit->second.r, quit->second.b});
    const Box box = {from.x - 2, from.y - 2, to.x + 2, to.y + 2};
    if (std::ranges::count(quit_buttons_, box) == 0) quit_buttons_.push_back(box);
  }
  return !testing::Test::HasFailure();
}

bool RandomPlayer::FindHostWindow() {
  const Outcome active = game_.TryXdotool("getactivewindow getwindowgeometry --shell");
  unsigned long number = 0;
  int x = 0, y = 0, w = 0, h = 0;
  if (std::sscanf(active.output.c_str(), "WINDOW=%lu X=%d Y=%d WIDTH=%d HEIGHT=%d", &number, &x, &y,
                  &w, &h) != 5)
    return false;
  host_window_ = to_string(number);
  game_.shown_in = {x, y, x + w, y + h};
  return true;
}

bool RandomPlayer::GoToMainMenu() {
  const auto there = [&] {
    game_.Key("Escape Escape m");
    return !Look() || windows_.contains("main menu");
  };
  const bool reached = WaitUntil(there, patience_) && !testing::Test::HasFailure();
  game_.SkipLog();
  return reached;
}

// The list may begin with the folder of generated maps, which a second player does not have.
bool RandomPlayer::GoToLand(bool with_guest) {
  if (!GoToMainMenu()) return false;
  game_.Key("n");
  for (int i = std::max<int>(Below(3), with_guest); i > 0; --i) game_.Key("Down");
  game_.Key("Return Down Return");
  return Await("title: adventure screen");
}

// Blind input

void RandomPlayer::Burst() {
  if (testing::Test::HasFailure()) return;
  const std::string held = AnyOf(kKeys);
  std::string commands = OneIn(4) ? "keydown " + held : "";
  for (int i = 0; i < kInputsInBurst; ++i) commands += " " + AnyInput();
  game_.Xdotool(commands + " mouseup 1 mouseup 3 keyup " + held);
  tally_["clicks and keys"] += kInputsInBurst;
}

std::string RandomPlayer::AnyInput() {
  constexpr const char* kMouse[] = {"click --delay 20 1", "click --delay 20 1", "click --delay 0 1",
                                    "click --delay 0 3",  "click --delay 0 4",  "click --delay 0 5",
                                    "mousedown 1",        "mouseup 1",          "mousedown 3"};
  if (OneIn(3)) return std::string("key ") + AnyOf(kKeys);
  const std::string move = MoveAnywhere();
  return move + " " + AnyOf(kMouse);
}

// Mostly onto one of the title's windows.
std::string RandomPlayer::MoveAnywhere() {
  Point place;
  const auto holds_it = [&](const Box& box) {
    return place.x >= box.l && place.x < box.r && place.y >= box.t && place.y < box.b;
  };
  do {
    place = {Below(kDisplay.x), Below(kDisplay.y)};
    if (windows_.empty() || OneIn(8)) continue;
    const Box box = AnyOf(windows_).second;
    place = game_.OnDisplay(
        {box.l + Below(std::max(box.r - box.l, 1)), box.t + Below(std::max(box.b - box.t, 1))});
    place = {std::clamp(place.x, 0, kDisplay.x - 1), std::clamp(place.y, 0, kDisplay.y - 1)};
  } while (std::ranges::any_of(quit_buttons_, holds_it));
  return "mousemove " + to_string(place.x) + " " + to_string(place.y);
}

void RandomPlayer::SetPad(const PadState& state) {
  PutContents(folder_ / "pad", {reinterpret_cast<const char*>(&state), sizeof state});
}

// The second player

void RandomPlayer::StartPeer() {
  DismissPeer();
  if (!peer_) peer_.emplace();
  peer_->Start(Session::Kind::kBare);
  peer_runs_ = true;
}

// Politely, or as if its cable were pulled.
void RandomPlayer::DismissPeer() {
  if (!std::exchange(peer_runs_, false)) return;
  EXPECT_TRUE(peer_->program().Running());
  if (OneIn(2)) {
    EXPECT_EQ(peer_->Quit(), 0);
  }
  peer_->program().Signal(SIGKILL);
  ExpectNoReports(*peer_);
}

}  // namespace recomp::test
