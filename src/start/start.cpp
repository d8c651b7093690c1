#include "start/start.h"

#include <SDL3/SDL_hints.h>

#include <cstdio>
#include <string>

#include "hle/dpnet/dpnet.h"
#include "hle/kernel32/connect.h"
#include "hle/user32/host.h"
#include "hooks/frame.h"
#include "platform/host_process.h"
#include "port/folders.h"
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
  recomp::SetGuestMessagePumpHook([](recomp::Ctx& c) {
    recomp::hle::PumpDirectPlay(c);
    recomp::gen::RefreshRandomMapOverlay(c);
  });
}

int Refuse(const std::string& why) {
  std::fprintf(stderr, "%s\n", why.c_str());
  recomp::platform::TellTerminal("%s\n", why.c_str());
  return kStartError;
}

}  // namespace

int Start(int argc, char** argv) {
  recomp::platform::KeepGlobalsAtExit();  // the game's threads may outlive its entry point
  recomp::InstallFaultHandler();          // from here on every crash leaves a report
  const auto options = ReadStartOptions({argv + 1, argv + argc});
  if (!options) {
    return Refuse("usage: " + std::string(argv[0]) + " [--game-dir DIR] [-- GAME ARGS...]");
  }
  Connect(*options);

  const std::string game_dir = options->player_folder ? MobileSetup(*options) : *options->game_dir;
  if (game_dir.empty()) {
    return Refuse(
        options->game_dir
            ? "qv: pass --game-dir or set QV_GAME_DIR"
            : "qv: the game is not installed; start again to install it, or pass --game-dir");
  }
  const std::string exe = ExecutableIn(game_dir);
  if (exe.empty()) return Refuse("qv: " + game_dir + "/" + kGameExecutable + " not found");

  // Where screens can be turned, the game stays in landscape.
  SDL_SetHint(SDL_HINT_ORIENTATIONS, "LandscapeLeft LandscapeRight");
  return static_cast<int>(recomp::RunProcess(Varnholt(), exe, game_dir, options->game_args));
}

}  // namespace qv
