#include <SDL3/SDL_hints.h>
#include <SDL3/SDL_main.h>

#include <cstdio>
#include <string>

#include "hle/kernel32/connect.h"
#include "platform/files.h"
#include "platform/host_process.h"
#include "runtime/process/game_config.h"
#include "runtime/process/process.h"
#include "runtime/threads/faults.h"
#include "start/start_options.h"

namespace {

constexpr int kStartError = 2;

recomp::GameConfig Varnholt() {
  recomp::GameConfig game;
  game.id = "qv";
  game.guest_dir = "C:\\Varnholt";
  game.exe_name = "varnholt.exe";
  game.registry = {
      {"HKLM\\SOFTWARE\\Dunmarrow Forge\\Varnholt\\1.0", "AppPath", game.guest_dir, recomp::kRegSz},
      {"HKCU\\Software\\Dunmarrow Forge\\Varnholt", "resolution", "1024", recomp::kRegDword},
  };
  game.own_cursor = true;
  game.max_frame_rate = 60;
  return game;
}

}  // namespace

int main(int argc, char** argv) {
  recomp::platform::KeepGlobalsAtExit();  // the game's threads may outlive its entry point
  recomp::InstallFaultHandler();          // from here on every crash leaves a report
  const auto options = qv::ReadStartOptions({argv + 1, argv + argc});
  if (!options) {
    std::fprintf(stderr, "usage: %s [--game-dir DIR] [-- GAME ARGS...]\n", argv[0]);
    return kStartError;
  }
  std::string game_dir = options->game_dir.value_or("");
  if (game_dir.empty()) {
    std::fputs("qv: pass --game-dir or set QV_GAME_DIR\n", stderr);
    return kStartError;
  }
  while (game_dir.size() > 1 && game_dir.ends_with('/')) game_dir.pop_back();

  // Where screens can be turned, the game stays in landscape.
  SDL_SetHint(SDL_HINT_ORIENTATIONS, "LandscapeLeft LandscapeRight");

  // Stores ship the file in other letter cases too.
  const recomp::GameConfig game = Varnholt();
  const std::string exe = recomp::platform::FindEntry(game_dir, game.exe_name);
  if (exe.empty()) {
    std::fprintf(stderr, "qv: %s/%s not found\n", game_dir.c_str(), game.exe_name.c_str());
    return kStartError;
  }
  recomp::hle::ConnectKernel32();
  return static_cast<int>(
      recomp::RunProcess(game, game_dir + "/" + exe, game_dir, options->game_args));
}
