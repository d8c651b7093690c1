/*
 * Runs the program as a separate process and plays it from outside: input goes in through xdotool,
 * and answers come from its log and the display's pixels. Launch builds the command and forgets
 * the last run's log, and Start also waits until clicks will land. LogSoFar appends what is new in
 * the log file to log_, and seen_ marks how far Logs has got in it, so texts must be asked for in
 * the order in which they are logged. Places in the frame pass through OnDisplay or Fitted before
 * they reach the display. The home folder outlives a restart, and with it settings and saves.
 */
#include "play/session.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iomanip>
#include <iostream>
#include <iterator>
#include <sstream>

#include "file_contents.h"
#include "run_command.h"
#include "wait_until.h"

namespace recomp::test {
namespace {

using std::to_string;

// No key repeats because the machine was too busy to lift it, and no OpenGL has to be loaded.
constexpr char kServerOptions[] = "-r -extension GLX";

std::filesystem::path Program() {
  const char* const other = std::getenv("KESTRUNE_PROGRAM");
  return std::filesystem::absolute(other ? other : KESTRUNE);
}

// Where a pixel of the frame lies when that is fitted into a window.
Point Fitted(Point at, Point frame, const Box& window) {
  // The smaller ratio keeps the whole frame visible, and the rest is split into equal margins. A
  // frame of 800 x 600 in a window of 1066 x 600 has scale 1 and 133 free pixels on either side,
  // so its pixel 0, 0 lies at 133, 0. The added half aims at the middle of an enlarged pixel, not
  // its edge.
  const double w = window.r - window.l, h = window.b - window.t;
  const double scale = std::min(w / frame.x, h / frame.y);
  return {window.l + static_cast<int>((w - frame.x * scale) / 2 + (at.x + 0.5) * scale),
          window.t + static_cast<int>((h - frame.y * scale) / 2 + (at.y + 0.5) * scale)};
}

std::string MouseMove(Point place) {
  return "mousemove " + to_string(place.x) + " " + to_string(place.y);
}

}  // namespace

std::ostream& operator<<(std::ostream& out, Point p) {
  return out << p.x << ", " << p.y;
}

std::ostream& operator<<(std::ostream& out, const Box& box) {
  return out << Point{box.l, box.t} << " to " << Point{box.r, box.b};
}

// Compares red, green and blue one by one and ignores the top byte. The tolerance is inclusive: at
// 12, 0x203850 is near 0x2C3850 but not 0x2D3850.
bool Near(uint32_t a, uint32_t b, int tolerance) {
  for (const int shift : {0, 8, 16}) {
    if (std::abs(static_cast<int>(a >> shift & 255) - static_cast<int>(b >> shift & 255)) >
        tolerance)
      return false;
  }
  return true;
}

Session::Session(int display_w, int display_h, const std::string& window_manager_settings)
    : executable(Program()),
      variables{{"QV_GFX", "soft"},
                {"SDL_RENDER_DRIVER", "software"},
                {"SDL_FRAMEBUFFER_ACCELERATION", "0"},
                {"SDL_VIDEO_DRIVER", "x11"},
                {"SDL_AUDIO_DRIVER", "dummy"},
                {"LP_NUM_THREADS", "2"}},
      display_size_{display_w, display_h},
      display_(display_w, display_h, kServerOptions),
      game_folder_(Program().replace_filename("sample")) {
  display_.StartWindowManager(window_manager_settings);
  // The program starts under env -i, so of the test's environment it gets only these. They come
  // after the defaults and would replace them. One that is unset is left out, not passed as empty.
  for (const char* handed_on :
       {"PATH", "VK_ICD_FILENAMES", "MESA_SHADER_CACHE_DIR", "QV_TEST_LAN_PORT", "ASAN_OPTIONS",
        "UBSAN_OPTIONS", "TSAN_OPTIONS"}) {
    if (const char* value = std::getenv(handed_on)) variables[handed_on] = value;
  }
}

Session::~Session() {
  // This asks about the whole test, so each Session that ends after a failure reports. Members are
  // destroyed after this body, so the display is still there for the picture.
  if (!testing::Test::HasFailure()) return;
  constexpr size_t kShown = 40000;
  const std::string& log = LogSoFar();
  std::cout << "The program's log, or its end:\n"
            << log.substr(log.size() - std::min(log.size(), kShown));
  Keep("failed-" + to_string(::getpid()));
}

// To be called before Start or Launch, which write the folder into the command line.
void Session::PlayACopy() {
  const std::string copy = home_ / "Varnholt";
  std::filesystem::copy(game_folder_, copy, std::filesystem::copy_options::recursive);
  game_folder_ = copy;
}

void Session::Launch(Kind kind) {
  program_.reset();
  kind_ = kind;
  shown_in = {0, 0, display_size_.x, display_size_.y};
  // Both must be reset along with the files. LogSoFar reads on from the length of log_, so old
  // text would hide the beginning of the new log and could answer a wait meant for this run.
  log_.clear();
  seen_ = 0;
  std::filesystem::remove(home_ / "terminal");
  std::filesystem::remove(player_folder() + "/logs/qv.log");
  std::string command = "env -i HOME='" + home_.path().string() + "' DISPLAY=" + display_.name();
  for (const auto& [name, value] : variables) command += " " + name + "='" + value + "'";
  const std::string program = " '" + executable + "'", game = "'" + game_folder_ + "'";
  // What stands before the program in env's arguments is a variable, so a bare run learns its
  // folder from QV_GAME_DIR, the other kind from an option.
  command +=
      kind == Kind::kBare ? " QV_GAME_DIR=" + game + program : program + " --game-dir " + game;
  // Not quoted, so the shell splits it at blanks into several arguments.
  if (!title_arguments.empty()) command += " -- " + title_arguments;
  program_.emplace(command + " >'" + home_ / "terminal" + "' 2>&1");
}

void Session::Start(Kind kind) {
  Launch(kind);
  ASSERT_TRUE(Logs("title: display mode"));

  // Until the window manager has made it full screen, clicks would land elsewhere.
  const std::string windowed = Contents(player_folder() + "/windowed");
  // QV_FULLSCREEN counts by being set, whatever its value. The file may stem from an earlier run
  // in the same home. In either case any active window will do. Otherwise its geometry must name
  // the display's size, such as 1024x768.
  const bool fills_display = !variables.contains("QV_FULLSCREEN") && !windowed.starts_with('1');
  const std::string size = to_string(display_size_.x) + "x" + to_string(display_size_.y);
  ASSERT_TRUE(WaitUntil([&] {
    const Outcome active = TryXdotool("getactivewindow getwindowgeometry");
    return active.exit_code == 0 &&
           (!fills_display || active.output.find(size) != std::string::npos);
  }));
}

std::optional<int> Session::Quit() {
  Key("alt+F4");
  return program_->Wait();
}

std::string Session::player_folder() const {
  return home_ / ".local/share/Kestrune/player";
}

// Goes by the kind of the latest launch, so ask after starting.
std::string Session::overlay() const {
  return kind_ == Kind::kBare ? home_ / "AppData/Local/qv/install"
                              : player_folder() + "/data/qv/install";
}

const std::string& Session::LogSoFar() const {
  std::ifstream file(kind_ == Kind::kBare ? home_ / "terminal" : player_folder() + "/logs/qv.log");
  // Only what was added since the last call is read. A file that does not exist yet adds nothing.
  // The reference is to log_ itself, which grows with later calls: positions in it stay valid
  // until the next launch, pointers may not.
  file.seekg(static_cast<std::streamoff>(log_.size()));
  return log_.append(std::istreambuf_iterator<char>(file), {});
}

std::string Session::Log() const {
  return LogSoFar();
}

testing::AssertionResult Session::Logs(const std::string& text, std::chrono::seconds patience) {
  size_t at = std::string::npos;
  WaitUntil(
      [&] {
        // Running is asked before the log is read. The other way round, a program that logs the
        // text and ends between the two steps would be taken for one that never logged it.
        const bool running = program_->Running();
        return (at = LogSoFar().find(text, seen_)) != std::string::npos || !running;
      },
      patience);
  if (at == std::string::npos)
    return testing::AssertionFailure() << "the log has no \"" << text << '"';
  // Moving behind the text means that asking for it twice takes two entries. A failed search
  // leaves the mark where it was.
  seen_ = at + text.size();
  return testing::AssertionSuccess();
}

std::string Session::RestOfLine() {
  // The line may be half written when Logs finds its beginning, so this waits for its end.
  WaitUntil([&] { return LogSoFar().find('\n', seen_) != log_.npos || !program_->Running(); });
  return log_.substr(seen_, log_.find('\n', seen_) - seen_);
}

std::map<std::string, Box> Session::Windows(std::chrono::seconds patience) {
  // Taken before the key is sent, so an earlier listing can't be mistaken for this one. seen_ is
  // not touched, so Logs can still find what came before.
  const size_t begin = LogSoFar().size();
  Key("F9");
  WaitUntil(
      [&] {
        return LogSoFar().find("those are all windows", begin) != log_.npos || !program_->Running();
      },
      patience);

  // Of several with one name, the uppermost stays.
  const std::string head = "title: window ";
  std::map<std::string, Box> windows;
  for (size_t at = begin; (at = log_.find(head, at)) != log_.npos;) {
    at += head.size();
    std::string name;
    Box box;
    // Quoted names may contain blanks: "main menu" 0 0 800 600 gives that name and a box with its
    // right at 800 and its bottom at 600. A later line replaces an earlier one of the same name.
    std::istringstream(log_.substr(at, log_.find('\n', at) - at)) >> std::quoted(name) >> box.l >>
        box.t >> box.r >> box.b;
    windows[name] = box;
  }
  return windows;
}

Box Session::Window(const std::string& name) {
  std::map<std::string, Box> windows = Windows();
  // An unknown name fails the test but does not stop it: the box returned is all zeros.
  EXPECT_TRUE(windows.contains(name)) << "there is no window \"" << name << '"';
  return windows[name];
}

Outcome Session::TryXdotool(const std::string& arguments) const {
  // The shell's own error output is redirected first, so xdotool's complaints end up in the
  // outcome too.
  return RunCommand("exec 2>&1; DISPLAY=" + display_.name() + " xdotool " + arguments);
}

void Session::Xdotool(const std::string& arguments) {
  const Outcome outcome = TryXdotool(arguments);
  EXPECT_EQ(outcome.exit_code, 0) << arguments << '\n' << outcome.output;
}

void Session::Key(const std::string& keys) {
  Xdotool("key " + keys);
}

void Session::MoveTo(Point at) {
  Xdotool(MouseMove(OnDisplay(at)));
}

void Session::Click(Point at) {
  // Moving and clicking are one xdotool command, so no other call of the test comes between them.
  Xdotool(MouseMove(OnDisplay(at)) + " click --delay 0 1");
}

Point Session::FrameSize() const {
  const std::string& log = LogSoFar();
  Point size = display_size_;
  // The last mode logged counts, as the title may change it. Before the first, the frame is taken
  // to be as large as the display.
  if (const size_t at = log.rfind("title: display mode"); at != log.npos) {
    std::sscanf(&log[at], "title: display mode %d x %d", &size.x, &size.y);
  }
  return size;
}

Point Session::OnDisplay(Point in_frame) const {
  return Fitted(in_frame, FrameSize(), shown_in);
}

testing::AssertionResult Session::Shows(Point at, uint32_t rgb) {
  uint32_t seen = 0;
  WaitUntil([&] {
    // Worked out anew at each try, since the mode may change during the wait.
    const Point place = OnDisplay(at);
    return Near(seen = display_.Rgb(place.x, place.y), rgb) || !program_->Running();
  });
  if (Near(seen, rgb)) return testing::AssertionSuccess();
  return testing::AssertionFailure()
         << (std::ostringstream() << at << " shows " << std::hex << seen << ", not " << rgb).str();
}

std::optional<Box> Session::Find(uint32_t rgb, const Box& within) const {
  const Point frame = FrameSize();
  std::optional<Box> found;
  for (int y = within.t; y < within.b; ++y) {
    for (int x = within.l; x < within.r; ++x) {
      const Point place = Fitted({x, y}, frame, shown_in);
      if (!Near(display_.Rgb(place.x, place.y), rgb)) continue;
      // Right and bottom lie one past the last pixel. A first hit at 5, 7 gives 5, 7 to 6, 8, and
      // another at 9, 8 widens it to 5, 7 to 10, 9. Rows are walked downwards, so the top never
      // changes.
      const Box old = found.value_or(Box{x, y, x, y});
      found = Box{std::min(old.l, x), old.t, std::max(old.r, x + 1), y + 1};
    }
  }
  return found;
}

void Session::Keep(const std::string& name) const {
  if (const char* folder = std::getenv("KESTRUNE_SHOTS"))
    display_.Save(std::string(folder) + "/" + name + ".png");
}

void Session::SkipIntro() {
  ASSERT_TRUE(Logs("title: intro"));
  // Sent only once the intro is logged, as an earlier key might reach no one.
  Key("space");
  ASSERT_TRUE(Logs("title: main menu"));
}

void Session::NewGame() {
  SkipIntro();
  Key("n Return");
  ASSERT_TRUE(Logs("title: adventure screen"));
}

std::string Session::Save(const std::string& name) {
  Key("F2");
  EXPECT_TRUE(Logs("asking for a name"));
  // Typing waits for the prompt, and the file is read only after the title has logged the save, so
  // it is not read half written.
  Xdotool("type " + name);
  Key("Return");
  EXPECT_TRUE(Logs("title: saved"));
  return Contents(overlay() + "/games/" + name + ".qvs");
}

}  // namespace recomp::test
