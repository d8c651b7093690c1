// What showing costs a game that changes the screen in parts, and when the player sees the last of
// them. Unlike in the other programs, the window is seen and the "Time" column counts: it is how
// long the game's thread is busy or kept waiting.
#include <benchmark/benchmark.h>

#include <chrono>
#include <utility>

#include "gfx/gpu/rig.h"
#include "gfx/soft/soft_device.h"

namespace {

using namespace recomp;
using Clock = std::chrono::steady_clock;

constexpr auto kBetweenFrames = std::chrono::microseconds(16'667);

struct Game {
  Game(bool gpu, int w, int h, int parts) : w(w), h(h), parts(parts) {
    rig.Open(host, w, h);
    if (!gpu) {
      rig.device.reset();
      rig.device = gfx::CreateSoftDevice(rig.window);
    }
    rig.device->ResetSwapChain(w, h, false);
    for (int i = 0; i < 3; ++i) Draw(), SDL_Delay(50), AskForMessage();
  }

  // Gives the colour that the last pixel has afterwards.
  uint32_t Draw() {
    constexpr uint32_t kStep = 0x010305;
    color = (color + kStep) & 0xFFFFFF;
    frame.back() = color;
    for (int i = 0; i < parts; ++i) {
      const gfx::Rect part{0, i * h / parts, w, (i + 1) * h / parts};
      rig.device->BlitFront(frame.data(), 4 * w, gfx::Format::X8R8G8B8, part, part);
      rig.device->PresentFront();
    }
    return color;
  }
  void AskForMessage() {
    SDL_PumpEvents();
    rig.device->ShowPending();
  }

  const int w, h, parts;
  test::ChosenHost host;
  test::Rig rig{.display = test::Display(w, h)};
  test::Pixels frame = test::Noise(size_t(w) * h, 1);
  uint32_t color = 0;
};

double Seconds(Clock::duration time) {
  return std::chrono::duration<double>(time).count();
}

// Sixty frames a second, if the device lets the game draw as many.
void Frames(benchmark::State& state, bool gpu) {
  Game game(gpu, int(state.range(0)), int(state.range(1)), int(state.range(2)));
  const auto shown = [&] {
    return gpu ? game.host.drawables.load() : game.rig.device->ShownFrames();
  };
  const uint64_t before = shown();
  for (auto _ : state) {
    const Clock::time_point start = Clock::now();
    game.Draw();
    game.AskForMessage();
    state.SetIterationTime(Seconds(Clock::now() - start));
    while (Clock::now() < start + kBetweenFrames) SDL_Delay(1), game.AskForMessage();
  }
  state.counters["shown"] =
      benchmark::Counter(double(shown() - before), benchmark::Counter::kAvgIterations);
}

// From the beginning of a frame to the appearance of its last part on the screen.
void UntilSeen(benchmark::State& state, bool gpu) {
  Game game(gpu, int(state.range(0)), int(state.range(1)), int(state.range(2)));
  for (auto _ : state) {
    const Clock::time_point start = Clock::now();
    const uint32_t color = game.Draw();
    while (game.rig.display.Rgb(game.w - 1, game.h - 1) != color) {
      game.AskForMessage();
      SDL_DelayNS(100'000);
    }
    state.SetIterationTime(Seconds(Clock::now() - start));
    SDL_Delay(20);
  }
}

void Sizes(benchmark::internal::Benchmark* benchmark) {
  benchmark->ArgNames({"w", "h", "parts"})->UseManualTime()->Unit(benchmark::kMillisecond);
  // The smallest stands for a fast GPU.
  for (const int parts : {20, 1}) {
    for (const auto& [w, h] : {std::pair(160, 120), {1024, 768}, {1920, 1080}, {2560, 1440}}) {
      benchmark->Args({w, h, parts});
    }
  }
}
BENCHMARK_CAPTURE(Frames, gpu, true)->Apply(Sizes)->Iterations(20);
BENCHMARK_CAPTURE(Frames, soft, false)->Apply(Sizes)->Iterations(20);
BENCHMARK_CAPTURE(UntilSeen, gpu, true)->Apply(Sizes)->Iterations(10);
BENCHMARK_CAPTURE(UntilSeen, soft, false)->Apply(Sizes)->Iterations(20);

}  // namespace
