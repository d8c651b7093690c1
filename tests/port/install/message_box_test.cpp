/*
 * Shows message boxes over a game window and answers them as a player would, with simulated keys
 * and clicks on a desktop of the test's own. The box blocks the thread that asks, so the player
 * acts from a second thread, which watches the screen for the box before it does anything. Most
 * tests run on Wayland with the game in full screen; the last one checks the layout on a small X11
 * screen.
 */
#include "port/install/message_box.h"

#include <SDL3/SDL_init.h>
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "platform/host_process.h"
#include "port/ui/palette.h"
#include "wayland_desktop.h"

namespace qv::install {
namespace {

using namespace recomp::test;

class MessageBoxes : public testing::Test {
 protected:
  // The variable must be set before SDL starts, as that is when the driver is chosen. The desktop
  // is a member and thus already there.
  MessageBoxes() {
    recomp::platform::SetVariable("SDL_VIDEO_DRIVER", "wayland");
    if (!SDL_Init(SDL_INIT_VIDEO)) throw std::runtime_error(SDL_GetError());
    game = SDL_CreateWindow("Game", 640, 480, 0);
    Paint();
    SDL_SetWindowFullscreen(game, true);
  }
  ~MessageBoxes() override { SDL_Quit(); }

  // Pumping first lets SDL learn the window's new size, so that the surface fetched next fits it.
  // On Wayland a window is not shown until something has been drawn into it.
  void Paint() const {
    SDL_PumpEvents();
    SDL_Surface* const surface = SDL_GetWindowSurface(game);
    SDL_ClearSurface(surface, 0, 0, 1, 1);
    SDL_UpdateWindowSurface(game);
  }

  int Ask() const {
    const SDL_MessageBoxButtonData buttons[] = {
        {SDL_MESSAGEBOX_BUTTON_ESCAPEKEY_DEFAULT, 2, "Cancel"},
        {SDL_MESSAGEBOX_BUTTON_RETURNKEY_DEFAULT, 10, "Retry"},
        {0, 11, "Continue"}};
    const SDL_MessageBoxData box{.window = game,
                                 .title = "Disk full",
                                 .message = "Make room.",
                                 .numbuttons = 3,
                                 .buttons = buttons};
    int chosen = 0;
    EXPECT_TRUE(ShowMessageBox(&box, &chosen)) << SDL_GetError();
    return chosen;
  }

  // What the player does once the box is seen, again and again.
  int Answer(const std::string& xdotool) {
    // The action is repeated because input sent too early may be lost. The pointer goes 5 pixels
    // into the marked colour, so a click hits the highlighted button. The thread is told to stop
    // and joined when Answer returns.
    const std::jthread player([&](const std::stop_token& answered) {
      while (!answered.stop_requested()) {
        const auto lit = desktop.screen.Find(random_map::kMarked);
        if (!lit) continue;
        const std::string to_lit =
            "mousemove " + std::to_string(lit->first + 5) + " " + std::to_string(lit->second + 5);
        RunCommand(desktop.PlayerDoes(to_lit + " " + xdotool));
      }
    });
    const int chosen = Ask();
    // Looks for clicks left in the queue. One that belonged to the box's window would reach the
    // game after the box is gone.
    for (SDL_Event press; SDL_PeepEvents(&press, 1, SDL_GETEVENT, SDL_EVENT_MOUSE_BUTTON_DOWN,
                                         SDL_EVENT_MOUSE_BUTTON_DOWN) > 0;) {
      EXPECT_EQ(SDL_GetWindowFromEvent(&press), game) << "the game would take it for its own";
    }
    return chosen;
  }

  const WaylandDesktop desktop{1000, 700};
  SDL_Window* game = nullptr;
};

TEST_F(MessageBoxes, AreSeenAndAnsweredOverAFullScreenOnWayland) {
  // This is the last pixel of the 1000 by 700 screen: it turns blue once the game covers
  // everything.
  ASSERT_TRUE(WaitUntil([&] { return Paint(), desktop.screen.Rgb(999, 699) == 0xFF; }));
  EXPECT_EQ(Answer("click 1"), 10);
  EXPECT_EQ(Answer("key Return"), 10);
  EXPECT_EQ(Answer("key Escape"), 2);
  EXPECT_EQ(Answer("sleep 0.5 key Right key Return"), 11);  // a key too early is not the box's
  // The main thread is stuck in get() meanwhile, so the box has to work without its help.
  const auto while_main_thread_waits = [&] { return Answer("key Escape"); };
  EXPECT_EQ(std::async(std::launch::async, while_main_thread_waits).get(), 2);
}

TEST_F(MessageBoxes, AreSeenBeforeTheGameHasDrawn) {
  // A new window that has not been painted, so the box has no visible window to stand on.
  game = SDL_CreateWindow("Game", 640, 480, 0);
  EXPECT_EQ(Answer("key Escape"), 2);
}

TEST_F(MessageBoxes, EndWithTheWindowThatAsks) {
  const std::jthread other([this] {
    EXPECT_TRUE(WaitUntil([this] { return desktop.screen.Find(random_map::kMarked).has_value(); }));
    const auto destroy = [](void* window) { SDL_DestroyWindow(static_cast<SDL_Window*>(window)); };
    // The main thread is inside the box at this moment, so this call returns only if the box still
    // runs what is handed to that thread.
    SDL_RunOnMainThread(destroy, game, true);
  });
  EXPECT_EQ(Ask(), -1);
}

TEST(MessageBoxOnX11, KeepsALongTextOnASmallScreen) {
  constexpr int kWidth = 800;
  constexpr uint32_t kBox = 0x383635;
  Display display(kWidth, 600);
  display.StartWindowManager();
  recomp::platform::SetVariable("SDL_VIDEO_DRIVER", "x11");
  std::string text = "Games cannot be saved in /" + std::string(200, 'x') + ";";
  for (int i = 0; i < 20; ++i) text += " allow writing there";

  bool fits = false;
  std::jthread player([&](const std::stop_token& answered) {
    std::optional<std::pair<int, int>> box;
    WaitUntil([&] { return (box = display.Find(kBox)).has_value(); });
    // Starts from the first pixel in the box's colour: if the last column of that row has another
    // colour, the box ends before the screen does. Return is pressed only after this, or the box
    // could be gone.
    fits = box && display.Rgb(kWidth - 1, box->second) != kBox;
    while (!answered.stop_requested()) RunCommand("xdotool key Return");
  });
  ShowMessage(SDL_MESSAGEBOX_WARNING, "Kestrune", text);
  player.request_stop();
  // Joined before `fits` is read, because the other thread writes it.
  player.join();
  EXPECT_TRUE(fits);
}

}  // namespace
}  // namespace qv::install
