// The random map screens run inside the game's frames, of which one lasts 16.7 ms.
#include <benchmark/benchmark.h>

#include <chrono>
#include <thread>

#include "port/map_screens/job.h"
#include "port/map_screens/test_look.h"
#include "temp_folder.h"

namespace {

using namespace qv::random_map;

// Every pixel of its letters is blended.
Font DenseFont() {
  Font font;
  font.Load(recomp::test::MakeFont(32, {224, {7, 16, 0, 0, std::vector<uint8_t>(7 * 16, 0x80)}}));
  return font;
}

// With a hero's card, the largest template, and the list of templates open.
void DrawPanel(benchmark::State& state) {
  const Font font = DenseFont();
  const Image parchment = Image::Filled(390, 480, 0xFF808080);
  Look look = PlainLook();
  look.font = &font;
  look.dialog.parchment = &parchment;
  Panel panel;
  panel.Init(look, 1);
  panel.SetTemplates(ShippedTemplates());
  panel.EditMap({.players = {6, {true, kMight, 0}}, .random_size = true, .template_name = "Ring"},
                "map");
  Click(panel, Control::kTemplate);
  for (auto _ : state) {
    if (state.range(0) >= 1) panel.SetSeed(1);
    if (state.range(0) == 2) panel.Init(look, 1);
    benchmark::DoNotOptimize(panel.Picture().image.argb.data());
  }
}
// 0 untouched, 1 after a change, 2 the very first time.
BENCHMARK(DrawPanel)->DenseRange(0, 2)->Unit(benchmark::kMicrosecond);

// From Cancel, at some moment of the largest map, until the job has ended.
void CancelJob(benchmark::State& state) {
  using namespace std::chrono;
  const recomp::test::TempFolder folder;
  MapSetup setup{.size = 304, .players = {4, {.human = true}}, .underground = true};
  double longest = 0, starting = 0;
  for (auto _ : state) {
    ++setup.seed;
    const Catalog& catalog = SyntheticCatalog();
    const auto begun = steady_clock::now();
    const auto job = qv::StartJob(catalog, setup, folder / "map", true, {});
    starting += duration<double, std::milli>(steady_clock::now() - begun).count();
    std::this_thread::sleep_for(milliseconds(20 * setup.seed));
    const auto cancelled = steady_clock::now();
    job->cancel = true;
    while (!job->done) std::this_thread::sleep_for(microseconds(100));
    const double seconds = duration<double>(steady_clock::now() - cancelled).count();
    state.SetIterationTime(seconds);
    longest = std::max(longest, seconds);
  }
  state.counters["longest_ms"] = longest * 1000;
  state.counters["start_ms"] = benchmark::Counter(starting, benchmark::Counter::kAvgIterations);
}
BENCHMARK(CancelJob)->UseManualTime()->Iterations(25)->Unit(benchmark::kMillisecond);

}  // namespace
