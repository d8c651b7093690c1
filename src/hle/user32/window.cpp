// A window's life, and the ways to find one.
#include "hle/user32/window.h"

#include <SDL3/SDL_video.h>

#include <utility>

#include "base/find_in.h"
#include "hle/answer.h"
#include "hle/ddraw/present.h"
#include "hle/kernel32/text.h"
#include "hle/user32/constants.h"
#include "hle/user32/display.h"
#include "hle/user32/host.h"
#include "hle/user32/main_thread.h"
#include "hle/user32/messages.h"
#include "hle/user32/pointer.h"
#include "runtime/imports/hle.h"
#include "runtime/memory/heaps.h"
#include "runtime/process/log.h"
#include "runtime/threads/thread.h"

namespace recomp::hle::user32 {

std::recursive_mutex g_mu;
std::map<uint32_t, Window> g_windows;

Window* Win(uint32_t hwnd) {
  return FindIn(g_windows, hwnd);
}

Point WindowOrigin(uint32_t hwnd) {
  const std::lock_guard lock(g_mu);
  const Window* const window = Win(hwnd);
  return window ? ClientOrigin(*window) : Point{};
}

// The host pointer is tested as well as the id because a child window has an `sdl_id` of 0, and a
// search for 0 would otherwise find one.
uint32_t HwndForSdl(uint32_t sdl_id) {
  const std::lock_guard lock(g_mu);
  for (const auto& [hwnd, window] : g_windows) {
    if (window.sdl && window.sdl_id == sdl_id) return hwnd;
  }
  return 0;
}

// The handles are copied out so that the caller can go through them without the lock. A window may
// be gone by the time its handle is used.
std::vector<uint32_t> HostedWindows() {
  const std::lock_guard lock(g_mu);
  std::vector<uint32_t> handles;
  for (const auto& [hwnd, window] : g_windows) {
    if (window.sdl) handles.push_back(hwnd);
  }
  return handles;
}

// Handles grow as windows are made and the map is sorted by them, so walking it backwards meets
// the newest first. Children have no host window and are passed over.
uint32_t NewestHostedWindow() {
  const std::lock_guard lock(g_mu);
  for (auto entry = g_windows.rbegin(); entry != g_windows.rend(); ++entry) {
    if (entry->second.sdl) return entry->first;
  }
  return 0;
}

namespace {

// Laid out as the CREATESTRUCTA of 32-bit Windows, because ProcedureAccepts copies it to the guest
// byte for byte: twelve words, 48 bytes. The order is that of CreateWindowExA's arguments
// reversed, so neither the order nor the widths may change.
struct CreateStructA {
  uint32_t create_params, instance, menu, parent;
  int32_t h, w, y, x;
  uint32_t style, name, class_name, exstyle;
};

constexpr auto kUseDefault = static_cast<int32_t>(0x80000000);
constexpr Size kDefaultSize{640, 480};
constexpr uint32_t kCreateFailed = 0xFFFFFFFF;
constexpr uint32_t kHandleStep = 16;

// Starts one step past the desktop's handle, so the first window does not share it. It is atomic
// because CreateSdl2Window takes a handle without holding g_mu.
std::atomic<uint32_t> g_next_hwnd = kDesktopWindow + kHandleStep;

// The calling thread becomes the window's owner. No lookup finds the window until Enter has put it
// into the map.
Window NewWindow(const Placement& placement) {
  Window window{placement};
  window.hwnd = g_next_hwnd.fetch_add(kHandleStep);
  window.tid = CurrentThread()->tid;
  return window;
}

// Fills in the caller's own record, so it must run before Enter copies that record into the map.
// It also has to be called without g_mu, since SDL runs here.
void GiveHostWindow(Window& window, const std::string& utf8_title, SDL_WindowFlags flags) {
  EnsureSdlVideo();
  UpdateSystemCursor();
  const Size size = ToPoints(ClientSize(window), g_desktop_density);
  // The wait lets the lambda use this frame's variables by reference, and has both SDL fields set
  // before the caller goes on.
  CallOnMainThreadAndWait([&] {
    window.sdl = SDL_CreateWindow(utf8_title.c_str(), size.w, size.h, flags);
    if (!window.sdl) FatalF("SDL_CreateWindow: %s", SDL_GetError());
    window.sdl_id = SDL_GetWindowID(window.sdl);
  });
}

// The map gets a copy. From here on, changes must go through Win, as the caller's record no longer
// counts.
void Enter(const Window& window) {
  const std::lock_guard lock(g_mu);
  g_windows.emplace(window.hwnd, window);
}

// Drops the window and what hangs on it under one hold of the lock, so other threads don't see
// half of it. The host pointer is read before the erase, which discards the record of it, and used
// after the lock is released, since SDL must not run under g_mu. An unknown handle gives a null
// host.
void Remove(uint32_t hwnd) {
  SDL_Window* host = nullptr;
  {
    const std::lock_guard lock(g_mu);
    host = FieldOf(hwnd, &Window::sdl);
    g_windows.erase(hwnd);
    DetachClip(hwnd);
    KillTimersOf(hwnd);
    ForgetFocus(hwnd);
  }
  if (host) CallOnMainThread([host] { hle::DestroyHostWindow(host); });
}

// Passing over windows that are ending is what lets DestroyChildren finish: a child stays in the
// map while its last messages are sent, and would otherwise be returned again.
uint32_t FirstChildOf(uint32_t parent) {
  const std::lock_guard lock(g_mu);
  for (const auto& [hwnd, window] : g_windows) {
    if ((window.style & kWsChild) && window.parent == parent && !window.ending) return hwnd;
  }
  return 0;
}

void DestroyChildren(uint32_t parent);

// Tests and sets the flag under one lock, so of several calls for the same window just the first
// gets true.
bool BeginsToEnd(uint32_t hwnd) {
  const std::lock_guard lock(g_mu);
  Window* const window = Win(hwnd);
  return window && !std::exchange(window->ending, true);
}

// Its hot keys outlive it. A window's procedure may ask for the end of one that is ending already,
// such as its parent.
void Destroy(uint32_t hwnd) {
  if (!BeginsToEnd(hwnd)) return;
  // The window stays in the map until both messages are sent, so its procedure can still use the
  // handle. For a parent P with a child C the order is: WM_DESTROY to P, WM_DESTROY and
  // WM_NCDESTROY to C, then WM_NCDESTROY to P.
  Send(hwnd, kWmDestroy);
  DestroyChildren(hwnd);
  Send(hwnd, kWmNcDestroy);
  Remove(hwnd);
}

// Searches afresh on each turn instead of holding an iterator, because Destroy runs guest code and
// erases entries. Children made meanwhile are found too.
void DestroyChildren(uint32_t parent) {
  while (const uint32_t child = FirstChildOf(parent)) Destroy(child);
}

CreateStructA ReadCreateArguments(const Ctx& c) {
  const auto number = [&c](int32_t i) { return static_cast<int32_t>(Arg32(c, i)); };
  CreateStructA create{.create_params = Arg32(c, 11),
                       .instance = Arg32(c, 10),
                       .menu = Arg32(c, 9),
                       .parent = Arg32(c, 8),
                       .h = number(7),
                       .w = number(6),
                       .y = number(5),
                       .x = number(4),
                       .style = Arg32(c, 3),
                       .name = Arg32(c, 2),
                       .class_name = Arg32(c, 1),
                       .exstyle = Arg32(c, 0)};
  // The default in x decides for y as well: x = 0x80000000 with y = 50 gives 0,0. The width
  // decides for the height in the same way.
  if (create.x == kUseDefault) create.x = create.y = 0;
  if (create.w == kUseDefault) {
    create.w = kDefaultSize.w;
    create.h = kDefaultSize.h;
  }
  return create;
}

// The lock is held throughout because the class pointer leads into a table that g_mu guards. An
// unknown class returns before NewWindow, and so uses up no handle.
std::optional<Window> WindowOfClass(const std::string& key, const CreateStructA& create) {
  const std::lock_guard lock(g_mu);
  const WndClass* const wnd_class = FindClass(key);
  if (!wnd_class) return std::nullopt;
  Window window = NewWindow({create.style, create.x, create.y, create.w, create.h});
  window.cls = key;
  // Style and procedure are copied from the class, so a later SetWindowLongA changes this window
  // alone.
  window.class_style = wnd_class->style;
  window.wndproc = wnd_class->wndproc;
  window.extra.resize(wnd_class->wnd_extra);
  window.title = GStr(create.name);
  window.exstyle = create.exstyle;
  window.parent = create.parent;
  // For a child, the menu argument carries the control's id instead of a menu.
  window.id = create.style & kWsChild ? create.menu : 0;
  window.hinst = create.instance;
  return window;
}

// The window must be in the map already, for the procedure may use its handle. The arguments go
// into a heap block because the guest needs an address that it can read. WM_NCCREATE refuses with
// 0 and WM_CREATE with -1; after a refusal of the first, the second is not sent.
bool ProcedureAccepts(uint32_t hwnd, const CreateStructA& create) {
  const auto block = static_cast<uint32_t>(MustAllocProcess(sizeof create, false));
  const ScopedHeapBlock owner(block);
  Wr(block, create);
  return Send(hwnd, kWmNcCreate, 0, block) != 0 && Send(hwnd, kWmCreate, 0, block) != kCreateFailed;
}

uint64_t hle_CreateWindowExA(Ctx& c) {
  const CreateStructA create = ReadCreateArguments(c);
  const std::string key = ClassKey(create.class_name);
  std::optional<Window> window = WindowOfClass(key, create);
  if (!window) {
    WarnF("CreateWindowExA: unknown class %s\n", key.c_str());
    return Fail(kErrorCannotFindWndClass);
  }
  const uint32_t hwnd = window->hwnd;
  // Made hidden even when WS_VISIBLE is asked for. The window is shown at the end, once its
  // procedure has accepted it.
  if (!(create.style & kWsChild)) {
    GiveHostWindow(*window, win32::AnsiToUtf8(window->title),
                   GfxWindowFlags() | SDL_WINDOW_HIDDEN | SDL_WINDOW_HIGH_PIXEL_DENSITY);
  }
  Enter(*window);
  if (g_trace) {
    TraceF("  CreateWindowExA(%s, \"%s\", style %08X, %d,%d %dx%d) -> %X\n", key.c_str(),
           window->title.c_str(), create.style, create.x, create.y, create.w, create.h, hwnd);
  }
  // The procedure may have made children before it refused. Without DestroyChildren they would
  // stay in the map with a parent that is gone.
  if (!ProcedureAccepts(hwnd, create)) {
    DestroyChildren(hwnd);
    Remove(hwnd);
    return 0;
  }
  if (create.style & kWsVisible) ShowWindowNoActivate(hwnd);
  return hwnd;
}
const Registrar r_CreateWindowExA("user32.dll", "CreateWindowExA", 12, hle_CreateWindowExA);

uint64_t hle_IsWindow(Ctx& c) {
  return FieldOf(Arg32(c, 0), &Window::hwnd) != 0;
}
const Registrar r_IsWindow("user32.dll", "IsWindow", 1, hle_IsWindow);

uint64_t hle_DestroyWindow(Ctx& c) {
  const uint32_t hwnd = Arg32(c, 0);
  // A window that is ending already is still found here, so the guest gets 1 although Destroy then
  // does nothing.
  if (!FieldOf(hwnd, &Window::hwnd)) return 0;
  Destroy(hwnd);
  return 1;
}
const Registrar r_DestroyWindow("user32.dll", "DestroyWindow", 1, hle_DestroyWindow);

const Registrar r_GetDesktopWindow("user32.dll", "GetDesktopWindow", 0, Answer<kDesktopWindow>);

uint64_t hle_GetParent(Ctx& c) {
  return FieldOf(Arg32(c, 0), &Window::parent);
}
const Registrar r_GetParent("user32.dll", "GetParent", 1, hle_GetParent);

uint64_t hle_GetWindow(Ctx& c) {
  constexpr uint32_t kOwner = 4;
  const uint32_t relation = Arg32(c, 1);
  // The same context serves hle_GetParent because the handle is argument 0 of both calls.
  return relation == kOwner ? hle_GetParent(c) : 0;
}
const Registrar r_GetWindow("user32.dll", "GetWindow", 2, hle_GetWindow);

uint64_t hle_GetLastActivePopup(Ctx& c) {
  return Arg32(c, 0);
}
const Registrar r_GetLastActivePopup("user32.dll", "GetLastActivePopup", 1, hle_GetLastActivePopup);

// A null class or title matches whatever the window has. Of several matches the oldest window
// wins, as the map is in the order of creation.
uint64_t hle_FindWindowA(Ctx& c) {
  const uint32_t class_name = Arg32(c, 0);
  const uint32_t window_name = Arg32(c, 1);
  const std::string key = ClassKey(class_name), title = GStr(window_name);
  const std::lock_guard lock(g_mu);
  for (const auto& [hwnd, window] : g_windows) {
    if (window.style & kWsChild) continue;
    if ((!class_name || window.cls == key) && (!window_name || window.title == title)) return hwnd;
  }
  return 0;
}
const Registrar r_FindWindowA("user32.dll", "FindWindowA", 2, hle_FindWindowA);

}  // namespace
}  // namespace recomp::hle::user32

namespace recomp {

using namespace hle::user32;

SDL_Window* SdlWindowFor(uint32_t hwnd) {
  return FieldOf(hwnd, &Window::sdl);
}

void ClientAreaSize(uint32_t hwnd, int* w, int* h) {
  const std::lock_guard lock(g_mu);
  const Window* const window = Win(hwnd);
  const Size size = window ? window->PictureSize() : Size{};
  *w = size.w;
  *h = size.h;
}

// No class is involved and no message is sent, so the window has no procedure. With a style of 0
// it counts as a top-level window.
uint32_t CreateSdl2Window(const std::string& utf8_title, int w, int h, uint64_t sdl_flags,
                          SDL_Window** host) {
  Window window = NewWindow({.w = w, .h = h});
  window.visible = !(sdl_flags & SDL_WINDOW_HIDDEN);
  GiveHostWindow(window, utf8_title, sdl_flags);
  Enter(window);
  *host = window.sdl;
  return window.hwnd;
}

// Goes straight to Remove, since a window made by CreateSdl2Window has no procedure to tell of its
// end.
void DestroySdl2Window(uint32_t hwnd) {
  Remove(hwnd);
}

}  // namespace recomp
