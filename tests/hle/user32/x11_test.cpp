// What an X server and its other programs do to the game's window.
#include <dlfcn.h>
#include <poll.h>

#include <atomic>
#include <chrono>
#include <utility>

#include "display.h"
#include "gfx/device.h"
#include "hle/user32/fixture.h"
#include "runtime/process/log.h"

// The last one, as its macros would break others.
#include <X11/Xlib.h>

namespace recomp::hle::user32 {
namespace {

using namespace std::chrono_literals;

// A server that ends after Xlib's next look at the connection, and before it uses that.
std::atomic<test::Display*> ends_after_poll = nullptr;

class X11 : public Windows {
 protected:
  void Open() {
    ::setenv("SDL_VIDEO_DRIVER", "x11", 1);
    host = SdlWindowFor(Create(kPopup | kWsVisible, {}, {320, 200}));
    window = HostWindow();
    manager = XOpenDisplay(nullptr);
  }

  ::Window HostWindow() const {
    return SDL_GetNumberProperty(SDL_GetWindowProperties(host), SDL_PROP_WINDOW_X11_WINDOW_NUMBER,
                                 0);
  }

  static void DestroyWindow() {
    XDestroyWindow(manager, window);
    XSync(manager, False);
  }

  // Between two questions of SDL's: which frame holds the window, and where that is.
  void TakeFrameAwayAmidQuestions() {
    frame = XCreateSimpleWindow(manager, DefaultRootWindow(manager), 0, 0, 400, 300, 0, 0, 0);
    XReparentWindow(manager, window, frame, 0, 0);
    XMoveWindow(manager, window, ++place, 0);
    XSync(manager, False);
    const auto hook = [](void*, XEvent* event) {
      if (event->type == ConfigureNotify) XSetAfterFunction(event->xany.display, TakeFrameAway);
      return true;
    };
    SDL_SetX11EventHook(hook, nullptr);
    ASSERT_TRUE(WaitUntil([] { return PumpHostEvents(), frame == 0; }));
  }

  static int TakeFrameAway(::Display* sdl) {
    XSetAfterFunction(sdl, nullptr);
    XReparentWindow(manager, window, DefaultRootWindow(manager), 0, 0);
    XDestroyWindow(manager, std::exchange(frame, 0));
    return XSync(manager, False);
  }

  test::Display display;
  SDL_Window* host = nullptr;
  int place = 0;
  static inline ::Display* manager = nullptr;
  static inline ::Window window = 0, frame = 0;
};

TEST_F(X11, TheGameOutlastsAWindowManagerThatTakesAFrameAway) {
  Open();
  const std::string log = LogOf([&] {
    for (int i = 0; i < 3; ++i) TakeFrameAwayAmidQuestions();
  });
  EXPECT_EQ(log, "X11: error 3 for request 40\n");
}

TEST_F(X11, TheGameEndsWithItsWindow) {
  const auto lose_window = [&](bool shown) {
    Open();
    if (!shown) SDL_HideWindow(host);
    SDL_FlushEvents(SDL_EVENT_FIRST, SDL_EVENT_LAST);
    DestroyWindow();
    WaitUntil([] { return WaitForHostEvent(1s), PumpHostEvents(), false; });  // as GetMessage does
  };
  for (const bool shown : {true, false}) {
    EXPECT_EXIT(lose_window(shown), testing::ExitedWithCode(1), "the program's window is gone\n");
  }
}

// Its driver would crash over the next frame.
TEST_F(X11, TheGameEndsWithItsWindowAlsoWhileItOnlyDraws) {
  const auto lose_window = [&] {
    Open();
    const auto device = gfx::CreateDevice(gfx::Backend::Gpu, host);
    device->ResetSwapChain(320, 200, /*vsync=*/true);
    DestroyWindow();
    for (;;) device->PresentFront();
  };
  EXPECT_EXIT(lose_window(), testing::ExitedWithCode(1), "the program's window is gone\n");
}

// As it does to draw with OpenGL.
TEST_F(X11, TheGameOutlastsAWindowThatSdlMakesAnew) {
  Open();
  SDL_DestroyRenderer(SDL_CreateRenderer(host, "opengl"));
  PumpHostEvents();
  EXPECT_NE(HostWindow(), window);
}

TEST_F(X11, AServerThatGoesAmidARequestIsNoCrash) {
  const auto lose_display = [&] {
    Open();
    ends_after_poll = &display;
    WaitUntil([] { return PumpHostEvents(), false; });
  };
  EXPECT_EXIT(lose_display(), testing::ExitedWithCode(1),
              "^X11: the connection to the display is lost\n");
}

TEST_F(X11, ADriverThatFailsWithoutADisplayIsNoCrash) {
  const auto lose_display = [&] {
    Open();
    display.EndServer();
    FatalF("gfx: no swap chain");
  };
  EXPECT_EXIT(lose_display(), testing::ExitedWithCode(1),
              "^X11: the connection to the display is lost\n");
}

}  // namespace
}  // namespace recomp::hle::user32

// In place of the C library's.
int poll(pollfd* files, nfds_t count, int timeout) {
  static const auto real = reinterpret_cast<decltype(&::poll)>(::dlsym(RTLD_NEXT, "poll"));
  const int ready = real(files, count, timeout);
  const auto display = recomp::hle::user32::ends_after_poll.exchange(nullptr);
  if (display) display->EndServer();
  return ready;
}
