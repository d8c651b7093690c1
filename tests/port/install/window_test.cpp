/*
 * Clicks at one spot while the page under it changes, to check that a button which has just
 * appeared does not take a click meant for the page before.
 */
#include "port/install/window.h"

#include <SDL3/SDL.h>
#include <gtest/gtest.h>

#include <memory>

#include "hle/user32/made_up_events.h"

namespace qv::install {
namespace {

std::optional<size_t> Click(Window& window, const Page& page, recomp::gfx::PointF at,
                            uint64_t looked_ns = 0) {
  // The list must be freed, the windows in it belong to SDL. The window under test is the only
  // one.
  const std::unique_ptr<SDL_Window*, void (*)(void*)> windows(SDL_GetWindows(nullptr), SDL_free);
  for (const bool down : {true, false}) {
    SDL_Event event = recomp::hle::user32::ButtonEvent(SDL_BUTTON_LEFT, down, 1, at);
    event.button.windowID = SDL_GetWindowID(*windows);
    // Dates the click ahead, as if the page had been looked at that long, so the test need not
    // wait.
    event.common.timestamp = SDL_GetTicksNS() + looked_ns;
    SDL_PushEvent(&event);
  }
  return window.Show(page);
}

TEST(Window, TheSecondHalfOfADoubleClickOnCancelDoesNotClose) {
  const Page copying = {.title = "Copying", .buttons = {"Cancel"}};
  const Page asking = {.title = "Which game?", .buttons = {"Choose a folder…", "Close"}};
  const DrawnPage::Button close = DrawPage(asking, 1, 0).buttons[1];
  const recomp::gfx::PointF at = {static_cast<float>(close.x + 9), static_cast<float>(close.y + 9)};
  SDL_SetHint(SDL_HINT_VIDEO_DRIVER, "dummy");
  Window window;
  ASSERT_EQ(window.error(), "");
  window.Show(copying);
  EXPECT_EQ(Click(window, copying, at), 0u);
  // Close now lies where Cancel was, and this click comes too soon to count.
  EXPECT_EQ(Click(window, asking, at), std::nullopt);
  EXPECT_EQ(Click(window, asking, at, SDL_NS_PER_SECOND), 1u);
}

}  // namespace
}  // namespace qv::install
