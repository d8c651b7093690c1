// The guest's cursor calls. No image is ever loaded: handles only have to be distinct and stable.
#include <SDL3/SDL_mouse.h>

#include <cmath>
#include <cstring>
#include <filesystem>
#include <string_view>
#include <utility>

#include "gfx/sdl.h"
#include "hle/kernel32/clocks.h"
#include "hle/kernel32/paths.h"
#include "hle/user32/host.h"
#include "hle/user32/main_thread.h"
#include "hle/user32/pointer.h"
#include "hle/user32/window.h"
#include "hle/win32_errors.h"
#include "platform/host_process.h"
#include "runtime/imports/hle.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp::hle::user32 {
namespace {

uint32_t CursorHandle(uint32_t name) {
  return 0x10000 | static_cast<uint16_t>(name);
}

uint32_t IconHandle(uint32_t name) {
  return 0x20000 | static_cast<uint16_t>(name);
}

uint32_t NewImageHandle() {
  static std::atomic<uint32_t> last = 0x30000;
  return last += 16;
}

uint64_t hle_LoadCursorA(Ctx& c) {
  return CursorHandle(Arg32(c, 1));
}
const Registrar r_LoadCursorA("user32.dll", "LoadCursorA", 2, hle_LoadCursorA);

uint64_t hle_LoadIconA(Ctx& c) {
  return IconHandle(Arg32(c, 1));
}
const Registrar r_LoadIconA("user32.dll", "LoadIconA", 2, hle_LoadIconA);

uint64_t hle_LoadImageA(Ctx& c) {
  constexpr uint32_t kIcon = 1, kCursor = 2;
  constexpr uint32_t kFromFile = 0x10;
  const uint32_t name = Arg32(c, 1), type = Arg32(c, 2), flags = Arg32(c, 5);
  if (flags & kFromFile) {
    std::error_code ignored;
    const std::string file = HostPath(GStr(name), PathAccess::kRead);
    return std::filesystem::is_regular_file(file, ignored) ? NewImageHandle()
                                                           : Fail(kErrorFileNotFound);
  }
  if (type == kIcon) return IconHandle(name);
  if (type == kCursor) return CursorHandle(name);
  WarnF("LoadImageA: bitmap resource %X not read; returning a handle\n", name);
  return NewImageHandle();
}
const Registrar r_LoadImageA("user32.dll", "LoadImageA", 6, hle_LoadImageA);

uint64_t hle_SetCursor(Ctx& c) {
  static std::atomic<uint32_t> current = 0;
  return current.exchange(Arg32(c, 0));
}
const Registrar r_SetCursor("user32.dll", "SetCursor", 1, hle_SetCursor);

std::atomic<int32_t> g_cursor_count = 0;  // the cursor is hidden while it is negative

uint64_t hle_ShowCursor(Ctx& c) {
  const bool show = Arg32(c, 0) != 0;
  const int32_t count = g_cursor_count += show ? 1 : -1;
  UpdateSystemCursor();
  return static_cast<uint32_t>(count);
}
const Registrar r_ShowCursor("user32.dll", "ShowCursor", 1, hle_ShowCursor);

// Where the guest has last put the pointer, and when; under g_mu.
struct Recentre {
  Point at;
  uint64_t time_ms = 0;
};
std::optional<Recentre> g_recentre;

// The host's pointer stays where it is.
uint64_t hle_SetCursorPos(Ctx& c) {
  const Point at{static_cast<int32_t>(Arg32(c, 0)), static_cast<int32_t>(Arg32(c, 1))};
  const std::lock_guard lock(g_mu);
  g_recentre = Recentre{at, Milliseconds()};
  g_mouse = at;
  return 1;
}
const Registrar r_SetCursorPos("user32.dll", "SetCursorPos", 2, hle_SetCursorPos);

// Some games keep putting the pointer back, and move a cursor of their own by how far it has come.
// They are told the distance that brings their cursor to the host's pointer.
std::optional<Point> SteeredPosition() {
  constexpr uint64_t kRecentMs = 250;
  if (!Game().game_cursor || !g_pointer_inside) return std::nullopt;
  std::unique_lock lock(g_mu);
  if (!g_recentre || Milliseconds() - g_recentre->time_ms > kRecentMs) return std::nullopt;
  const Point centre = g_recentre->at;
  uint32_t userdata = 0;
  for (const auto& [hwnd, window] : g_windows) {
    if (window.mode.w) userdata = window.userdata;
  }
  lock.unlock();

  Point cursor;
  float kx = 1, ky = 1;
  if (!userdata || !Game().game_cursor(userdata, cursor.x, cursor.y, kx, ky)) return std::nullopt;
  const Point distance = g_real - cursor;
  return centre + Point{Truncated(std::round(static_cast<float>(distance.x) / kx)),
                        Truncated(std::round(static_cast<float>(distance.y) / ky))};
}

uint64_t hle_GetCursorPos(Ctx& c) {
  Wr(Arg(c, 0), SteeredPosition().value_or(g_mouse));
  return 1;
}
const Registrar r_GetCursorPos("user32.dll", "GetCursorPos", 1, hle_GetCursorPos);

// Under g_mu.
std::optional<Rect> g_clip;  // in screen pixels
uint32_t g_clip_window = 0;  // 0 while it waits for one

// A clip may reach one pixel beyond its window's client area.
uint32_t ClipWindow(const Rect& clip) {
  for (const auto& [hwnd, window] : g_windows) {
    const Rect client = RectAt(ClientOrigin(window), ClientSize(window));
    if (window.sdl && clip.left >= client.left && clip.top >= client.top &&
        int64_t{clip.right} - 1 <= client.right && int64_t{clip.bottom} - 1 <= client.bottom) {
      return hwnd;
    }
  }
  return 0;
}

void HoldHostPointer(uint32_t hwnd, bool hold) {
  if (!hwnd || Background() || Game().own_cursor) return;
  CallWithHostWindow(hwnd,
                     [hold](SDL_Window* host) { SDL_SetWindowRelativeMouseMode(host, hold); });
}

uint64_t hle_ClipCursor(Ctx& c) {
  const gaddr rect = Arg(c, 0);
  std::unique_lock lock(g_mu);
  g_clip = rect ? std::optional(Rd<Rect>(rect)) : std::nullopt;
  const uint32_t window = g_clip ? ClipWindow(*g_clip) : 0;
  const uint32_t previous = std::exchange(g_clip_window, window);
  if (g_clip) g_mouse = ClampedInto(g_mouse, *g_clip);
  lock.unlock();
  if (previous != window) HoldHostPointer(previous, false);
  HoldHostPointer(window, true);
  return 1;
}
const Registrar r_ClipCursor("user32.dll", "ClipCursor", 1, hle_ClipCursor);

// SDL puts the pointer back to its place whenever a window fills the screen. A Wayland desktop's X
// server takes that, with a hidden pointer, for a game that only wants to know its motions, and
// locks it. The devices of virtual machines and remote desktops, which tell places instead, then
// cannot move it. So there it is not hidden: it gets a picture that nobody can see.
SDL_Cursor* MakeUnseenCursor() {
  const bool on_x11 = std::string_view(SDL_GetCurrentVideoDriver()) == "x11";
  if (!on_x11 || platform::Variable("WAYLAND_DISPLAY").empty()) return nullptr;
  constexpr uint32_t kAlmostClear = 0x01000000;
  const gfx::SdlObject<SDL_Surface> picture(SDL_CreateSurface(1, 1, SDL_PIXELFORMAT_ARGB8888));
  if (!picture) return nullptr;
  std::memcpy(picture->pixels, &kAlmostClear, sizeof kAlmostClear);
  return SDL_CreateColorCursor(picture.get(), 0, 0);
}

void HideHostCursor() {
  static SDL_Cursor* const unseen = MakeUnseenCursor();
  unseen ? SDL_SetCursor(unseen) : SDL_HideCursor();
}

void ShowHostCursor() {
  SDL_SetCursor(SDL_GetDefaultCursor());
  SDL_ShowCursor();
}

std::atomic<int32_t> g_open_boxes = 0;

// Beside a cursor that the game draws itself, the system's would be a second pointer. But behind a
// message box the game draws nothing.
void ShowOrHideHostCursor() {
  const bool wanted = g_open_boxes > 0 || (g_cursor_count >= 0 && !Game().own_cursor);
  wanted ? ShowHostCursor() : HideHostCursor();
}

}  // namespace

void UpdateSystemCursor() {
  if (g_sdl_up && !Background()) CallOnMainThread(ShowOrHideHostCursor);
}

void NoteMessageBox(bool open) {
  g_open_boxes += open ? 1 : -1;
  if (g_sdl_up) ShowOrHideHostCursor();
}

void AttachClip() {
  std::unique_lock lock(g_mu);
  if (!g_clip || g_clip_window) return;
  const uint32_t window = g_clip_window = ClipWindow(*g_clip);
  lock.unlock();
  HoldHostPointer(window, true);
}

// SDL lets the pointer go when the host's window is destroyed.
void DetachClip(uint32_t hwnd) {
  const std::lock_guard lock(g_mu);
  if (g_clip_window == hwnd) g_clip_window = 0;
}

std::optional<Rect> ClipOf(uint32_t hwnd) {
  const std::lock_guard lock(g_mu);
  return g_clip_window == hwnd ? g_clip : std::nullopt;
}

}  // namespace recomp::hle::user32
