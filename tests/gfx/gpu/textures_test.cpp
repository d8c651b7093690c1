// Pixels into the GPU and out of it again: textures, targets, blits and read-back.
#include <climits>

#include "gpu_fixture.h"

namespace recomp::test {
namespace {

using GpuPixels = GpuTest;
using enum Format;

TEST_F(GpuPixels, EveryPlainFormatArrivesAsItDecodes) {
  Start(13, 7);
  // Rows are 16 pixels of 4 bytes apart, the 64 passed as the pitch, though only 13 are used. Code
  // that took the width for the pitch would go wrong from the second row on.
  const Pixels raw = Noise(16 * 7, 1);
  // Relies on the values from X8R8G8B8 to P8 following each other without a gap.
  for (auto fmt = X8R8G8B8; fmt <= P8; fmt = Format(uint32_t(fmt) + 1)) {
    SCOPED_TRACE(uint32_t(fmt));
    Pixels expected;
    for (int y = 0; y < 7; ++y) {
      const auto* row = reinterpret_cast<const uint8_t*>(&raw[16 * y]);
      // The pitch of a row of x pixels serves as the offset of pixel x. Alpha is forced to full
      // because the back buffer reads as opaque.
      for (int x = 0; x < 13; ++x)
        expected.push_back(DecodePixel(row + RowPitch(fmt, x), fmt) | kBlack);
    }
    const TextureId texture = device().CreateTexture(13, 7, 1, fmt, false);
    device().UpdateTexture(texture, 0, frame_, raw.data(), 64);
    device().SetTexture(0, texture);
    Quad(frame_, kWhite);
    EXPECT_EQ(Read(), expected);

    // The blit comes once straight after the fill and once with a read between them. The red makes
    // a blit that did nothing stand out.
    for (const bool after_a_draw : {false, true}) {
      Fill(kRed);
      if (!after_a_draw) Read();
      device().Blit(raw.data(), 64, fmt, frame_, frame_, false, 0);
      EXPECT_EQ(Read(), expected);
    }
  }
}

TEST_F(GpuPixels, All16BitPixelsComeBackUnchanged) {
  Start(256, 256);
  // There are 256 * 256 = 65536 pixels, so each 16-bit value occurs once. A row is 256 * 2 = 512
  // bytes.
  std::vector<uint16_t> all(0x10000), back(all.size());
  for (size_t i = 0; i < all.size(); ++i) all[i] = uint16_t(i);
  device().BlitFront(all.data(), 512, R5G6B5, frame_, frame_);
  device().ReadBackFront(frame_, back.data(), 512, R5G6B5);
  EXPECT_EQ(back, all);
  EXPECT_EQ(At(255, 255), kBlack) << "the back buffer is another picture";
}

TEST_F(GpuPixels, CompressedTexturesLookAsImageMagickReadsThem) {
  Start(16, 8);
  for (const auto& [fmt, name] : {std::pair{DXT1, "DXT1"}, {DXT3, "DXT3"}, {DXT5, "DXT5"}}) {
    SCOPED_TRACE(name);
    // The picture is two rows of blocks; dividing by 4 turns their bytes into 32-bit words.
    Pixels blocks = Noise(RowPitch(fmt, 16) * 2 / 4, 2);
    // The first colour of a block is the larger one; readers differ over the other order.
    for (size_t i = fmt == DXT1 ? 0 : 2; i < blocks.size(); i += fmt == DXT1 ? 2 : 4) {
      // The low half of the word is the first colour, so its top bit is set and that of the second
      // is cleared: 0x92341234 becomes 0x12349234. In DXT3 and DXT5 two words of alpha come first,
      // hence the start at 2.
      blocks[i] = (blocks[i] | 0x8000) & 0x7FFFFFFF;
    }
    // A DDS header made by hand: the magic number and 18 words up to the pixel format, then 13
    // more, 128 bytes in all. The letters D, X and T are the low bytes of the format code, and the
    // digit from the name is the highest.
    Pixels header = {0x20534444, 124, 0x1007, 8, 16};
    header.resize(19);
    header.insert(header.end(),
                  {32, 4, 0x545844u | uint32_t(name[3]) << 24, 0, 0, 0, 0, 0, 0x1000, 0, 0, 0, 0});
    const std::string file = Bytes(header) + Bytes(blocks);

    const TextureId texture = device().CreateTexture(16, 8, 0, fmt, false);
    device().UpdateTexture(texture, 0, frame_, blocks.data(), RowPitch(fmt, 16));
    device().UpdateTexture(texture, 3, frame_, blocks.data(), 16);  // less than a block
    // This rectangle does not lie on block borders. Neither this update nor the one before may
    // disturb level 0, which is the one compared.
    device().UpdateTexture(texture, 1, {1, 1, 6, 3}, blocks.data(), 32);
    device().SetTexture(0, texture);
    device().SetTextureStageState(0, tss::kColorArg1, d3d::kArgTexture);
    Quad(frame_, kWhite);
    EXPECT_TRUE(Alike(Read(), Convert(file, "dds:input"), 16, 2));

    constexpr uint32_t kAlphaReplicate = 0x20;
    device().SetTextureStageState(0, tss::kColorArg1, d3d::kArgTexture | kAlphaReplicate);
    Quad(frame_, kWhite);
    EXPECT_TRUE(Alike(Read(), Convert(file, "dds:input -alpha set -alpha extract"), 16, 2));
  }
}

TEST_F(GpuPixels, IdsComeFromOneCounterAndImpossibleTexturesGetNone) {
  Start(8, 8);
  // Nine levels are more than a 1x1 texture can have, but it still gets an id. The depth buffer
  // next must get the following number, not the freed one.
  const TextureId first = device().CreateTexture(1, 1, 9, R5G6B5, false);
  device().DestroyTexture(first);
  EXPECT_EQ(device().CreateDepth(8, 8, D16), first + 1);
  const TextureId cube = device().CreateCubeTexture(4, 0, A8R8G8B8);
  EXPECT_EQ(cube, first + 2);
  // Level 2 of a cube of 4 is a single pixel, so the larger rectangle has to be clipped before the
  // one pixel at kRed is read. Faces -1 and 6 do not exist and must be ignored.
  for (const int face : {-1, 0, 5, 6}) device().UpdateCubeTexture(cube, face, 2, frame_, &kRed, 4);
  device().SetTexture(0, cube);
  Quad(frame_, kWhite);
  Read();

  EXPECT_EQ(device().CreateTexture(0, 4, 1, R5G6B5, false), 0u);
  EXPECT_EQ(device().CreateTexture(INT_MAX, 4, 1, R5G6B5, false), 0u);
  EXPECT_EQ(device().CreateTexture(4, 4, 1, DXT1, true), 0u);
  EXPECT_EQ(device().CreateDepth(-1, 4, D16), 0u);
}

TEST_F(GpuPixels, UpdatesAreClippedToTheirLevel) {
  Start(8, 8);
  const TextureId texture = device().CreateTexture(16, 16, 0, A8R8G8B8, true);
  const Pixels image = Noise(100, 3);
  // Level 2 is 4x4 and the image 10 pixels wide, placed at (-1, -2). Texel (0, 0) is therefore
  // image pixel 2 * 10 + 1 = 21, and (3, 3) is 5 * 10 + 4 = 54.
  device().UpdateTexture(texture, 2, {-1, -2, 9, 8}, image.data(), 40);
  // A texture of 16 ends with level 4, so this must change nothing.
  device().UpdateTexture(texture, 5, {0, 0, 1, 1}, image.data(), 40);
  const ColorTarget targets[4] = {{texture, 2}};
  device().SetRenderTargets(targets, 0);
  const Pixels read = Read({0, 0, 5, 4});
  EXPECT_EQ(read[0], image[21]);
  EXPECT_EQ(read[3 * 5 + 3], image[54]);
  EXPECT_EQ(read[4], 0u);

  // An empty target means the back buffer. The single pixel is stretched over an area that is cut
  // at the buffer's corner.
  device().StretchRect({texture, 2}, {0, 0, 1, 1}, {}, {4, 4, 99, 99}, false);
  device().DestroyTexture(texture);
  EXPECT_EQ(At(7, 7), image[21] | kBlack) << "the back buffer is the target again";
  EXPECT_EQ(At(3, 3), kBlack);
}

TEST_F(GpuPixels, ReadsWriteOnlyWhatIsInsideAndTicketsServeOnce) {
  Start(4, 4);
  Fill(0x00FF0000);
  // Of these four pixels only the last is inside the frame. The ticket is taken while the frame is
  // red, so the later green must not reach it.
  const uint32_t ticket = device().StartReadBack({-1, -1, 1, 1});
  device().FinishReadBack(device().StartReadBack(frame_), nullptr, 0, A8R8G8B8);
  device().StartReadBack(frame_);
  Fill(kGreen);
  EXPECT_EQ(Read({3, 3, 5, 5}), (Pixels{kGreen, 0, 0, 0}));
  // The first round gets the red and leaves the three outside pixels at 7. In the second the
  // ticket is spent, so nothing at all is written.
  for (const uint32_t last : {kRed, 7u}) {
    Pixels read(4, 7);
    device().FinishReadBack(ticket, read.data(), 8, A8R8G8B8);
    EXPECT_EQ(read, (Pixels{7, 7, 7, last}));
  }
}

TEST_F(GpuPixels, BlitsLeaveOutTheirKeyAndBlendByAlpha) {
  Start(3, 1);
  Fill(kBlue);
  const uint16_t row[] = {0xF800, 0x07E0, 0};
  // Green is the key, so the blue below it stays.
  device().Blit(row, 6, R5G6B5, frame_, frame_, true, 0x07E0);
  EXPECT_EQ(Read(), (Pixels{kRed, kBlue, kBlack}));
  const uint32_t veil[] = {0x00FFFFFF, 0x80FF0000, kGreen};
  device().BlitBlend(veil, 12, frame_, frame_);
  // Alpha 0 leaves the red, 0x80 mixes red and blue about evenly, and full alpha replaces the
  // black.
  EXPECT_TRUE(Alike(Read(), {kRed, 0x80007F, kGreen}, 3, 1));
  // This key has a bit beyond the 16 of the format. It must match no pixel, so the green is drawn
  // this time.
  device().Blit(row, 6, R5G6B5, frame_, frame_, true, 0x107E0);
  EXPECT_EQ(At(1, 0), kGreen);
}

TEST_F(GpuPixels, AScaledBlitIsBilinearUpToItsEdgesAndKeepsItsScaleWhenClipped) {
  Start(24, 18);
  Pixels image = Noise(8 * 6, 4);
  for (uint32_t& pixel : image) pixel |= kBlack;
  const Pixels scaled =
      Convert(Bytes(image), "-size 8x6 -depth 8 bgra:input -filter Triangle -resize 300%");
  const Pixels white(24 * 18, kWhite);
  Fill(kRed);
  // Sampling beyond the edge of the next image would mix this white into its border.
  device().Blit(white.data(), 96, X8R8G8B8, frame_, frame_, false, 0);  // its neighbour in the pool
  device().Blit(image.data(), 32, X8R8G8B8, {0, 0, 8, 6}, frame_, false, 0);
  EXPECT_TRUE(Alike(Read(), scaled, 24, 2));

  // The target is still 18 rows high, so the scale stays 3 and the visible half is rows 9 to 17 of
  // the full picture.
  device().Blit(image.data(), 32, X8R8G8B8, {0, 0, 8, 6}, {0, -9, 24, 9}, false, 0);
  EXPECT_TRUE(Alike(Read({0, 0, 24, 9}), {scaled.begin() + 24 * 9, scaled.end()}, 24, 2));
  // The width of this target does not fit an int, yet the one green pixel has to cover the whole
  // frame.
  device().Blit(&kGreen, 4, X8R8G8B8, {0, 0, 1, 1}, {INT_MIN, INT_MIN, INT_MAX, INT_MAX}, false, 0);
  EXPECT_EQ(Read(), Pixels(24 * 18, kGreen));
}

// At one screen pixel to a frame pixel even "fsr" must change nothing. The two pictures differ, so
// the second check cannot pass on what the first one left.
TEST_F(GpuPixels, BothKindsOfFrameReachTheScreenExactly) {
  Start(200, 150);
  device().SetPresentFilter("fsr");
  const Pixels front = Noise(200 * 150, 5), back = Noise(200 * 150, 6);
  ShowFrame(front);
  EXPECT_TRUE(Shows(frame_, front));
  device().Blit(back.data(), 800, X8R8G8B8, frame_, frame_, false, 0);
  device().Present();
  EXPECT_TRUE(Shows(frame_, back));
}

}  // namespace
}  // namespace recomp::test
