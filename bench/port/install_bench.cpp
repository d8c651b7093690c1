// Digests and the copy of a game, each beside the system's own tool.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "base/digests.h"
#include "file_contents.h"
#include "port/build_settings.h"
#include "port/install/copy_game.h"
#include "port/install/file_digest.h"
#include "temp_folder.h"

namespace qv::install {
namespace {

// Times the digests and the copy of a game against sha256sum, md5sum and cp. They share one
// temporary folder, built on first use, with the input in "source" and the output in "copy".
// Measure clears "copy" before each round with the clock stopped, then runs our function or a
// shell command.
constexpr size_t kArchiveSize = 128 << 20;

// Four archives and 300 small files in "source".
const recomp::test::TempFolder& Folder() {
  static const recomp::test::TempFolder folder;
  if (std::filesystem::exists(folder / "source")) return folder;
  recomp::test::PutContents(folder / "source/varnholt.exe", "MZ");
  for (int i = 0; i < 304; ++i) {
    recomp::test::PutContents(folder / "source/Data/" + std::to_string(i),
                              std::string(i < 4 ? kArchiveSize : 50'000, 'x'));
  }
  return folder;
}

// A command that fails ends the program, so that it can't pass for a fast one.
void Shell(const std::string& command) {
  if (std::system(
          ("cd '" + Folder().path().string() + "' && " + command + " >/dev/null").c_str()) != 0)
    std::abort();
}

template <class Work>
void Measure(benchmark::State& state, Work work) {
  for (auto _ : state) {
    state.PauseTiming();
    // With "copy" still there, cp would write to copy/source instead. The sync keeps one round's
    // unwritten data from slowing the next.
    Shell("rm -rf copy && sync -f .");
    state.ResumeTiming();
    work();
  }
}

void Tool(benchmark::State& state, const char* command) {
  Measure(state, [&] { Shell(command); });
}

void OurSha256(benchmark::State& state) {
  Measure(state, [] { benchmark::DoNotOptimize(Sha256OfFile(Folder() / "source/Data/0")); });
}

void OurMd5(benchmark::State& state) {
  const std::string bytes(kArchiveSize, 'x');
  Measure(state, [&] { benchmark::DoNotOptimize(Md5Hex(bytes.data(), bytes.size())); });
}

void OurCopy(benchmark::State& state) {
  // The digest of what Folder() writes to varnholt.exe; the two must change together.
  Build().game_digests = {Sha256Hex("MZ", 2)};
  Measure(state, [] {
    Task task;
    if (!CopyGame(Folder() / "source", Folder() / "copy", "en", task).empty()) std::abort();
  });
}

void AFewTimes(benchmark::internal::Benchmark* bench) {
  // Real time, because the tools work in child processes, whose time isn't in this process's CPU
  // time.
  bench->UseRealTime()->Unit(benchmark::kMillisecond)->Iterations(5);
}

BENCHMARK(OurSha256)->Apply(AFewTimes);
BENCHMARK_CAPTURE(Tool, sha256sum, "sha256sum source/Data/0")->Apply(AFewTimes);
BENCHMARK(OurMd5)->Apply(AFewTimes);
BENCHMARK_CAPTURE(Tool, md5sum, "md5sum source/Data/0")->Apply(AFewTimes);
BENCHMARK(OurCopy)->Apply(AFewTimes);
BENCHMARK_CAPTURE(Tool, cp, "cp -r source copy")->Apply(AFewTimes);
// Ours is on the disk when it ends.
BENCHMARK_CAPTURE(Tool, cp_and_sync, "cp -r source copy && sync -f .")->Apply(AFewTimes);

}  // namespace
}  // namespace qv::install
