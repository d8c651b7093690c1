// A frame's way from the game to the device, on the one that QV_GFX names. The times are the
// drawing thread's own; a driver's threads are not in them.
#include <benchmark/benchmark.h>
#include <time.h>

#include <atomic>
#include <cstdlib>
#include <cstring>

#include "count_allocations.h"
#include "gfx/gpu/gpu_device.h"
#include "gfx/vertex_format.h"
#include "hle/ddraw/stage.h"

namespace recomp::ddraw {
namespace {

constexpr int kWidth = 800, kHeight = 600;

// Counts submissions, and hides the window: what showing costs is the driver's.
struct CountingHost : gfx::GpuHost {
  bool CanBeSeen(SDL_Window*) override { return false; }
  SDL_GPUCommandBuffer* AcquireCommands(SDL_GPUDevice* device) override {
    ++submissions;
    return GpuHost::AcquireCommands(device);
  }
  std::atomic<uint64_t> submissions = 0;
};
CountingHost g_host;

Stage& TheStage() {
  static Stage stage;
  if (stage.dd) return stage;
  const std::string device = std::getenv("QV_GFX") ? std::getenv("QV_GFX") : "gpu";
  stage.Open(device.c_str(), kWidth, kHeight);
  if (device == "gpu") {
    St().gfx = gfx::CreateGpuDevice(SdlWindowFor(St().hwnd), g_host);
    St().gfx->ResetSwapChain(kWidth, kHeight, false);
  }
  stage.CreateScreen();
  stage.CreateDevice();
  return stage;
}

gaddr Thunk(const char* method) {
  return hle::ThunkFor("ddraw.dll", method);
}

double ThreadSeconds() {
  timespec now;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return now.tv_sec + now.tv_nsec / 1e9;
}

// Times `frame` but not `prepare`, and counts what it submits and allocates once it is warm.
template <class Prepare, class Frame>
void Measure(benchmark::State& state, Prepare prepare, Frame frame) {
  for (int i = 0; i < 8; ++i) prepare(), frame();
  uint64_t submissions = 0, allocations = 0;
  for (auto _ : state) {
    prepare();
    submissions -= g_host.submissions, allocations -= test::t_allocations;
    const double start = ThreadSeconds();
    frame();
    state.SetIterationTime(ThreadSeconds() - start);
    submissions += g_host.submissions, allocations += test::t_allocations;
  }
  state.counters["submissions"] =
      benchmark::Counter(submissions, benchmark::Counter::kAvgIterations);
  state.counters["allocations"] =
      benchmark::Counter(allocations, benchmark::Counter::kAvgIterations);
}

// What the unlock of a whole frame is measured against.
void ConvertAndCopy(benchmark::State& state) {
  std::vector<uint16_t> frame(kWidth * kHeight);
  std::vector<uint32_t> converted(frame.size()), copy(frame.size());
  const uint32_t* table = gfx::Decode16Table(gfx::Format::R5G6B5);
  uint16_t value = 0;
  Measure(
      state,
      [&] {
        for (uint16_t& pixel : frame) pixel = value += 3;
      },
      [&] {
        for (size_t i = 0; i < frame.size(); ++i) converted[i] = table[frame[i]];
        std::memcpy(copy.data(), converted.data(), 4 * copy.size());
        benchmark::DoNotOptimize(copy.data());
        benchmark::ClobberMemory();
      });
}
BENCHMARK(ConvertAndCopy)->UseManualTime()->Iterations(300);

// With so many rows locked, and so many of them changed. All that are locked have to be compared.
void Unlock(benchmark::State& state) {
  Stage& stage = TheStage();
  const gaddr unlock = Thunk("IDirectDrawSurface7::Unlock");
  const gfx::Rect locked{0, 0, kWidth, static_cast<int>(state.range(0))};
  uint16_t value = 0;
  const auto draw = [&] {
    const uint32_t pixels = stage.Lock(stage.primary, locked).lpSurface;
    for (int i = 0; i < kWidth * state.range(1); ++i) Wr16(pixels + 2 * i, value += 3);
  };
  Measure(state, draw, [&] { stage.guest.Call(unlock, stage.primary, 0); });
}
BENCHMARK(Unlock)
    ->ArgNames({"locked", "changed"})
    ->Args({kHeight, kHeight})
    ->Args({kHeight, 10})
    ->Args({10, 10})
    ->Args({kHeight, 0})
    ->UseManualTime()
    ->Iterations(300);

// A lock of the whole frame and its first access, which fetches the picture.
void LockAndTouch(benchmark::State& state) {
  Stage& stage = TheStage();
  const gaddr lock = Thunk("IDirectDrawSurface7::Lock");
  Measure(
      state, [&] { stage.Unlock(stage.primary); },
      [&] {
        stage.guest.Call(lock, stage.primary, 0, stage.out, 0, 0);
        benchmark::DoNotOptimize(Rd16(Self(stage.primary).mem));
      });
  stage.Unlock(stage.primary);
}
BENCHMARK(LockAndTouch)->UseManualTime()->Iterations(100);

// 5,000 keyed sprites of 16 x 16 and one frame.
void Blits(benchmark::State& state, uint32_t Stage::*onto) {
  Stage& stage = TheStage();
  const uint32_t sprite = stage.Create(Stage::Describe(0, 16, 16));
  const uint32_t target = onto ? stage.*onto : stage.Create(Stage::Describe(0, kWidth, kHeight));
  stage.Fill(sprite, gfx::Rect{2, 2, 14, 14}, 0xF800);
  stage.On(sprite, "SetColorKey", kDDCKEY_SRCBLT, stage.guest.Words({0, 0}));
  const gaddr blit = Thunk("IDirectDrawSurface7::BltFast"),
              flip = Thunk("IDirectDrawSurface7::Flip");
  Measure(
      state, [] {},
      [&] {
        for (int i = 0; i < 5000; ++i)
          stage.guest.Call(blit, target, i * 7 % 780, i % 580, sprite, 0, 1);
        if (!onto) stage.guest.Call(blit, stage.back, 0, 0, target, 0, 0);
        stage.guest.Call(flip, stage.primary, 0, 0);
      });
}
BENCHMARK_CAPTURE(Blits, offscreen, nullptr)->UseManualTime()->Iterations(20);
BENCHMARK_CAPTURE(Blits, back_buffer, &Stage::back)->UseManualTime()->Iterations(20);

// 2,000 triangles, each with a matrix of its own, and one frame.
void Draws(benchmark::State& state) {
  Stage& stage = TheStage();
  const uint32_t triangle =
      stage.guest.Put(std::array<float, 9>{0, 0, 0, 0, 0.02f, 0, 0.02f, 0, 0});
  const gaddr transform = Thunk("IDirect3DDevice7::SetTransform");
  const gaddr draw = Thunk("IDirect3DDevice7::DrawPrimitive"),
              flip = Thunk("IDirectDrawSurface7::Flip");
  Measure(
      state, [] {},
      [&] {
        for (int i = 0; i < 2000; ++i) {
          Wr(stage.out,
             guest::D3DMATRIX{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, i / 1000.0f - 1, 0, 0, 1});
          stage.guest.Call(transform, stage.device, 1, stage.out);
          stage.guest.Call(draw, stage.device, gfx::kTriangleList, gfx::kFvfXyz, triangle, 3, 0);
        }
        stage.guest.Call(flip, stage.primary, 0, 0);
      });
}
BENCHMARK(Draws)->UseManualTime()->Iterations(20);

}  // namespace
}  // namespace recomp::ddraw
