// "load" is the processor time that a second of sound takes.
// lasts.
#include <benchmark/benchmark.h>

#include "audio/eax.h"
#include "audio/mixing/voices.h"

namespace recomp::audio {
namespace {

void Mix(benchmark::State& state, int voices, uint32_t room) {
  Stage stage;
  if (voices > 0) stage.PlayCrowd(voices);
  stage.mixer.SetReverb(0, eax::ToReverb(eax::Preset(room), 3));
  Signal out(2 * kChunk);
  for (auto _ : state) stage.mixer.Mix(out.data(), kChunk);
  state.counters["load"] = {
      static_cast<double>(kChunk) / stage.mixer.rate(),
      benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert};
}
BENCHMARK_CAPTURE(Mix, Silence, 0, 0);
BENCHMARK_CAPTURE(Mix, TwoVoicesAndBothReverbs, 2, 0);
BENCHMARK_CAPTURE(Mix, ThirtyTwoVoicesAndBothReverbs, 32, 0);
// The dearest room: all taps, and modulation.
BENCHMARK_CAPTURE(Mix, ThirtyTwoVoicesInAModulatedRoom, 32, 24);

void OpenMixer(benchmark::State& state) {
  for (auto _ : state) Stage();
}
BENCHMARK(OpenMixer);

}  // namespace
}  // namespace recomp::audio
