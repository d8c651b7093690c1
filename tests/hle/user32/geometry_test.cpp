/*
 * Checks the window and mode arithmetic against numbers worked out by hand. The cases share no
 * state, so they may run in any order. Most feed plain sizes and rectangles to one function; the
 * last chains fitting, zooming and mapping, so an error in an early step shows in the points at
 * the end.
 */
#include "hle/user32/geometry.h"

#include <gtest/gtest.h>

#include <climits>

#include "hle/user32/constants.h"

namespace recomp::hle::user32 {
namespace {

TEST(WindowGeometry, TheFrameThatIsAddedIsTakenOffAgain) {
  // Borders take 3 pixels, or 4 with kWsThickFrame, and a caption adds 19 above: -4 - 19 = -23.
  const std::pair<uint32_t, Rect> frames[] = {{kWsCaption | kWsThickFrame, {-4, -23, 636, 457}},
                                              {kWsCaption, {-3, -22, 635, 456}},
                                              {0x800000, {-3, -3, 635, 456}},
                                              {kWsThickFrame, {-4, -4, 636, 457}},
                                              {0x80000000, {0, 0, 632, 453}}};
  for (const auto& [style, outer] : frames) {
    EXPECT_EQ(WithFrame({0, 0, 632, 453}, style), outer);
    const Placement window{style, outer.left, outer.top, outer.width(), outer.height()};
    EXPECT_EQ(ClientSize(window), (Size{632, 453}));
    EXPECT_EQ(ClientOrigin(window), Point{});
    EXPECT_TRUE(CoversScreen(window, {632, 453}));
    EXPECT_FALSE(CoversScreen(window, {632, 454}));
  }
  // A child keeps its whole size, caption or not.
  EXPECT_EQ(ClientSize({kWsChild | kWsCaption, 0, 0, 50, 40}), (Size{50, 40}));
  EXPECT_EQ(ClientSize({kWsCaption, 0, 0, INT_MIN, 20}), Size{});
}

TEST(WindowGeometry, PointsAreRoundedAndBounded) {
  EXPECT_EQ(ToPoints({632, 453}, 2), (Size{316, 227}));
  // Results stay within 1 to 16384, even for a scale of 0.
  EXPECT_EQ(ToPoints({-5, INT_MAX}, 0), (Size{1, 16384}));
}

TEST(WindowGeometry, OffersTheModesThatFitTheDesktop) {
  const std::vector<Size> wide{{640, 480},  {800, 600},   {1024, 768}, {1152, 864}, {1280, 720},
                               {1280, 960}, {1280, 1024}, {1366, 768}, {1600, 900}, {1920, 1080}};
  EXPECT_EQ(ModeSizesFor({1920, 1080}), wide);
  // 1024 by 768 is still offered on this smaller desktop.
  EXPECT_EQ(ModeSizesFor({800, 600}), std::vector(wide.begin(), wide.begin() + 3));
}

TEST(WindowGeometry, ChoosesTheSmallestHostModeOfTheDesktopsShape) {
  const Size modes[] = {{1920, 1080}, {1152, 864}, {1280, 720}, {1066, 600}, {800, 600}};
  // 1066 by 600 is smaller but not quite 16:9.
  EXPECT_EQ(BestHostMode(modes, {800, 600}, {1920, 1080}), 2u);
  EXPECT_EQ(BestHostMode(modes, {1100, 400}, {1600, 1200}), 1u);
  EXPECT_EQ(BestHostMode(modes, {1600, 1200}, {1920, 1080}), std::nullopt);
}

TEST(WindowGeometry, ShrinksOnlyWhatIsTooLarge) {
  EXPECT_EQ(ShrunkToFit({1024, 768}, {1366, 768}), (Size{870, 652}));
  EXPECT_EQ(ShrunkToFit({640, 480}, {1366, 768}), std::nullopt);
  // 320 by 240 is the floor, though the desktop is smaller.
  EXPECT_EQ(ShrunkToFit({640, 480}, {300, 200}), (Size{320, 240}));
}

TEST(WindowGeometry, PointsLeadToFramePixelsAndBack) {
  // The picture fits at x 200 to 1800. Zoomed twice, it is 3200 by 2400 from (-600, -1200), so
  // (200, 0) leads to (800 / 4, 1200 / 4).
  const gfx::RectF shown = ZoomedRect(gfx::FitRectIn(800, 600, 2000, 1200), {0.25, 0.5, 0.5, 0.5});
  const gfx::FrameMap map = gfx::MapOfFrame(800, 600, shown);
  EXPECT_EQ(map.ToFrame({200, 0}), (gfx::PointF{200, 300}));
  EXPECT_EQ(map.FromFrame({600, 600}), (gfx::PointF{1800, 1200}));
  EXPECT_EQ(gfx::Rescaled({10, 30}, 100, 60, 200, 180), (gfx::PointF{20, 90}));
}

}  // namespace
}  // namespace recomp::hle::user32
