/*
 * Checks process-wide settings: environment variables, exit without the usual handlers, the limit
 * on open files and the return of freed memory. The tests observe real effects, through a child
 * process, an exit code, opened streams or resident memory.
 */
#include "platform/host_process.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "run_command.h"

namespace recomp::platform {
namespace {

TEST(Variables, CanBeSetWhileOtherThreadsReadThem) {
  std::atomic<int> missed = 0;
  SetVariable("QV_0", "x");
  SetVariable("QV_STAYS", "1");
  std::jthread reader([&](std::stop_token stop) {
    while (!stop.stop_requested()) missed += !std::getenv("QV_STAYS") || std::getenv("QV_NEVER");
  });
  for (int i = 0; i < 1000; ++i) SetVariable(("QV_" + std::to_string(i)).c_str(), "x");
  // An empty value removes the variable, so the child's environment keeps QV_10 alone; the digit
  // in the pattern leaves out QV_STAYS.
  for (int i = 0; i < 1000; ++i)
    SetVariable(("QV_" + std::to_string(i)).c_str(), i == 10 ? "y" : "");
  EXPECT_EQ(missed, 0);
  EXPECT_EQ(test::RunCommand("env | grep '^QV_[0-9]'").output, "QV_10=y\n");
}

TEST(EndAmidWork, LeavesOutTheExitHandlersOfLibraries) {
  const auto end = [] {
    // If exit handlers ran, this would end the process by a signal instead of with code 7.
    std::atexit(std::abort);
    std::at_quick_exit([] { std::fputs("the last pass", stderr); });
    EndAmidWork(7);
  };
  EXPECT_EXIT(end(), testing::ExitedWithCode(7), "the last pass");
}

TEST(OpenFiles, MayBeMoreThanTheUsualLimit) {
  rlimit limit;
  ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &limit), 0);
  // Lowering the soft limit first makes the 3000 open streams below depend on RaiseFileLimit.
  limit.rlim_cur = 1024;
  ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &limit), 0);
  RaiseFileLimit();
  std::vector<std::ifstream> files(3000);
  for (std::ifstream& file : files) file.open("/dev/null");
  EXPECT_TRUE(files.back().is_open());
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // they have their own heaps
size_t ResidentBytes() {
  size_t all_pages = 0, resident_pages = 0;
  std::ifstream("/proc/self/statm") >> all_pages >> resident_pages;
  return resident_pages * 4096;
}

TEST(LargeBlocks, LeaveNoHolesBehind) {
  constexpr size_t kPicture = 3 << 20;
  GiveLargeBlocksBack();
  const size_t before = ResidentBytes();
  std::vector<std::string> pictures, names;
  // By default glibc raises its threshold for separately mapped blocks once one is freed, so the
  // second round could put pictures on the heap, between names that stay.
  for (int round = 0; round < 2; ++round) {
    for (int i = 0; i < 10; ++i) {
      pictures.emplace_back(kPicture, 'x');
      names.emplace_back(10'000, 'x');
    }
    ASSERT_GT(ResidentBytes(), before + 9 * kPicture);
    pictures.clear();
  }
  // The names still held take only about 200,000 bytes, well within one picture of 3 MiB.
  EXPECT_LT(ResidentBytes(), before + kPicture);
}
#endif

}  // namespace
}  // namespace recomp::platform
