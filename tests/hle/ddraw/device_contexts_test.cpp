// gdi32's DIB sections and their way onto surfaces.
#include <gtest/gtest.h>

#include <climits>
#include <cstring>

#include "hle/ddraw/stage.h"

namespace recomp::ddraw {
namespace {

constexpr uint32_t kSrcCopy = 0x00CC0020;

class DeviceContexts : public testing::Test, public Stage {
 protected:
  template <class... Args>
  uint32_t Gdi(const char* name, const Args&... args) {
    return guest.Call("gdi32.dll", name, args...);
  }
  uint32_t CreateDib(uint32_t w, uint32_t h, uint32_t bits) {
    // The words begin a BITMAPINFOHEADER: its size of 40, width, height, then one plane in the low
    // half and the bits per pixel in the high half.
    return Gdi("CreateDIBSection", 0, guest.Words({40, w, h, 1 | bits << 16}), 0, out, 0, 0);
  }
  // Leaves the address of the pixels in `out`.
  uint32_t DibContext(int w, int h, int bits) {
    const uint32_t dc = Gdi("CreateCompatibleDC", 0);
    // SelectObject returns what was selected before, here the bitmap that a new context starts
    // with.
    EXPECT_EQ(Gdi("SelectObject", dc, CreateDib(w, h, bits)), 0x00E00000u);
    return dc;
  }
};

TEST_F(DeviceContexts, ABitmapFileArrivesUprightOnTheScreen) {
  const test::TempFolder folder;
  ::setenv("QV_SHOT_DIR", folder.path().c_str(), 1);
  ::setenv("QV_DC_SHOT_EVERY", "1", 1);
  Open("soft", 61, 40);
  CreateScreen();
  const std::string rose = folder / "rose.bmp";
  test::RunCommand("convert rose: -crop 69x46+0+0 -define bmp:subtype=RGB565 " + rose);
  const std::string file = test::Contents(rose);
  // Byte 10 of a BMP file starts the offset of its pixels. Rows in the file run from the bottom
  // up, as in a DIB of positive height, so they can be copied as they are.
  const size_t first_pixel = static_cast<uint8_t>(file.at(10));
  const uint32_t source = DibContext(69, 46, 16);
  std::memcpy(GPtr(Rd32(out)), &file[first_pixel], file.size() - first_pixel);

  ASSERT_EQ(On(primary, "GetDC", out), 0u);
  const uint32_t dc = Rd32(out);
  // Source (1, 2) goes to (-3, -2), so the surface's corner shows source pixel (4, 4), which is
  // why the comparison crops at +4+4. The huge size must be cut to both pictures.
  Gdi("BitBlt", dc, -3, -2, INT_MAX, INT_MAX, source, 1, 2, kSrcCopy);
  // DeleteDC must not end a surface's context, for ReleaseDC still has to accept it below. The
  // wrong surface and a foreign context are refused before that.
  Gdi("DeleteDC", dc);
  EXPECT_EQ(On(back, "ReleaseDC", dc), 0x80070057);
  EXPECT_EQ(On(primary, "ReleaseDC", source), 0x80070057);
  EXPECT_EQ(On(primary, "ReleaseDC", dc), 0u);

  const auto shows_rose = [&](const std::string& picture) {
    return test::RunCommand("compare -metric AE -fuzz 1% '" + rose + "[61x40+4+4]' " + picture +
                            " null: 2>&1")
               .output == "0";
  };
  EXPECT_TRUE(shows_rose(folder / "dc_00001.bmp"));
  EXPECT_TRUE(Shows([&](const test::Screenshot&) {
    display->Save(folder / "screen.png");
    return shows_rose(folder / "screen.png");
  }));
}

TEST_F(DeviceContexts, CopiesKeepInsideAndSurviveOverlapping) {
  for (const int bits : {8, 16, 24, 32}) {
    const uint32_t dc = DibContext(1, -4, bits);
    const uint32_t rows = Rd32(out);
    // The negative height puts the top row first. One pixel fills a row of 4 bytes at each depth,
    // so every word is a row.
    Wr(rows, std::array{1u, 2u, 3u, 4u});
    Gdi("BitBlt", dc, 0, 1, 9, 9, dc, 0, 0, kSrcCopy);
    // This copy and the next two must change nothing: one lies far outside, one has another raster
    // operation, and one comes from a DIB of another depth.
    Gdi("BitBlt", dc, INT_MIN, 0, INT_MIN, 9, dc, INT_MAX, 1, kSrcCopy);
    Gdi("BitBlt", dc, 0, 0, 1, 1, dc, 0, 3, 0x00660046);
    Gdi("BitBlt", dc, 0, 0, 1, 1, DibContext(1, 1, bits == 8 ? 16 : 8), 0, 0, kSrcCopy);
    EXPECT_EQ((Rd<std::array<uint32_t, 5>>(rows)), (std::array{1u, 1u, 2u, 3u, 0u})) << bits;
  }
}

TEST_F(DeviceContexts, DibsOfOtherDepthsOrImpossibleSizesAreRefused) {
  // Besides zero sizes and 4 bits, these are sizes that overflow: 0x40000000 pixels of 4 bytes
  // make a row of 2^32, and 0x80000000 is a height that has no positive counterpart.
  for (const auto& [w, h, bits] : {std::array<uint32_t, 3>{0, 1, 8},
                                   {1, 0, 8},
                                   {1, 1, 4},
                                   {0x40000000, 4, 32},
                                   {1, 0x80000000, 8}}) {
    Wr32(out, 1);
    EXPECT_EQ(CreateDib(w, h, bits), 0u);
    EXPECT_EQ(Rd32(out), 0u);
  }
  const uint32_t dib = CreateDib(100, 50, 24);
  EXPECT_EQ(dib, 0x00F00020u);
  GuestAllocator::Region block;
  ASSERT_TRUE(g_proc->vm.Find(Rd32(out), block));
  // A row of 100 x 3 bytes is 300 long, 50 rows make 15000, and whole pages of 4096 bring that to
  // 16384.
  EXPECT_EQ(block.size, 16384u);
  Gdi("DeleteObject", dib);
  EXPECT_FALSE(g_proc->vm.Find(Rd32(out), block));
}

}  // namespace
}  // namespace recomp::ddraw
