/*
 * Prepares a player's run in an order that matters: the folders, the log inside them, the
 * settings, whose messages belong in that log, and then the game. Settings travel as environment
 * variables, so what is set early holds against the later SetDefault() calls. A game folder from
 * the options is taken as given; without one the usual places are searched, and then the installer
 * runs.
 */
#include "start/player_folder.h"

#include <SDL3/SDL_filesystem.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <vector>

#include "platform/host_process.h"
#include "port/folders.h"
#include "port/install/installer.h"
#include "port/language/choose_language.h"
#include "port/options/filter.h"
#include "port/options/intro.h"
#include "port/options/layout.h"
#include "port/options/pad_config.h"
#include "port/options/side_panels.h"
#include "port/options/window_mode.h"
#include "port/save_sync/save_sync.h"
#include "port/texts/ui_text.h"
#include "runtime/process/environment.h"

namespace qv {
namespace {

namespace fs = std::filesystem;
using recomp::platform::SetVariable;
using recomp::platform::Variable;

// A variable that is set but empty counts as set and stays empty.
void SetDefault(const char* name, const std::string& value) {
  if (!std::getenv(name)) SetVariable(name, value);
}

std::string ProgramFolder() {
  const char* base = SDL_GetBasePath();
  // SDL's path ends in a separator, which parent_path() strips: /opt/qv/ becomes /opt/qv.
  return base ? fs::path(base).parent_path().string() : ".";
}

// Where a player may put the game and the side pictures by hand.
std::string UserFilesFolder() {
  const std::string chosen = Variable("QV_FILES_DIR");
  if (chosen.empty()) return ProgramFolder();
  return chosen.starts_with('/') ? chosen : ProgramFolder() + "/" + chosen;
}

void BeginLog(const std::string& player) {
  const std::string log = player + "/logs/qv.log";
  // One older log is kept, as qv.log.1. On a first run there is nothing to rename, and that
  // failure is ignored.
  std::rename(log.c_str(), (log + ".1").c_str());
  recomp::platform::RedirectOutput(log);
}

// Lines of NAME=VALUE, which hold over the environment and the command line.
void ApplyEnvironmentFile(const std::string& path) {
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    // On a blank line nothing is found, npos + 1 wraps to 0, and the whole line is erased.
    // Stripping \r lets files with Windows line ends work.
    line.erase(line.find_last_not_of(" \r") + 1);
    // The first sign splits the line, so A=b=c gives A the value b=c.
    const size_t equals = line.find('=');
    if (equals == std::string::npos || equals == 0 || line.starts_with('#')) continue;
    const std::string name = line.substr(0, equals);
    SetVariable(name.c_str(), line.substr(equals + 1));
    std::fprintf(stderr, "qv: env %s\n", name.c_str());  // the value may hold a password
  }
}

// From the strongest to the weakest: all but the first set only what is still unset.
void LoadSettings(const std::string& player) {
  ApplyEnvironmentFile(player + "/env");
  LoadSkipIntro(player + "/skip_intro");
  LoadUiLanguageChoice(player);
  LoadLayout(player, "desktop", "layout");
  LoadFilter(player + "/filter");
  LoadPadConfig(player + "/gamepad.conf");
  LoadWindowMode(player + "/windowed");

  SetDefault("QV_RESOLUTION", "wide");
  SetDefault("QV_FILTER", "fsr");
  SetDefault("QV_DEBAND", "1");
  SetDefault("QV_SHARPNESS", "0.2");
}

void SettleSidePictures(const std::string& player, const std::string& user_files) {
  SetDefault("QV_SIDE_PANELS_FILE", player + "/side-panels.txt");
  const std::string first_choice = Variable("QV_SIDE_PANELS");
  // The variable seeds the saved choice only while that file cannot be opened; later it is left as
  // it stands. The value black saves true, another value false.
  if (!first_choice.empty() && !std::ifstream(SidePanelsPath())) {
    SaveBlackSidePanels(first_choice == "black");
  }
  // The first folder that exists wins, since the second SetDefault() then finds the variable set.
  for (const std::string& folder : {user_files + "/wings", ProgramFolder() + "/wings"}) {
    std::error_code ignored;
    if (fs::is_directory(folder, ignored)) SetDefault("QV_WINGS_DIR", folder);
  }
}

// Tries user_files itself, then both parents, with the language's folder before the plain one. For
// QV_LANG=de that is game-de and game in user_files, then the same two in WindowsStorageDir().
std::string FindGame(const std::string& user_files) {
  if (!ExecutableIn(user_files).empty()) return user_files;
  std::vector<std::string> names = {"game"};
  if (const std::string language = Variable("QV_LANG"); !language.empty() && language != "en") {
    names.insert(names.begin(), "game-" + language);
  }
  for (const std::string& parent : {user_files, WindowsStorageDir()}) {
    for (const std::string& name : names) {
      if (std::string game = GameIn(parent, name); !game.empty()) return game;
    }
  }
  return {};
}

void LogNoGame(const std::string& user_files) {
  std::string entries;
  std::error_code error;
  // The error_code forms keep an unreadable folder from throwing; the loop ends, and the reason
  // joins the log line.
  for (fs::directory_iterator entry(user_files, error); !error && entry != fs::end(entry);
       entry.increment(error)) {
    entries += " " + entry->path().filename().string();
  }
  if (error) entries += " (cannot be read: " + error.message() + ")";
  std::fprintf(stderr, "qv: no game in %s/game; %s holds:%s\n", user_files.c_str(),
               user_files.c_str(), entries.c_str());
}

std::string FindOrInstallGame(const std::string& user_files, const std::string& install_mode) {
  if (std::string game = FindGame(user_files); !game.empty()) return game;
  LogNoGame(user_files);
  return install::RunInstaller(WindowsStorageDir(), install_mode);
}

// False when the player quits meanwhile.
bool use_game(const std::string& game, const std::string& player) {
  std::fprintf(stderr, "qv: game %s, player files %s\n", game.c_str(), player.c_str());
  // The game folder is set after the language is settled, so a player who quits here leaves it
  // unset.
  if (!ChooseLanguage(game, player)) return false;
  SetGameFolder(game);
  std::fflush(stdout);
  return true;
}

}  // namespace

std::optional<std::string> MobileSetup(const StartOptions& options) {
  const std::string user_files = UserFilesFolder();
  const std::string player = PlayerFolder();
  for (const std::string& folder : {player + "/data", player + "/logs", user_files}) {
    recomp::MakeDirs(folder);
  }
  if (Variable("XDG_DATA_HOME").empty()) SetVariable("XDG_DATA_HOME", player + "/data");
  BeginLog(player);
  LoadSettings(player);
  StartSaveSync(player);
  SettleSidePictures(player, user_files);

  const std::string game =
      options.game_dir ? *options.game_dir : FindOrInstallGame(user_files, options.install_mode);
  // A folder without the executable skips this step and is returned as it is. Start() reports that
  // as an error, while nullopt makes it end quietly.
  if (!ExecutableIn(game).empty() && !use_game(game, player)) return std::nullopt;
  return game;
}

}  // namespace qv
