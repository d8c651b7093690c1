// A guest with windows on SDL's display without a screen. The window layer has one state for the
// whole process, so each test needs a process of its own, as CTest gives it.
#pragma once

#include <SDL3/SDL.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <optional>
#include <ostream>
#include <thread>
#include <utility>
#include <vector>

#include "hle/user32/constants.h"
#include "hle/user32/display.h"
#include "hle/user32/events.h"
#include "hle/user32/host.h"
#include "hle/user32/made_up_events.h"
#include "hle/user32/messages.h"
#include "log_of.h"
#include "runtime/guest_process.h"
#include "runtime/process/process.h"
#include "wait_until.h"

namespace recomp::hle::user32 {

using test::LogOf;
using test::WaitUntil;

// One message without its window. Equality lets a test compare whole lists, and the output shows
// them in hex when they differ.
struct Seen {
  uint32_t msg = 0, wparam = 0, lparam = 0;

  friend bool operator==(const Seen&, const Seen&) = default;
  friend std::ostream& operator<<(std::ostream& out, const Seen& m) {
    return out << std::hex << "{" << m.msg << " " << m.wparam << " " << m.lparam << "}";
  }
};
using Messages = std::vector<Seen>;

inline constexpr uint32_t kPopup = 0x80000000;
inline constexpr uint32_t kFramed = kWsCaption | kWsThickFrame;

// Registers a window class whose procedure is a host function, so a test can read what the guest
// window was sent and decide what it answers.
class Windows : public testing::Test {
 protected:
  // The environment has to name SDL's dummy driver before anything starts the video.
  Windows() {
    ::setenv("SDL_VIDEO_DRIVER", "dummy", 1);
    ::setenv("QV_GFX", "soft", 1);
    g_proc->game.own_cursor = true;
    const gaddr procedure = guest.Function(4, [this](Ctx& c) {
      const uint32_t hwnd = Arg32(c, 0);
      const Seen m{Arg32(c, 1), Arg32(c, 2), Arg32(c, 3)};
      // Recorded before it is answered, so messages that the answer or DefWindowProcA sends in
      // turn come after it in the list.
      sent.push_back(m);
      // An answer without a value passes the message on to DefWindowProcA.
      if (const auto result = answer(hwnd, m)) return *result;
      return User("DefWindowProcA", hwnd, m.msg, m.wparam, m.lparam);
    });
    // The words of a WNDCLASSA: style, procedure, no extra class bytes, 8 extra window bytes, five
    // that stay 0 and the name.
    wnd_class = guest.Words(
        {kCsDblClks, static_cast<uint32_t>(procedure), 0, 8, 0, 0, 0, 0, 0, guest.Text("Game")});
    User("RegisterClassA", wnd_class);
  }

  template <class... Args>
  uint32_t User(const char* name, const Args&... args) {
    return guest.Call("user32.dll", name, args...);
  }

  uint32_t Create(uint32_t style = kPopup, Point at = {}, Size size = {800, 600},
                  const char* cls = "game") {
    // The class was registered as "Game" and is asked for as "game", so creation relies on names
    // being compared without case.
    const uint32_t hwnd =
        User("CreateWindowExA", 0, cls, "Title", style, at.x, at.y, size.w, size.h, 0, 7, 0, 0);
    // Drops the messages of the creation itself, so a test sees only what comes afterwards.
    sent.clear();
    return hwnd;
  }

  // Empties the list as it returns it, so each check covers the messages since the one before.
  Messages Sent() { return std::exchange(sent, {}); }

  // Uses `out` for the message, so whatever a test keeps there is overwritten when one is found.
  std::optional<Msg> Peek(Filter filter = {}, bool remove = true) {
    if (!User("PeekMessageA", out, filter.hwnd, filter.lo, filter.hi, remove)) return std::nullopt;
    return Rd<Msg>(out);
  }

  // Empties the queue of the messages in this range: unless told otherwise, those of the input.
  Messages Taken(uint32_t lo = kWmKeyDown, uint32_t hi = kWmHotKey) {
    Messages taken;
    while (const auto m = Peek({0, lo, hi})) taken.push_back({m->msg, m->wparam, m->lparam});
    return taken;
  }

  // As if SDL had told it.
  void Give(uint32_t hwnd, const SDL_Event& event) {
    // Goes straight to the handler and not through SDL's queue. The event gets the id of the host
    // window behind `hwnd`, which must exist by then.
    HandleSdlEvent(InWindow(event, SDL_GetWindowID(SdlWindowFor(hwnd))));
  }

  // The 0x8000 bit is set while the key is down.
  bool Down(uint32_t vk) { return User("GetKeyState", vk) & 0x8000; }

  static Size HostSize(uint32_t hwnd) {
    Size size;
    SDL_GetWindowSize(SdlWindowFor(hwnd), &size.w, &size.h);
    return size;
  }

  static std::jthread GuestThread(std::function<void()> body) {
    // The capture creates the guest thread on the caller's thread, before the host thread runs.
    // The new thread then has to enter it before `body` makes guest calls. The jthread joins when
    // it is destroyed, so a result that is dropped waits for the body at once.
    return std::jthread([&thread = CreateGuestThread(0), body = std::move(body)] {
      EnterThread(thread);
      body();
    });
  }

  // Declared first because `out` is allocated from it.
  GuestProcess guest;
  const uint32_t out = guest.Alloc(2048);
  uint32_t wnd_class = 0;
  Messages sent;  // to the window procedure
  // A test replaces this to answer chosen messages itself; at first all go to DefWindowProcA.
  std::function<std::optional<uint32_t>(uint32_t hwnd, const Seen&)> answer =
      [](uint32_t, const Seen&) { return std::nullopt; };
};

}  // namespace recomp::hle::user32
