// What only the software device does. The tests of DirectDraw run on it, too.
#include "gfx/soft/soft_device.h"

#include <gtest/gtest.h>

#include <array>

#include "display.h"
#include "gfx/soft/screen.h"

namespace recomp::gfx {
namespace {

// Times are in nanoseconds, and the lower of the two rates counts. At 30 a second the slots from
// 1000 on are 33'333'333 apart, so the next opens at 33'334'333. The late take at 40'000'000 does
// not move the one at 66'667'666. After a long pause a new grid starts at the take itself.
TEST(ShowSlots, KeepTheirGridUntilFramesStopComing) {
  soft::ShowSlots slots;
  slots.SetRate(60, 30);
  EXPECT_TRUE(slots.Take(1000));
  EXPECT_FALSE(slots.Take(33'334'332));
  EXPECT_TRUE(slots.Take(40'000'000));
  EXPECT_TRUE(slots.Take(66'667'666));
  slots.SetRate(60, 90);
  EXPECT_TRUE(slots.Take(1'000'000'000));
  EXPECT_FALSE(slots.Take(1'016'666'665));
  EXPECT_TRUE(slots.Take(1'016'666'666));
}

// A game that draws its picture in parts would otherwise show each of them.
TEST(ShowSlots, LeaveTheGameTimeToDrawAfterASlowShow) {
  soft::ShowSlots slots;
  EXPECT_TRUE(slots.Take(1'000'000'000));
  // The show took 40 ms and ended at 1.04 s. The next slot opens 10 ms after that end.
  slots.NoteShow(1'000'000'000, 1'040'000'000);
  EXPECT_FALSE(slots.Take(1'049'999'999));
  EXPECT_TRUE(slots.Take(1'050'000'000));
}

class SoftDevice : public testing::Test {
 protected:
  // The fixture's display exists before this runs, so SDL finds the test's own X server. The hints
  // come first because SDL reads them when it makes the window's surface and renderer.
  void SetUp() override {
    SDL_SetHint(SDL_HINT_RENDER_DRIVER, "software");
    SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
    ASSERT_TRUE(SDL_Init(SDL_INIT_VIDEO));
    device_ = CreateSoftDevice(SDL_CreateWindow("", 300, 100, 0));
    ASSERT_TRUE(device_);
    SDL_HideCursor();  // a capture would have it
    // A frame of 100x50 in a window of 300x100 is shown at twice its size, with bars of 50 pixels
    // left and right.
    device_->ResetSwapChain(100, 50, false);
  }
  // The device must be gone before SDL is shut down, so it is released here and not left to the
  // destructor.
  void TearDown() override {
    SetView({});
    device_.reset();
    SDL_Quit();
  }

  // Reads from the current render target, which is a texture in one test and the back buffer in
  // the others.
  std::array<uint32_t, 4> FirstPixels() {
    std::array<uint32_t, 4> row{};
    device_->ReadBack({0, 0, 4, 1}, row.data(), sizeof row, Format::A8R8G8B8);
    return row;
  }

  test::Display display_{300, 100};
  std::unique_ptr<Device> device_;
};

TEST_F(SoftDevice, FitsTheFrameAndDrawsBadgeAndCursorButNoNotice) {
  const std::vector<uint32_t> badge(16 * 16, 0x8000FF00), cursor = {0x7FFFFFFF, 0xFFFF0000};
  // At density 2 the badge covers 8x8 frame pixels. On the screen that is 50 + 10 * 2 = 70 to 86
  // across and 20 to 36 down, hence the checks on both sides of (86, 36).
  SetPresentBadgeDense(badge.data(), 16, 16, 2);
  SetPresentBadgePos(10, 10, true);
  SetPresentCursor(cursor.data(), 2, 1);
  SetPresentCursorPos(12, 12, true);
  SetPresentNotice(badge.data(), 16, 16);
  SetPresentNoticePos(50, 10, true);
  device_->Clear(0, nullptr, kClearColor, 0xFF0000FF, 1, 0);
  device_->Present();

  test::Screenshot shot;
  // Waits for the last pixel of the frame to turn blue, so that the checks below look at a
  // finished picture.
  ASSERT_TRUE(test::WaitUntil([&] { return (shot = display_.Capture()).Rgb(249, 99) == 0xFF; }));
  EXPECT_EQ(LastPresentation().rect, (Rect{50, 0, 250, 100}));
  EXPECT_EQ(shot.Rgb(49, 50), 0u);
  EXPECT_EQ(shot.Rgb(85, 35), 0x00FF00u);
  EXPECT_EQ(shot.Rgb(86, 36), 0x0000FFu);
  EXPECT_EQ(shot.Rgb(74, 24), 0x00FF00u);
  // The cursor begins at 50 + 12 * 2 = 74. Its first pixel has an alpha of 0x7F and leaves the
  // badge visible; the second, from 76 on, is drawn. At (155, 25) the notice would be seen.
  EXPECT_EQ(shot.Rgb(76, 24), 0xFF0000u);
  EXPECT_EQ(shot.Rgb(155, 25), 0x0000FFu);
}

// At scales at which its pixels end within those of the screen.
TEST_F(SoftDevice, AtTheFramesEdgeAPictureLooksAsItDoesElsewhere) {
  constexpr int kBar = 100, kShown = 100;  // pixels of the screen
  device_->ResetSwapChain(64, 64, false);
  std::vector<uint32_t> picture(24 * 24);
  // The factor is odd, so all 576 colours differ and none is black. A pixel taken from the wrong
  // place cannot go unnoticed.
  for (uint32_t i = 0; i < picture.size(); ++i) picture[i] = 0xFF000000 | (i + 1) * 0x9E3779;
  SetPresentCursor(picture.data(), 24, 24);
  SetPresentBadgeDense(picture.data(), 24, 24, 1.5f);
  for (const auto place : {SetPresentCursorPos, SetPresentBadgePos}) {
    for (const float zoom : {1.f, 0.5f}) {
      SetView({0.25f, 0.25f, zoom, zoom});
      // Pending shows are served at every try, so a present that was held back still reaches the
      // screen while the test waits.
      const auto shows = [&](int x, int y, auto condition) {
        place(x, y, true);
        device_->PresentFront();
        return test::WaitUntil(
            [&] { return device_->ShowPending(), condition(display_.Capture()); });
      };
      test::Screenshot whole;
      ASSERT_TRUE(shows(16, 16, [&](const test::Screenshot& shot) {
        whole = shot;
        return shot.Rgb(kBar + 40, 40) != 0;
      }));
      // One step is 32 * 100 / 64 = 50 screen pixels, or 16 * 100 / 32 = 50 at half zoom.
      const int step = static_cast<int>(32 * zoom);  // 50 pixels of the screen
      for (int i = 0; i < 9; ++i) {
        const int right = i % 3 - 1, down = i / 3 - 1;
        // A pixel is black on the bars, and also where the unmoved picture would have to come from
        // outside the frame's area.
        const auto expected = [&](int x, int y) {
          const int from_x = x - 50 * right, from_y = y - 50 * down;
          const bool inside = x >= kBar && x < kBar + kShown && from_x >= kBar &&
                              from_x < kBar + kShown && from_y >= 0 && from_y < kShown;
          return inside ? whole.Rgb(from_x, from_y) : 0;
        };
        ASSERT_TRUE(shows(16 + step * right, 16 + step * down,
                          [&](const test::Screenshot& shot) {
                            for (int at = 0; at < 300 * 100; ++at) {
                              if (shot.Rgb(at % 300, at / 300) != expected(at % 300, at / 300))
                                return false;
                            }
                            return true;
                          }))
            << right << ", " << down << " at " << zoom;
      }
      // Moves the picture out of the frame, so that the next round cannot mistake it for its own.
      ASSERT_TRUE(shows(
          100, 100, [&](const test::Screenshot& shot) { return shot.Rgb(kBar + 40, 40) == 0; }));
      place(0, 0, false);
    }
  }
}

TEST_F(SoftDevice, KeepsTheScaleOfAClippedBlitAndBlendsByAlpha) {
  const uint32_t source[] = {0xFF000010, 0xFF000020, 0xFF000030, 0xFF000040};
  // Four pixels are stretched to eight, and the left four fall outside. What remains is 0x30,
  // 0x30, 0x40, 0x40.
  device_->Blit(source, sizeof source, Format::A8R8G8B8, {0, 0, 4, 1}, {-4, 0, 4, 1}, false, 0);
  const uint32_t over[] = {0x00FFFFFF, 0x80FF0000, 0xFF123456};
  // The second pixel keeps 127 / 255 of its blue: 0x30 is 48, which gives 23 or 0x17. The fourth
  // is beyond the blend and stays.
  device_->BlitBlend(over, sizeof over, {0, 0, 3, 1}, {0, 0, 3, 1});
  EXPECT_EQ(FirstPixels(), (std::array{0xFF000030, 0xFF800017, 0xFF123456, 0xFF000040}));
}

TEST_F(SoftDevice, CopiesATextureOntoItselfAndKeepsAStartedReadBack) {
  const TextureId texture = device_->CreateTexture(4, 1, 2, Format::A8R8G8B8, true);
  const std::array<uint32_t, 4> pixels = {1, 2, 3, 4};
  device_->UpdateTexture(texture, 0, {0, 0, 4, 1}, pixels.data(), sizeof pixels);
  device_->UpdateTexture(texture, 1, {0, 0, 2, 1}, &pixels[2], sizeof pixels);
  device_->SetRenderTarget(texture, 0);
  // Started before the copy, so it has to return the pixels as they are now, although it is
  // finished after them.
  const uint32_t ticket = device_->StartReadBack({0, 0, 4, 1});
  // Source and target overlap by two pixels. Copying in place from left to right would spread the
  // 1 over the whole row.
  device_->StretchRect({texture}, {0, 0, 3, 1}, {texture}, {1, 0, 4, 1}, false);
  EXPECT_EQ(FirstPixels(), (std::array{1u, 1u, 2u, 3u}));
  std::array<uint32_t, 4> earlier{};
  device_->FinishReadBack(ticket, earlier.data(), sizeof earlier, Format::A8R8G8B8);
  EXPECT_EQ(earlier, pixels);

  // Without its texture the device draws to the back buffer again, which is opaque black. The
  // freed id is given out to the next texture.
  device_->DestroyTexture(texture);
  EXPECT_EQ(FirstPixels()[0], 0xFF000000);
  EXPECT_EQ(device_->CreateTexture(1, 1, 1, Format::L8, false), texture);
}

}  // namespace
}  // namespace recomp::gfx
