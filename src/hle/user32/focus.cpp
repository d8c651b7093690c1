// The windows that have the focus, are active and have captured the mouse. The guest may set them
// to anything, and input does not depend on them: it goes to the window that the host names.
#include <SDL3/SDL_video.h>

#include <utility>

#include "hle/user32/constants.h"
#include "hle/user32/main_thread.h"
#include "hle/user32/messages.h"
#include "hle/user32/window.h"
#include "runtime/imports/hle.h"

namespace recomp::hle::user32 {
namespace {

// Guarded by g_mu. SetFocus and SetActiveWindow each change one of them, so the focus and the
// active window may differ.
uint32_t g_focus = 0, g_active = 0, g_capture = 0;

// The variable is a template argument, so one body serves every getter here, and the lock covers
// the read.
template <const uint32_t& which>
uint64_t hle_Get(Ctx&) {
  const std::lock_guard lock(g_mu);
  return which;
}
const Registrar r_GetFocus("user32.dll", "GetFocus", 0, hle_Get<g_focus>);
const Registrar r_GetActiveWindow("user32.dll", "GetActiveWindow", 0, hle_Get<g_active>);
const Registrar r_GetForegroundWindow("user32.dll", "GetForegroundWindow", 0, hle_Get<g_active>);
// The point is ignored: the active window is the answer for the whole screen.
const Registrar r_WindowFromPoint("user32.dll", "WindowFromPoint", 2, hle_Get<g_active>, false,
                                  kPortPriority);

template <uint32_t& which>
uint64_t hle_Set(Ctx& c) {
  const std::lock_guard lock(g_mu);
  // Returns the previous handle, as Win32 does. The new one isn't checked, and no message is
  // posted.
  return std::exchange(which, Arg32(c, 0));
}
const Registrar r_SetFocus("user32.dll", "SetFocus", 1, hle_Set<g_focus>);
const Registrar r_SetActiveWindow("user32.dll", "SetActiveWindow", 1, hle_Set<g_active>);
const Registrar r_SetCapture("user32.dll", "SetCapture", 1, hle_Set<g_capture>);

uint64_t hle_ReleaseCapture(Ctx&) {
  const std::lock_guard lock(g_mu);
  g_capture = 0;
  return 1;
}
const Registrar r_ReleaseCapture("user32.dll", "ReleaseCapture", 0, hle_ReleaseCapture);

uint64_t hle_BringWindowToTop(Ctx& c) {
  CallWithHostWindow(Arg32(c, 0), SDL_RaiseWindow);
  return 1;
}
const Registrar r_BringWindowToTop("user32.dll", "BringWindowToTop", 1, hle_BringWindowToTop);

uint64_t hle_SetForegroundWindow(Ctx& c) {
  const uint32_t hwnd = Arg32(c, 0);
  // Comes before the lock, so that g_mu isn't held by this function during the call to the host.
  CallWithHostWindow(hwnd, SDL_RaiseWindow);
  const std::lock_guard lock(g_mu);
  g_focus = g_active = hwnd;
  return 1;
}
const Registrar r_SetForegroundWindow("user32.dll", "SetForegroundWindow", 1,
                                      hle_SetForegroundWindow);

}  // namespace

// True tells the caller that the window wasn't active before. Unlike ActivateApp, it posts no
// messages.
bool MakeActive(uint32_t hwnd) {
  const std::lock_guard lock(g_mu);
  if (g_active == hwnd) return false;
  g_focus = g_active = hwnd;
  return true;
}

void ActivateApp(uint32_t hwnd, bool active) {
  const std::lock_guard lock(g_mu);
  Window* const window = active ? Win(hwnd) : nullptr;
  // Done before the early return below, so it also holds for a window that is already active.
  if (window) window->minimized = false;  // the player has brought it back
  // Nothing to do when the state already fits. If window 7 is active and window 5 reports its
  // loss, both sides are false, and 7 stays active.
  if ((g_active == hwnd) == active) return;
  g_focus = g_active = active ? hwnd : 0;
  if (window) Invalidate(*window);
  Post(hwnd, kWmActivateApp, active);
  Post(hwnd, kWmActivate, active);
  Post(hwnd, active ? kWmSetFocus : kWmKillFocus);
}

// Each handle is cleared only if it still names this window, so another window's focus survives.
void ForgetFocus(uint32_t hwnd) {
  const std::lock_guard lock(g_mu);
  if (g_focus == hwnd) g_focus = 0;
  if (g_active == hwnd) g_active = 0;
}

}  // namespace recomp::hle::user32
