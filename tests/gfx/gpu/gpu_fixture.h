// What the tests of the GPU device share. All of them run under Vulkan's validation layer, since
// players' drivers forgive less than Mesa's, and fail on whatever error it reports.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <fstream>
#include <string>

#include "gfx/d3d_states.h"
#include "gfx/present_state.h"
#include "gfx/vertex_format.h"
#include "rig.h"

namespace recomp::test {

using namespace gfx;

inline constexpr uint32_t kBlack = 0xFF000000, kWhite = 0xFFFFFFFF;
inline constexpr uint32_t kRed = 0xFFFF0000, kGreen = 0xFF00FF00, kBlue = 0xFF0000FF;

// The largest difference in red, green or blue.
inline int Apart(uint32_t a, uint32_t b) {
  const auto in = [&](int shift) {
    return std::abs(int(a >> shift & 255) - int(b >> shift & 255));
  };
  return std::max({in(0), in(8), in(16)});
}

// Of two pictures `w` wide, without `margin` pixels at their edges.
inline testing::AssertionResult Alike(const Pixels& got, const Pixels& expected, int w,
                                      int levels = 0, int margin = 0) {
  if (got.size() != expected.size()) return testing::AssertionFailure() << "sizes differ";
  for (int y = margin; y < int(got.size()) / w - margin; ++y) {
    for (int x = margin; x < w - margin; ++x) {
      if (Apart(got[y * w + x], expected[y * w + x]) <= levels) continue;
      return testing::AssertionFailure()
             << (testing::Message() << x << ", " << y << " is " << std::hex << got[y * w + x]
                                    << ", not " << expected[y * w + x]);
    }
  }
  return testing::AssertionSuccess();
}

struct ScreenVertex {
  static constexpr uint32_t kFvf = kFvfXyzRhw | kFvfDiffuse | kFvfTex1;
  float x, y, z = 0, rhw = 1;
  uint32_t color = kWhite;
  float u = 0, v = 0;
};

// The layer reads its settings only once in a process.
inline const TempFolder& ProcessFolder() {
  static const TempFolder folder;
  return folder;
}

class GpuTest : public testing::Test {
 protected:
  GpuTest() {
    std::ofstream(folder_ / "vk_layer_settings.txt")
        << "khronos_validation.debug_action = VK_DBG_LAYER_ACTION_LOG_MSG\n"
           "khronos_validation.report_flags = error\n"
           "khronos_validation.log_filename = "
        << folder_ / "validation"
        << "\n";
    ::setenv("VK_LAYER_SETTINGS_PATH", (folder_ / "vk_layer_settings.txt").c_str(), 1);
    ::setenv("VK_INSTANCE_LAYERS", "VK_LAYER_KHRONOS_validation", 1);
    ::setenv("XDG_CACHE_HOME", folder_.path().c_str(), 1);
    ::setenv("LP_NUM_THREADS", "0", 1);  // on a busy machine Mesa's threads mostly wait
  }
  void TearDown() override {
    rig_.device.reset();
    EXPECT_TRUE(std::filesystem::exists(folder_ / "validation")) << "the layer is not installed";
    EXPECT_EQ(Contents(folder_ / "validation").substr(0, 3000), "");
  }

  // A frame of `w` x `h` in a window of that size, unless another is given.
  void Start(int w, int h, int window_w = 0, int window_h = 0) {
    rig_.Open(host(), window_w ? window_w : w, window_h ? window_h : h);
    Reset(w, h);
  }
  void Reset(int w, int h) {
    frame_ = {0, 0, w, h};
    device().ResetSwapChain(w, h, false);
    device().SetViewport({0, 0, uint32_t(w), uint32_t(h), 0, 1});
  }
  virtual ChosenHost& host() { return host_; }
  Device& device() { return *rig_.device; }

  Pixels Read(const Rect& r) {
    Pixels pixels(r.width() * r.height());
    device().ReadBack(r, pixels.data(), 4 * r.width(), Format::A8R8G8B8);
    return pixels;
  }
  Pixels Read() { return Read(frame_); }
  uint32_t At(int x, int y) { return Read({x, y, x + 1, y + 1})[0]; }

  void Fill(uint32_t color) {
    device().Clear(0, nullptr, kClearColor | kClearDepth | kClearStencil, color, 1, 0);
  }
  TextureId Texture(const Pixels& pixels, int w, bool rt = false) {
    const int h = int(pixels.size()) / w;
    const TextureId id = device().CreateTexture(w, h, 1, Format::A8R8G8B8, rt);
    device().UpdateTexture(id, 0, {0, 0, w, h}, pixels.data(), 4 * w);
    return id;
  }
  // Covers exactly these pixels, with the whole of the texture.
  void Quad(const Rect& r, uint32_t color, float z = 0) {
    const float x0 = r.left - 0.5f, y0 = r.top - 0.5f, x1 = r.right - 0.5f, y1 = r.bottom - 0.5f;
    const ScreenVertex fan[] = {{x0, y0, z, 1, color, 0, 0},
                                {x1, y0, z, 1, color, 1, 0},
                                {x1, y1, z, 1, color, 1, 1},
                                {x0, y1, z, 1, color, 0, 1}};
    device().Draw(kTriangleFan, ScreenVertex::kFvf, fan, 4, sizeof fan[0], nullptr, 0);
  }
  void UseNoTexture() { device().SetTextureStageState(0, tss::kColorOp, d3d::kOpDisable); }
  void SetFloat(uint32_t state, float value) {
    device().SetRenderState(state, std::bit_cast<uint32_t>(value));
  }

  // Runs ImageMagick on a file, and gives the pixels that come out.
  Pixels Convert(const std::string& input, const std::string& arguments) {
    std::ofstream(folder_ / "input", std::ios::binary) << input;
    const std::string out = RunCommand("cd '" + folder_.path().string() + "' && convert " +
                                       arguments + " -depth 8 bgra:-")
                                .output;
    Pixels pixels(out.size() / 4);
    std::copy(out.begin(), out.end(), reinterpret_cast<char*>(pixels.data()));
    return pixels;
  }
  static std::string Bytes(const Pixels& pixels) {
    return {reinterpret_cast<const char*>(pixels.data()), 4 * pixels.size()};
  }

  void ShowFrame(const Pixels& pixels) {
    device().BlitFront(pixels.data(), 4 * frame_.right, Format::X8R8G8B8, frame_, frame_);
    device().PresentFront();
  }
  Pixels Screen(const Rect& r) {
    const Screenshot shot = rig_.display.Capture();
    Pixels pixels;
    for (int y = r.top; y < r.bottom; ++y) {
      for (int x = r.left; x < r.right; ++x) pixels.push_back(shot.Rgb(x, y) | kBlack);
    }
    return pixels;
  }
  // Waits until that part of the screen shows the picture.
  testing::AssertionResult Shows(const Rect& r, const Pixels& expected, int levels = 0,
                                 int margin = 0) {
    testing::AssertionResult result = testing::AssertionFailure();
    WaitUntil([&] { return bool(result = Alike(Screen(r), expected, r.width(), levels, margin)); },
              std::chrono::seconds(20));
    return result;
  }
  testing::AssertionResult Shows(const Rect& r, uint32_t color) {
    return Shows(r, Pixels(r.width() * r.height(), color));
  }

  const TempFolder& folder_ = ProcessFolder();
  ChosenHost host_;
  Rig rig_;
  Rect frame_;
};

}  // namespace recomp::test
