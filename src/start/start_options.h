// What the command line and the environment ask of a run.
#pragma once

#include <optional>
#include <string>
#include <vector>

namespace qv {

struct StartOptions {
  bool lan_play = true;
  bool player_folder = true;            // off when the environment names the game
  std::string install_mode;             // how the installer starts; empty lets the player choose
  std::optional<std::string> game_dir;  // unset: look for the installed game
  std::string game_args;                // for the game's own command line
};

// `args` without the program's name. Options that only stand for an environment variable set it,
// for whoever reads it later. Nothing when an argument is not an option.
std::optional<StartOptions> ReadStartOptions(std::vector<std::string> args);

}  // namespace qv
