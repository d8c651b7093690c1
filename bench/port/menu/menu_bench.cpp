// The menu runs inside the game's frames, of which one lasts 16.7 ms.
#include <benchmark/benchmark.h>

#include <filesystem>

#include "gfx/present_state.h"
#include "port/game_art/game_art.h"
#include "port/language/language_in_use.h"
#include "port/menu/host.h"
#include "port/menu/menu.h"
#include "port/options/pad_config.h"
#include "runtime/guest_process.h"
#include "wait_until.h"

namespace {

using namespace qv;

void Start() {
  static const recomp::GuestProcess guest;
  if (!std::filesystem::exists(guest.game_dir() / "Data")) {
    std::filesystem::copy(SAMPLE "/Data", guest.game_dir() / "Data");
  }
  recomp::test::WaitUntil(DialogArt);
  recomp::gfx::NotePresentation({1280, 1024});
  LoadPadConfig("");
}

// The largest panel, from the layout to the badge. Russian is written in our own font.
void MenuFrame(benchmark::State& state, const char* lang, bool changed) {
  Start();
  SetLanguageChoice(lang, "");
  menu::ShowGamepad();
  for (auto _ : state) {
    if (changed) menu::TheHost().panel().Invalidate();
    ShowLanguageButton(true, 0, 0);
  }
}
BENCHMARK_CAPTURE(MenuFrame, untouched, "en", false)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(MenuFrame, changed, "en", true)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(MenuFrame, changed_russian, "ru", true)->Unit(benchmark::kMicrosecond);

}  // namespace
