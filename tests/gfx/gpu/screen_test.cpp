// What the X server shows: the filters, and what is drawn over the frame.
#include <cmath>
#include <numeric>
#include <set>
#include <thread>

#include "gpu_fixture.h"

namespace recomp::test {
namespace {

// Multiplying by 0x010101 copies the rounded byte into all three colours: 0.5 gives 127.5, which
// rounds to 128, so the colours are 0x808080.
uint32_t Grey(double level) {
  return kBlack | uint32_t(std::lround(255 * std::clamp(level, 0.0, 1.0))) * 0x010101;
}

// The two passes of "fsr" on a grey picture, in double precision.
struct GreyPicture {
  int w, h;
  Pixels pixels;

  // Coordinates outside the picture read its nearest edge pixel, so the filters below need no
  // special case at the borders. One colour byte is enough, since the three are equal.
  double operator()(int x, int y) const {
    return (pixels[std::clamp(y, 0, h - 1) * w + std::clamp(x, 0, w - 1)] & 255) / 255.0;
  }

  // The position is in source pixels with whole numbers at pixel centres. The four pixels around
  // it yield a direction and an edge strength, which then turn and stretch a kernel of twelve
  // taps.
  double Upscaled(double px, double py) const {
    const int x0 = int(std::floor(px)), y0 = int(std::floor(py));
    double dir[2] = {}, len = 0, lowest = 1, highest = 0;
    for (const int y : {y0, y0 + 1}) {
      for (const int x : {x0, x0 + 1}) {
        // These are bilinear shares: they add up to 1 over the four pixels, and a pixel nearer to
        // the position counts for more.
        const double share = (1 - std::abs(px - x)) * (1 - std::abs(py - y)), c = (*this)(x, y);
        for (const int axis : {0, 1}) {
          // On axis 0 these are the left and right neighbours, on axis 1 the ones above and below.
          const double a = (*this)(x - !axis, y - axis), b = (*this)(x + !axis, y + axis);
          dir[axis] += 2 * (b - a) * share;
          // An even slope such as 0, 0.5, 1 gives 1 / 0.5 = 2, cut to 1, while a thin line with
          // equal neighbours on both sides gives 0. The 1e-9 keeps a flat area from dividing by
          // zero.
          len += share *
                 std::pow(std::min(1.0, std::abs(b - a) /
                                            std::max({std::abs(b - c), std::abs(c - a), 1e-9})),
                          2);
        }
        lowest = std::min(lowest, c), highest = std::max(highest, c);
      }
    }
    // Where there is next to no slope its direction would be noise, so the kernel stays upright.
    const double angle =
        std::hypot(dir[0], dir[1]) < std::sqrt(1 / 32768.0) ? 0 : std::atan2(dir[1], dir[0]);
    const double cos = std::cos(angle), sin = std::sin(angle);
    // Each axis adds at most 1, so len is at most 2 here, and 2 * 2 / 4 brings it into the range 0
    // to 1.
    len = len * len / 4;
    // The stretch is 1 along an axis and about 1.414 on a diagonal. The lobe falls from 0.5 on
    // flat ground to 0.21 on a full edge.
    const double stretch = 1 / std::max(std::abs(cos), std::abs(sin)), lobe = 0.5 - 0.29 * len;
    double sum = 0, weights = 0;
    // The taps number a 4 by 4 block row by row, without its corners 0, 3, 12 and 15. Tap 1 is at
    // (x0, y0 - 1) and tap 14 at (x0 + 1, y0 + 2).
    for (const int tap : {1, 2, 4, 5, 6, 7, 8, 9, 10, 11, 13, 14}) {
      const int x = x0 - 1 + tap % 4, y = y0 - 1 + tap / 4;
      // Here u runs along the slope and v along the edge. A strong edge halves v, so the kernel
      // reaches further along the edge than across it.
      const double u = ((x - px) * cos + (y - py) * sin) * (1 + (stretch - 1) * len);
      const double v = ((y - py) * cos - (x - px) * sin) * (1 - len / 2);
      // At 1 / lobe the second factor of the weight is zero. Without the cap the weight would rise
      // again for taps further out.
      const double d2 = std::min(u * u + v * v, 1 / lobe);
      // The weights are not normalised, a tap right at the position getting 25 - 9 = 16; the
      // division by their sum makes up for it.
      const double weight = (25 * std::pow(0.4 * d2 - 1, 2) - 9) * std::pow(lobe * d2 - 1, 2);
      sum += weight * (*this)(x, y), weights += weight;
    }
    // Negative weights can overshoot beside an edge, so the result is kept within the range of the
    // four nearest pixels.
    return std::clamp(sum / weights, lowest, highest);
  }

  // Subtracts a share of the four neighbours from the pixel and divides by what remains of the
  // weights, so flat areas keep their level. Each stop halves the share.
  double Sharpened(int x, int y, double stops) const {
    const auto& at = *this;
    const auto around = {at(x - 1, y), at(x + 1, y), at(x, y - 1), at(x, y + 1)};
    const double e = at(x, y), low = std::min(std::min(around), e),
                 high = std::max(std::max(around), e);
    // The first two terms are the largest share that keeps the result within 0 and 1, and 0.1875
    // caps it. They divide by the brightest neighbour and by 1 - low, so the picture must have
    // neither black surroundings nor pure white ones.
    const double room =
        std::min({low / (4 * std::max(around)), (1 - high) / (4 - 4 * low), 0.1875});
    const double lobe = -room / std::exp2(stops);
    return (lobe * std::accumulate(around.begin(), around.end(), 0.0) + e) / (4 * lobe + 1);
  }
};

class GpuScreen : public GpuTest {
 protected:
  // The frames of 28x21 and 40x30 are both 4:3. In 140x75 they become 100x75, which leaves 20
  // pixels for the bar on either side.
  static constexpr Rect kFit{20, 0, 120, 75};

  // Mild colours: ImageMagick clips between its two passes.
  static Pixels Mild(size_t count, uint32_t seed) {
    Pixels pixels = Noise(count, seed);
    // Each colour becomes 96 plus 0 to 63, so it lies between 96 and 159 with no carry into the
    // next one, and alpha is 255.
    for (uint32_t& pixel : pixels) pixel = (pixel & 0x3F3F3F) + 0xFF606060;
    return pixels;
  }
  // These settings belong to no device and would outlive this one, so each is put back for the
  // next test.
  void TearDown() override {
    SetView({});
    SetPresentOverlays({});
    SetPresentCursorPos(0, 0, false), SetPresentBadgePos(0, 0, false),
        SetPresentNoticePos(0, 0, false);
    SetPresentFilterHook(nullptr);
    GpuTest::TearDown();
  }
};

TEST_F(GpuScreen, FiltersScaleAsImageMagickDoesBetweenBlackBars) {
  Start(28, 21, 140, 75);
  // The convolution weights of the last case add up to 1.6 - 4 * 0.15 = 1, so it sharpens without
  // changing the overall brightness.
  const std::pair<const char*, std::string> cases[] = {
      {"nearest", "-filter Point -resize 100x75"},
      {"bilinear", "-filter Triangle -resize 100x75"},
      {"sharp", "-scale 100x75"},
      {"bicubic", "-filter Catrom -resize 100x75"},
      {"lanczos", "-filter Lanczos -resize 100x75"},
      {"bicubic-sharp",
       "-filter Catrom -resize 100x75 -morphology Convolve '3x3:0,-.15,0,-.15,1.6,-.15,0,-.15,0'"}};
  const Pixels frame = Mild(28 * 21, 1);
  for (const auto& [filter, arguments] : cases) {
    SCOPED_TRACE(filter);
    Pixels expected =
        Convert(Bytes(frame), "-size 28x21 -depth 8 bgra:input -alpha off " + arguments);
    // The second name differs from a known filter only in its capital letter. It must leave the
    // filter set just before in place, or each round would show the wrong picture.
    device().SetPresentFilter(filter);
    device().SetPresentFilter("Lanczos");  // no such filter
    ShowFrame(frame);
    EXPECT_TRUE(Shows(kFit, expected, std::string_view(filter) == "bicubic-sharp" ? 3 : 2, 13));
    EXPECT_TRUE(Shows({0, 0, 20, 75}, kBlack) && Shows({120, 0, 140, 75}, kBlack));
  }
  EXPECT_EQ(LastPresentation().rect, kFit);
  EXPECT_EQ(LastPresentation().out_w, 140);
}

TEST_F(GpuScreen, FsrFollowsItsFormulas) {
  Start(40, 30, 140, 75);
  GreyPicture frame{40, 30}, upscaled{100, 75};
  for (int i = 0; i < 40 * 30; ++i) {
    // Soft rings around a point off the centre have edges in every direction. The levels stay
    // between 0.1 and 0.9, clear of the divisions by zero in Sharpened.
    frame.pixels.push_back(
        Grey(0.5 + 0.4 * std::tanh(3 * std::sin(std::hypot(i % 40 - 17.3, i / 40 - 13.1)))));
  }
  for (int i = 0; i < 100 * 75; ++i) {
    // Maps the centre of a screen pixel to the frame at 40 / 100 = 0.4: column 0 gives 0.5 * 0.4 -
    // 0.5 = -0.3, left of the first centre. Grey rounds to 8 bits between the two passes.
    upscaled.pixels.push_back(
        Grey(frame.Upscaled((i % 100 + 0.5) * 0.4 - 0.5, (i / 100 + 0.5) * 0.4 - 0.5)));
  }
  device().SetPresentFilter("fsr");
  // A sharpness of 3 has to look like 2 stops, the limit, while 0.5 is taken as it is. The higher
  // number sharpens less.
  for (const auto& [asked, stops] : {std::pair{3.0f, 2.0}, {0.5f, 0.5}}) {
    Pixels expected;
    for (int i = 0; i < 100 * 75; ++i)
      expected.push_back(Grey(upscaled.Sharpened(i % 100, i / 100, stops)));
    device().SetPresentSharpness(asked);
    ShowFrame(frame.pixels);
    EXPECT_TRUE(Shows(kFit, expected, 2));
  }
}

TEST_F(GpuScreen, DebandingSmoothsStepsAndKeepsEdges) {
  // The upper 48 rows hold eight steps of blue, 0 to 56 and 12 pixels wide each; the rows below
  // are red. The step between neighbouring blues is small enough to smooth, while the one to red
  // is an edge that has to stay exact.
  Start(96, 64);
  Pixels frame;
  for (int i = 0; i < 96 * 64; ++i)
    frame.push_back(i / 96 < 48 ? kBlack + 8 * (i % 96 / 12) : kRed);
  device().SetPresentDeband(true);
  ShowFrame(frame);
  ASSERT_TRUE(Shows({0, 48, 96, 64}, kRed));
  const Pixels shown = Screen(frame_);
  EXPECT_TRUE(Alike(shown, frame, 96, 6));
  EXPECT_GT(std::set(shown.begin(), shown.end()).size(), 30u) << "the frame has nine colours";
}

TEST_F(GpuScreen, AnOverlayShowsOnlyWhereTheFrameIsUnchanged) {
  Start(20, 20, 40, 40);
  device().SetPresentFilter("nearest");
  constexpr uint32_t kGround = 0xFF404040;
  const Pixels fine = Noise(20 * 20, 2);
  // The first overlay puts 20x20 pixels on 10x10 of the frame at (5, 5), along with the frame
  // pixels it was made for, whose alpha is zero here and must not matter. The third hangs over the
  // top and right edges, so only 2 by 3 frame pixels of it are seen.
  SetPresentOverlays({{5, 5, 10, 10, 20, 20, fine, Pixels(100, kGround & 0xFFFFFF)},
                      {0, 0, 2, 2, 4, 4, {kRed}, Pixels(4, kGround)},  // too few pixels
                      {18, -1, 4, 4, 1, 1, {kGreen}, Pixels(16, kGround)}});
  Pixels frame(20 * 20, kGround);
  // A difference of 1 still counts as unchanged, a difference of 2 does not.
  frame[6 * 20 + 7] += 1;
  frame[8 * 20 + 7] += 2;
  // Changes the pixels above, left and right of (11, 11). That pixel itself keeps its colour, but
  // it must show the frame, too.
  for (const int around : {-20, -1, 1}) frame[11 * 20 + 11 + around] = kBlue;
  ShowFrame(frame);

  Pixels expected;
  for (int i = 0; i < 20 * 20; ++i) {
    // Two overlay pixels share one frame pixel in each direction: i = 0 is frame pixel 105, at (5,
    // 5), and i = 399 is 294, at (14, 14).
    const int at = (5 + i / 40) * 20 + 5 + i % 20 / 2;
    const bool covered = Apart(frame[at], kGround) < 2 && at != 11 * 20 + 11;
    expected.push_back(covered ? fine[i] : frame[at]);
  }
  EXPECT_TRUE(Shows({10, 10, 30, 30}, expected, 1));
  EXPECT_TRUE(Shows({0, 0, 4, 4}, kGround) && Shows({36, 0, 40, 6}, kGreen));

  // The view begins at frame pixel (10, 10) with 8 screen pixels to each, so the blue pixel (11,
  // 10) lands at 8 to 16. From row 16 on the first overlay would cover most of the ground, but no
  // overlay is drawn while zoomed.
  SetView({0.5f, 0.5f, 0.25f, 0.25f});
  device().PresentFront();
  EXPECT_TRUE(Shows({8, 0, 16, 8}, kBlue) && Shows({0, 16, 40, 40}, kGround));
}

TEST_F(GpuScreen, PicturesAreCutOutAndStackedBadgeNoticeCursor) {
  Start(20, 20, 40, 40);
  // Alpha decides between nothing and all: 0x7F leaves the pixel out, 0x80 draws it opaque.
  const uint32_t cursor[] = {0x7FFFFFFF, 0x80FF0000};
  const Pixels badge(16 * 8, 0x9000FF00), notice(2 * 2, kBlue);
  SetPresentCursor(cursor, 2, 1), SetPresentCursorPos(3, 3, true);
  // At density 2 the badge of 16x8 takes 8x4 frame pixels. At (2, 2) and two screen pixels each,
  // that is 4 to 20 across and 4 to 12 down.
  SetPresentBadgeDense(badge.data(), 16, 8, 2), SetPresentBadgePos(2, 2, true);
  SetPresentNotice(notice.data(), 2, 2), SetPresentNoticePos(3, 3, true);
  device().PresentFront();
  Pixels expected(40 * 40, kBlack);
  const auto paint = [&](const Rect& r, uint32_t color) {
    for (int y = r.top; y < r.bottom; ++y)
      std::fill_n(&expected[40 * y + r.left], r.width(), color);
  };
  // Painted in stacking order, with the cursor on top. Only its second pixel is red; the first one
  // lets the notice show through.
  paint({4, 4, 20, 12}, kGreen), paint({6, 6, 10, 10}, kBlue), paint({8, 6, 10, 8}, kRed);
  EXPECT_TRUE(Shows({0, 0, 40, 40}, expected));

  // Zoomed, the badge crosses the left edge.
  SetView({0.125f, 0, 0.5f, 0.5f});
  SetPresentCursorPos(3, 3, false);
  device().PresentFront();
  // The view begins at column 2.5 with 4 screen pixels to a frame pixel. The badge would run from
  // (2 - 2.5) * 4 = -2 to 30 and is cut at 0; the notice begins at 2.
  paint({0, 0, 40, 40}, kBlack), paint({0, 8, 30, 24}, kGreen), paint({2, 12, 10, 20}, kBlue);
  EXPECT_TRUE(Shows({0, 0, 40, 40}, expected));
}

TEST_F(GpuScreen, WhatIsZoomedOutOfViewDoesNotShowOnTheBars) {
  Start(20, 20, 120, 40);  // the frame is at 40 to 80
  const Pixels badge(4 * 4, kGreen);
  SetPresentBadge(badge.data(), 4, 4), SetPresentBadgePos(8, 0, true);
  // At 4 screen pixels to a frame pixel the badge begins at 40 + 8 * 4 = 72 and would end at 88,
  // but the frame ends at 80.
  SetView({0, 0, 0.5f, 0.5f});
  device().PresentFront();
  EXPECT_TRUE(Shows({72, 0, 80, 16}, kGreen) && Shows({80, 0, 120, 40}, kBlack));
}

// Across all edges, and at scales at which its pixels end within those of the screen.
TEST_F(GpuScreen, AtTheEdgeAPictureLooksAsItDoesElsewhere) {
  Start(64, 64, 90, 90);
  constexpr Rect kScreen{0, 0, 90, 90};
  const Pixels black(90 * 90, kBlack);
  Pixels picture = Noise(24 * 24, 3);
  // About one pixel in seven becomes a hole and the rest are opaque, so a shift by one pixel would
  // show anywhere in the picture.
  for (uint32_t& pixel : picture) pixel = pixel % 7 ? pixel | kBlack : 0;
  SetPresentCursor(picture.data(), 24, 24);
  SetPresentBadgeDense(picture.data(), 24, 24, 1.5f);
  SetPresentNoticeDense(picture.data(), 24, 24, 0.75f);
  for (const auto place : {SetPresentCursorPos, SetPresentBadgePos, SetPresentNoticePos}) {
    for (const float zoom : {1.f, 0.5f}) {
      SetView({0.25f, 0.25f, zoom, zoom});
      const auto show = [&](int x, int y) {
        place(x, y, true);
        device().PresentFront();
      };
      // From here the picture fits the screen whole at both zooms. The largest case is the notice
      // at half zoom: 24 / 0.75 = 32 frame pixels of 90 / 32 each, exactly 90.
      show(16, 16);
      ASSERT_TRUE(WaitUntil([&] { return Screen(kScreen) != black; }));
      RunCommand("xdotool getmouselocation");  // answered once the server has drawn all of it
      const Pixels whole = Screen(kScreen);
      const int step = int(32 * zoom);  // 45 pixels of the screen
      // Nine places, from one step up and left to one step down and right, with the unmoved one in
      // the middle.
      for (int i = 0; i < 9; ++i) {
        const int right = i % 3 - 1, down = i / 3 - 1;
        Pixels expected = black;
        // The bounds keep to screen pixels whose source is on the screen as well. The others stay
        // black, as nothing of the picture can come from there.
        for (int y = std::max(45 * down, 0); y < std::min(90 + 45 * down, 90); ++y) {
          for (int x = std::max(45 * right, 0); x < std::min(90 + 45 * right, 90); ++x)
            expected[90 * y + x] = whole[90 * (y - 45 * down) + x - 45 * right];
        }
        show(16 + step * right, 16 + step * down);
        ASSERT_TRUE(Shows(kScreen, expected)) << right << ", " << down << " at " << zoom;
      }
      // The screen has to be black again, or the next round would take this picture for its own
      // when it waits for something to appear.
      place(0, 0, false);
      device().PresentFront();
      ASSERT_TRUE(Shows(kScreen, kBlack));
    }
  }
}

TEST_F(GpuScreen, RequestsAndTheKeyChangeTheFilter) {
  // Static, so that the lambda can reach it without a capture. It would keep its text if the test
  // ran again, hence the clear.
  static std::string heard;
  heard.clear();
  SetPresentFilterHook([](const char* name) { heard += std::string(name) + " "; });
  rig_.display.StartWindowManager();
  Start(32, 32);
  // The first name is unknown because of its capital letter, so the hook must hear only of the
  // second.
  for (const char* name : {"Bicubic", "bicubic-sharp"})
    RequestPresentFilter(name), device().PresentFront();
  RequestNextPresentFilter();
  device().PresentFront();

  // SDL updates the focus and the key state while it pumps events, so each try has to pump first.
  // The key may be sent only once the window has the focus.
  ASSERT_TRUE(WaitUntil([] { return SDL_PumpEvents(), SDL_GetKeyboardFocus(); }));
  RunCommand("xdotool keydown F10");
  ASSERT_TRUE(
      WaitUntil([] { return SDL_PumpEvents(), SDL_GetKeyboardState(nullptr)[SDL_SCANCODE_F10]; }));
  // A request and the held key together move the filter on by one, and the presents after that by
  // none. After "fsr" the list starts again at "nearest".
  RequestNextPresentFilter();
  for (int i = 0; i < 3; ++i) device().PresentFront();
  EXPECT_EQ(heard, "bicubic-sharp fsr nearest ");

  RequestNextPresentFilter();
  std::jthread([&] { device().PresentFront(); }).join();
  EXPECT_EQ(heard, "bicubic-sharp fsr nearest bilinear ") << "a game may draw on another thread";
}

}  // namespace
}  // namespace recomp::test
