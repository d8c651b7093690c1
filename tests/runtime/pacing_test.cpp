#include "runtime/process/pacing.h"

#include <gtest/gtest.h>

namespace recomp {
namespace {

constexpr uint64_t kStart = 1'000'000'000;
constexpr uint64_t kFrame = 20'000'000;  // at 50 frames a second

TEST(FramePacer, KeepsTheRateAndStartsAnewAfterAPause) {
  struct Frame {
    uint64_t arrives;
    double rate;
    uint64_t due;
  };
  const Frame frames[] = {
      {kStart, 50, kStart},                                     // the first never waits
      {kStart + 1, 50, kStart + kFrame},                        // early: waits
      {kStart + 2 * kFrame + 5, 50, kStart + 2 * kFrame + 5},   // late: goes on at once,
      {kStart + 2 * kFrame + 6, 50, kStart + 3 * kFrame},       // and the schedule stands
      {kStart + 5 * kFrame + 7, 50, kStart + 5 * kFrame + 7},   // a long pause
      {kStart + 5 * kFrame + 8, 50, kStart + 6 * kFrame + 7},   // is not made up
      {kStart + 6 * kFrame + 8, 100, kStart + 6 * kFrame + 8},  // another rate
      {kStart + 6 * kFrame + 9, 100, kStart + 6 * kFrame + 8 + kFrame / 2},
      {kStart + 6 * kFrame + 9, 0, kStart + 6 * kFrame + 9},  // no rate, no schedule
      {kStart + 6 * kFrame + 9, 100, kStart + 6 * kFrame + 9},
  };
  FramePacer pacer;
  for (const Frame& frame : frames) {
    EXPECT_EQ(pacer.Due(frame.arrives, frame.rate), frame.due) << frame.arrives - kStart;
  }
}

}  // namespace
}  // namespace recomp
