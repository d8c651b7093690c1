/*
 * Checks the drawing of dialogs pixel by pixel, and where a point of the game's frame lands in the
 * window. Several source pictures hold in each pixel its own position, so a value found on the
 * canvas tells where it was copied from. The canvases start with known contents, which shows what
 * a call left alone. The last test goes through state that the whole program shares, the noted
 * presentation and the view, and resets the view when done.
 */
#include "port/ui/dialog_art.h"

#include <gtest/gtest.h>

#include "port/ui/view.h"

namespace qv::random_map {
namespace {

using Pixels = std::vector<uint32_t>;

constexpr uint32_t kOpaque = 0xFF000000;

// Each pixel tells its place.
constexpr uint32_t Place(int32_t x, int32_t y) {
  return static_cast<uint32_t>(y << 12 | x);
}
Image Places(int32_t w, int32_t h) {
  Image image = Image::Filled(w, h, 0);
  for (int32_t i = 0; i < w * h; ++i) image.argb[i] = Place(i % w, i / w);
  return image;
}

TEST(DialogArt, ParchmentIsTintedAndMirrored) {
  Image canvas = Places(9, 9);
  DrawParchment(canvas, 2, 1, nullptr);
  EXPECT_EQ(canvas, Image::Filled(2, 1, 0xFFE6D3A8));

  constexpr uint32_t kDark = 0xFF867F6E, kLight = 0xFFF8F2E0;
  // Repeats run back to front: source pixels 0 and 1 fill five places as 0 1 1 0 0. Black turns
  // into kDark and white into kLight, opaque even though the black one has no alpha.
  const Pixels tiled = {kDark, kLight, kLight, kDark, kDark};
  const Image row = {2, 1, {0, 0xFFFFFFFF}}, column = {1, 2, row.argb};
  DrawParchment(canvas, 5, 1, &row);
  EXPECT_EQ(canvas.argb, tiled);
  DrawParchment(canvas, 1, 5, &column);
  EXPECT_EQ(canvas.argb, tiled);
}

TEST(DialogArt, TheFrameComesFromTheDialogsEdges) {
  const Image dialog = Places(800, 600);
  Image canvas = Image::Filled(1200, 640, 0);
  DrawDialogFrame(canvas, &dialog, 18);
  // Places near the right and bottom are counted from there: x 1190 is 10 short of 1200 and shows
  // 790, 10 short of 800.
  const struct {
    int32_t x, y, from_x, from_y;
  } kCases[] = {{100, 5, 112, 5}, {1190, 5, 790, 5}, {5, 300, 5, 382},
                {5, 630, 5, 590}, {398, 17, 30, 17}, {1182, 398, 782, 100}};
  for (const auto& c : kCases) EXPECT_EQ(canvas.At(c.x, c.y), kOpaque | Place(c.from_x, c.from_y));
  EXPECT_EQ(std::ranges::count(canvas.argb, 0u), (1200 - 36) * (640 - 36));

  Image small = Image::Filled(20, 20, 0);
  // Borders of 18 overlap on 20 pixels. Column 17 still counts from the left, while row 18 is 2
  // short of the bottom and shows 598 of 600.
  DrawDialogFrame(small, &dialog, 18);
  EXPECT_EQ(small.At(17, 18), kOpaque | Place(17, 598));
}

TEST(DialogArt, WithoutTheDialogTheFrameIsPlain) {
  const Image other = Places(640, 480);
  Image canvas = Image::Filled(15, 13, 0);
  DrawDialogFrame(canvas, &other, 18);
  const Pixels inwards = {0xFF3A2208, 0xFFA07020, 0xFFD8A840, 0xFFD8A840,
                          0xFFA07020, 0xFF3A2208, 0};
  for (int32_t i = 0; i < 15 * 13; ++i) {
    const int32_t x = i % 15, y = i / 15;
    // The distance to the nearest edge picks the colour. It reaches 6 only in the three middle
    // pixels, which stay 0.
    ASSERT_EQ(canvas.At(x, y), inwards[std::min({x, y, 14 - x, 12 - y})]) << x << " " << y;
  }
}

TEST(DialogArt, AButtonKeepsItsCaps) {
  // With art 7 wide and 5 high, two columns at either end are kept and 2 3 4 repeats between them.
  // At width 3 the caps collide: the left one stays whole and the right one keeps just column 6.
  const struct {
    int32_t art_w, art_h;
    Pixels columns;
  } kCases[] = {{7, 5, {0, 1, 2, 3, 4, 2, 3, 5, 6}}, {4, 60, {0, 1, 2, 1, 3}}, {7, 5, {0, 1, 6}}};
  for (const auto& c : kCases) {
    Image canvas = Image::Filled(static_cast<int32_t>(c.columns.size()), 1, 99);
    DrawButtonArt(canvas, 0, canvas.w, Places(c.art_w, c.art_h), 0);
    EXPECT_EQ(canvas.argb, c.columns);
  }
}

TEST(DialogArt, AButtonBelowOrAboveTheTopIsCutOutAndClipped) {
  const Image art = {1, 4, {0xFF000001, 0x7F000002, 0x80000003, 0xFF000004}};
  Image canvas = Image::Filled(1, 2, 0);
  // Starting at -1, the art's rows 1 and 2 meet the canvas. Alpha 0x7F is left out, and 0x80 is
  // drawn fully opaque.
  DrawButtonArt(canvas, -1, 3, art, -1);
  EXPECT_EQ(canvas.argb, (Pixels{0, 0xFF000003}));
}

TEST(DialogArt, ScalingLetsNothingTransparentColourItsNeighbours) {
  const Image two = {2, 1, {0xFFFF0000, 0x0000FF00}};
  EXPECT_EQ(ScaleImage(two, 1).argb, (Pixels{0xFFFF0000, 0}));
  const Image doubled = ScaleImage(two, 2);
  // Alpha falls by quarters, 255, 191, 64, 0, while the colour stays pure red: the hidden green
  // has no weight.
  EXPECT_EQ(Pixels(doubled.argb.begin() + 4, doubled.argb.end()),
            (Pixels{0xFFFF0000, 0xBFFF0000, 0x40FF0000, 0}));
  EXPECT_EQ(ScaleImage({2, 2, {0xFF000000, 0xFF0000FF, 0xFF00FF00, 0xFF00FFFF}}, 0.5f).argb,
            Pixels{0xFF008080});
  EXPECT_EQ(ScaleImage(Places(10, 10), 0.01f).argb.size(), 1u);
  EXPECT_TRUE(ScaleImage({}, 2).empty());
}

TEST(FrameToView, GoesThroughTheFitAndTheZoom) {
  const auto place = [] {
    std::pair<float, float> view;
    FrameToView(400, 300, 2000, 1200, &view.first, &view.second);
    return view;
  };
  recomp::gfx::NotePresentation({});
  EXPECT_EQ(place(), std::pair(-1.f, -1.f));
  // The frame is doubled to 1600 by 1200, which leaves 200 pixels free at each side of the 2000.
  recomp::gfx::NotePresentation({800, 600, 1, 1, {}});
  EXPECT_EQ(place(), std::pair(1000.f, 600.f));
  // The view shows the upper right quarter, so the frame's centre moves to the picture's lower
  // left corner, x 200 and y 1200.
  recomp::gfx::SetView({0.5f, 0, 0.5f, 0.5f});
  EXPECT_EQ(place(), std::pair(200.f, 1200.f));
  recomp::gfx::SetView({});
}

}  // namespace
}  // namespace qv::random_map
