// Translated code beside the same C, compiled for the host with -O2. Both run in turn, and their
// best times are compared, so that the ratio holds whatever else the machine does.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <limits>
#include <string>

#include "hle/kernel32/connect.h"
#include "runtime/imports/hle.h"
#include "runtime/process/process.h"
#include "runtime/threads/thread.h"
#include "runtime/x87/state.h"

extern "C" {
#include "translated/work.h"
}

namespace recomp {
namespace {

template <class Run>
int Time(double& best, Run run) {
  const auto start = std::chrono::steady_clock::now();
  const int result = run();
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  best = std::min(best, time.count());
  return result;
}

// The x87's control words for the precision of doubles, which guest threads start with and the host
// computes at, and for that of floats, which a 3-D device sets.
constexpr uint16_t kDoubles = 0x27F, kFloats = 0x07F;

void Compare(benchmark::State& state, Work host, gaddr guest, uint16_t precision) {
  double ours = std::numeric_limits<double>::infinity(), native = ours;
  Ctx& ctx = CurrentThread()->ctx;
  x87::SetControlWord(ctx.fpu, precision);
  for (auto _ : state) {
    const int result = Time(ours, [&] { return static_cast<int>(CallGuest(ctx, guest, {})); });
    if (result != Time(native, host) && precision == kDoubles) {
      state.SkipWithError("the results differ");
    }
  }
  x87::SetControlWord(ctx.fpu, kDoubles);
  state.counters["native_ms"] = native * 1e3;
  state.counters["times_slower"] = ours / native;
}

uint64_t hle_Measure(Ctx& c) {
  const struct {
    const char* name;
    Work work;
    bool with_floats = false;  // is measured at their precision, too
  } all[] = {{"sort", Sorts},
             {"hash", Hashes},
             {"matrix_product", MultipliesMatrices, true},
             {"recursion", CallsItself},
             {"tree", WalksATree},
             {"noise", DrawsNoise, true},
             {"jpeg", WritesAJpeg, true},
             {"letters", DrawsLetters, true}};
  gaddr guest = hle::Arg(c, 0);
  for (const auto& [name, work, with_floats] : all) {
    const gaddr translated = Rd32(guest);
    benchmark::RegisterBenchmark(name, Compare, work, translated, kDoubles);
    if (with_floats) {
      const std::string at_floats = std::string(name) + "/float_precision";
      benchmark::RegisterBenchmark(at_floats.c_str(), Compare, work, translated, kFloats);
    }
    guest += 4;
  }
  benchmark::RunSpecifiedBenchmarks();
  return 0;
}
const hle::Registrar r_Measure("bench.dll", "Measure", 1, hle_Measure);

}  // namespace
}  // namespace recomp

int main(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  const recomp::GameConfig config{
      .id = "qv", .guest_dir = "C:\\Bench", .exe_name = "translated.exe"};
  const std::filesystem::path exe = GUEST;
  recomp::hle::ConnectKernel32();
  return static_cast<int>(recomp::RunProcess(config, exe, exe.parent_path(), ""));
}
