// What reaches the sound card when guest code plays: SDL's disk driver stands in for one.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <string>
#include <vector>

#include "file_contents.h"
#include "run_command.h"
#include "temp_folder.h"

namespace recomp {
namespace {

TEST(SoundCard, GetsALoopingToneAtItsPitchAndWithoutAGap) {
  const test::TempFolder folder;
  const test::Outcome run = test::RunCommand(
      "SDL_AUDIO_DISK_OUTPUT_FILE='" + folder / "card" + "' XDG_DATA_HOME='" + folder / "data" +
      "' '" GUEST_RUNNER "' --run loops_a_tone_through_direct_sound 2>&1");
  ASSERT_EQ(run.exit_code, 0) << run.output;
  EXPECT_NE(run.output.find("audio: 48000 Hz stereo on SDL driver 'disk'"), std::string::npos);

  struct Frame {
    float left, right;
  };
  const std::string bytes = test::Contents(folder / "card");
  std::vector<Frame> heard(bytes.size() / sizeof(Frame));
  ASSERT_FALSE(heard.empty());
  std::memcpy(heard.data(), bytes.data(), heard.size() * sizeof(Frame));
  while (!heard.empty() && heard.back().left == 0) heard.pop_back();
  heard.erase(heard.begin(), std::ranges::find_if(heard, [](Frame f) { return f.left != 0; }));

  // Each frame is that of one unbroken sine, which began at 0 a frame before the first.
  ASSERT_GT(heard.size(), 48000u / 3);
  for (size_t i = 0; i < heard.size(); ++i) {
    const double wanted = 0.5 * std::sin(2 * std::numbers::pi * 441 * (i + 1) / 48000);
    ASSERT_NEAR(heard[i].left, wanted, 0.0012) << i;
    ASSERT_NEAR(heard[i].right, wanted / 10, 0.00012) << i;
  }
}

}  // namespace
}  // namespace recomp
