// What only the software device does. The tests of DirectDraw run on it, too.
#include "gfx/soft/soft_device.h"

#include <gtest/gtest.h>

#include <array>

#include "display.h"
#include "gfx/soft/screen.h"

namespace recomp::gfx {
namespace {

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

class SoftDevice : public testing::Test {
 protected:
  void SetUp() override {
    SDL_SetHint(SDL_HINT_RENDER_DRIVER, "software");
    SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
    ASSERT_TRUE(SDL_Init(SDL_INIT_VIDEO));
    device_ = CreateSoftDevice(SDL_CreateWindow("", 300, 100, 0));
    ASSERT_TRUE(device_);
    device_->ResetSwapChain(100, 50, false);
  }
  void TearDown() override {
    device_.reset();
    SDL_Quit();
  }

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
  SetPresentBadgeDense(badge.data(), 16, 16, 2);
  SetPresentBadgePos(10, 10, true);
  SetPresentCursor(cursor.data(), 2, 1);
  SetPresentCursorPos(12, 12, true);
  SetPresentNotice(badge.data(), 16, 16);
  SetPresentNoticePos(50, 10, true);
  device_->Clear(0, nullptr, kClearColor, 0xFF0000FF, 1, 0);
  device_->Present();

  test::Screenshot shot;
  ASSERT_TRUE(test::WaitUntil([&] { return (shot = display_.Capture()).Rgb(249, 99) == 0xFF; }));
  EXPECT_EQ(LastPresentation().rect, (Rect{50, 0, 250, 100}));
  EXPECT_EQ(shot.Rgb(49, 50), 0u);
  EXPECT_EQ(shot.Rgb(85, 35), 0x00FF00u);
  EXPECT_EQ(shot.Rgb(86, 36), 0x0000FFu);
  EXPECT_EQ(shot.Rgb(74, 24), 0x00FF00u);
  EXPECT_EQ(shot.Rgb(76, 24), 0xFF0000u);
  EXPECT_EQ(shot.Rgb(155, 25), 0x0000FFu);
}

TEST_F(SoftDevice, KeepsTheScaleOfAClippedBlitAndBlendsByAlpha) {
  const uint32_t source[] = {0xFF000010, 0xFF000020, 0xFF000030, 0xFF000040};
  device_->Blit(source, sizeof source, Format::A8R8G8B8, {0, 0, 4, 1}, {-4, 0, 4, 1}, false, 0);
  const uint32_t over[] = {0x00FFFFFF, 0x80FF0000, 0xFF123456};
  device_->BlitBlend(over, sizeof over, {0, 0, 3, 1}, {0, 0, 3, 1});
  EXPECT_EQ(FirstPixels(), (std::array{0xFF000030, 0xFF800017, 0xFF123456, 0xFF000040}));
}

TEST_F(SoftDevice, CopiesATextureOntoItselfAndKeepsAStartedReadBack) {
  const TextureId texture = device_->CreateTexture(4, 1, 2, Format::A8R8G8B8, true);
  const std::array<uint32_t, 4> pixels = {1, 2, 3, 4};
  device_->UpdateTexture(texture, 0, {0, 0, 4, 1}, pixels.data(), sizeof pixels);
  device_->UpdateTexture(texture, 1, {0, 0, 2, 1}, &pixels[2], sizeof pixels);
  device_->SetRenderTarget(texture, 0);
  const uint32_t ticket = device_->StartReadBack({0, 0, 4, 1});
  device_->StretchRect({texture}, {0, 0, 3, 1}, {texture}, {1, 0, 4, 1}, false);
  EXPECT_EQ(FirstPixels(), (std::array{1u, 1u, 2u, 3u}));
  std::array<uint32_t, 4> earlier{};
  device_->FinishReadBack(ticket, earlier.data(), sizeof earlier, Format::A8R8G8B8);
  EXPECT_EQ(earlier, pixels);

  device_->DestroyTexture(texture);
  EXPECT_EQ(FirstPixels()[0], 0xFF000000);
  EXPECT_EQ(device_->CreateTexture(1, 1, 1, Format::L8, false), texture);
}

}  // namespace
}  // namespace recomp::gfx
