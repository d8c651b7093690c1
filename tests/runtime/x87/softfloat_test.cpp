/*
 * Divides 1 by 3 on two threads at once, one rounding down and the other up, and compares the last
 * digit of the two significands.
 */
#include <gtest/gtest.h>

#include <barrier>
#include <cstdint>
#include <functional>
#include <thread>

extern "C" {
#include <softfloat.h>
}

namespace {

// Guest threads compute at the same time, each with its own control word.
TEST(SoftFloat, ThreadsKeepTheirOwnRoundingMode) {
  std::barrier both_set{2};
  auto third = [&](uint_fast8_t rounding, uint64_t& sig) {
    softfloat_roundingMode = rounding;
    // Both modes are written before either division starts, so a shared variable would give two
    // equal results.
    both_set.arrive_and_wait();
    sig = extF80_div(i32_to_extF80(1), i32_to_extF80(3)).signif;
  };
  uint64_t down = 0;
  uint64_t up = 0;
  std::thread other(third, softfloat_round_max, std::ref(up));
  third(softfloat_round_min, down);
  other.join();
  softfloat_roundingMode = softfloat_round_near_even;
  EXPECT_EQ(down, 0xAAAAAAAAAAAAAAAA);
  EXPECT_EQ(up, 0xAAAAAAAAAAAAAAAB);
}

}  // namespace
