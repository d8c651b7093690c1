// The guest's windows, as the files of the window layer share them.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "hle/user32/geometry.h"
#include "runtime/memory/guest.h"

struct SDL_Window;

namespace recomp::hle::user32 {

// Guards the windows, their classes, the queues, timers and hot keys, and the cursor's clip. It is
// never held while SDL, a hook or guest code runs.
extern std::recursive_mutex g_mu;

struct Window : Placement {
  uint32_t hwnd = 0;
  uint32_t tid = 0;  // the thread that made it, and gets its messages
  std::string cls;
  uint32_t class_style = 0;
  std::string title;  // Windows-1252; of a control, its text

  // The window's words.
  uint32_t wndproc = 0, exstyle = 0, parent = 0, id = 0, hinst = 0, userdata = 0;
  std::vector<uint8_t> extra;

  bool visible = false, enabled = true, minimized = false;
  bool ending = false;  // DestroyWindow is under way

  // The host's window, which only those without WS_CHILD have.
  SDL_Window* sdl = nullptr;
  uint32_t sdl_id = 0;
  bool host_minimized = false;
  Size mode;  // the display mode that the game chose; width 0 for none
  bool fullscreen = false;
  Size fullscreen_for;                    // the screen size for which that was decided
  uint64_t late_fullscreen_until_ms = 0;  // till then the host may still grant what we took back

  // Painting, in client pixels.
  bool paint = false;  // WM_PAINT is due, for `inv`
  Rect inv;
  Rect painting;  // of the WM_PAINT that was taken last

  // The built-in controls.
  uint32_t sel_lo = 0, sel_hi = 0, limit = 30000;
  uint32_t font = 0, image = 0, check = 0;

  // What the game draws into.
  Size PictureSize() const { return mode.w ? mode : ClientSize(*this); }
};

// The live windows by handle, which is in the order of their creation. This and Win under g_mu.
extern std::map<uint32_t, Window> g_windows;
Window* Win(uint32_t hwnd);  // null for what is no window

// One field of a window, or zero.
template <class T>
T FieldOf(uint32_t hwnd, T Window::*field) {
  const std::lock_guard lock(g_mu);
  const Window* const window = Win(hwnd);
  return window ? window->*field : T{};
}

// These take the lock themselves, and give zeros for what is no window.
Point WindowOrigin(uint32_t hwnd);  // of the client area, in screen pixels
uint32_t HwndForSdl(uint32_t sdl_id);
std::vector<uint32_t> HostedWindows();  // all that have a host window
uint32_t NewestHostedWindow();

// classes.cpp, under g_mu
struct WndClass {
  uint32_t style = 0, wndproc = 0, wnd_extra = 0;
};
std::string ClassKey(uint32_t name);  // a text's address, or a number
const WndClass* FindClass(const std::string& key);

// focus.cpp
bool MakeActive(uint32_t hwnd);                // false when it was already
void ActivateApp(uint32_t hwnd, bool active);  // the host's window has gained or lost the focus
void ForgetFocus(uint32_t hwnd);

// painting.cpp, under g_mu. Without a rectangle: all of the window.
void Invalidate(Window& window, const std::optional<Rect>& rect = std::nullopt);

// display.cpp: makes the host's window full screen or not, as the guest's now asks for.
void UpdateFullscreen(uint32_t hwnd);
void UndoLateFullscreen(uint32_t hwnd);  // when the host has made the window full screen
void ResizeHostWindow(uint32_t hwnd, Size pixels);

}  // namespace recomp::hle::user32
