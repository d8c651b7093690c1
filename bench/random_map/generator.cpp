// Whole maps, from the settings to the file's bytes. Players wait for them, so that a medium one
// should take well under a second and the largest a few seconds.
#include <benchmark/benchmark.h>

#include <stdexcept>

#include "random_map/generator.h"
#include "random_map/map_settings.h"
#include "random_map/synthetic_catalog.h"

namespace {

using namespace qv::random_map;

void MakeMap(benchmark::State& state) {
  MapSetup setup{.size = static_cast<int32_t>(state.range(0)),
                 .underground = state.range(1) != 0,
                 .water = static_cast<int32_t>(state.range(2)),
                 .treasures = 4};
  setup.players.assign(4, {.human = true});
  int64_t attempts = 0;
  for (auto _ : state) {
    ++setup.seed;
    GeneratedMap map;
    std::string error;
    if (!GenerateMap(SyntheticCatalog(), setup, map, &error, nullptr)) {
      throw std::runtime_error(error);
    }
    attempts += map.attempts;
  }
  state.counters["attempts"] =
      benchmark::Counter(static_cast<double>(attempts), benchmark::Counter::kAvgIterations);
}

// Every size without and with an underground level, on land, with a coast and as islands.
BENCHMARK(MakeMap)
    ->ArgNames({"size", "underground", "water"})
    ->ArgsProduct({{76, 152, 228, 304}, {0, 1}, {0, 1, 2}})
    ->Unit(benchmark::kMillisecond);

}  // namespace
