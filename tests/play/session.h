// A player at a machine of their own: a display, a home folder, and the program with the sample
// title. Input is real X input, and every step waits for what it expects.
//
//   Session game;
//   game.Start();
//   game.NewGame();
//   game.Click("Town");
//   EXPECT_TRUE(game.Logs("town of life"));
//
// With KESTRUNE_SHOTS set to a folder, Keep leaves pictures there to look at. KESTRUNE_PROGRAM
// names another build's executable to be played, with the title that was built beside it.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "child.h"
#include "display.h"
#include "run_command.h"
#include "temp_folder.h"

namespace recomp::test {

struct Point {
  int x = 0, y = 0;

  friend bool operator==(const Point&, const Point&) = default;
};

struct Box {
  int l = 0, t = 0, r = 0, b = 0;

  Point middle() const { return {(l + r) / 2, (t + b) / 2}; }

  friend bool operator==(const Box&, const Box&) = default;
};

std::ostream& operator<<(std::ostream& out, Point p);
std::ostream& operator<<(std::ostream& out, const Box& box);

// Whether two colours are the same but for what 16-bit pixels and filters do to them.
bool Near(uint32_t a, uint32_t b, int tolerance = 12);

inline constexpr std::chrono::seconds kPatience(60);

class Session {
 public:
  explicit Session(int display_w = 1024, int display_h = 768,
                   const std::string& window_manager_settings = "");
  ~Session();  // prints the log of a test that failed

  // For the next start. At first: the software device, no sound card.
  std::string executable;
  std::map<std::string, std::string> variables;
  std::string title_arguments;

  // The title's folder. All tests share the built one, so a test in which the program may change
  // it, as a translation does, plays a copy.
  const std::string& game_folder() const { return game_folder_; }
  void PlayACopy();

  enum class Kind {
    kAsPlayer,  // with a player folder, and so with all that the port adds
    kBare,      // without: the title has its own modes, and nothing is added to its screens
  };
  void Start(Kind kind = Kind::kAsPlayer);
  void Launch(Kind kind = Kind::kAsPlayer);  // without waiting for the title's window
  std::optional<int> Quit();                 // closes the window; gives the exit code
  Child& program() { return *program_; }
  Display& display() { return display_; }

  std::string player_folder() const;
  std::string overlay() const;  // where the title's own files go

  // Waits for the text in the log, behind what the last call found.
  testing::AssertionResult Logs(const std::string& text, std::chrono::seconds patience = kPatience);
  void SkipLog() { seen_ = LogSoFar().size(); }
  std::string RestOfLine();  // behind what Logs found
  std::string Log() const;   // all of it since the start

  // The title's windows by their names. Like all places here, in the pixels of its frame.
  Box Window(const std::string& name);
  // None when the title does not answer.
  std::map<std::string, Box> Windows(std::chrono::seconds patience = kPatience);

  void Key(const std::string& keys);  // as xdotool names them; several with blanks between
  void MoveTo(Point at);
  void Click(Point at);
  void Click(const std::string& window) { Click(Window(window).middle()); }
  void Xdotool(const std::string& arguments);
  Outcome TryXdotool(const std::string& arguments) const;

  // What the display shows. These take the program to fill it, unless they are told otherwise.
  Box shown_in;
  Point OnDisplay(Point in_frame) const;
  testing::AssertionResult Shows(Point at, uint32_t rgb);
  std::optional<Box> Find(uint32_t rgb,
                          const Box& within) const;  // around all pixels near that colour
  void Keep(const std::string& name) const;

  // Often walked ways.
  void SkipIntro();
  void NewGame();  // from the start to the adventure screen of the first map
  std::string Save(const std::string& name);  // from there; gives the saved game

 private:
  Point FrameSize() const;
  const std::string& LogSoFar() const;

  const Point display_size_;
  Display display_;
  const TempFolder home_;
  std::string game_folder_;
  Kind kind_ = Kind::kAsPlayer;
  std::optional<Child> program_;
  mutable std::string log_;  // as far as it has been read
  size_t seen_ = 0;          // of that
};

}  // namespace recomp::test
