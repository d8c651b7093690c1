// Showing, moving and sizing windows, and their coordinates.
#include <SDL3/SDL_events.h>
#include <SDL3/SDL_video.h>

#include <utility>

#include "hle/answer.h"
#include "hle/user32/constants.h"
#include "hle/user32/display.h"
#include "hle/user32/host.h"
#include "hle/user32/main_thread.h"
#include "hle/user32/messages.h"
#include "hle/user32/window.h"
#include "runtime/imports/hle.h"

namespace recomp::hle::user32 {
namespace {

// The numbers are those the guest passes to ShowWindow. One that is not listed, such as 4, neither
// minimizes nor restores and only makes the window visible.
enum : uint32_t {
  kSwHide = 0,
  kSwShowNormal = 1,
  kSwShowMinimized = 2,
  kSwShowMaximized = 3,
  kSwShow = 5,
  kSwMinimize = 6,
  kSwShowMinNoActive = 7,
  kSwRestore = 9,
  kSwShowDefault = 10,
};

// Bits of the flags given to SetWindowPos. The other bits are ignored.
constexpr uint32_t kSwpNoSize = 1;
constexpr uint32_t kSwpNoMove = 2;
constexpr uint32_t kSwpShowWindow = 0x40;

bool Minimizes(uint32_t command) {
  return command == kSwShowMinimized || command == kSwMinimize || command == kSwShowMinNoActive;
}

// There is no maximized state, so kSwShowMaximized counts as restoring. kSwShow is left out on
// purpose of the state: it shows a window without ending its minimized state.
bool Restores(uint32_t command) {
  return command == kSwShowNormal || command == kSwShowMaximized || command == kSwRestore ||
         command == kSwShowDefault;
}

// Gives whether it was visible; nothing for what is no window.
std::optional<bool> SetShown(uint32_t hwnd, uint32_t command) {
  // The lock covers only the guest's state. It is released before the host is called, so what is
  // needed later is copied into locals first.
  std::unique_lock lock(g_mu);
  Window* const window = Win(hwnd);
  if (!window) return std::nullopt;
  // Minimizing also counts as visible; only kSwHide clears the flag.
  const bool was = std::exchange(window->visible, command != kSwHide);
  // Asked to restore a window that is about to fill the screen, a Wayland desktop ends the program.
  const bool restore = Restores(command) && (window->minimized || window->host_minimized);
  // This has to follow the line that works out restore, which reads the old minimized. In the
  // other order a restoring command would clear the flag first, and a window minimized by the
  // guest alone would not be restored. kSwShow and kSwHide leave the flag alone.
  if (Minimizes(command) || Restores(command)) window->minimized = Minimizes(command);
  const bool has_mode = window->mode.w != 0;
  lock.unlock();

  // Captures by value and does not touch the Window, because g_mu is no longer held here.
  CallWithHostWindow(hwnd, [=](SDL_Window* host) {
    command == kSwHide ? SDL_HideWindow(host) : SDL_ShowWindow(host);
    // With a display mode set, the host's window is only shown or hidden, never minimized or
    // restored from here.
    if (has_mode) return;
    if (Minimizes(command)) SDL_MinimizeWindow(host);
    if (restore) SDL_RestoreWindow(host);
  });
  UpdateFullscreen(hwnd);
  return was;
}

// SetShown changes the state first, and the messages follow with g_mu released, so their handlers
// find the new state. SetShown alone is the way to show a window without these messages.
bool ShowWindow(uint32_t hwnd, uint32_t command) {
  const std::optional<bool> was = SetShown(hwnd, command);
  if (!was) return false;
  const bool visible = command != kSwHide;
  // Sent only on a change: showing a window that is already visible sends nothing, and neither
  // does minimizing it.
  if (visible != *was) Send(hwnd, kWmShowWindow, visible);
  // MakeActive stands last because it acts: it must run only for a command that activates and a
  // window that the host has. If it declines, none of the three messages is sent.
  if ((Restores(command) || command == kSwShow) && SdlWindowFor(hwnd) && MakeActive(hwnd)) {
    Send(hwnd, kWmActivateApp, 1);
    Send(hwnd, kWmActivate, 1);
    Send(hwnd, kWmSetFocus);
  }
  // The result is the earlier visibility, not success: showing a hidden window gives 0.
  return *was;
}

uint64_t hle_ShowWindow(Ctx& c) {
  const uint32_t hwnd = Arg32(c, 0), command = Arg32(c, 1);
  return ShowWindow(hwnd, command);
}
const Registrar r_ShowWindow("user32.dll", "ShowWindow", 2, hle_ShowWindow);

uint64_t hle_CloseWindow(Ctx& c) {
  // In this API closing means minimizing; the window is not destroyed.
  ShowWindow(Arg32(c, 0), kSwMinimize);
  return 1;
}
const Registrar r_CloseWindow("user32.dll", "CloseWindow", 1, hle_CloseWindow);

uint64_t hle_IsWindowVisible(Ctx& c) {
  return FieldOf(Arg32(c, 0), &Window::visible);
}
const Registrar r_IsWindowVisible("user32.dll", "IsWindowVisible", 1, hle_IsWindowVisible);

uint64_t hle_IsIconic(Ctx& c) {
  const uint32_t hwnd = Arg32(c, 0);
  // The two flags are kept apart, and either one makes the window iconic to the guest.
  return FieldOf(hwnd, &Window::minimized) || FieldOf(hwnd, &Window::host_minimized);
}
const Registrar r_IsIconic("user32.dll", "IsIconic", 1, hle_IsIconic);

uint64_t hle_IsWindowEnabled(Ctx& c) {
  return FieldOf(Arg32(c, 0), &Window::enabled);
}
const Registrar r_IsWindowEnabled("user32.dll", "IsWindowEnabled", 1, hle_IsWindowEnabled);

// A disabled window still gets input.
uint64_t hle_EnableWindow(Ctx& c) {
  const std::lock_guard lock(g_mu);
  Window* const window = Win(Arg32(c, 0));
  const bool enable = Arg32(c, 1) != 0;
  // Gives whether the window was disabled before: enabling a disabled one gives 1, enabling it
  // again gives 0. An unknown window gives 0 too.
  return window && !std::exchange(window->enabled, enable);
}
const Registrar r_EnableWindow("user32.dll", "EnableWindow", 2, hle_EnableWindow);

// The host's window follows the size, but stays where the player has put it.
void ApplyRect(uint32_t hwnd, Point position, Size size, uint32_t flags) {
  std::unique_lock lock(g_mu);
  Window* const window = Win(hwnd);
  if (!window) return;
  // A part counts as changed only if its flag permits it and the value differs. With flags 1 and a
  // new position, the size argument is ignored and only the move is carried out and reported.
  const bool moved = !(flags & kSwpNoMove) && position != Point{window->x, window->y};
  const bool sized = !(flags & kSwpNoSize) && size != Size{window->w, window->h};
  if (!moved && !sized) return;
  if (moved) {
    window->x = position.x;
    window->y = position.y;
  }
  if (sized) {
    window->w = size.w;
    window->h = size.h;
  }
  // The guest sets the size of the whole window, but the host's window and the size message need
  // the client area. It is worked out here, after w and h are stored and while the lock still
  // protects them.
  const Size client = ClientSize(*window);
  // A window with its own display mode, or one that fills the screen, has a host size that does
  // not depend on the guest's rectangle.
  const bool host_follows = !window->mode.w && !window->fullscreen;
  lock.unlock();

  if (sized && host_follows) ResizeHostWindow(hwnd, client);
  UpdateFullscreen(hwnd);
  // Messages go out last, without the lock, once the stored rectangle and the host agree on the
  // change.
  if (sized) Send(hwnd, kWmSize, 0, Halves(client.w, client.h));
  if (moved) Send(hwnd, kWmMove, 0, Halves(position.x, position.y));
}

// Reads two neighbouring arguments as signed numbers, so 0xFFFFFFFF becomes -1 and a window may
// lie left of or above the screen.
template <class Pair>
Pair PairArg(const Ctx& c, int32_t first) {
  return {static_cast<int32_t>(Arg32(c, first)), static_cast<int32_t>(Arg32(c, first + 1))};
}

uint64_t hle_MoveWindow(Ctx& c) {
  // No flags, so both position and size apply. The sixth argument, whether to repaint, is not
  // read.
  ApplyRect(Arg32(c, 0), PairArg<Point>(c, 1), PairArg<Size>(c, 3), 0);
  return 1;
}
const Registrar r_MoveWindow("user32.dll", "MoveWindow", 6, hle_MoveWindow);

uint64_t hle_SetWindowPos(Ctx& c) {
  const uint32_t hwnd = Arg32(c, 0);
  const uint32_t flags = Arg32(c, 6);
  ApplyRect(hwnd, PairArg<Point>(c, 2), PairArg<Size>(c, 4), flags);
  // Comes after the rectangle is applied, so that the window appears at its new size. The place in
  // the stacking order, argument 1, is not read.
  if (flags & kSwpShowWindow) ShowWindowNoActivate(hwnd);
  return 1;
}
const Registrar r_SetWindowPos("user32.dll", "SetWindowPos", 7, hle_SetWindowPos);

uint64_t hle_GetClientRect(Ctx& c) {
  const std::lock_guard lock(g_mu);
  const Window* const window = Win(Arg32(c, 0));
  // A client rectangle begins at 0,0. For an unknown window the guest's memory stays untouched and
  // the result is 0.
  if (window) Wr(Arg(c, 1), RectAt({}, ClientSize(*window)));
  return window != nullptr;
}
const Registrar r_GetClientRect("user32.dll", "GetClientRect", 2, hle_GetClientRect);

uint64_t hle_GetWindowRect(Ctx& c) {
  const uint32_t hwnd = Arg32(c, 0);
  const gaddr rect = Arg(c, 1);
  // The desktop is answered from the display's size, before any lookup among the windows.
  if (hwnd == kDesktopWindow) {
    Wr(rect, RectAt({}, DisplaySize()));
    return 1;
  }
  const std::lock_guard lock(g_mu);
  const Window* const window = Win(hwnd);
  if (window) Wr(rect, RectAt({window->x, window->y}, {window->w, window->h}));
  return window != nullptr;
}
const Registrar r_GetWindowRect("user32.dll", "GetWindowRect", 2, hle_GetWindowRect);

// Gives the distance by which they have moved. Window 0 stands for the screen.
Point MapPoints(uint32_t from, uint32_t to, gaddr points, uint32_t count) {
  // Both origins are read once, so all points move by the same distance. From a window at 100,50
  // to the screen, the point 5,5 becomes 105,55.
  const Point distance = WindowOrigin(from) - WindowOrigin(to);
  // The points are overwritten in place. With a count of 0 no memory is touched, but the distance
  // is still given.
  for (; count > 0; --count, points += sizeof(Point)) Wr(points, Rd<Point>(points) + distance);
  return distance;
}

uint64_t hle_MapWindowPoints(Ctx& c) {
  const uint32_t from = Arg32(c, 0), to = Arg32(c, 1), points = Arg32(c, 2), count = Arg32(c, 3);
  const Point distance = MapPoints(from, to, points, count);
  return Halves(distance.x, distance.y);
}
const Registrar r_MapWindowPoints("user32.dll", "MapWindowPoints", 4, hle_MapWindowPoints);

uint64_t hle_ClientToScreen(Ctx& c) {
  MapPoints(Arg32(c, 0), 0, Arg(c, 1), 1);
  return 1;
}
const Registrar r_ClientToScreen("user32.dll", "ClientToScreen", 2, hle_ClientToScreen);

uint64_t hle_ScreenToClient(Ctx& c) {
  MapPoints(0, Arg32(c, 0), Arg(c, 1), 1);
  return 1;
}
const Registrar r_ScreenToClient("user32.dll", "ScreenToClient", 2, hle_ScreenToClient);

uint64_t hle_AdjustWindowRect(Ctx& c) {
  const gaddr rect = Arg(c, 0);
  const uint32_t style = Arg32(c, 1);
  // Turns a wanted client rectangle into that of the whole window, in place. The third argument,
  // whether there is a menu, is not read.
  Wr(rect, WithFrame(Rd<Rect>(rect), style));
  return 1;
}
const Registrar r_AdjustWindowRect("user32.dll", "AdjustWindowRect", 3, hle_AdjustWindowRect);

// This one leaves the rectangle as it is.
const Registrar r_AdjustWindowRectEx("user32.dll", "AdjustWindowRectEx", 4, Answer<1>, false,
                                     kPortPriority);

}  // namespace
}  // namespace recomp::hle::user32

// Goes straight to SetShown, so the guest gets none of the messages that ShowWindow sends and the
// active window stays the same.
void recomp::ShowWindowNoActivate(uint32_t hwnd) {
  hle::user32::SetShown(hwnd, hle::user32::kSwShow);
}

void recomp::HideHostWindows() {
  using namespace hle::user32;
  if (!g_sdl_up) return;
  // Hides only what the host shows; the guest's visible flags keep their values.
  for (const uint32_t hwnd : HostedWindows()) CallWithHostWindow(hwnd, SDL_HideWindow);
  CallOnMainThread(SDL_PumpEvents);  // a Wayland desktop would not hear of it before
}
