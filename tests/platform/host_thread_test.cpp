#include "platform/host_thread.h"

#include <gtest/gtest.h>

#include <future>
#include <stdexcept>
#include <thread>

#include "platform/virtual_memory.h"

namespace recomp::platform {
namespace {

constexpr size_t kStack = 256 << 20;

// Every level takes a host frame of at least 256 bytes, and the last one throws.
int Descend(int levels) {
  volatile char frame[256];
  frame[0] = 1;
  if (levels == 0) throw std::runtime_error("bottom");
  return Descend(levels - 1) + frame[0];
}

TEST(RunOnStack, ServesDeepRecursionAndExceptions) {
  char* const stack = static_cast<char*>(ReserveMemory(kStack, nullptr));
  ASSERT_TRUE(stack && OpenMemory(stack, kStack));
  const std::thread::id thread = std::this_thread::get_id();
  bool caught = false;
  int frames = 0;
  RunOnStack(stack, kStack, [&] {
    char here;
    EXPECT_TRUE(&here >= stack && &here < stack + kStack);
    EXPECT_EQ(std::this_thread::get_id(), thread);
    void* addresses[64];
    frames = Backtrace(addresses, 64);
    try {
      Descend(50'000);
    } catch (const std::runtime_error&) {
      caught = true;
    }
  });
  EXPECT_TRUE(caught);
  // The walk ends with the first frame of the new stack.
  EXPECT_GT(frames, 1);
  EXPECT_LT(frames, 10);
  ReleaseMemory(stack, kStack);
}

TEST(StartDetachedThread, GivesTheStackThatIsAskedFor) {
  std::promise<bool> caught;
  ASSERT_TRUE(StartDetachedThread(kStack, [&] {
    try {
      Descend(50'000);
    } catch (const std::runtime_error&) {
      caught.set_value(true);
    }
  }));
  EXPECT_TRUE(caught.get_future().get());
}

}  // namespace
}  // namespace recomp::platform
