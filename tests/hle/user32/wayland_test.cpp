// On Weston, which ends a program for requests that other desktops forgive.
#include <filesystem>

#include "child.h"
#include "gfx/device.h"
#include "hle/ddraw/present.h"
#include "hle/user32/fixture.h"
#include "temp_folder.h"

namespace recomp::hle::user32 {
namespace {

class Wayland : public Windows {
 protected:
  Wayland() {
    ::setenv("XDG_RUNTIME_DIR", runtime.path().c_str(), 1);
    ::setenv("WAYLAND_DISPLAY", "test", 1);
    ::setenv("SDL_VIDEO_DRIVER", "wayland", 1);
  }

  const test::TempFolder runtime;
  const test::Child desktop{"env XDG_RUNTIME_DIR='" + runtime.path().string() +
                            "' weston --no-config --backend=headless-backend.so --socket=test "
                            ">/dev/null 2>&1"};
};

TEST_F(Wayland, AWindowThatFillsTheScreenOutlastsBeingRestored) {
  ASSERT_TRUE(WaitUntil([&] { return std::filesystem::exists(runtime / "test"); }));
  EnsureSdlVideo();
  const Size size = DisplaySize();
  const uint32_t hwnd = Create(kPopup, {}, size);
  const auto device = gfx::CreateDevice(GfxBackend(), SdlWindowFor(hwnd));
  ASSERT_TRUE(device);
  device->ResetSwapChain(size.w, size.h, false);
  for (int frame = 0; frame < 50; ++frame) {
    if (frame < 3) User("ShowWindow", hwnd, 1);
    device->PresentFront();
    SDL_Delay(10);
    // SDL asks the program to close when the desktop has cut it off.
    ASSERT_EQ(Peek({0, kWmClose, kWmClose}), std::nullopt) << frame;
  }
}

}  // namespace
}  // namespace recomp::hle::user32
