#include "platform/host_process.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <thread>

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
  for (int i = 0; i < 1000; ++i)
    SetVariable(("QV_" + std::to_string(i)).c_str(), i == 10 ? "y" : "");
  EXPECT_EQ(missed, 0);
  EXPECT_EQ(test::RunCommand("env | grep '^QV_[0-9]'").output, "QV_10=y\n");
}

}  // namespace
}  // namespace recomp::platform
