// Present modes, and the presenter thread.
#include <chrono>
#include <functional>
#include <future>
#include <mutex>

#include "gfx/present_filter.h"
#include "gpu_fixture.h"
#include "log_of.h"

namespace recomp::test {
namespace {

// Its clock moves only when it is slept on or set, and its display can keep the presenter waiting.
struct SlowHost : ChosenHost {
  std::atomic<uint64_t> now = 5'000'000'000;
  std::atomic<int> refusals = 0, waiting = 0, acquisitions = 0, acquired = 0;
  std::mutex display;                    // whoever holds it keeps the presenter waiting
  std::atomic<bool> rebuilding = false;  // keeps it inside the acquisition
  std::atomic<bool> drawing = false;     // keeps it from using what it has acquired
  std::atomic<uint32_t> overstated = 0;  // pixels that a drawable is said to have and has not
  std::function<void()> before_rebuild;

  uint64_t NowNs() override { return now; }
  void SleepUntilNs(uint64_t deadline) override { now = std::max(now.load(), deadline); }
  void SetPresentMode(SDL_GPUDevice* device, SDL_Window* window, SDL_GPUPresentMode to) override {
    EXPECT_EQ(waiting, 0) << "the swap chain is rebuilt under the presenter";
    if (before_rebuild) before_rebuild();
    ChosenHost::SetPresentMode(device, window, to);
  }
  Drawable WaitForDrawable(SDL_GPUCommandBuffer* commands, SDL_Window* window) override {
    if (refusals > 0) return --refusals, Drawable{};
    ++acquisitions;
    WaitUntil([this] { return !rebuilding; });
    const Drawable real = ChosenHost::WaitForDrawable(commands, window);
    ++acquired;
    WaitUntil([this] { return !drawing; });
    return {real.texture, real.w + overstated, real.h + overstated};
  }
  void WaitForDisplay(SDL_GPUDevice* device, SDL_Window* window) override {
    ChosenHost::WaitForDisplay(device, window);
    ++waiting;
    const std::lock_guard lock(display);
    --waiting;
  }
};

class GpuPresenter : public GpuTest {
 protected:
  GpuPresenter() { slow_.mailbox = false; }
  ChosenHost& host() override { return slow_; }

  void Show(uint32_t color) { ShowFrame(Pixels(frame_.right * frame_.bottom, color)); }
  bool Shown(uint64_t frames) {
    return WaitUntil([&] { return device().ShownFrames() >= frames; }) &&
           device().ShownFrames() == frames;
  }
  bool ShowOne() {
    const uint64_t before = device().ShownFrames();
    device().PresentFront();
    return Shown(before + 1);
  }
  SlowHost slow_;
};

// A deadline that has passed must not turn into a sleep of centuries.
TEST(RealHost, SleepsUntilTheDeadlineHoweverNearItIs) {
  GpuHost host;
  host.SleepUntilNs(0);
  for (const uint64_t ahead : {0, 300'000, 1'000'000, 20'000'000}) {
    const auto start = std::chrono::steady_clock::now();
    const uint64_t deadline = host.NowNs() + ahead;
    host.SleepUntilNs(deadline);
    EXPECT_GE(host.NowNs(), deadline);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::nanoseconds(ahead / 2));
    host.SleepUntilNs(deadline - 1);
  }
}

TEST_F(GpuPresenter, ShowsTheLastOfManyFramesByTheRealClock) {
  static struct : GpuHost {
    bool OffersMailbox(SDL_GPUDevice*, SDL_Window*) override { return false; }
  } real;
  rig_.Open(real, 16, 16);
  Reset(16, 16);
  for (const uint32_t last : {kRed, kGreen}) {
    for (uint32_t blue = 0; blue < 20; ++blue) Show(kBlack | blue);
    Show(last);
    EXPECT_TRUE(Shows(frame_, last));
  }
  EXPECT_GT(device().ShownFrames(), 0u);
}

// On a machine without a fast GPU each frame takes long, and a game may draw in many parts.
TEST_F(GpuPresenter, TheGameWaitsForNoFrameAndOnlyTheLastPartIsShown) {
  for (const bool mailbox : {true, false}) {
    slow_.mailbox = mailbox;
    if (!rig_.device) rig_.Open(slow_, 16, 16);
    Reset(16, 16);
    EXPECT_EQ(slow_.mode, mailbox ? SDL_GPU_PRESENTMODE_MAILBOX : SDL_GPU_PRESENTMODE_VSYNC);
    const uint64_t before = device().ShownFrames();
    slow_.drawables = 0;
    {
      const std::lock_guard slow_display(slow_.display);
      for (uint32_t part = 0; part < 19; ++part) Show(kBlack | part);
      Show(mailbox ? kRed : kGreen);
    }
    EXPECT_TRUE(Shows(frame_, mailbox ? kRed : kGreen));
    EXPECT_TRUE(Shown(before + 1));
    EXPECT_EQ(slow_.drawables, 1);
  }
}

TEST_F(GpuPresenter, WithVerticalSyncTheGameShowsItsOwnFramesUntilThePresenterDoes) {
  rig_.Open(slow_, 16, 16);
  frame_ = {0, 0, 16, 16};
  EXPECT_EQ(test::LogOf([&] { device().ResetSwapChain(16, 16, true); }),
            "gfx: back buffer 16x16 (vsync)\n");
  EXPECT_EQ(slow_.mode, SDL_GPU_PRESENTMODE_VSYNC);
  Show(kRed);
  EXPECT_TRUE(Shows(frame_, kRed));
  slow_.hidden = true;
  Show(kGreen);
  EXPECT_EQ(slow_.drawables, 1) << "a frame that nobody sees is dropped";
  EXPECT_EQ(device().ShownFrames(), 0u);

  slow_.hidden = false;
  Reset(16, 16);
  EXPECT_EQ(slow_.mode, SDL_GPU_PRESENTMODE_VSYNC);
  device().ResetSwapChain(16, 16, true);
  Fill(kBlue);
  device().Present();
  EXPECT_TRUE(Shown(1) && Shows(frame_, kBlue));
}

TEST_F(GpuPresenter, SlotsFollowTheDisplayAndTheBound) {
  Start(16, 16);
  const struct {
    float hz;
    int bound;
    uint64_t interval;
    std::string said;
  } cases[] = {{60, 60, 16'750'000, "60.00 Hz"},
               {144, 60, 13'958'333, "144.00 Hz, a frame every 2 (72 a second)"},
               {120, 60, 16'750'000, "120.00 Hz, a frame every 2 (60 a second)"},
               {118, 60, 17'033'898, "118.00 Hz, a frame every 2 (59 a second)"},
               {75, 60, 13'400'000, "75.00 Hz"},
               {50, 60, 20'100'000, "50.00 Hz"},
               {0, -1, 16'750'000, "60.00 Hz"}};
  for (const auto& c : cases) {
    slow_.refresh_rate = c.hz;
    device().SetMaxShowRate(c.bound);
    EXPECT_EQ(test::LogOf([&] { Reset(16, 16); }),
              "warning: gfx: display refresh " + c.said +
                  "\ngfx: back buffer 16x16 (mailbox on vsync)\n");
    const uint64_t start = slow_.now;
    ASSERT_TRUE(ShowOne());
    slow_.now += c.interval + 1000;  // a little late
    ASSERT_TRUE(ShowOne() && ShowOne());
    EXPECT_EQ(slow_.now, start + 2 * c.interval);

    const uint64_t after_a_gap = slow_.now += 2 * c.interval + 1000;
    ASSERT_TRUE(ShowOne() && ShowOne());
    EXPECT_EQ(slow_.now, after_a_gap + c.interval);
  }
}

TEST_F(GpuPresenter, AFrameWaitsUntilItCanBeSeenAndShowsItsLastContent) {
  Start(16, 16);
  const auto show_late = [&] {
    const uint64_t before = device().ShownFrames();
    slow_.hidden = true;
    for (const uint32_t color : {kRed, kGreen, kBlue}) Show(color), slow_.now += 20'000'000;
    slow_.refusals = 2;  // each costs a slot
    slow_.hidden = false;
    EXPECT_TRUE(Shown(before + 1));
  };
  EXPECT_EQ(test::LogOf(show_late),
            "warning: gfx: at 5.1 s a frame waited 94 ms to be shown (no drawable 2 times)\n");
  EXPECT_TRUE(Shows(frame_, kBlue));
  EXPECT_EQ(test::LogOf(show_late), "") << "once a second at most";
  rig_.device.reset();
  EXPECT_EQ(slow_.drawables, 2) << "a still picture is not shown again";
}

TEST_F(GpuPresenter, TheGameDrawsOnWhileThePresenterWaitsButAResetWaitsToo) {
  Start(16, 16);
  std::unique_lock vertical_sync(slow_.display);
  Show(kRed);
  ASSERT_TRUE(WaitUntil([&] { return slow_.waiting == 1; }));
  Show(kGreen);
  Read();
  // A driver may drop what it has not shown yet along with the old swap chain.
  slow_.before_rebuild = [&] { EXPECT_TRUE(Shows({0, 0, 16, 16}, kGreen)); };
  auto reset = std::async(std::launch::async, [&] { Reset(8, 8); });
  EXPECT_EQ(reset.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
  vertical_sync.unlock();
  reset.get();
  EXPECT_TRUE(Shown(1));
}

// SDL submits work of its own for a new texture, and may be rebuilding the swap chain just then.
TEST_F(GpuPresenter, NoTextureIsMadeWhileThePresenterAcquires) {
  Start(16, 16);
  slow_.rebuilding = true;
  Show(kRed);
  ASSERT_TRUE(WaitUntil([&] { return slow_.acquisitions == 1; }));
  auto made = std::async(std::launch::async, [&] { return Texture({kBlue}, 1); });
  EXPECT_EQ(made.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
  slow_.rebuilding = false;
  EXPECT_NE(made.get(), 0u);
}

// SDL compacts a block of its memory that has holes once it has needed another block, and does so
// when a frame is next presented.
TEST_F(GpuPresenter, NoTextureIsMovedUnderARecordedDraw) {
  Start(16, 16);
  UseNoTexture();
  const auto make = [&](int side) {
    return device().CreateTexture(side, side, 1, Format::A8R8G8B8, false);
  };
  for (uint32_t round = 0; round < 4; ++round) {
    std::vector<TextureId> ids;
    for (int i = 0; i < 6; ++i) ids.push_back(make(128));
    for (int i = 0; i < 6; i += 2) device().DestroyTexture(ids[i]);
    Read();
    ids.push_back(make(1024));
    const uint64_t before = device().ShownFrames();
    for (uint32_t color = kRed + (round << 8); device().ShownFrames() < before + 3; ++color) {
      Quad(frame_, color);
      device().Present();
      ASSERT_EQ(At(0, 0), color);
    }
    for (const TextureId id : ids) device().DestroyTexture(id);
  }
}

// Newer drivers notice a smaller window before SDL does, which then gives the old size for the new
// swap chain. For the others that is played. The validation layer judges.
TEST_F(GpuPresenter, NothingIsDrawnOutsideAWindowThatHasShrunk) {
  Start(64, 64);
  Show(kRed);
  ASSERT_TRUE(Shown(1) && Shows(frame_, kRed));
  RunCommand("xdotool search --name '^test$' windowsize --sync 32 32");
  ASSERT_TRUE(ShowOne() && ShowOne() && ShowOne());

  slow_.overstated = 16;
  for (const char* filter : kFilterNames) {
    device().SetPresentFilter(filter);
    ASSERT_TRUE(ShowOne());
  }
}

// The title may then stand still, and draw no other frame.
TEST_F(GpuPresenter, AWindowThatGrowsUnderAFrameOnItsWayIsFilledAfterwards) {
  Start(64, 64);
  slow_.drawing = true;
  Show(kRed);
  ASSERT_TRUE(WaitUntil([&] { return slow_.acquired == 1; }));
  SDL_PumpEvents();
  SDL_FlushEvent(SDL_EVENT_WINDOW_EXPOSED);
  RunCommand("xdotool search --name '^test$' windowsize --sync 128 128");
  ASSERT_TRUE(WaitUntil([] { return SDL_PumpEvents(), SDL_HasEvent(SDL_EVENT_WINDOW_EXPOSED); }));
  device().PresentFront();  // as for every exposure
  slow_.drawing = false;
  EXPECT_TRUE(Shows({0, 0, 128, 128}, kRed));
}

// For a long run under the sanitizers: --gtest_repeat.
TEST_F(GpuPresenter, WindowModeAndFilterChangeWhileFramesAreShown) {
  rig_.display.StartWindowManager();
  rig_.Open(slow_, 160, 120, SDL_WINDOW_RESIZABLE | SDL_WINDOW_BORDERLESS);
  Reset(64, 48);
  std::mt19937 random(testing::UnitTest::GetInstance()->random_seed());
  const Pixels picture = Noise(64, 1);
  const auto can_be_seen = [&] { return SDL_PumpEvents(), slow_.CanBeSeen(rig_.window); };
  // As a player does: SDL takes a minimised window for a hidden one, and will not restore it.
  const auto restore = [] { RunCommand("xdotool search --name '^test$' windowactivate"); };
  for (int step = 0; step < 120; ++step) {
    const int size = 40 + int(random() % 200);
    switch (random() % 10) {
      case 0:
        SDL_SetWindowSize(rig_.window, size, 280 - size);
        break;
      case 1:
        ASSERT_TRUE(WaitUntil([&] { return SDL_MinimizeWindow(rig_.window), !can_be_seen(); }));
        Show(kBlue);
        ASSERT_TRUE(WaitUntil([&] { return restore(), can_be_seen(); }));
        break;
      case 2:
        SDL_SetWindowFullscreen(rig_.window, size % 4 == 0);
        break;
      case 3:
        slow_.mailbox = size % 3;
        device().ResetSwapChain(size, 48, size % 2);
        break;
      case 4:
        RequestPresentFilter(kFilterNames[size % kFilterCount]);
        break;
      case 5:
        device().SetPresentDeband(size % 2);
        break;
      case 6:
        SetPresentCursor(picture.data(), 8, 8), SetPresentCursorPos(size, 5, true);
        break;
      case 7:
        SetPresentOverlays({{size, 0, 8, 8, 8, 8, picture, picture}});
        break;
      default:
        Fill(kRed), device().Present();
    }
    SDL_PumpEvents();
    Show(picture[step % 64]);
    SDL_Delay(2);
  }

  SetPresentCursorPos(0, 0, false);
  SetPresentOverlays({});
  EXPECT_TRUE(WaitUntil([&] {
    SDL_SetWindowFullscreen(rig_.window, true), restore(), SDL_PumpEvents();
    RequestPresentFilter("nearest");
    Reset(64, 48);
    Show(kGreen);
    SDL_Delay(50);
    return Screen({1200, 900, 1201, 901})[0] == kGreen;
  }));
}

}  // namespace
}  // namespace recomp::test
