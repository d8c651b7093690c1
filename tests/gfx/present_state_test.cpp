/*
 * Checks where a frame and its view land on the output, and how pictures and filter requests are
 * kept for the devices. No window is needed. The setters change state shared by the whole process,
 * so the placement tests put the insets and the view back.
 */
#include "gfx/present_state.h"

#include <gtest/gtest.h>

#include <cmath>

namespace recomp::gfx {
namespace {

TEST(Placement, CentresTheFrameAtItsAspectRatio) {
  EXPECT_EQ(FitRect(800, 600, 1920, 1080), (Rect{240, 0, 1680, 1080}));
  EXPECT_EQ(FitRect(800, 600, 1024, 768), (Rect{0, 0, 1024, 768}));
  EXPECT_EQ(FitRect(800, 600, 1000, 1000), (Rect{0, 125, 1000, 875}));
  // 1002 * 600 / 800 = 751.5 becomes 752, and (1000 - 752) / 2 = 124 rows are left above.
  EXPECT_EQ(FitRect(800, 600, 1002, 1000), (Rect{0, 124, 1002, 876})) << "751.5 rounds up";
  EXPECT_EQ(FitRect(0, 600, 640, 480), (Rect{0, 0, 640, 480}));

  SetOutputInsets(0.1f, 0.9f);
  // The left inset takes 0.1 * 1000 = 100 pixels. The right one is limited: 250 pixels stay free
  // there, not the 900 asked for.
  EXPECT_EQ(FitRect(650, 650, 1000, 650), (Rect{100, 0, 750, 650}));
  SetOutputInsets(0, 0);
}

TEST(Placement, KeepsTheViewInsideTheFrame) {
  const std::pair<View, View> cases[] = {
      {{0, 0, 0.01f, 2}, {0, 0, 0.05f, 1}},
      {{0.9f, -1, 0.5f, 0.5f}, {0.5f, 0, 0.5f, 0.5f}},
      {{NAN, 0, 1, NAN}, {0, 0, 1, 0.05f}},
  };
  // A side is held between 0.05 and 1, then the corner moves until the view ends inside: 0.9 with
  // a width of 0.5 becomes 0.5. NaN becomes the lowest value allowed.
  for (const auto& [wanted, kept] : cases) {
    SetView(wanted);
    EXPECT_EQ(GetView(), kept);
  }
  SetView({0.25f, 0.25f, 0.5f, 0.5f});
  // The frame grows to 800 / 0.5 = 1600 pixels across, and a quarter of that, 400, lies left of
  // the view.
  EXPECT_EQ(ZoomedRect({0, 0, 800, 600}), (RectF{-400, -300, 1200, 900}));
  SetView({});
}

TEST(Pictures, AreUploadedAgainOnlyForNewPixels) {
  const auto& badge = present_state::Pictures()[present_state::kBadge];
  // Earlier tests may have raised the count, so only its growth is checked.
  const uint64_t before = badge.gen;
  const uint32_t pixels[] = {1, 2};
  // A density that is not positive counts as 1. Moving the badge afterwards must not raise the
  // count.
  SetPresentBadgeDense(pixels, 2, 1, -2);
  SetPresentBadgePos(3, 4, true);
  EXPECT_EQ(badge.gen, before + 1);
  EXPECT_EQ(badge.density, 1);

  SetPresentBadge(nullptr, -5, -5);
  EXPECT_EQ(badge.gen, before + 2);
  EXPECT_TRUE(badge.image.empty());
}

TEST(FilterRequests, TheLastOneIsTakenOnce) {
  RequestPresentFilter("first");
  RequestPresentFilter("second");
  EXPECT_EQ(TakePresentFilterRequest(), "second");
  EXPECT_EQ(TakePresentFilterRequest(), "");
}

}  // namespace
}  // namespace recomp::gfx
