// An evening of play, of which the tests take a few seconds. For more, see docs/sample-title.md.
#include <gtest/gtest.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <iterator>
#include <string>

#include "file_contents.h"
#include "play/random_player.h"

namespace recomp::test {
namespace {

using Clock = std::chrono::steady_clock;

// Text that does not begin with a number makes stoi throw, which fails the test.
int Setting(const char* variable, int usual) {
  const char* const text = std::getenv(variable);
  return text ? std::stoi(text) : usual;
}

double SecondsSince(Clock::time_point start) {
  return std::chrono::duration<double>(Clock::now() - start).count();
}

void PrintUse(double seconds, int pid) {
  const std::string process = "/proc/" + std::to_string(pid);
  const std::string status = Contents(process + "/status");
  const auto field = [&](const std::string& name) {
    // atoi skips the blanks after the name and stops before the unit: "VmRSS: 20480 kB" gives
    // 20480, which is printed as 20 MB.
    const size_t at = status.find(name);
    return at == status.npos ? 0 : std::atoi(&status[at + name.size()]);
  };
  std::error_code gone;
  // With an error code the constructor does not throw for a process that has ended, and the count
  // is then 0.
  const std::filesystem::directory_iterator descriptors(process + "/fd", gone);
  std::printf("%5.0f s: process %d has %d MB resident, %d threads, %td descriptors\n", seconds, pid,
              field("VmRSS:") / 1024, field("Threads:"), std::distance(descriptors, {}));
  std::fflush(stdout);
}

TEST(RandomPlay, LeavesTheProgramAliveAndAnswering) {
  constexpr int kMeasurements = 30;
  const int length = Setting("KESTRUNE_PLAY_SECONDS", 3), seed = Setting("KESTRUNE_PLAY_SEED", 1);
  RandomPlayer player(seed);
  player.Tour();

  const Clock::time_point start = Clock::now();
  for (int measured = 0; SecondsSince(start) < length && !HasFailure();) {
    // Measurement n is due after n * length / 30 seconds: every 0.1 s in a play of 3 s, every 120
    // s in one of an hour. A long round only delays it, as at most one is taken between two
    // rounds.
    if (SecondsSince(start) * kMeasurements >= 1.0 * measured * length) {
      PrintUse(SecondsSince(start), player.pid());
      ++measured;
    }
    player.Round();
  }
  // Taken before Quit, while the process still has its entries in /proc.
  PrintUse(SecondsSince(start), player.pid());
  player.Quit();
  for (const auto& [what, count] : player.tally()) std::printf("%7d %s\n", count, what.c_str());
}

}  // namespace
}  // namespace recomp::test
