// Somebody who plays the sample title without a plan. Most of it is blind: bursts of clicks and
// keys. What these would seldom reach is run as an errand: a saved game, a new map, a second
// player.
//
// The seed decides the choices. Where they lead also depends on how fast the program answers.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "play/pad/state.h"
#include "play/session.h"
#include "private_lan.h"
#include "temp_folder.h"

namespace recomp::test {

// The test fails when the program dies or stops answering, or when a sanitizer reports something.
class RandomPlayer {
 public:
  explicit RandomPlayer(uint32_t seed);

  // Every errand once. On a fresh program each has to succeed; later, chance may stand in its way.
  void Tour();
  void Round();  // a burst or an errand
  void Quit();   // closes the window, whatever it shows

  int pid() { return game_.program().pid(); }
  const std::map<std::string, int>& tally() const { return tally_; }  // of what was done

 private:
  struct Errand {
    const char* name;
    bool (RandomPlayer::*run)();
  };
  static const std::vector<Errand> kErrands;
  bool Run(const Errand& errand);
  bool SaveAndLoad();
  bool MakeMap();
  bool UsePad();
  bool ChangeFilter();
  bool LoseFocus();
  bool HostPeer();
  bool JoinPeer();
  bool UseMenu();
  bool ChangeWindow();

  // Learns what is on the screen. False when there is no playing on.
  bool Look();
  bool FindHostWindow();  // false while it is not the active one
  bool GoToMainMenu();
  bool GoToLand(bool with_guest = false);
  bool Await(const std::string& text) { return game_.Logs(text, patience_); }

  void Burst();
  std::string AnyInput();  // as xdotool's commands
  std::string MoveAnywhere();
  void SetPad(const PadState& state);

  void StartPeer();
  void DismissPeer();

  int Below(int limit) { return static_cast<int>(random_() % static_cast<uint32_t>(limit)); }
  bool OneIn(int cases) { return Below(cases) == 0; }
  template <class Items>
  const auto& AnyOf(const Items& items) {
    return *std::next(std::begin(items), Below(static_cast<int>(std::size(items))));
  }

  std::mt19937 random_;
  std::chrono::seconds patience_;  // with a step of an errand
  std::map<std::string, int> tally_;

  const PrivateLan lan_;
  const TempFolder folder_;
  Session game_;
  std::optional<Session> peer_;
  bool peer_runs_ = false;

  std::string host_window_;             // its number on the display
  std::map<std::string, Box> windows_;  // the title's, at the last look
  std::vector<Box> quit_buttons_;       // everywhere on the display that it has been seen
};

}  // namespace recomp::test
