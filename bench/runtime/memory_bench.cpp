// What a guest heap costs as it fills, and what a lock of a surface moves.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <random>
#include <vector>

#include "platform/faults.h"
#include "runtime/arena.h"
#include "runtime/memory/lazy_mem.h"

namespace recomp {
namespace {

// Replaces one block of a heap that has so many of them.
void ReplaceBlock(benchmark::State& state) {
  test::Arena arena;
  GuestHeap heap(arena.allocator, 0, 0);
  std::mt19937 random(1);
  const auto any_size = [&] { return 16 + random() % 500; };
  std::vector<gaddr> blocks(state.range(0));
  for (gaddr& block : blocks) block = heap.Alloc(any_size(), false);
  // By now the free blocks are as scattered as in a long game.
  for (size_t i = 0; i < 2 * blocks.size(); ++i) {
    gaddr& block = blocks[random() % blocks.size()];
    heap.Free(block);
    block = heap.Alloc(any_size(), false);
  }

  for (auto _ : state) {
    gaddr& block = blocks[random() % blocks.size()];
    heap.Free(block);
    block = heap.Alloc(any_size(), false);
  }
}
BENCHMARK(ReplaceBlock)->RangeMultiplier(10)->Range(1000, 1000000);

// Locks a whole surface and writes to some rows in its middle.
void LockAndWriteRows(benchmark::State& state) {
  using lazy::LazyImage;
  constexpr int32_t kWidth = 1024, kHeight = 768;
  const auto written_rows = static_cast<int32_t>(state.range(0));
  const auto bytes_per_pixel = static_cast<uint32_t>(state.range(1));
  const uint32_t pitch = kWidth * bytes_per_pixel;

  test::Arena arena;
  platform::InstallFaultHandlers(
      [](const platform::FaultContext& fault) {
        return lazy::HandleFault(fault.address - reinterpret_cast<uint64_t>(g_guest_base));
      },
      [](const char*) { std::abort(); });
  const gaddr va = arena.allocator.Reserve(0, pitch * kHeight, false);
  arena.allocator.Commit(va, pitch * kHeight, Prot::RW);

  std::vector<uint8_t> picture(pitch * kHeight);
  double read_rows = 0, uploaded_rows = 0;
  LazyImage image(arena.memory, va, pitch, kWidth, kHeight, bytes_per_pixel,
                  [&](const LazyImage::Rect& r, uint8_t* to, uint32_t) {
                    read_rows += r.bottom - r.top;
                    std::memcpy(to, &picture[r.top * pitch], (r.bottom - r.top) * pitch);
                  });
  uint8_t pixel = 0;
  for (auto _ : state) {
    image.Begin({0, 0, kWidth, kHeight}, false);
    ++pixel;
    for (int32_t y = 0; y < written_rows; ++y) {
      std::memset(GPtr(va + (kHeight / 3 + y) * pitch), pixel, pitch);
    }
    image.End([&](const LazyImage::Rect& r) {
      uploaded_rows += r.bottom - r.top;
      std::memcpy(&picture[r.top * pitch], GPtr(va + r.top * pitch), (r.bottom - r.top) * pitch);
    });
  }
  state.counters["read_rows"] = {read_rows, benchmark::Counter::kAvgIterations};
  state.counters["uploaded_rows"] = {uploaded_rows, benchmark::Counter::kAvgIterations};
}
BENCHMARK(LockAndWriteRows)->ArgNames({"rows", "bytes"})->ArgsProduct({{10, 512}, {2, 4}});

}  // namespace
}  // namespace recomp
