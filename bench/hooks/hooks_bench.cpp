// The per-frame pass on an unchanged screen, which has to stay under 1% of a 60 Hz frame (167 us)
// and must not allocate; and what the paint pass and a new pair of side pictures cost.
#include <benchmark/benchmark.h>

#include <filesystem>

#include "count_allocations.h"
#include "hooks/fake_game.h"
#include "hooks/screen.h"
#include "hooks/wings/pictures.h"
#include "port/game_art/game_art.h"
#include "port/game_art/loader.h"
#include "port/language/language_in_use.h"
#include "wait_until.h"

namespace recomp::gen {
namespace {

// Without it our own screens would not show.
void LoadArt(FakeGame& game) {
  const std::filesystem::path folder = game.guest.game_dir();
  std::filesystem::copy(SAMPLE "/Data", folder / "Data");
  std::filesystem::copy(SAMPLE "/varnholt.exe", folder);
  qv::SetLanguageChoice("en", "en");
  qv::StartLoading();
  // Waits for everything to be read, so that loading does not run into the measurement, and gives
  // up the whole program if that fails.
  if (!test::WaitUntil([] { return qv::GameDataState() == qv::LoadState::kAllRead; })) std::abort();
}

// Fills the dialog's folder and its list with a hundred made-up maps, laid out in guest memory as
// the hook will read them.
void ListRandomMaps(FakeGame& game, uint32_t dialog) {
  constexpr uint32_t kMaps = 100;
  const auto set_text = [&](uint32_t string, const std::string& text) {
    // A string is a pointer to its text and a separate length, and both have to be set.
    Wr32(string + kStringText, game.guest.Text(text));
    Wr32(string + kStringLength, static_cast<uint32_t>(text.size()));
  };
  set_text(dialog + kDialogFolder, "C:\\Varnholt\\maps\\RandomMaps");
  const uint32_t list = game.guest.Alloc(4 * kMaps);
  for (uint32_t i = 0; i < kMaps; ++i) {
    const uint32_t entry = game.guest.Words({kMapItemVtable, 0, 0, 0, 0});
    set_text(entry + kItemName, "rm_24-05-01_12-00-00_" + std::to_string(i) + ".qvc");
    Wr32(list + 4 * i, entry);
  }
  Wr32(dialog + kDialogListStart, list);
  // The end points just past the last entry: 100 pointers of 4 bytes put it 400 bytes after the
  // start.
  Wr32(dialog + kDialogListEnd, list + 4 * kMaps);
}

// An adventure screen of 60 windows, and maybe another one over it or, the menu, in its place.
void Measure(benchmark::State& state, uint32_t hook, const char* class_name, uint32_t vtable) {
  FakeGame game;
  LoadArt(game);
  game.Surface(kPrimarySurface, 1820, 1024, 0x8410);
  game.Surface(kBackSurface, 1820, 1024, 0x8410);
  const uint32_t part = game.Vtable(".?AVt_some_part_of_the_panel@@");
  const uint32_t frame = game.Window(game.top, Layout(), kAdventureFrameVtable);
  game.Window(frame, {328, 17, 1150, 1009}, kAdventureMapVtable);
  game.Window(frame, {270, 0, 1150, 16}, part);
  // With the map and the strip above it, these 58 make the 60 windows. The last one spans rows 912
  // to 928.
  for (int i = 0; i < 58; ++i) game.Window(frame, {1200, 16 * i, 1500, 16 * i + 16}, part);
  // A class name takes precedence over the vtable passed in, which is then made up for that class.
  // With neither, no second screen is opened.
  if (class_name) vtable = game.Vtable(class_name);
  const uint32_t screen = vtable ? game.Window(game.top, Layout(), vtable) : 0;
  if (class_name) ListRandomMaps(game, screen);
  // The main menu replaces the adventure screen, whereas a town or a dialog lies over it.
  if (vtable == kMainMenuVtable) game.Close(frame);
  game.Window(game.top, {500, 500, 532, 532}, kCursorWindowVtable);
  // Ten rounds of warming up let first-time work and its allocations happen before counting
  // starts. From then on only the hook is called, on a screen that stays as it is.
  for (int i = 0; i < 10; ++i) game.Pass(), game.Call(hook);

  const int64_t before = test::t_allocations;
  for (auto _ : state) game.Call(hook);
  const auto allocations = static_cast<double>(test::t_allocations - before);
  // A total, not an average over iterations, so even one allocation in a long run shows up.
  state.counters["allocations"] = allocations;
}
BENCHMARK_CAPTURE(Measure, PassOnAdventure, 0x008D0C70, nullptr, 0);
BENCHMARK_CAPTURE(Measure, PassOnTown, 0x008D0C70, nullptr, kTownWindowVtable);
BENCHMARK_CAPTURE(Measure, PassOnMainMenu, 0x008D0C70, nullptr, kMainMenuVtable);
// The dialog is given by class name rather than vtable, which also makes Measure fill its list of
// maps.
BENCHMARK_CAPTURE(Measure, PassOnNewGameDialog, 0x008D0C70, kNewMapDialogClass, 0);
BENCHMARK_CAPTURE(Measure, PaintOnAdventure, 0x00720530, nullptr, 0);

void ScaleWing(benchmark::State& state) {
  const Image picture = Image::Filled(540, 1440, 0xFF808080);
  // Scales a single picture, to half its width and about 0.71 of its height (1024 / 1440). A pair
  // takes two such calls.
  for (auto _ : state) benchmark::DoNotOptimize(Scale(picture, 270, 1024));
}
BENCHMARK(ScaleWing)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace recomp::gen
