/*
 * Turns the environment and the arguments into StartOptions in passes: variables first, then the
 * switches that are taken out of the list, then a strict reading of what is left. Whatever follows
 * -- is joined with spaces into one string for the game.
 */
#include "start/start_options.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>

#include "platform/host_process.h"

namespace qv {
namespace {

constexpr std::string_view kInstallMode = "--install-auto=";

// Options that set an environment variable.
struct VariableOption {
  std::string_view prefix;
  const char* variable;
};
constexpr VariableOption kVariableOptions[] = {
    {"--files-dir=", "QV_FILES_DIR"},
    {"--lang=", "QV_LANG"},
    {"--zoom=", "QV_TEST_ZOOM"},
};

bool TakeValueOption(const std::string& arg, StartOptions& options) {
  if (arg.starts_with(kInstallMode)) {
    options.install_mode = arg.substr(kInstallMode.size());
    return true;
  }
  for (const VariableOption& option : kVariableOptions) {
    if (arg.starts_with(option.prefix)) {
      recomp::platform::SetVariable(option.variable, arg.substr(option.prefix.size()));
      return true;
    }
  }
  return false;
}

}  // namespace

std::optional<StartOptions> ReadStartOptions(std::vector<std::string> args) {
  StartOptions options;
  // Any value but 0 turns it on, even an empty one; --directplay later overrides a 0.
  if (const char* value = std::getenv("QV_DIRECTPLAY")) {
    options.lan_play = std::string_view(value) != "0";
  }
  if (const char* value = std::getenv("QV_GAME_DIR"); value && *value) options.game_dir = value;
  // Settled before the arguments are read: QV_GAME_DIR turns the player's folder off, --game-dir
  // alone leaves it on.
  options.player_folder = !options.game_dir;

  const auto first_game_arg = std::ranges::find(args, "--");
  // The search stops at --, so a --directplay among the game's arguments stays there.
  const auto removed = std::remove(args.begin(), first_game_arg, "--directplay");
  if (removed != first_game_arg) options.lan_play = true;
  args.erase(removed, first_game_arg);

  // These are ours even among the game's arguments.
  std::erase_if(args, [&](const std::string& arg) { return TakeValueOption(arg, options); });
  // Read after the arguments, so the variable beats --install-auto=.
  if (const char* value = std::getenv("QV_INSTALL_AUTO")) options.install_mode = value;

  for (size_t i = 0; i < args.size(); ++i) {
    if (args[i] == "--") {
      for (++i; i < args.size(); ++i) {
        if (!options.game_args.empty()) options.game_args += ' ';
        options.game_args += args[i];
      }
    } else if (args[i] == "--game-dir" && i + 1 < args.size()) {
      options.game_dir = args[++i];
    } else {
      return std::nullopt;
    }
  }
  // /games/qv// becomes /games/qv, while a lone / stays.
  if (auto& folder = options.game_dir) {
    while (folder->size() > 1 && folder->ends_with('/')) folder->pop_back();
  }
  return options;
}

}  // namespace qv
