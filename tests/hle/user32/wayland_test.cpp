// On Weston, which ends a program for requests that other desktops forgive.
#include <filesystem>

#include "base/format.h"
#include "child.h"
#include "file_contents.h"
#include "gfx/device.h"
#include "hle/ddraw/present.h"
#include "hle/user32/fixture.h"
#include "hle/user32/pointer.h"
#include "temp_folder.h"
#include "wayland_desktop.h"

namespace recomp::hle::user32 {
namespace {

class Wayland : public Windows {
 protected:
  Wayland() {
    ::setenv("XDG_RUNTIME_DIR", runtime.path().c_str(), 1);
    ::setenv("WAYLAND_DISPLAY", "test", 1);
    ::setenv("SDL_VIDEO_DRIVER", "wayland", 1);
  }

  // Declared before the desktop, so the folder is there when Weston starts and is removed after it
  // has ended.
  const test::TempFolder runtime;
  // With this setting Weston writes down the requests that it gets. The output goes to a file in
  // the folder, where a test can look for them.
  const test::Child desktop{"env WAYLAND_DEBUG=server XDG_RUNTIME_DIR='" + runtime.path().string() +
                            "' weston --no-config --backend=headless-backend.so --socket=test "
                            ">'" +
                            runtime / "log" + "' 2>&1"};
};

// And not with the next events, which a program that ends no longer asks for.
TEST_F(Wayland, WindowsAreHiddenAtOnce) {
  // The socket appears when Weston is ready for programs; SDL's video must not be started before.
  ASSERT_TRUE(WaitUntil([&] { return std::filesystem::exists(runtime / "test"); }));
  const auto asked_for = [&](const std::string& request) {
    const testing::Matcher<std::string> matcher = testing::ContainsRegex(request);
    // Reads the log again at each call, since Weston keeps adding to it.
    return matcher.Matches(test::Contents(runtime / "log"));
  };
  EnsureSdlVideo();
  User("ShowWindow", Create(kPopup, {}, DisplaySize()), 1);
  PumpHostEvents();
  ASSERT_TRUE(WaitUntil([&] { return asked_for("get_toplevel"); }));
  HideHostWindows();
  // No events are pumped after the hiding, so the request must have been sent by HideHostWindows
  // itself. The pattern allows either sign before the object's number.
  EXPECT_TRUE(WaitUntil([&] { return asked_for("xdg_toplevel[@#][0-9]+\\.destroy"); }));
}

TEST_F(Wayland, AWindowThatFillsTheScreenOutlastsBeingRestored) {
  ASSERT_TRUE(WaitUntil([&] { return std::filesystem::exists(runtime / "test"); }));
  EnsureSdlVideo();
  const Size size = DisplaySize();
  const uint32_t hwnd = Create(kPopup, {}, size);
  const auto device = gfx::CreateDevice(GfxBackend(), SdlWindowFor(hwnd));
  ASSERT_TRUE(device);
  device->ResetSwapChain(size.w, size.h, false);
  for (int frame = 0; frame < 50; ++frame) {
    // Shows a window again that already fills the screen, between frames. The remaining frames, 10
    // ms apart, leave Weston half a second to object.
    if (frame < 3) User("ShowWindow", hwnd, 1);
    device->PresentFront();
    SDL_Delay(10);
    // SDL asks the program to close when the desktop has cut it off.
    ASSERT_EQ(Peek({0, kWmClose, kWmClose}), std::nullopt) << frame;
  }
}

class Xwayland : public Windows {
 protected:
  static constexpr Size kScreen{800, 600};
  static constexpr uint32_t kGrey = 0x484848;

  Xwayland() {
    ::setenv("DISPLAY", desktop.x_server().c_str(), 1);
    ::setenv("SDL_VIDEO_DRIVER", "x11", 1);
  }
  // Runs before `desktop` is destroyed, so SDL leaves while its X server is still there.
  ~Xwayland() override { SDL_Quit(); }

  void MovePointer(Point to) const {
    test::RunCommand(desktop.PlayerDoes(FormatText("mousemove %d %d", to.x, to.y)));
  }

  // At this place, on a picture of one colour.
  bool SystemPointerIsSeen(Point at) const {
    constexpr int kReach = 12;
    // Compares the upper four bits of each colour, so 0x4B4B4B still passes for the grey 0x484848,
    // while a black or white pointer does not.
    constexpr uint32_t kButForRounding = 0xF0F0F0;
    // Goes through a square of 12 by 12 pixels to the right of the place and below it.
    for (int i = 0; i < kReach * kReach; ++i) {
      const uint32_t seen = desktop.screen.Rgb(at.x + i % kReach, at.y + i / kReach);
      if ((seen & kButForRounding) != (kGrey & kButForRounding)) return true;
    }
    return false;
  }

  bool PointerReaches(Point place) {
    return WaitUntil([&] {
      // Reading the messages is what brings the pointer's new place in, so the queue is emptied
      // before each look.
      while (Peek()) {
      }
      return g_mouse.load() == place;
    });
  }

  // Made before the constructor's body runs, which needs the name of its X server.
  const test::WaylandDesktop desktop{kScreen.w, kScreen.h};
};

TEST_F(Xwayland, ThePointerStaysFreeInAFullScreen) {
  SetWindowed(true);
  MovePointer({400, 300});
  const uint32_t hwnd = Create(kPopup | kWsVisible, {}, kScreen);
  const auto device = gfx::CreateDevice(GfxBackend(), SdlWindowFor(hwnd));
  ASSERT_TRUE(device);
  device->ResetSwapChain(kScreen.w, kScreen.h, false);
  device->PresentFront();
  ASSERT_TRUE(WaitUntil([&] { return Peek(), SDL_GetMouseFocus() != nullptr; }));
  SetWindowed(false);
  ASSERT_TRUE(WaitUntil([&] {
    return Peek(), (SDL_GetWindowFlags(SdlWindowFor(hwnd)) & SDL_WINDOW_FULLSCREEN) != 0;
  }));
  constexpr Point kPlaces[] = {{100, 200}, {700, 90}, {30, 550}};
  for (const Point place : kPlaces) {
    MovePointer(place);
    // A pointer that the full screen held in place or shut in would not get to these places. It
    // ends at the last of them, 30,550, where the tests below look for it.
    ASSERT_TRUE(PointerReaches(place)) << g_mouse.load().x << ", " << g_mouse.load().y;
  }

  const std::vector<uint32_t> picture(kScreen.w * kScreen.h, kGrey);
  const Rect all = RectAt({}, kScreen);
  device->BlitFront(picture.data(), 4 * kScreen.w, gfx::Format::X8R8G8B8, all, all);
  device->PresentFront();
  // Waits for the last pixel, so that nothing of an older picture is taken for a pointer.
  ASSERT_TRUE(WaitUntil([&] { return desktop.screen.Rgb(kScreen.w - 1, kScreen.h - 1) == kGrey; }));
  EXPECT_FALSE(SystemPointerIsSeen(kPlaces[2])) << "the game draws its own";
  std::atomic<bool> seen = false, answered = false;
  const std::jthread player([&] {
    // The pointer is looked for before the first Escape, while the box is sure not to have been
    // closed by it. If it does not show in time, Escape is pressed anyway and the box does not
    // stay open for ever.
    seen = WaitUntil([&] { return SystemPointerIsSeen(kPlaces[2]); });
    while (!answered) test::RunCommand(desktop.PlayerDoes("key Escape"));
  });
  User("MessageBoxA", hwnd, "Save first?", "Question", 0x23);
  // Ends the loop in the other thread, which the jthread waits for when the test ends.
  answered = true;
  EXPECT_TRUE(seen) << "behind a message box";
}

}  // namespace
}  // namespace recomp::hle::user32
