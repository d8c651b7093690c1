#include "start/start.h"

#include <SDL3/SDL_hints.h>

#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

#include "game_data/code_page.h"
#include "hle/dpnet/dpnet.h"
#include "hle/kernel32/connect.h"
#include "hle/user32/host.h"
#include "hle/user32/input.h"
#include "hooks/frame.h"
#include "platform/host_process.h"
#include "platform/user_folders.h"
#include "port/build_settings.h"
#include "port/folders.h"
#include "port/install/file_digest.h"
#include "port/install/message_box.h"
#include "runtime/process/environment.h"
#include "runtime/process/game_config.h"
#include "runtime/process/process.h"
#include "runtime/threads/faults.h"
#include "start/player_folder.h"
#include "start/start_options.h"

namespace qv {
namespace {

constexpr int kStartError = 2;

recomp::GameConfig Varnholt() {
  recomp::GameConfig game;
  game.id = "qv";
  game.guest_dir = "C:\\Varnholt";
  game.exe_name = kGameExecutable;
  game.registry = {
      {"HKLM\\SOFTWARE\\Dunmarrow Forge\\Varnholt\\1.0", "AppPath", game.guest_dir, recomp::kRegSz},
      {"HKCU\\Software\\Dunmarrow Forge\\Varnholt", "resolution", "1024", recomp::kRegDword},
  };
  game.own_cursor = true;
  game.max_frame_rate = 60;
  return game;
}

// Where a lower folder calls a higher one through a hook. Before the game's imports are bound.
void Connect(const StartOptions& options) {
  recomp::SetMainThread();
  recomp::hle::ConnectKernel32();
  if (options.lan_play) recomp::hle::EnableDirectPlay();
  recomp::SetGameEncoding([](char32_t character) {
    const int code_page = random_map::CodePage(recomp::platform::Variable("QV_LANG"));
    return random_map::ByteOf(character, code_page).value_or(0);
  });
  recomp::SetMessageBoxHook(install::ShowMessageBox);
  recomp::SetGuestMessagePumpHook([](recomp::Ctx& c) {
    recomp::hle::PumpDirectPlay(c);
    recomp::gen::RefreshRandomMapOverlay(c);
  });
}

void Tell(const std::string& text) {
  std::fprintf(stderr, "%s\n", text.c_str());
  recomp::platform::TellTerminal("%s\n", text.c_str());
}

int Refuse(const std::string& why) {
  Tell(why);
  return kStartError;
}

// The installer takes no such file, but folders are also filled by hand, and disks fail. Another
// executable may still have the same code, so it is tried; if not, its crash alone would tell a
// player nothing.
void WarnOfAnotherExecutable(const std::string& exe) {
  const std::vector<std::string>& fitting = Build().game_digests;
  if (fitting.empty() || std::ranges::count(fitting, install::Sha256OfFile(exe)) > 0) return;
  Tell("qv: " + exe +
       " is damaged, or not the one that this build was made for; if it fails, install the game "
       "anew or build Kestrune with its translation (KESTRUNE_TRANSLATION)");
}

// The game would find out only when it saves, hours later.
void WarnOfUnwritableData() {
  const std::string data = recomp::DataDir();
  if (recomp::platform::MayWriteIn(data)) return;
  const std::string why = "games cannot be saved in " + data +
                          "; allow writing there, or set XDG_DATA_HOME to a folder that allows it";
  Tell("qv: " + why);
  install::ShowMessage(SDL_MESSAGEBOX_WARNING, "Kestrune", why);
}

}  // namespace

int Start(int argc, char** argv) {
  recomp::platform::KeepGlobalsAtExit();  // for workers, if the player quits before the game
  recomp::InstallFaultHandler();          // from here on every crash leaves a report
  recomp::platform::GiveLargeBlocksBack();
  const auto options = ReadStartOptions({argv + 1, argv + argc});
  if (!options) {
    return Refuse("usage: " + std::string(argv[0]) + " [--game-dir DIR] [-- GAME ARGS...]");
  }
  Connect(*options);

  const auto settled = options->player_folder ? MobileSetup(*options) : options->game_dir;
  if (!settled) return 0;  // the player has quit
  const std::string& game_dir = *settled;
  if (game_dir.empty()) {
    return Refuse(
        options->game_dir
            ? "qv: pass --game-dir or set QV_GAME_DIR"
            : "qv: the game is not installed; start again to install it, or pass --game-dir");
  }
  const std::string exe = ExecutableIn(game_dir);
  if (exe.empty()) {
    Tell("qv: " + game_dir + "/" + kGameExecutable + " not found");
    return Refuse("qv: name the folder in which the game is installed");
  }
  WarnOfAnotherExecutable(exe);
  WarnOfUnwritableData();

  // Where screens can be turned, the game stays in landscape.
  SDL_SetHint(SDL_HINT_ORIENTATIONS, "LandscapeLeft LandscapeRight");
  recomp::platform::EndAmidWork(
      static_cast<int>(recomp::RunProcess(Varnholt(), exe, game_dir, options->game_args)));
}

}  // namespace qv
