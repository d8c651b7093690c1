// The same pictures on both devices, through DirectDraw's calls.
#include <gtest/gtest.h>

#include <atomic>
#include <climits>
#include <cmath>
#include <random>
#include <thread>

#include "gfx/d3d_states.h"
#include "gfx/vertex_format.h"
#include "hle/ddraw/frames.h"
#include "hle/ddraw/stage.h"
#include "runtime/threads/chores.h"

namespace recomp::ddraw {
namespace {

using gfx::Format;
using gfx::Rect;

constexpr uint32_t kRed = 0xF800, kGreen = 0x07E0, kBlue = 0x001F;

// Each test runs once on the software device and once on the GPU, whose name is the parameter of
// Open. Start, or Open and CreateScreen, has to come before a test touches `primary` or `back`.
class Drawing : public testing::TestWithParam<const char*>, public Stage {
 protected:
  void Start(int w = 320, int h = 240, int bits = 16) {
    Open(GetParam(), w, h, bits);
    // The log of CreateScreen names the software device exactly when that was asked for, so a GPU
    // test cannot pass on a device that it fell back to.
    testing::internal::CaptureStderr();
    CreateScreen();
    const std::string log = testing::internal::GetCapturedStderr();
    EXPECT_EQ(log.find("soft device") != std::string::npos, std::string(GetParam()) == "soft")
        << log;
  }

  // Writes straight into guest memory, without a call that would tell the surface. Coordinates
  // count from the corner of the locked rectangle, not of the surface.
  static void Put16(const Desc& locked, int x, int y, uint32_t value) {
    gfx::PutRawPixel(At(locked, x, y), Format::R5G6B5, value);
  }
};
INSTANTIATE_TEST_SUITE_P(Devices, Drawing, testing::Values("soft", "gpu"),
                         [](const auto& test) { return std::string(test.param); });

TEST_P(Drawing, Every16BitPixelReachesTheScreenAndComesBackUnchanged) {
  Start(256, 256);
  // 256 x 256 pixels hold each 16-bit value once, with value y * 256 + x at (x, y).
  std::vector<uint32_t> all(0x10000);
  for (uint32_t i = 0; i < all.size(); ++i) all[i] = i;
  Write(back, all);
  On(primary, "Flip", 0, 0);
  EXPECT_TRUE(Read(primary) == all);
  EXPECT_TRUE(Shows([](const test::Screenshot& shot) {
    for (int i = 0; i < 0x10000; ++i) {
      if (shot.Rgb(i % 256, i / 256) != (gfx::Decode16Table(Format::R5G6B5)[i] & 0xFFFFFF))
        return false;
    }
    return true;
  }));
}

// Above a mebibyte, a lock fetches only the pages that are touched.
TEST_P(Drawing, ALockOfALargeSurfaceKeepsWhatTheGameLeftAlone) {
  // 800 x 600 pixels of 4 bytes are 1,920,000 bytes, well above the mebibyte.
  Start(800, 600, 32);
  Fill(back, {}, 0x112233);
  On(primary, "Blt", Arg(Rect{0, 0, 1, 1}), back, 0, 0, 0);
  // The lock's corner is (10, 20), so its pixel (700, 500) is (710, 520) on the surface. The two
  // writes lie far apart, and all pixels between them must come through the unlock as they were.
  const Desc locked = Lock(primary, Rect{10, 20, 790, 590});
  gfx::PutRawPixel(At(locked, 0, 0), Format::X8R8G8B8, 0xFF0000);
  gfx::PutRawPixel(At(locked, 700, 500), Format::X8R8G8B8, 0x00FF00);
  Unlock(primary);

  std::vector<uint32_t> expected(800 * 600, 0xFF112233);
  expected[20 * 800 + 10] = 0xFFFF0000;
  expected[520 * 800 + 710] = 0xFF00FF00;
  EXPECT_TRUE(Read(primary) == expected);
}

TEST_P(Drawing, NothingWrittenDuringALockIsLostToASecondLockOrABlit) {
  Start();
  const uint32_t copy = Create(Describe(0, 320, 240));
  Fill(back, {}, kBlue);
  const Desc first = Lock(back, Rect{0, 0, 10, 10});
  Put16(first, 1, 1, kRed);
  // The first lock's address must stay good through the second lock, although that one is
  // read-only and covers another part: the green pixel is written through it afterwards.
  const Desc second = Lock(back, Rect{100, 100, 110, 110}, kDDLOCK_READONLY);
  Put16(first, 2, 2, kGreen);
  EXPECT_EQ(gfx::RawPixel(At(second, 0, 0), Format::R5G6B5), kBlue);
  // The blit reads a surface that is still locked and has to see both pixels written so far.
  On(copy, "Blt", 0, back, 0, 0, 0);
  EXPECT_EQ(Unlock(back), kDD_OK);
  // One Unlock ended both locks, so a second has nothing to end.
  EXPECT_EQ(Unlock(back), kDDERR_NOTLOCKED);

  std::vector<uint32_t> expected(320 * 240, kBlue);
  // On rows of 320 pixels, 321 is (1, 1) and 642 is (2, 2).
  expected[321] = kRed;
  expected[642] = kGreen;
  EXPECT_TRUE(Read(back) == expected);
  EXPECT_TRUE(Read(copy) == expected);
}

TEST_P(Drawing, WhatTheDeviceDrawsDuringALockOutlastsTheUnlock) {
  Start(8, 8);
  const uint32_t sprite = Create(Describe(0, 1, 1));
  Fill(sprite, {}, kGreen);
  for (const uint32_t surface :
       {back, Create(Describe(kDDSCAPS_TEXTURE | kDDSCAPS_3DDEVICE, 8, 8))}) {
    // The game and the device take turns on a locked surface. The fill colours (2, 2) and (3, 2),
    // then the game blackens (3, 2) through its old address. The unlock has to keep the game's
    // pixel there and the device's pixels wherever the game wrote nothing.
    const Desc locked = Lock(surface);
    Put16(locked, 0, 0, kRed), Put16(locked, 0, 7, kRed);
    Fill(surface, Rect{2, 2, 4, 3}, kBlue);
    On(surface, "BltFast", 5, 5, sprite, 0, 0);
    Put16(locked, 3, 2, 0);
    EXPECT_EQ(Unlock(surface), kDD_OK);

    std::vector<uint32_t> expected(8 * 8);
    expected[0] = expected[7 * 8] = kRed;
    expected[2 * 8 + 2] = kBlue;
    expected[5 * 8 + 5] = kGreen;
    EXPECT_EQ(Read(surface), expected);
  }
}

TEST_P(Drawing, ALockThatChangesNothingMakesNoFrame) {
  Start();
  // Static, so that the clock's lambda can count without a capture.
  static int asked;
  g_frame_clock = [] { return static_cast<uint64_t>(++asked); };
  On(primary, "Flip", 0, 0);  // from here on, each 2-D frame looks at the clock
  asked = 0;
  // What is written under a read-only lock is dropped: the pixel reads 0 below.
  Put16(Lock(primary, {}, kDDLOCK_READONLY), 0, 0, kRed);
  Unlock(primary);
  // Writes black over black. The unlock finds no difference, so it must not ask the clock for a
  // frame, unlike the red pixel further down.
  Put16(Lock(primary), 5, 5, 0);
  Unlock(primary);
  EXPECT_EQ(asked, 0);
  EXPECT_EQ(Pixel(primary, 0, 0), 0u);
  Put16(Lock(primary), 5, 5, kRed);
  Unlock(primary);
  EXPECT_EQ(asked, 1);
}

TEST_P(Drawing, A2dChangeIsShownUnlessA3dFrameHasJustBeen) {
  static std::atomic<uint64_t> now = 10;
  g_frame_clock = [] { return now.load(); };
  Start();
  Fill(primary, {}, kGreen);
  ASSERT_TRUE(Shows(5, 5, 0x00FF00));
  // A new window's exposure has its picture shown again. That must be over by the time of the flip.
  SDL_PumpEvents();
  SDL_FlushEvents(SDL_EVENT_WINDOW_FIRST, SDL_EVENT_WINDOW_LAST);
  SDL_Delay(100);
  hle::ShowPending();
  Fill(back, {}, kBlue);
  On(primary, "Flip", 0, 0);
  ASSERT_TRUE(Shows(5, 5, 0x0000FF));

  // The flip came at 10. At 60 a fill changes the surface but not yet the screen; at 61 the same
  // picture appears without another call that draws. More than 50 have to pass after a flip.
  now += 50;
  Fill(primary, Rect{0, 0, 10, 10}, kRed);
  EXPECT_EQ(Pixel(primary, 5, 5), kRed);
  SDL_Delay(100);  // a frame that was wrongly made has its time to appear
  hle::ShowPending();
  EXPECT_EQ(display->Capture().Rgb(5, 5), 0x0000FFu);
  now += 1;
  EXPECT_TRUE(Shows(5, 5, 0xFF0000)) << "the last picture, though the game draws no other";
  Fill(primary, Rect{0, 0, 10, 10}, kGreen);
  EXPECT_TRUE(Shows(5, 5, 0x00FF00));
}

// Loading, a game draws several pictures at once and then asks for no message for a long time.
TEST_P(Drawing, TheLastPictureIsSeenThoughTheGameAsksForNoMessage) {
  Start();
  // Runs `work` before each look at the screen, since the first case needs a guest call that has
  // nothing to do with messages, and the second must need no call at all after its Sleep.
  const auto sees = [&](uint32_t rgb, auto work) {
    return test::WaitUntil([&] { return work(), display->Capture().Rgb(5, 5) == rgb; });
  };
  Fill(primary, {}, kRed), Fill(primary, {}, kBlue), Fill(primary, {}, kGreen);
  EXPECT_TRUE(sees(0x00FF00, [&] { guest.Kernel("GetTickCount"); }));
  Fill(primary, {}, kRed), Fill(primary, {}, kBlue);
  guest.Kernel("Sleep", 50);
  EXPECT_TRUE(sees(0x0000FF, [] {}));
}

TEST_P(Drawing, AThreadDrawsWhileTheMainOneWaitsForIt) {
  Start();
  const uint32_t loaded = guest.Kernel("CreateEventA", 0, 0, 0, 0);
  bool seen = false;
  // The capture's initializer runs on the main thread, so the guest thread exists before the
  // loader starts. EnterThread must then run on the loader itself, before its first guest call.
  std::jthread loader([&, &thread = CreateGuestThread(0)] {
    EnterThread(thread);
    // One column at a time, 300 changes of the primary surface in quick succession while the main
    // thread does nothing but wait.
    for (int i = 0; i < 300; ++i) Fill(primary, Rect{i, 0, i + 1, 240}, kRed);
    Fill(primary, {}, kGreen);
    // The event is set only after the green was seen or the wait ran out. A pass therefore means
    // that the picture appeared while the main thread still stood in WaitForSingleObject.
    seen = test::WaitUntil([&] { return display->Capture().Rgb(5, 5) == 0x00FF00; });
    guest.Kernel("SetEvent", loaded);
  });
  EXPECT_EQ(guest.Kernel("WaitForSingleObject", loaded, 60000), 0u);
  // Joined before `seen` is read, since the loader writes it without a lock.
  loader.join();
  EXPECT_TRUE(seen);
}

// A thread makes the device and draws, while the main one waits for it. True if that is seen.
bool ShowsWhatAThreadDraws(Stage& stage) {
  const uint32_t loaded = stage.guest.Kernel("CreateEventA", 0, 0, 0, 0);
  bool seen = false;
  std::jthread loader([&, &thread = CreateGuestThread(0)] {
    SDL_Delay(100);  // the main thread is in its wait by now
    EnterThread(thread);
    stage.CreateScreen();
    stage.Fill(stage.primary, {}, kGreen);
    seen = test::WaitUntil([&] { return stage.display->Capture().Rgb(5, 5) == 0x00FF00; },
                           std::chrono::seconds(20));
    stage.guest.Kernel("SetEvent", loaded);
  });
  EXPECT_EQ(stage.guest.Kernel("WaitForSingleObject", loaded, 60000), 0u);
  loader.join();
  return seen;
}

TEST_P(Drawing, AThreadMakesTheDeviceWhileTheMainOneWaits) {
  Open(GetParam());
  EXPECT_TRUE(ShowsWhatAThreadDraws(*this));

  hle::GfxWindowFlags();  // for a second window
  EXPECT_EQ(DoChores(), std::string(GetParam()) == "soft") << "the GPU would show half pictures";
}

TEST_P(Drawing, ThePrimarySurfaceOutlastsAnotherMode) {
  Start();
  Fill(primary, {}, kRed);
  Fill(back, {}, kGreen);
  On(primary, "Flip", 0, 0);
  // The surfaces keep their own 320 x 240 through the smaller mode. The corner (319, 239) lies
  // outside 160 x 120 and must still have the green that the flip brought to the primary.
  DD("SetDisplayMode", 160, 120, 16, 0, 0);
  Fill(back, {}, kBlue);  // larger than the device's picture now
  DD("SetDisplayMode", 320, 240, 16, 0, 0);
  EXPECT_EQ(Pixel(primary, 319, 239), kGreen);
  EXPECT_EQ(DD("SetDisplayMode", 1 << 20, 1 << 20, 16, 0, 0), kDDERR_INVALIDPARAMS);
}

TEST_P(Drawing, TheBackBufferStaysItselfWhileDirect3dDrawsIntoATexture) {
  Start();
  CreateDevice();
  const uint32_t texture = Create(Describe(kDDSCAPS_TEXTURE | kDDSCAPS_3DDEVICE, 16, 16));
  const uint32_t zbuffer = Create(Describe(kDDSCAPS_ZBUFFER, 320, 240));
  // The fills of the back buffer and the depth buffer below come between setting the target and
  // Clear. They must not move the target: Clear still has to reach the texture and leave the back
  // buffer blue.
  D3D("SetRenderTarget", texture, 0);
  D3D("SetViewport", guest.Put(gfx::Viewport{0, 0, 16, 16, 0, 1}));
  Fill(back, {}, kBlue);
  Fill(zbuffer, {}, 0xFFFF, kDDBLT_DEPTHFILL);
  D3D("Clear", 0, 0, gfx::kClearColor, 0xFFFF0000, 1.0f, 0);
  EXPECT_EQ(Pixel(back, 0, 0), kBlue);
  EXPECT_EQ(Pixel(back, 319, 239), kBlue);

  // What the device drew is there for locks and blits, and survives them.
  D3D("SetRenderTarget", back, 0);
  Fill(texture, Rect{8, 8, 16, 16}, kGreen);
  Put16(Lock(texture), 0, 0, 0xFFFF);
  Unlock(texture);
  Fill(texture, Rect{1, 0, 2, 1}, 0);
  // Puts the texture's corner at (100, 50), so the four pixels read below show one source each:
  // the lock at (0, 0), the fill at (1, 0), the device's Clear at (2, 0) and the green fill at
  // (15, 15).
  On(back, "BltFast", 100, 50, texture, 0, 0);
  EXPECT_EQ(Pixel(back, 100, 50), 0xFFFFu);
  EXPECT_EQ(Pixel(back, 101, 50), 0u);
  EXPECT_EQ(Pixel(back, 102, 50), kRed);
  EXPECT_EQ(Pixel(back, 115, 65), kGreen);
}

// A pixel for a texture that Direct3D can draw into.
struct Texel {
  Format format;
  uint32_t raw;
  uint32_t unused = 0;  // bits, which are read as set
};
// Formats with unused bits read back with those set, whatever was written: 0x1234 in X1R5G5B5
// comes back as 0x9234.
constexpr Texel kTexels[] = {
    {Format::A8R8G8B8, 0x40112233},
    {Format::A1R5G5B5, 0x1234},
    {Format::A1R5G5B5, 0x9234},
    {Format::A4R4G4B4, 0x5678},
    {Format::A8, 0x5A},
    {Format::A8L8, 0x5A3C},
    {Format::R8G8B8, 0x112233},
    {Format::R5G6B5, 0x1234},
    {Format::R3G3B2, 0x5A},
    {Format::L8, 0x5A},
    {Format::X1R5G5B5, 0x1234, 0x8000},
    {Format::X4R4G4B4, 0x5678, 0xF000},
    {Format::X8R8G8B8, 0x40112233, 0xFF000000},
};

// Goes through the format and back, so the colour is exactly what the raw value stands for, with
// the bits that the format has. Four bytes hold the widest format in the table.
uint32_t ArgbOf(const Texel& texel) {
  uint8_t pixel[4];
  gfx::PutRawPixel(pixel, texel.format, texel.raw);
  return gfx::DecodePixel(pixel, texel.format);
}

TEST_P(Drawing, ATextureKeepsItsAlphaHoweverItIsChangedAndRead) {
  Start();
  CreateDevice();
  for (const Texel& texel : kTexels) {
    const auto& [format, raw, unused] = texel;
    SCOPED_TRACE(testing::Message() << uint32_t(format) << " with " << raw);
    const uint32_t texture = Create(Describe(kDDSCAPS_TEXTURE | kDDSCAPS_3DDEVICE, 4, 2, format));
    const uint32_t sprite = Create(Describe(0, 1, 1, format));
    const uint32_t copy = Create(Describe(0, 4, 2, format));
    Fill(sprite, {}, raw);

    // By the device, twice in guest memory, and by the device, from which all of it is then read.
    Fill(texture, Rect{0, 0, 1, 1}, raw);
    On(texture, "BltFast", 1, 0, sprite, 0, 0);
    gfx::PutRawPixel(At(Lock(texture, Rect{2, 0, 3, 1}), 0, 0), format, raw);
    Unlock(texture);
    Fill(texture, Rect{3, 1, 4, 2}, raw);
    On(copy, "BltFast", 0, 0, texture, 0, 0);

    const uint32_t put = raw | unused;
    // Pixels that nobody touched also read with their unused bits set.
    const std::vector<uint32_t> expected = {put, put, put, unused, unused, unused, unused, put};
    EXPECT_EQ(Read(texture), expected);
    EXPECT_EQ(Read(copy), expected);
    // The device fills a pixel and a lock follows at once, without a read in between that would
    // fetch it.
    Fill(texture, Rect{3, 0, 4, 1}, raw);
    EXPECT_EQ(gfx::RawPixel(At(Lock(texture, Rect{3, 0, 4, 2}), 0, 0), format), put);
    Unlock(texture);

    D3D("SetRenderTarget", texture, 0);
    D3D("Clear", 0, 0, gfx::kClearColor, ArgbOf(texel), 1.0f, 0);
    EXPECT_EQ(Read(texture), std::vector<uint32_t>(8, put));
    // Read once while the texture is the target and once after it no longer is. Both must give the
    // cleared colour.
    D3D("SetRenderTarget", back, 0);
    EXPECT_EQ(Read(texture), std::vector<uint32_t>(8, put));
  }
}

TEST_P(Drawing, AFillOfASmallerLevelStaysThere) {
  Start();
  const uint32_t texture = Create(
      Describe(kDDSCAPS_TEXTURE | kDDSCAPS_3DDEVICE | kDDSCAPS_MIPMAP, 2, 2, Format::R5G6B5));
  // A 2 x 2 texture has one smaller level, of a single pixel. It is filled after the large one,
  // which must keep its red.
  const uint32_t smaller = Attached(texture, kDDSCAPS_MIPMAP);
  Fill(texture, {}, kRed);
  Fill(smaller, {}, kGreen);
  EXPECT_EQ(Read(smaller), std::vector<uint32_t>{kGreen});
  EXPECT_EQ(Read(texture), std::vector<uint32_t>(4, kRed));
}

// It has a quarter as many rows in memory as pixels in its height.
TEST_P(Drawing, ALargeCompressedTextureIsNotReadPastItsEnd) {
  Start();
  // DXT5 stores 16 bytes for each block of 4 x 4, so this surface has 512 rows of 8192 bytes, 4
  // MiB. Taking its height of 2048 for the number of rows would reach over 16 MiB.
  const uint32_t texture = Create(Describe(kDDSCAPS_TEXTURE, 2048, 2048, Format::DXT5));
  Lock(texture);
  EXPECT_EQ(Unlock(texture), kDD_OK);
}

TEST_P(Drawing, ALockOfAPartGivesTheAddressOfItsFirstPixelOrBlock) {
  Start();
  struct Case {
    Format format;
    int x, y;
    uint32_t offset[3];  // in the levels of 64 x 32, 32 x 16 and 16 x 8 pixels
  };
  // Plain formats count rows and pixels: (12, 4) in R5G6B5 is 4 rows of 128 bytes and 12 x 2.
  // Compressed ones count blocks: in DXT1 the same pixel is in block (3, 1), one row of 16 x 8
  // bytes and 3 x 8 further. For DXT5, (15, 7) is in that block too and gives its start.
  constexpr Case kCases[] = {{Format::R5G6B5, 12, 4, {4 * 128 + 24, 4 * 64 + 24, 4 * 32 + 24}},
                             {Format::A8R8G8B8, 13, 7, {7 * 256 + 52, 7 * 128 + 52, 7 * 64 + 52}},
                             {Format::DXT1, 12, 4, {128 + 24, 64 + 24, 32 + 24}},
                             {Format::DXT3, 12, 4, {256 + 48, 128 + 48, 64 + 48}},
                             {Format::DXT5, 15, 7, {256 + 48, 128 + 48, 64 + 48}}};
  for (const Case& c : kCases) {
    uint32_t level = Create(Describe(kDDSCAPS_TEXTURE | kDDSCAPS_MIPMAP, 64, 32, c.format));
    for (const uint32_t offset : c.offset) {
      SCOPED_TRACE(testing::Message() << uint32_t(c.format) << " at " << offset);
      const uint32_t whole = Lock(level).lpSurface;
      Unlock(level);
      // The right and bottom edges, 16 and 8, are the size of the smallest level, so one rectangle
      // fits all three.
      EXPECT_EQ(Lock(level, Rect{c.x, c.y, 16, 8}).lpSurface - whole, offset);
      Unlock(level);
      level = Attached(level, kDDSCAPS_MIPMAP);
    }
  }
}

TEST_P(Drawing, SurfacesOutliveTheirWindow) {
  Start();
  Fill(primary, {}, kRed);
  ASSERT_TRUE(Shows(5, 5, 0xFF0000));
  // Without the window there is nowhere to show a picture, but fills and flips must still work on
  // the surfaces. The screen is black where the window was.
  DestroySdl2Window(St().hwnd);
  Fill(back, {}, kGreen);
  On(primary, "Flip", 0, 0);
  EXPECT_EQ(Pixel(primary, 5, 5), kGreen);
  EXPECT_TRUE(Shows(5, 5, 0));
}

TEST_P(Drawing, ScreenshotsAreOfWholeFrames) {
  const test::TempFolder shots;
  ::setenv("QV_SHOT_DIR", shots.path().c_str(), 1);
  ::setenv("QV_SHOT_EVERY", "2", 1);
  ::setenv("QV_SHOT_FROM", "3", 1);
  Start();
  Fill(back, {}, kBlue);
  // Of five flips, counted from 3 and taken every second time, only the fourth is saved. Writes to
  // the primary have a count of their own, and the second of them, at y = 200, gives front_00002.
  for (int i = 0; i < 5; ++i) On(primary, "Flip", 0, 0);
  for (const int y : {100, 200}) {
    Put16(Lock(primary, Rect{0, y, 1, y + 1}), 0, 0, kRed);
    Unlock(primary);
  }
  const std::string look = " -format '%f %wx%h %[hex:p{0,0}] %[hex:p{0,200}]\\n' info:";
  EXPECT_EQ(test::RunCommand("convert '" + shots / "*" + "' -alpha off" + look).output,
            "frame_00004.bmp 320x240 0000FF 0000FF\nfront_00002.bmp 320x240 0000FF FF0000\n");
}

// A surface as plain numbers, and blits pixel by pixel.
struct Model {
  uint32_t surface;
  int w, h;
  Format format;
  std::vector<uint32_t> raw;

  // Calls `value` for each pixel of the surface inside `r`, and an empty result leaves the pixel
  // alone. The loop runs over the surface and not over `r`, whose edges may be as far out as
  // INT_MIN and INT_MAX.
  template <class Value>
  void Each(const Rect& r, Value value) {
    for (int y = 0; y < h; ++y) {
      for (int x = 0; x < w; ++x) {
        if (x < r.left || x >= r.right || y < r.top || y >= r.bottom) continue;
        raw[y * w + x] = value(x, y).value_or(raw[y * w + x]);
      }
    }
  }

  // `source` is a copy on purpose of the semantics: a blit within one surface reads all pixels as
  // they were before it. The key is compared with the raw value, before any conversion to the
  // other format.
  void Blit(const Rect& to, const Model source, const Rect& from, std::optional<uint32_t> key) {
    if (from.empty()) return;
    // Gives the source position for a destination pixel. With 0 to 160 showing -8 to 8, pixel 79
    // gives -8 + floor(7.9) = -1, outside the source, and pixel 80 gives 0. In long double, the
    // difference of INT_MAX and INT_MIN does not overflow.
    const auto nearest = [](long double at, long double a, long double b, long double c,
                            long double d) { return c + std::floor((at - a) * (d - c) / (b - a)); };
    Each(to, [&](int x, int y) -> std::optional<uint32_t> {
      const auto sx = nearest(x, to.left, to.right, from.left, from.right);
      const auto sy = nearest(y, to.top, to.bottom, from.top, from.bottom);
      if (sx < 0 || sy < 0 || sx >= source.w || sy >= source.h) return std::nullopt;
      uint32_t value = source.raw[static_cast<size_t>(sy * source.w + sx)];
      if (value == key) return std::nullopt;
      if (source.format == format) return value;
      uint32_t converted = 0;
      gfx::EncodePixel(reinterpret_cast<uint8_t*>(&converted), format,
                       gfx::DecodePixel(reinterpret_cast<uint8_t*>(&value), source.format));
      return converted;
    });
  }
};

TEST_P(Drawing, RandomBlitsAndFillsGiveWhatAPlainModelGives) {
  Start(64, 48);
  // The fixed seed gives the same steps on each run, so a step number in a failure can be found
  // again.
  std::mt19937 random(12);
  const auto below = [&](int n) { return static_cast<int>(random() % n); };
  const auto edge = [&] {
    constexpr int kFar[] = {INT_MIN, INT_MAX, -100000, 100000};
    // One edge in 25 is extreme, the others run from -15 to 74 and so reach past both sides of the
    // largest surface, 64 x 48.
    return below(25) == 0 ? kFar[below(4)] : below(90) - 15;
  };
  const auto rect = [&] {
    Rect r{edge(), edge(), edge(), edge()};
    // One rectangle in ten stays unsorted, so that empty and reversed ones come up too.
    if (below(10) == 0) return r;
    return Rect{std::min(r.left, r.right), std::min(r.top, r.bottom), std::max(r.left, r.right),
                std::max(r.top, r.bottom)};
  };
  // Few colours, so that keys find something.
  const auto color = [&](Format format) {
    // One of five multiples, of which the shift keeps as many top bits as the format has. A random
    // key thus meets about one pixel in five.
    return (1 + below(5)) * 0x2F4A3B17u >> (32 - gfx::BitsPerPixel(format));
  };

  std::vector<Model> models = {{primary, 64, 48, Format::R5G6B5}, {back, 64, 48, Format::R5G6B5}};
  for (const Format format : {Format::R5G6B5, Format::A8R8G8B8, Format::R8G8B8, Format::A4R4G4B4}) {
    const uint32_t caps = format == Format::A4R4G4B4 ? kDDSCAPS_TEXTURE : 0;
    models.push_back({Create(Describe(caps, 51, 37, format)), 51, 37, format});
  }

  for (int step = 0; step < 1500; ++step) {
    // Writes the same new pixels to the surfaces and their models, since fills and blits soon
    // leave little variety.
    if (step % 25 == 0) {
      for (Model& model : models) {
        model.raw.resize(model.w * model.h);
        for (uint32_t& value : model.raw) value = color(model.format);
        Write(model.surface, model.raw);
      }
    }
    // The 6 has to match the number of models: the two screen surfaces and one for each of four
    // formats. Both picks may be the same surface, which makes a blit onto itself.
    Model& to = models[below(6)];
    const Model& from = models[below(6)];
    const std::optional key = below(2) ? std::optional(color(from.format)) : std::nullopt;
    const guest::DDCOLORKEY range{key.value_or(0), key.value_or(0)};
    const Rect source = rect();
    // A pick of back to primary becomes a fill, so this test does not cover a blit between those
    // two.
    if (below(5) == 0 || (to.surface == primary && from.surface == back)) {
      const uint32_t value = color(to.format);
      ASSERT_EQ(Fill(to.surface, source, value), kDD_OK);
      to.Each(source, [&](int, int) { return std::optional(value); });
    } else if (to.surface == back || below(2)) {  // the GPU would filter a stretched one
      const int x = below(80) - 20, y = below(60) - 20;
      // BltFast takes its size from the source. Cut to 200000 either way, x + width stays far from
      // overflowing an int, and an empty rest is skipped.
      const Rect cut = Intersection(source, {-200000, -200000, 200000, 200000});
      if (cut.empty()) continue;
      // The flag is given on each call, so without a key this step has to remove the one that an
      // earlier step left on the surface.
      On(from.surface, "SetColorKey", kDDCKEY_SRCBLT, key ? guest.Put(range) : 0);
      ASSERT_EQ(On(to.surface, "BltFast", x, y, from.surface, Arg(cut), kDDBLTFAST_SRCCOLORKEY),
                kDD_OK);
      to.Blit({x, y, x + cut.width(), y + cut.height()}, from, cut, key);
    } else {
      const Rect destination = rect();
      // Here the key travels with the call in DDBLTFX and overrides the surface's own, which may
      // still be there from a BltFast.
      ASSERT_EQ(
          On(to.surface, "Blt", Arg(destination), from.surface, Arg(source),
             key ? kDDBLT_KEYSRCOVERRIDE : 0, guest.Put(guest::DDBLTFX{.ddckSrcColorkey = range})),
          kDD_OK);
      to.Blit(destination, from, source, key);
    }
    // Not each time: reading would hide a blit that fails to fetch.
    if (step % 5 != 4) continue;
    // Compares all surfaces and not only the last destination, so that a write to the wrong one is
    // found too.
    for (const Model& model : models) {
      ASSERT_TRUE(Read(model.surface) == model.raw)
          << "step " << step << ", surface " << &model - &models[0];
    }
  }
}

TEST_P(Drawing, AStretchedBlitIntoTheBackBufferReadsOnlyItsSource) {
  Start();
  const uint32_t sprite = Create(Describe(0, 8, 8));
  Fill(sprite, {}, kRed);
  // Half of the source rectangle lies outside the 8 x 8 sprite. At ten pixels for one, the sprite
  // begins at 80, and what corresponds to no source pixel stays untouched.
  On(back, "Blt", Arg(Rect{0, 0, 160, 160}), sprite, Arg(Rect{-8, -8, 8, 8}), 0, 0);
  EXPECT_EQ(Pixel(back, 79, 79), 0u);
  EXPECT_EQ(Pixel(back, 80, 80), kRed);
  EXPECT_EQ(Pixel(back, 160, 160), 0u);
  On(back, "Blt", Arg(Rect{INT_MIN, INT_MIN, INT_MAX, INT_MAX}), sprite, 0, 0, 0);
  EXPECT_EQ(Pixel(back, 319, 239), kRed);
  // The sprite's right edge would lie at INT_MAX + 8, which no int can hold, so the call is
  // refused.
  EXPECT_EQ(On(back, "BltFast", INT_MAX, 0, sprite, 0, 0), kDDERR_INVALIDPARAMS);
}

class Drawing3d : public Drawing {
 protected:
  // The order and sizes of the fields have to follow kFvf: four floats for the position, then the
  // colour, 20 bytes in all.
  struct Vertex {
    float x, y, z, rhw;
    uint32_t color;
  };
  static constexpr uint32_t kFvf = gfx::kFvfXyzRhw | gfx::kFvfDiffuse;

  // A right-angled triangle with legs of 40 pixels along the top and the left, so a point like (x
  // + 5, 5) is well inside.
  static std::array<Vertex, 3> Triangle(float x, float z, uint32_t color) {
    return {{{x, 0, z, 1, color}, {x + 40, 0, z, 1, color}, {x, 40, z, 1, color}}};
  }
  // Attaches the depth buffer before the device is made. The tests rely on depth testing from then
  // on without switching it on.
  void StartWithDepth(uint32_t depth) {
    Start();
    const uint32_t zbuffer = Create(Describe(kDDSCAPS_ZBUFFER, 320, 240));
    On(back, "AddAttachedSurface", zbuffer);
    CreateDevice();
    ASSERT_EQ(Fill(zbuffer, {}, depth, kDDBLT_DEPTHFILL), kDD_OK);
  }
};
INSTANTIATE_TEST_SUITE_P(Devices, Drawing3d, testing::Values("gpu"),
                         [](const auto& test) { return std::string(test.param); });

TEST_P(Drawing3d, ANewDeviceDrawsPlainColoursAndTestsDepth) {
  StartWithDepth(0xFFFF);
  const auto drawn = [&](float z, uint32_t color) {
    D3D("DrawPrimitive", gfx::kTriangleList, kFvf, guest.Put(Triangle(0, z, color)), 3, 0);
    return Pixel(back, 5, 5);
  };
  // 0.25 lies before the filled depth and is drawn. The green one at 0.75 is behind that and
  // leaves red, until the depth test is switched off.
  EXPECT_EQ(drawn(0.25f, 0xFFFF0000), kRed);
  EXPECT_EQ(drawn(0.75f, 0xFF00FF00), kRed);
  D3D("SetRenderState", gfx::rs::kZEnable, 0);
  EXPECT_EQ(drawn(0.75f, 0xFF00FF00), kGreen);

  // A stage that has no use for its missing texture still works.
  D3D("SetTextureStageState", 0, gfx::tss::kColorOp, gfx::d3d::kOpSelectArg2);
  constexpr uint32_t kArgFactor = 3;
  D3D("SetTextureStageState", 0, gfx::tss::kColorArg2, kArgFactor);
  D3D("SetRenderState", gfx::rs::kTextureFactor, 0xFF0000FF);
  EXPECT_EQ(drawn(0, 0xFF00FF00), kBlue);
}

TEST_P(Drawing3d, OnlyATextureWithAlphaKeepsThatOfATriangle) {
  Start(320, 240, 32);
  CreateDevice();
  D3D("SetTextureStageState", 0, gfx::tss::kColorOp, gfx::d3d::kOpDisable);
  const auto drawn = [&](uint32_t surface, uint32_t color) {
    D3D("SetRenderTarget", surface, 0);
    D3D("DrawPrimitive", gfx::kTriangleList, kFvf, guest.Put(Triangle(0, 0, color)), 3, 0);
    return Pixel(surface, 1, 1);
  };
  for (const Texel& texel : kTexels) {
    const uint32_t texture =
        Create(Describe(kDDSCAPS_TEXTURE | kDDSCAPS_3DDEVICE, 4, 2, texel.format));
    // For formats with unused bits the alpha is cut to 0x40, so a device that stored it there
    // would leave some of those bits clear.
    const uint32_t color = texel.unused ? ArgbOf(texel) & 0x40FFFFFF : ArgbOf(texel);
    EXPECT_EQ(drawn(texture, color), texel.raw | texel.unused) << uint32_t(texel.format);
  }
  EXPECT_EQ(drawn(back, 0x40112233), 0xFF112233);
}

// However its pixels came there, and whatever alpha they were given.
TEST_P(Drawing3d, OnlyATextureWithAlphaIsSeenThrough) {
  Start(320, 240, 32);
  CreateDevice();
  D3D("SetRenderState", gfx::rs::kSrcBlend, gfx::d3d::kSrcAlpha);
  D3D("SetRenderState", gfx::rs::kDestBlend, gfx::d3d::kInvSrcAlpha);
  const uint32_t triangle = guest.Put(Triangle(0, 0, 0x00FF0000));
  // Draws a red triangle of zero alpha, textured with `texture`, over blue, so only alpha taken as
  // opaque hides the blue. It ends with blending and texturing off and `texture` as the target,
  // because the Clear and draw calls between two looks are meant for it.
  const auto seen = [&](uint32_t texture) {
    D3D("SetRenderTarget", back, 0);
    Fill(back, {}, 0x0000FF);
    D3D("SetTexture", 0, texture);
    D3D("SetTextureStageState", 0, gfx::tss::kColorOp, gfx::d3d::kOpSelectArg1);
    D3D("SetRenderState", gfx::rs::kAlphaBlendEnable, 1);
    D3D("DrawPrimitive", gfx::kTriangleList, kFvf, triangle, 3, 0);
    D3D("SetRenderState", gfx::rs::kAlphaBlendEnable, 0);
    D3D("SetTextureStageState", 0, gfx::tss::kColorOp, gfx::d3d::kOpDisable);
    D3D("SetRenderTarget", texture, 0);
    return Pixel(back, 1, 1);
  };
  for (const Format format : {Format::A8R8G8B8, Format::A1R5G5B5, Format::A4R4G4B4,
                              Format::X8R8G8B8, Format::X1R5G5B5, Format::R5G6B5}) {
    SCOPED_TRACE(uint32_t(format));
    const bool alpha = PixelFormatFromFormat(format).dwRGBAlphaBitMask != 0;
    const uint32_t texture = Create(Describe(kDDSCAPS_TEXTURE | kDDSCAPS_3DDEVICE, 4, 4, format));
    // A new texture is all zero. With alpha that is transparent and blue stays; without, it is
    // opaque black.
    EXPECT_EQ(seen(texture), alpha ? 0xFF0000FF : 0xFF000000) << "new";
    const uint32_t red = alpha ? 0xFF0000FF : 0xFFFF0000;
    D3D("Clear", 0, 0, gfx::kClearColor, 0x00FF0000, 1.0f, 0);
    EXPECT_EQ(seen(texture), red) << "cleared";
    D3D("Clear", 0, 0, gfx::kClearColor, 0, 1.0f, 0);
    // Clears only a corner. The triangle has no texture coordinates and so reads the texel at the
    // origin, which lies in that corner.
    D3D("Clear", 1, Arg(Rect{0, 0, 2, 2}), gfx::kClearColor, 0x00FF0000, 1.0f, 0);
    EXPECT_EQ(seen(texture), red) << "cleared in part";
    D3D("Clear", 0, 0, gfx::kClearColor, 0, 1.0f, 0);
    D3D("DrawPrimitive", gfx::kTriangleList, kFvf, triangle, 3, 0);
    EXPECT_EQ(seen(texture), red) << "drawn into";
  }
}

// Whatever the one before was told, and although that one is released only afterwards.
TEST_P(Drawing3d, ASecondDeviceDrawsAsTheFirstDidAtFirst) {
  Start(320, 240, 32);
  // The fields follow kLitFvf: position, normal, diffuse colour, one pair of texture coordinates.
  struct Lit {
    float x, y, z, nx = 0, ny = 0, nz = -1;
    uint32_t diffuse;
    float u = 0, v = 0;
  };
  constexpr uint32_t kLitFvf = gfx::kFvfXyz | gfx::kFvfNormal | gfx::kFvfDiffuse | gfx::kFvfTex1;
  const uint32_t triangle = guest.Put(std::array<Lit, 3>{
      {{-1, 1, 0.5f, 0, 0, -1, ~0u}, {1, 1, 0.5f, 0, 0, -1, ~0u}, {-1, -1, 0.5f, 0, 0, -1, ~0u}}});
  const uint32_t texture = Create(Describe(kDDSCAPS_TEXTURE, 4, 4));
  Fill(texture, {}, 0x123456);
  // Draws one lit and one plain triangle and sets few states itself. The picture is therefore the
  // same again only if all others have the values they had at first.
  const auto picture = [&] {
    Fill(back, {}, 0x0000FF);
    D3D("SetTexture", 1, texture);  // no stage uses it
    D3D("LightEnable", 0, 1);       // as it is when nobody has set it
    D3D("DrawPrimitive", gfx::kTriangleList, kLitFvf, triangle, 3, 0);
    D3D("SetRenderState", gfx::rs::kLighting, 0);
    D3D("DrawPrimitive", gfx::kTriangleList, kFvf, guest.Put(Triangle(200, 0, 0x8000FF00)), 3, 0);
    return Read(back);
  };
  CreateDevice();
  const std::vector<uint32_t> first = picture();
  EXPECT_EQ(first[1], 0xFFFFFFFF) << "lit";
  // The colour has an alpha of 0x80, but blending is off at first, so the pixel is plain green.
  EXPECT_EQ(first[201], 0xFF00FF00) << "opaque";

  // Changes all that a device remembers: states, stages, textures, matrices, lights, material,
  // clip plane, viewport and target. None of it may pass to the device made next.
  for (uint32_t state = 0; state < 153; ++state) D3D("SetRenderState", state, 1);
  for (uint32_t stage = 0; stage < 8; ++stage) {
    for (uint32_t state = 1; state < 32; ++state) D3D("SetTextureStageState", stage, state, 2);
    D3D("SetTexture", stage, texture);
  }
  const uint32_t other = guest.Alloc(256);
  for (const uint32_t type : {1, 2, 3, 4, 16, 17}) D3D("SetTransform", type, other);
  for (const uint32_t light : {0, 3}) D3D("SetLight", light, other), D3D("LightEnable", light, 1);
  D3D("SetMaterial", guest.Put(gfx::Material{.emissive = {1, 0, 0, 1}}));
  D3D("SetClipPlane", 0, guest.Put(std::array{0.f, 0.f, 0.f, -1.f}));
  D3D("SetViewport", guest.Put(gfx::Viewport{5, 5, 9, 9, 0, 0}));
  D3D("SetRenderTarget", Create(Describe(kDDSCAPS_TEXTURE | kDDSCAPS_3DDEVICE, 16, 16)), 0);

  const uint32_t old = device;
  CreateDevice();
  D3D("SetTexture", 0, texture);
  // The old device goes while the new one has a texture set. Zero says that this was its last
  // reference, and the draw after it must still find the texture.
  EXPECT_EQ(Method("IDirect3DDevice7::Release", old), 0u);
  D3D("DrawPrimitive", gfx::kTriangleList, kFvf, guest.Put(Triangle(0, 0, ~0u)), 3, 0);
  EXPECT_EQ(Pixel(back, 1, 1), 0xFF123456) << "the new device's texture went with the old one";
  // The first picture had no texture at stage 0, so this one is taken off before the comparison.
  D3D("SetTexture", 0, 0);
  EXPECT_TRUE(picture() == first);
}

// A game may make a device only to ask what it can do.
TEST_P(Drawing3d, ADeviceKeepsItsStatesWhileAnotherComesAndGoes) {
  Start(320, 240, 32);
  CreateDevice();
  const uint32_t first = device;
  const uint32_t texture = Create(Describe(kDDSCAPS_TEXTURE, 4, 4));
  const uint32_t target = Create(Describe(kDDSCAPS_TEXTURE | kDDSCAPS_3DDEVICE, 64, 64));
  const uint32_t triangle = guest.Put(Triangle(0, 0, ~0u));
  Fill(texture, {}, 0x80C0FF);
  const auto drawn = [&] {
    Fill(target, {}, 0);
    D3D("DrawPrimitive", gfx::kTriangleList, kFvf, triangle, 3, 0);
    return Read(target);
  };
  D3D("SetTexture", 0, texture);
  D3D("SetViewport", guest.Put(gfx::Viewport{5, 5, 30, 30, 0, 1}));
  D3D("SetRenderState", gfx::rs::kAlphaBlendEnable, 1);
  D3D("SetRenderState", gfx::rs::kSrcBlend, gfx::d3d::kSrcColor);
  D3D("SetRenderTarget", target, 0);
  const std::vector<uint32_t> before = drawn();
  // The source is multiplied by itself: 80 gives 40, C0 gives 91 and FF stays. Pixel (1, 1), at
  // index 65, lies outside the viewport that starts at (5, 5) and stays black.
  EXPECT_EQ(before[10 * 64 + 10], 0xFF4091FF);
  EXPECT_EQ(before[65], 0xFF000000);
  CreateDevice();
  D3D("Release");
  // CreateDevice replaced `device`, and the Release above went to that second one. The first is
  // put back by hand and must draw the same with nothing set again.
  device = first;
  EXPECT_EQ(drawn(), before);
}

TEST_P(Drawing3d, NewSurfacesHoldNothingOfThoseBefore) {
  Start(320, 240, 32);
  CreateDevice();
  D3D("SetTextureStageState", 0, gfx::tss::kColorOp, gfx::d3d::kOpSelectArg1);
  const auto drawn = [&](uint32_t texture) {
    D3D("SetTexture", 0, texture);
    D3D("DrawPrimitive", gfx::kTriangleList, kFvf, guest.Put(Triangle(0, 0, 0xFFFFFFFF)), 3, 0);
    return Pixel(back, 1, 1);
  };
  // Each format goes twice. The second texture may get the memory that the first one left full of
  // 0xFF, and has to start out black all the same.
  for (const Format format : {Format::X8R8G8B8, Format::R5G6B5, Format::DXT5}) {
    for (const bool again : {false, true}) {
      const uint32_t texture = Create(Describe(kDDSCAPS_TEXTURE, 256, 256, format));
      EXPECT_EQ(drawn(texture), 0xFF000000) << uint32_t(format) << again;
      const Desc locked = Lock(texture);
      std::fill_n(GPtr(locked.lpSurface), Self(texture).mem_size(), 0xFF);
      Unlock(texture);
      EXPECT_EQ(drawn(texture), 0xFFFFFFFF);
      // Taken off the stage before the release, so that the device holds no reference to it any
      // longer.
      D3D("SetTexture", 0, 0);
      On(texture, "Release");
    }
  }

  // A new depth buffer has to hold 0, the nearest depth, so the triangle at 0.5 stays hidden.
  // Before its release each one is filled with the farthest, with which a second buffer that kept
  // the contents would let the triangle through.
  for (const bool again : {false, true}) {
    const uint32_t zbuffer = Create(Describe(kDDSCAPS_ZBUFFER, 320, 240));
    On(back, "AddAttachedSurface", zbuffer);
    D3D("SetRenderTarget", back, 0);
    D3D("SetRenderState", gfx::rs::kZEnable, 1);
    Fill(back, {}, 0);
    D3D("DrawPrimitive", gfx::kTriangleList, kFvf, guest.Put(Triangle(0, 0.5f, ~0u)), 3, 0);
    EXPECT_EQ(Pixel(back, 1, 1), 0xFF000000) << again;
    Fill(zbuffer, {}, 0xFFFFFF, kDDBLT_DEPTHFILL);
    On(back, "DeleteAttachedSurface", 0, zbuffer);
    On(zbuffer, "Release");
    // The target is set again after the depth buffer is detached, as it was after attaching.
    D3D("SetRenderTarget", back, 0);
  }

  Fill(back, {}, 0xFFFFFF);
  D3D("Release");
  On(back, "Release");
  On(primary, "Release");
  CreateScreen();
  EXPECT_EQ(Pixel(back, 1, 1), 0xFF000000);
}

TEST_P(Drawing3d, AllFourDrawsObeyADepthFill) {
  // On a 16-bit scale 0x8000 is about 0.5, so triangles at 0.49 pass and the one at 0.51 does not.
  StartWithDepth(0x8000);

  // Five triangles in a row; the last lies behind the filled depth.
  Method("IDirect3D7::CreateVertexBuffer", d3d, guest.Words({16, 0, kFvf, 15}), out, 0);
  const uint32_t buffer = Rd32(out);
  Method("IDirect3DVertexBuffer7::Lock", buffer, 0, out, 0);
  const uint32_t vertices = Rd32(out);
  const auto triangle = [&](int i) { return vertices + 3 * i * sizeof(Vertex); };
  for (int i = 0; i < 5; ++i)
    Wr(triangle(i), Triangle(50.0f * i, i < 4 ? 0.49f : 0.51f, 0xFFFF0000));
  // The same three indices serve both indexed calls. Counted from the first vertex they mean
  // triangle 1; in the buffer call, which starts at vertex 3, they mean vertices 6 to 8, triangle
  // 2.
  const uint32_t indices = guest.Put(std::array<uint16_t, 3>{3, 4, 5});
  D3D("DrawPrimitive", gfx::kTriangleList, kFvf, triangle(0), 3, 0);
  D3D("DrawIndexedPrimitive", gfx::kTriangleList, kFvf, triangle(0), 6, indices, 3, 0);
  D3D("DrawIndexedPrimitiveVB", gfx::kTriangleList, buffer, 3, 6, indices, 3, 0);
  // Starts at vertex 9 with a count far beyond the 15 in the buffer. It has to be cut to the six
  // that are left, triangles 3 and 4. The next call starts past the end and draws nothing.
  D3D("DrawPrimitiveVB", gfx::kTriangleList, buffer, 9, 0x7FFFFFFF, 0);
  D3D("DrawPrimitiveVB", gfx::kTriangleList, buffer, 0x7FFFFFFF, 3, 0);
  for (int i = 0; i < 5; ++i) EXPECT_EQ(Pixel(back, 50 * i + 5, 5), i < 4 ? kRed : 0) << i;
}

TEST(WithoutVulkan, TheSoftwareDeviceDrawsAndTheLogSaysSo) {
  Stage stage;
  stage.display.emplace(320, 240);
  ::setenv("VK_ICD_FILENAMES", "/dev/null", 1);
  testing::internal::CaptureStderr();
  // An empty name asks for no particular device, and with an empty driver list for Vulkan the
  // software one has to step in and say so.
  stage.Open("");
  stage.CreateScreen();
  EXPECT_NE(testing::internal::GetCapturedStderr().find("falling back to the software device"),
            std::string::npos);
  stage.Fill(stage.primary, {}, kGreen);
  EXPECT_TRUE(stage.Shows(5, 5, 0x00FF00));
}

TEST(WithoutVulkan, AThreadFindsThatOutWhileTheMainOneWaits) {
  Stage stage;
  stage.Open("gpu");
  ::setenv("VK_ICD_FILENAMES", "/dev/null", 1);  // it was still there for the window
  EXPECT_TRUE(ShowsWhatAThreadDraws(stage));
}

// Many a game asks for nothing of the display before.
TEST(WithVulkan, TheFirstWindowIsMadeForIt) {
  Stage stage;
  stage.display.emplace(320, 240);
  const uint32_t window = stage.guest.Call("user32.dll", "CreateWindowExA", 0, "static", "", 0, 0,
                                           0, 320, 240, 0, 0, 0, 0);
  EXPECT_TRUE(SDL_GetWindowFlags(SdlWindowFor(window)) & SDL_WINDOW_VULKAN);
}

}  // namespace
}  // namespace recomp::ddraw
