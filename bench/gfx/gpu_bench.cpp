// What a frame costs the game's thread on the GPU device. Compare the "CPU" column: with Mesa's
// software driver the rest is the drawing itself. The window counts as hidden, since that driver
// also copies each shown frame to the X server on the calling thread.
#include <benchmark/benchmark.h>

#include <cstring>

#include "count_allocations.h"
#include "gfx/d3d_states.h"
#include "gfx/gpu/matrix.h"
#include "gfx/gpu/rig.h"
#include "gfx/vertex_format.h"

namespace {

using namespace recomp;
using gfx::Format;

constexpr int kW = 800, kH = 600;
const test::Pixels kNoise = test::Noise(kW * kH, 1);

// A picture with some order in it, as a game's has.
std::vector<uint16_t> Frame16() {
  std::vector<uint16_t> frame(kW * kH);
  for (size_t i = 0; i < frame.size(); ++i) frame[i] = uint16_t(i / 64 * 37 + kNoise[i] % 32);
  return frame;
}

template <class Frame>
void Measure(benchmark::State& state, Frame frame) {
  test::ChosenHost host;
  host.hidden = true;
  test::Rig rig;
  rig.Open(host, kW, kH);
  gfx::Device& device = *rig.device;
  device.ResetSwapChain(kW, kH, false);
  device.SetViewport({0, 0, kW, kH, 0, 1});
  for (int i = 0; i < 2; ++i) device.CreateTexture(32, 32, 1, Format::R5G6B5, false);
  for (int i = 0; i < 8; ++i) frame(device);

  host.submissions = 0;
  test::t_allocations = 0;
  for (auto _ : state) frame(device);
  const auto per_frame = [](int64_t n) {
    return benchmark::Counter(double(n), benchmark::Counter::kAvgIterations);
  };
  state.counters["allocations"] = per_frame(test::t_allocations);
  state.counters["submissions"] = per_frame(host.submissions);
}

// The yardstick for a full frame, which may cost twice this.
void ConvertAndCopy(benchmark::State& state) {
  const std::vector<uint16_t> frame = Frame16();
  test::Pixels converted(frame.size()), copy(frame.size());
  for (auto _ : state) {
    gfx::DecodeRow(reinterpret_cast<const uint8_t*>(frame.data()), Format::R5G6B5, converted.data(),
                   frame.size());
    std::memcpy(copy.data(), converted.data(), 4 * frame.size());
    benchmark::DoNotOptimize(copy.data());
  }
}
BENCHMARK(ConvertAndCopy)->Unit(benchmark::kMicrosecond);

void ChangedRows(benchmark::State& state) {
  const std::vector<uint16_t> frame = Frame16();
  const gfx::Rect rows{0, 0, kW, int(state.range(0))};
  Measure(state, [&](gfx::Device& device) {
    device.BlitFront(frame.data(), 2 * kW, Format::R5G6B5, rows, rows);
    device.PresentFront();
  });
}
BENCHMARK(ChangedRows)->Arg(kH)->Arg(10)->Iterations(1000)->Unit(benchmark::kMicrosecond);

void SmallBlits(benchmark::State& state) {
  Measure(state, [&](gfx::Device& device) {
    for (int i = 0; i < 5000; ++i) {
      const int x = kNoise[i] % kW, y = kNoise[i] / kW % kH;
      device.Blit(&kNoise[i], 64, Format::R5G6B5, {0, 0, 16, 16}, {x, y, x + 16, y + 16}, true, 0);
    }
    device.Present();
  });
}
BENCHMARK(SmallBlits)->Iterations(10)->Unit(benchmark::kMicrosecond);

// Each with a matrix and a texture of its own.
void SmallDraws(benchmark::State& state) {
  constexpr float kQuad[][3] = {{0, 0, 0}, {0, 1, 0}, {1, 1, 0}, {1, 0, 0}};
  gfx::gpu::Mat world = gfx::gpu::kIdentity;
  world[0][0] = world[1][1] = 0.02f;
  Measure(state, [&](gfx::Device& device) {
    for (int i = 0; i < 2000; ++i) {
      world[3] = {float(i % 50) / 25 - 1, float(i / 50) / 20 - 1, 0, 1};
      device.SetTransform(gfx::d3d::kWorld, world[0].data());
      device.SetTexture(0, 1 + i % 2);
      device.Draw(gfx::kTriangleFan, gfx::kFvfXyz, kQuad, 4, sizeof kQuad[0], nullptr, 0);
    }
    device.Present();
  });
}
BENCHMARK(SmallDraws)->Iterations(10)->Unit(benchmark::kMicrosecond);

// From a new device to its first 2-D frame. Here the "Time" column counts. Opening SDL, the window
// and the driver is told apart.
void FirstFrame(benchmark::State& state) {
  const std::vector<uint16_t> frame = Frame16();
  test::ChosenHost host;
  test::Rig rig;
  const uint64_t start = SDL_GetTicks();
  rig.Open(host, 1024, 768);
  state.counters["opening_ms"] = double(SDL_GetTicks() - start);
  for (auto _ : state) {
    rig.device->ResetSwapChain(kW, kH, false);
    rig.device->SetPresentFilter("fsr");
    rig.device->BlitFront(frame.data(), 2 * kW, Format::R5G6B5, {0, 0, kW, kH}, {0, 0, kW, kH});
    rig.device->PresentFront();
    uint32_t pixel;
    rig.device->ReadBackFront({0, 0, 1, 1}, &pixel, 4, Format::X8R8G8B8);
  }
}
BENCHMARK(FirstFrame)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
