// Runs drawing.c, translated like a game, and compares the screen with what it should show.
#include <SDL3/SDL.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>

#include "display.h"
#include "hle/ddraw/present.h"
#include "hle/ddraw/state.h"
#include "hle/kernel32/connect.h"
#include "platform/host_process.h"
#include "runtime/imports/hle.h"
#include "runtime/process/process.h"

namespace recomp {
namespace {

constexpr int kWidth = 320, kHeight = 240;

// Set by the test before the guest starts, since calling it while empty would throw.
std::function<void(int)> g_look;

const hle::Registrar r_Look("watcher.dll", "Look", 1, [](Ctx& c) -> uint64_t {
  g_look(static_cast<int>(hle::Arg32(c, 0)));
  return 0;
});

struct Rgb {
  double r, g, b;
};

Rgb Picture2d(int x, int y) {
  const auto in_disc = [](int u, int v) { return std::hypot(u - 16, v - 16) < std::sqrt(200); };
  // Halving with integers gives each sprite pixel a 2 by 2 block: x 232 and 233 both map to column
  // 16.
  if (in_disc(x - 40, y - 40) || in_disc(x / 2 - 100, y / 2 - 50)) return {0, 255, 0};
  return {x / 10 * 255 / 31.0, 0, y / 8 * 255 / 31.0};
}

// By following the ray through the pixel to the side that it meets.
Rgb Cube(int x, int y, double angle) {
  // Undoes the guest's projection, giving the ray's sideways and upward travel per unit of depth.
  const double dx = (2.0 * x / kWidth - 1) / 1.5, dy = (1 - 2.0 * y / kHeight) / 2;
  for (int side = 0; side < 4; ++side, angle += std::numbers::pi / 2) {
    const double nx = -std::sin(angle), nz = -std::cos(angle);
    const double slope = nx * dx + nz;
    // The side's plane lies 1 from the cube's centre at depth 5. Unturned, nz and slope are both
    // -1 at mid-screen, so the depth is 4.
    const double depth = (1 + 5 * nz) / slope;
    const double u = -nz * depth * dx + nx * (depth - 5), v = depth * dy;
    // A slope of zero or more means the side faces away or is edge-on. The cube is convex, so the
    // first side that passes is the one seen.
    if (slope >= 0 || depth <= 0 || std::abs(u) >= 1 || std::abs(v) >= 1) continue;
    const bool red = (static_cast<int>(1.5 * (u + 1)) ^ static_cast<int>(1.5 * (1 - v))) & 1;
    // At depth 4, clear is 0.75: a white texel facing the light gives about 191 in red and green,
    // and the fog lifts blue to 255.
    const double clear = (10 - depth) / 8, lit = 255 * std::max(-nz, 0.0) * clear;
    return {lit, red ? 0 : lit, (red ? 0 : lit) + 255 * (1 - clear)};
  }
  return {32, 32, 32};
}

int WrongPixels(const test::Screenshot& shot, int frame, bool draws_3d) {
  int wrong = 0;
  for (int i = 0; i < kWidth * kHeight; ++i) {
    const int x = i % kWidth, y = i / kWidth;
    const Rgb want = frame == 0 ? Picture2d(x, y)
                     : draws_3d ? Cube(x, y, (frame - 1) * std::numbers::pi / 9)
                                : Rgb{32, 32, 32};
    const uint32_t got = shot.Rgb(x, y);
    // The worst channel decides, and a difference of up to 2 is allowed for rounding. The expected
    // values are doubles, so the subtraction cannot wrap round.
    wrong += std::max({std::abs((got >> 16) - want.r), std::abs((got >> 8 & 255) - want.g),
                       std::abs((got & 255) - want.b)}) > 2;
  }
  return wrong;
}

class DrawingGuest : public testing::TestWithParam<const char*> {};
INSTANTIATE_TEST_SUITE_P(Devices, DrawingGuest, testing::Values("soft", "gpu"),
                         [](const auto& test) { return std::string(test.param); });

TEST_P(DrawingGuest, ShowsSpritesAndATurningLitFoggedTexturedCube) {
  const test::Display display(kWidth, kHeight);
  const test::TempFolder data;
  ::setenv("XDG_DATA_HOME", data.path().c_str(), 1);
  ::setenv("QV_GFX", GetParam(), 1);
  ::setenv("LP_NUM_THREADS", "0", 1);
  int looks = 0;
  // Captures locals by reference, so it is valid only while this test body runs.
  g_look = [&](int frame) {
    SDL_HideCursor();  // a capture would have it
    // An edge through the middle of pixels may give them to either side.
    const int on_edges = frame == 0 ? 0 : 300;
    int wrong = 0;
    // Tried again until it matches or time runs out, as the screen may lag behind the guest. The
    // guest waits inside Look meanwhile, so it cannot draw the next frame.
    const auto right = [&] {
      hle::ShowPending();
      wrong = WrongPixels(display.Capture(), frame, std::string(GetParam()) == "gpu");
      return wrong <= on_edges;
    };
    EXPECT_TRUE(test::WaitUntil(right, std::chrono::seconds(20)))
        << wrong << " pixels in frame " << frame;
    if (const char* folder = std::getenv("KEEP_PICTURES")) {
      display.Save(std::string(folder) + "/" + GetParam() + std::to_string(frame) + ".png");
    }
    ++looks;
  };

  const GameConfig config{.id = "qv",
                          .guest_dir = "C:\\Tests",
                          .exe_name = "drawing.exe",
                          .fullscreen = GameConfig::Fullscreen::Window};
  platform::KeepGlobalsAtExit();
  hle::ConnectKernel32();
  // Any other exit code from a failed check is the line number in drawing.c.
  EXPECT_EQ(RunProcess(config, DRAWING, data.path(), ""), 0u);
  // One 2-D picture and four cube frames.
  EXPECT_EQ(looks, 5);
  ddraw::DestroyGfx();
  SDL_Quit();
}

}  // namespace
}  // namespace recomp
