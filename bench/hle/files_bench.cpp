// What the guest's file functions cost beside the host's own.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <chrono>
#include <string>
#include <thread>

#include "hle/guest_files.h"

namespace recomp {
namespace {

// Sets the guest's file functions beside the host's: reading 100 MB by either way, opening a file
// in a small and in a crowded folder, and saving half a megabyte again and again. Each benchmark
// has a GuestFiles of its own, whose game folder holds the files. Both readers fill a buffer in
// guest memory with pieces of the same size, so their figures can be compared directly.
constexpr int64_t kLargeFile = 100'000'000;
// At 65,536 bytes a piece, the large file takes 1,525 full reads, one of 57,600 bytes, and a last
// one that finds the end.
constexpr uint32_t kPiece = 1 << 16;

std::string MakeLargeFile(const GuestFiles& guest) {
  const std::string path = guest.game_dir() / "large";
  PutContents(path, std::string(kLargeFile, 'x'));
  return path;
}

void ReadLargeFileOnTheHost(benchmark::State& state) {
  GuestFiles guest;
  const std::string path = MakeLargeFile(guest);
  const uint32_t buffer = guest.Alloc(kPiece);
  for (auto _ : state) {
    const int file = ::open(path.c_str(), O_RDONLY);
    while (::read(file, GPtr(buffer), kPiece) > 0) continue;
    ::close(file);
  }
  state.SetBytesProcessed(state.iterations() * kLargeFile);
}
BENCHMARK(ReadLargeFileOnTheHost)->Unit(benchmark::kMillisecond);

void ReadLargeFileInTheGuest(benchmark::State& state) {
  GuestFiles guest;
  MakeLargeFile(guest);
  const uint32_t buffer = guest.Alloc(kPiece);
  const uint32_t done = guest.Alloc(4);
  for (auto _ : state) {
    const uint32_t file = guest.Open("large", kRead, kOpenExisting);
    // At the end of a file ReadFile still succeeds but reports zero bytes, so the count in `done`
    // ends the loop, not the result.
    do {
      guest.Kernel("ReadFile", file, buffer, kPiece, done, 0);
    } while (Rd32(done) > 0);
    guest.Close(file);
  }
  state.SetBytesProcessed(state.iterations() * kLargeFile);
}
BENCHMARK(ReadLargeFileInTheGuest)->Unit(benchmark::kMillisecond);

// In the letter case that the guest happens to use.
void OpenInFolderOf(benchmark::State& state) {
  GuestFiles guest;
  for (int64_t i = 0; i < state.range(0); ++i) {
    PutContents(guest.game_dir() / "Data" / ("File " + std::to_string(i)), "");
  }
  // Folders that have just changed are looked at anew.
  std::this_thread::sleep_for(std::chrono::seconds(2));
  // The file was created as "Data/File 7", so the name matches only if case is ignored. It exists
  // for both arguments, as the smaller one already makes files 0 to 9.
  for (auto _ : state) guest.Close(guest.Open("DATA\\FILE 7", kRead, kOpenExisting));
}
BENCHMARK(OpenInFolderOf)->Arg(10)->Arg(10'000)->Unit(benchmark::kMicrosecond);

void SaveAnew(benchmark::State& state) {
  GuestFiles guest;
  const std::string game(500'000, 'x');
  for (auto _ : state) guest.Save("game.sav", game);
}
BENCHMARK(SaveAnew)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace recomp
