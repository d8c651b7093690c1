// Where Direct3D has rules of its own, and the order in which recorded work takes effect.
#include <climits>
#include <cmath>

#include "gfx/gpu/matrix.h"
#include "gpu_fixture.h"

namespace recomp::test {
namespace {

// Draws on a black frame of 32 x 32 with the texture stages off, so vertex colours arrive
// unchanged. Most tests read single pixels with At or count the changed ones with Drawn.
class GpuDraws : public GpuTest {
 protected:
  void SetUp() override {
    Start(32, 32);
    UseNoTexture();
  }
  // Without indices the vertices are drawn in their own order.
  void Draw(uint32_t prim, const std::vector<ScreenVertex>& v,
            const std::vector<uint16_t>& indices = {}) {
    device().Draw(prim, ScreenVertex::kFvf, v.data(), v.size(), sizeof v[0],
                  indices.empty() ? nullptr : indices.data(), indices.size());
  }
  // How many pixels were drawn since the last call.
  int Drawn() {
    // The picture has to be read before the fill, which makes the frame black for the next count.
    // The fill goes through Clear, so it reaches no further than the viewport.
    const Pixels pixels = Read();
    Fill(kBlack);
    return int(pixels.size() - std::ranges::count(pixels, kBlack));
  }
  // The red of a white point at the origin that faces the viewer.
  int Lit() {
    // Three floats of position and three of normal. With identity transforms the origin falls on
    // the middle of the frame, pixel (16, 16).
    const float point[] = {0, 0, 0, 0, 0, -1};
    device().SetMaterial({.diffuse = {1, 1, 1, 1}});
    device().Draw(kPointList, kFvfXyz | kFvfNormal, point, 1, sizeof point, nullptr, 0);
    return At(16, 16) >> 16 & 255;
  }
};

TEST_F(GpuDraws, PrimitivesCoverTheirPixels) {
  // The corners of a square, clockwise from the top left. Pixel centres lie at whole coordinates
  // and the right and bottom edges don't count, so the square has 64 pixels. The half a, b, d has
  // those with x + y below 8, which are 8 + 7 + ... + 1 = 36.
  const ScreenVertex a{0, 0}, b{8, 0}, c{8, 8}, d{0, 8};
  Draw(kPointList, {a});
  EXPECT_EQ(At(0, 0), kWhite);
  EXPECT_EQ(Drawn(), 1);

  const struct {
    uint32_t prim;
    std::vector<ScreenVertex> vertices;
    std::vector<uint16_t> indices;
    int pixels;
  } cases[] = {
      {kTriangleFan, {a, b, c, d}, {}, 64},     {kTriangleFan, {d, c, b, a}, {3, 2, 1, 0}, 64},
      {kTriangleStrip, {a, b, d, c}, {}, 64},   {kTriangleStrip, {a, b}, {}, 0},
      {kTriangleList, {a, b, d, c, c}, {}, 36}, {kTriangleList, {a, b, d}, {0, 1, 999}, 36},
      {kTriangleList, {a, d, b}, {}, 0},        {kLineList, {a, b, d, c, {20, 20}}, {}, 16},
      {kLineStrip, {a, b, c}, {}, 16},          {7, {a, b, c}, {}, 0}};
  for (const auto& draw : cases) {
    Draw(draw.prim, draw.vertices, draw.indices);
    // The comparison serves as the tolerance: 1 for line strips, whose last pixel may or may not
    // be drawn, and 0 for the others.
    EXPECT_NEAR(Drawn(), draw.pixels, draw.prim == kLineStrip) << &draw - cases;
  }

  device().SetRenderState(rs::kCullMode, d3d::kCullClockwise);
  Draw(kTriangleList, {a, b, d});
  EXPECT_EQ(Drawn(), 0);
  const ScreenVertex turned[] = {a, d, b};
  // A step of 22 bytes is shorter than the 28 of a vertex, so nothing is drawn. The same vertices
  // then appear through MapDraw, which shows that the step was the reason and not the winding.
  device().Draw(kTriangleList, ScreenVertex::kFvf, turned, 3, 22, nullptr, 0);
  EXPECT_EQ(Drawn(), 0);
  std::memcpy(device().MapDraw(3, sizeof a, 0).vertices, turned, sizeof turned);
  device().DrawMapped(kTriangleList, ScreenVertex::kFvf);
  EXPECT_EQ(Drawn(), 36);
}

TEST_F(GpuDraws, ViewportAndScissorBoundClearsAndDraws) {
  // Cut to the viewport, which starts at (4, 4) and ends with the frame, the first rectangle keeps
  // 2 x 2 pixels and the second 2 x 2. The third is inside out and clears nothing. The extreme
  // values would overflow if widths were computed before the cut.
  const Rect rects[] = {{INT_MIN, INT_MIN, 6, 6}, {30, 30, INT_MAX, INT_MAX}, {9, 9, 1, 1}};
  device().SetViewport({4, 4, UINT_MAX, UINT_MAX, 0, 1});
  device().Clear(3, rects, kClearColor, kRed, 0, 0);
  // Clearing depth and stencil alone must leave the colours as they are, so the count stays 8.
  device().Clear(0, nullptr, kClearDepth | kClearStencil, kRed, 0, 0);
  EXPECT_EQ(Drawn(), 8);
  // Scissor and viewport both apply: columns 4 to 6 and rows 4 to 8 remain.
  device().SetScissor({0, 0, 7, 9});
  device().SetRenderState(rs::kScissorTestEnable, true);
  Quad(frame_, kRed);
  EXPECT_EQ(Drawn(), 3 * 5);
}

TEST_F(GpuDraws, SpotConesRangesAndTheFirstEightLights) {
  // The point lies 30 degrees off the light's axis.
  Light spot{.type = d3d::kSpotLight,
             .diffuse = {1, 1, 1},
             .position = {0, 0, -2},
             .direction = {1, 0, std::sqrt(3.0f)},
             .falloff = 2,
             .theta = 0.5f,
             .phi = 2};
  device().SetLight(40, spot);
  EXPECT_EQ(Lit(), 0);
  device().LightEnable(40, true);
  // The angles are halved: full light within 0.25, none beyond 1. Thirty degrees are about 0.52
  // and lie between, where the light falls off by the cosines. The ratio is about 0.76, squared
  // for the falloff of 2, which gives about 147.
  EXPECT_NEAR(Lit(),
              255 * std::pow((std::sqrt(0.75) - std::cos(1)) / (std::cos(0.25) - std::cos(1)), 2),
              1);
  // The point is 2 away from the light and now out of range.
  spot.range = 1.9f;
  device().SetLight(40, spot);
  EXPECT_EQ(Lit(), 0);

  device().LightEnable(9, true);  // never set: white, along z
  // The eight lights set here are black. With seven of them before it, light 9 is still the eighth
  // and shines; with eight it is left out. The lowest indices count, not the order of enabling,
  // since light 9 was enabled first.
  for (uint32_t i = 0; i < 8; ++i) {
    EXPECT_EQ(Lit(), 255);
    device().SetLight(i, {.type = d3d::kDirectionalLight});
    device().LightEnable(i, true);
  }
  EXPECT_EQ(Lit(), 0);
}

TEST_F(GpuDraws, WeightsBlendBetweenWorlds) {
  gpu::Mat right = gpu::kIdentity, up = gpu::kIdentity;
  // One world moves by half to the right, the other by half upwards.
  right[3][0] = up[3][1] = 0.5f;
  device().SetTransform(d3d::kWorld, right[0].data());
  device().SetTransform(d3d::kWorld1, up[0].data());
  device().SetRenderState(rs::kLighting, false);
  device().SetRenderState(rs::kVertexBlend, 1);
  constexpr uint32_t kOneWeight = 0x6;
  const struct {
    float position[3], weight;
    uint32_t color;
  } point{{}, 0.25f, kGreen};
  device().Draw(kPointList, kOneWeight | kFvfDiffuse, &point, 1, sizeof point, nullptr, 0);
  // The first world gets the weight 0.25 and the second the remaining 0.75, so the point lands at
  // (0.125, 0.375). Half the frame is 16 pixels: 2 to the right and 6 up, where rows count
  // downwards.
  EXPECT_EQ(At(16 + 2, 16 - 6), kGreen);
}

TEST_F(GpuDraws, PretransformedVerticesBringTheirOwnFog) {
  // The fog colour stays black, so the brightness of the white point is the share that the fog
  // leaves.
  const auto fogged = [&](float rhw) {
    const struct {
      float position[4];
      uint32_t specular;
    } point{{1, 1, 0.5f, rhw}, 0x40000000};
    device().Draw(kPointList, kFvfXyzRhw | kFvfSpecular, &point, 1, sizeof point, nullptr, 0);
    return At(1, 1);
  };
  device().SetRenderState(rs::kFogEnable, true);
  // Without a table mode the alpha of the specular colour is that share, here 0x40 of 255.
  EXPECT_EQ(fogged(0), 0xFF404040);
  device().SetRenderState(rs::kFogTableMode, 3);
  // Linear fog from Direct3D's default start 0 to end 1 leaves half at z 0.5. An rhw that is not a
  // number must not matter while z decides.
  EXPECT_LE(Apart(fogged(NAN), 0x808080), 1) << "by z";
  gpu::Mat perspective = gpu::kIdentity;
  // Now the projection takes w from z, and fog goes by w, the inverse of rhw: 50 lies before the
  // fog and 150 behind it. Start and end are equal, which makes a sharp step and must not end in a
  // division by zero.
  perspective[2][3] = 1;
  device().SetTransform(d3d::kProjection, perspective[0].data());
  SetFloat(rs::kFogStart, 100);
  SetFloat(rs::kFogEnd, 100);
  EXPECT_EQ(fogged(1 / 50.0f), kWhite);
  EXPECT_EQ(fogged(1 / 150.0f), kBlack);
}

TEST_F(GpuDraws, AllEightStagesHaveATextureAndTheCascadeEndsAtADisabledOne) {
  constexpr uint32_t kAdd = 7, kArgTemp = 5;
  for (uint32_t s = 0; s < 8; ++s) {
    // Each stage adds a different bit of blue, so the sum tells which stages took part: all eight
    // give 255.
    device().SetTexture(s, Texture({1u << s}, 1));
    device().SetTextureStageState(s, tss::kColorOp, kAdd);
  }
  const auto drawn = [&] { return Quad(frame_, kBlack), At(0, 0) & 255; };
  EXPECT_EQ(drawn(), 255u);
  // Stages 6 and 7 are still set to add, but the cascade ends before them: 1 + 2 + 4 + 8 + 16 =
  // 31.
  device().SetTextureStageState(5, tss::kColorOp, d3d::kOpDisable);
  EXPECT_EQ(drawn(), 31u);
  // Stage 1 now puts 2 + 1 into the temporary register and leaves the current value at 1. Stages 2
  // and 3 add 4 and 8 to that, and stage 4 adds the register in place of its texture.
  device().SetTextureStageState(1, tss::kResultArg, kArgTemp);
  device().SetTextureStageState(4, tss::kColorArg1, kArgTemp);
  EXPECT_EQ(drawn(), 1u + 4 + 8 + (1 + 2));
}

TEST_F(GpuDraws, MipmapsAndTheMatrixOfTwoCoordinates) {
  // Zero levels ask for the full chain, here 2 x 2 and 1 x 1.
  const TextureId texture = device().CreateTexture(2, 2, 0, Format::A8R8G8B8, false);
  const uint32_t top[] = {kRed, kGreen, kRed, kGreen};
  device().UpdateTexture(texture, 0, {0, 0, 2, 2}, top, 8);
  device().UpdateTexture(texture, 1, {0, 0, 1, 1}, &kBlue, 4);
  device().SetTexture(0, texture);
  device().SetTextureStageState(0, tss::kColorOp, d3d::kOpSelectArg1);
  gpu::Mat shift = gpu::kIdentity;
  // With two coordinates the third row does the moving, not the fourth. The quad's only pixel
  // samples at u = 0.5, between the columns; moved to 0.75 it falls into the green one.
  shift[2][0] = 0.25f;
  device().SetTransform(d3d::kTexture0, shift[0].data());
  device().SetTextureStageState(0, tss::kTextureTransformFlags, 2);
  const auto tiny = [&] { return Quad({0, 0, 1, 1}, kWhite), At(0, 0); };
  EXPECT_EQ(tiny(), kGreen);
  // Two texels for each pixel call for level 1, which is used once a mip filter is set.
  device().SetTextureStageState(0, tss::kMipFilter, d3d::kMipPoint);
  EXPECT_EQ(tiny(), kBlue);
  // The large negative bias leads back to level 0. The finest level allowed then wins over the
  // bias, and 5000 is cut to the last level there is.
  device().SetTextureStageState(0, tss::kMipmapLodBias, std::bit_cast<uint32_t>(-1000.0f));
  EXPECT_EQ(tiny(), kGreen);
  device().SetTextureStageState(0, tss::kMaxMipLevel, 5000);
  EXPECT_EQ(tiny(), kBlue);
}

TEST_F(GpuDraws, TheBackBufferCountsAsOpaque) {
  Fill(0x00FF0000);
  // The source is weighted with one minus the target's alpha and the target with its alpha. The
  // fill wrote alpha 0, yet the red has to stay and the green to vanish, as with an alpha of 1.
  device().SetRenderState(rs::kAlphaBlendEnable, true);
  device().SetRenderState(rs::kSrcBlend, d3d::kInvDestAlpha);
  device().SetRenderState(rs::kDestBlend, d3d::kDestAlpha);
  Quad(frame_, kGreen);
  EXPECT_EQ(At(0, 0), kRed);
}

class GpuDepth : public GpuTest, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(GpuWith24Bits, GpuDepth, testing::Bool());

TEST_P(GpuDepth, EveryFormatHidesWhatIsBehindUnlessABiasLiftsIt) {
  // Has to be set before Start, which opens the device with this host.
  host_.depth24 = GetParam();
  Start(8, 8);
  UseNoTexture();
  device().SetRenderState(rs::kZEnable, true);
  for (const Format fmt : {Format::D16, Format::D24X8, Format::D24S8, Format::D32}) {
    SCOPED_TRACE(uint32_t(fmt));
    const DepthId depth = device().CreateDepth(8, 8, fmt);
    device().SetRenderTarget(0, depth);
    device().Clear(0, nullptr, kClearColor | kClearDepth, kBlack, 7, 0);
    device().SetRenderState(rs::kZBias, 0);
    Quad(frame_, kRed, 0.75f);
    Quad(frame_, kGreen, 0.75005f);
    // The bias has to lift by more than 0.00005, so that the first blue pixel shows, and by less
    // than 0.0005, so that the second stays hidden, whatever the format's precision.
    device().SetRenderState(rs::kZBias, 32);
    Quad({1, 0, 2, 1}, kBlue, 0.75005f);
    Quad({2, 0, 3, 1}, kBlue, 0.7505f);
    // The buffer goes while it is still bound and before the read, so draws already recorded with
    // it must still come out right.
    device().DestroyDepth(depth);
    EXPECT_EQ(Read({0, 0, 3, 1}), (Pixels{kRed, kBlue, kRed}));
  }
}

// The device gathers its work and reorders it. A read after each call leaves it no room for that.
class GpuOrder : public GpuTest {
 protected:
  uint32_t Below(uint32_t n) { return uint32_t(random_() % n); }
  // One time in three the whole frame, otherwise 1 to 12 pixels each way.
  Rect Somewhere() { return Below(3) ? Somewhere(1 + Below(12), 1 + Below(12)) : frame_; }
  Rect Somewhere(int w, int h) {
    // Positions from -4 to 15 let rectangles stick out of the 16 x 16 frame on every side.
    const int x = int(Below(20)) - 4, y = int(Below(20)) - 4;
    return {x, y, x + w, y + h};
  }

  // Each choice comes from random_, so the seed alone fixes the sequence of calls. Both ways of
  // playing it must draw the same numbers, so a read in between must not use the generator.
  void RandomCall() {
    TextureId& texture = textures_[Below(3)];
    const auto color = uint32_t(random_());
    const uint32_t* image = &image_[Below(1000)];
    switch (Below(14)) {
      case 0:
        // Target 0 is the back buffer, and depth 0 means none.
        return device().SetRenderTarget(Below(2) ? texture : 0, Below(2) ? depth_ : 0);
      case 1:
        return device().SetTexture(0, texture);
      case 2:
        return device().UpdateTexture(texture, 0, Somewhere(), image, 64);
      case 3:
        return device().FillTexture(texture, Somewhere(), color);
      case 4: {
        const Rect r = Somewhere();
        return device().Clear(1, &r, 1 + Below(3), color, 0.9f, 0);
      }
      case 5:
        return device().Blit(image, 64, Format::R5G6B5, {1, 2, 8, 9}, Somewhere(7, 7), color & 1,
                             *image);
      case 6:
        return device().BlitBlend(image, 64, {0, 0, 5, 5}, Somewhere(10, 10));
      case 7:
        return device().BlitFront(image, 64, Format::X8R8G8B8, {0, 0, 4, 4},
                                  color & 1 ? Somewhere(4, 4) : Somewhere(8, 8));
      case 8: {  // some are wider than a page of the pool
        const int w = 300 + Below(400);
        // A step of 4 bytes moves each row on by one pixel, so rows overlap. The last of 300 rows
        // ends at most 998 pixels after the start, which image_ can supply.
        return device().Blit(image, 4, Format::X8R8G8B8, {0, 0, w, 300}, Somewhere(1, 1), false, 0);
      }
      case 9:
        // The new texture is made before the old one is destroyed, and the old one may still be
        // bound, be the target or be used by work not yet done.
        return device().DestroyTexture(
            std::exchange(texture, Texture({image, image + 256}, 16, true)));
      case 10:
        return color % 8 ? void() : device().Present();
      default:
        return Quad(Somewhere(), color | 0xC0C0C0, 0.1f * float(color % 10));
    }
  }

  // All pictures of the device after the calls.
  Pixels Play(uint32_t seed, bool one_by_one) {
    // Textures, target, depth and both buffers start afresh, so that nothing from the previous
    // play shows in the pictures.
    random_.seed(seed);
    for (TextureId& texture : textures_)
      device().DestroyTexture(std::exchange(texture, Texture(Noise(256, seed), 16, true)));
    device().SetRenderTarget(0, depth_);
    Fill(kBlue);
    device().Present();
    for (int call = 0; call < 30; ++call) {
      RandomCall();
      // The pixel itself is of no interest; reading it forces the work so far to be done.
      if (one_by_one) At(0, 0);
    }
    // Holds the front buffer first, then the back buffer and the three textures. Each is 16 pixels
    // wide, so the result compares as one tall picture.
    Pixels all(256);
    device().ReadBackFront(frame_, all.data(), 64, Format::A8R8G8B8);
    for (const TextureId target : {0u, textures_[0], textures_[1], textures_[2]}) {
      device().SetRenderTarget(target, 0);
      std::ranges::copy(Read(), std::back_inserter(all));
    }
    return all;
  }

  std::mt19937 random_;
  TextureId textures_[3] = {};
  DepthId depth_ = 0;
  Pixels image_ = Noise(4000, 1);
};

TEST_F(GpuOrder, RandomCallsGiveWhatTheyGiveOneByOne) {
  Start(16, 16);
  depth_ = device().CreateDepth(16, 16, Format::D16);
  device().SetRenderState(rs::kZEnable, true);
  for (uint32_t seed = 0; seed < 16; ++seed) {
    ASSERT_TRUE(Alike(Play(seed, false), Play(seed, true), 16, 2)) << "seed " << seed;
  }
}

TEST_F(GpuOrder, ThousandsOfBlitsAndDrawsTakeAFewSubmissions) {
  Start(100, 50);
  const Pixels colors = Noise(5000, 2);
  Pixels expected(5000);
  host_.submissions = 0;
  for (int i = 0; i < 5000; ++i) {  // each leaves its colour in one pixel
    Pixels sprite(8 * 8, kRed);
    // Only the first pixel is not the key colour. The lowest bit keeps it from being equal to the
    // key, whose blue is 0. The other 63 must leave the neighbours alone.
    sprite[0] = expected[i] = colors[i] | 1;
    device().Blit(sprite.data(), 32, Format::X8R8G8B8, {0, 0, 8, 8},
                  {i % 100, i / 100, i % 100 + 8, i / 100 + 8}, true, kRed);
  }
  EXPECT_TRUE(Alike(Read(), expected, 100));
  EXPECT_EQ(host_.submissions, 1);

  const TextureId textures[] = {Texture({kRed}, 1), Texture({kGreen}, 1)};
  host_.submissions = 0;
  for (int i = 0; i < 2000; ++i) {
    // The triangle holds the centre of its own pixel but not those of the neighbours: its slanted
    // side runs where the distances right and down add up to 0.4.
    const float x = i % 100, y = i / 100;
    const ScreenVertex corners[] = {
        {x - 0.4f, y - 0.4f}, {x + 0.8f, y - 0.4f}, {x - 0.4f, y + 0.8f}};
    // The texture changes every 25 draws, 80 runs in all, and these changes must not cost
    // submissions of their own.
    device().SetTexture(0, textures[i / 25 % 2]);
    device().Draw(kTriangleList, ScreenVertex::kFvf, corners, 3, sizeof corners[0], nullptr, 0);
    expected[i] = i / 25 % 2 ? kGreen : kRed;
  }
  device().Present();
  EXPECT_LE(host_.submissions, 2);  // perhaps already the presenter thread's, too
  EXPECT_TRUE(Alike(Read(), expected, 100));
}

TEST_F(GpuOrder, BlitsThatUseUpThePoolKeepTheirImages) {
  Start(20, 1);
  for (int x = 0; x < 20; ++x) {  // each needs a page, and a larger one than the last
    // A step of 0 bytes repeats the one row 300 times. Each image has a single colour, so its
    // pixel shows whether the image was overwritten by a later one before it was drawn.
    const Pixels row(600 + x, image_[x]);
    device().Blit(row.data(), 0, Format::X8R8G8B8, {0, 0, 600 + x, 300}, {x, 0, x + 1, 1}, false,
                  0);
  }
  EXPECT_TRUE(Alike(Read(), {image_.begin(), image_.begin() + 20}, 20));
}

}  // namespace
}  // namespace recomp::test
