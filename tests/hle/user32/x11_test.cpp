// What an X server and its other programs do to the game's window.
#include "display.h"
#include "hle/user32/fixture.h"
#include "runtime/process/log.h"

// The last one, as its macros would break others.
#include <X11/Xlib.h>

namespace recomp::hle::user32 {
namespace {

class X11 : public Windows {
 protected:
  void Open() {
    ::setenv("SDL_VIDEO_DRIVER", "x11", 1);
    const SDL_PropertiesID host =
        SDL_GetWindowProperties(SdlWindowFor(Create(kPopup | kWsVisible, {}, {320, 200})));
    window = SDL_GetNumberProperty(host, SDL_PROP_WINDOW_X11_WINDOW_NUMBER, 0);
    manager = XOpenDisplay(nullptr);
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
