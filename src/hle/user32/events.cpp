// SDL's video, and the way from its events to the guest's messages.
#include "hle/user32/events.h"

#include <SDL3/SDL_hints.h>
#include <SDL3/SDL_init.h>
#include <SDL3/SDL_keyboard.h>
#include <SDL3/SDL_system.h>
#include <SDL3/SDL_timer.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <set>
#include <string_view>
#include <utility>

#include "gfx/present_state.h"
#include "gfx/sdl.h"
#include "hle/ddraw/present.h"
#include "hle/user32/constants.h"
#include "hle/user32/display.h"
#include "hle/user32/host.h"
#include "hle/user32/keyboard.h"
#include "hle/user32/main_thread.h"
#include "hle/user32/messages.h"
#include "hle/user32/pointer.h"
#include "hle/user32/window.h"
#include "platform/host_process.h"
#include "platform/x11_server.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"

namespace recomp::hle::user32 {
namespace {

// A game may ask for messages a million times a second.
constexpr uint64_t kPollIntervalNs = 1'000'000;

InputHook g_app_input_hook = nullptr;
void (*g_host_event_sink)(const SDL_Event&) = nullptr;
uint64_t g_next_poll_ns = 0;
bool g_waited_in_vain = false;  // SDL has just looked for events, and there are none
bool g_picture_lost = false;    // by a window that was sized, uncovered or brought back

// This is no fault of the program, so there is nothing to report.
[[noreturn]] void EndWithoutDisplay(const char* why) {
  constexpr char kAdvice[] = "start it on a desktop, or set DISPLAY or WAYLAND_DISPLAY to one";
  std::fflush(stdout);
  std::fprintf(stderr, "SDL_Init: %s; %s\n", why, kAdvice);
  platform::TellTerminal("SDL_Init: %s; %s\n", why, kAdvice);
  std::_Exit(kFatalExitCode);
}

// As at a logout, which may be what has happened.
[[noreturn]] void EndWithDesktop(const char* why) {
  constexpr int kExitCode = 1;  // as other programs end then
  g_sdl_up = false;  // its calls may never return, and another thread may be ending the program
  ClaimEnd();
  std::fputs(why, stderr);
  platform::TellTerminal("%s", why);
  platform::EndAmidWork(kExitCode);
}

// Not as soon as the event comes: SDL destroys a window also to make it anew.
void EndIfAWindowIsGone() {
  if (!platform::X11WindowDestroyed()) return;
  const gfx::SdlArray<SDL_Window*> windows(SDL_GetWindows(nullptr));
  for (SDL_Window** window = windows.get(); window && *window; ++window) gfx::EndIfGone(*window);
}

void MeasureDesktop() {
  const SDL_DisplayMode* const mode = SDL_GetDesktopDisplayMode(SDL_GetPrimaryDisplay());
  if (!mode) return;
  const float density = mode->pixel_density > 0 ? mode->pixel_density : 1;
  float left = 0, right = 0;
  gfx::OutputInsets(&left, &right);
  const long w = std::lround(static_cast<float>(mode->w) * density * (1 - left - right));
  const long h = std::lround(static_cast<float>(mode->h) * density);
  g_desktop_density = density;
  g_display_w = g_desktop_w = static_cast<int>(w - w % 2);
  g_display_h = g_desktop_h = static_cast<int>(h);
}

void HandleWindowEvent(const SDL_WindowEvent& event) {
  const uint32_t hwnd = HwndForSdl(event.windowID);
  if (event.type == SDL_EVENT_WINDOW_MOUSE_LEAVE) return PointerLeft(hwnd);
  if (!hwnd) return;
  if (event.type == SDL_EVENT_WINDOW_FOCUS_LOST) return LoseFocus(hwnd);
  if (event.type == SDL_EVENT_WINDOW_ENTER_FULLSCREEN) return UndoLateFullscreen(hwnd);
  if (event.type == SDL_EVENT_WINDOW_FOCUS_GAINED) {
    AttachClip();
    SetLocks(SDL_GetModState());
    ActivateApp(hwnd, true);
    return FindPointer(hwnd);
  }

  const std::lock_guard lock(g_mu);
  Window* const window = Win(hwnd);
  if (!window) return;
  switch (event.type) {
    case SDL_EVENT_WINDOW_CLOSE_REQUESTED:
      return Post(hwnd, kWmClose);
    case SDL_EVENT_WINDOW_MINIMIZED:
    case SDL_EVENT_WINDOW_MAXIMIZED:
      window->host_minimized = event.type == SDL_EVENT_WINDOW_MINIMIZED;
      return;
    case SDL_EVENT_WINDOW_RESTORED:
    case SDL_EVENT_WINDOW_SHOWN:
      window->host_minimized = false;
      [[fallthrough]];
    case SDL_EVENT_WINDOW_EXPOSED:
    case SDL_EVENT_WINDOW_PIXEL_SIZE_CHANGED:
      g_picture_lost = true;
      return Invalidate(*window);
    default:
      return;
  }
}

// What a run in the background must not notice of the person at the machine.
bool ComesFromUser(const SDL_Event& event) {
  switch (event.type) {
    case SDL_EVENT_MOUSE_MOTION:
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP:
    case SDL_EVENT_MOUSE_WHEEL:
    case SDL_EVENT_KEY_DOWN:
    case SDL_EVENT_KEY_UP:
    case SDL_EVENT_WINDOW_MOUSE_LEAVE:
    case SDL_EVENT_WINDOW_FOCUS_GAINED:
    case SDL_EVENT_WINDOW_FOCUS_LOST:
      return true;
  }
  return false;
}

void RouteHostEvent(const SDL_Event& event, uint64_t now_ns) {
  if (Background() && ComesFromUser(event)) return;
  switch (event.type) {
    case SDL_EVENT_DID_ENTER_BACKGROUND:
      return;
    case SDL_EVENT_GAMEPAD_ADDED:
      NotePadPluggedIn();
      break;
    case SDL_EVENT_MOUSE_MOTION:
      if (event.motion.which == SDL_TOUCH_MOUSEID) return;
      break;
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP:
      if (event.button.which == SDL_TOUCH_MOUSEID) return;
      break;
    case SDL_EVENT_FINGER_DOWN:
    case SDL_EVENT_FINGER_UP:
    case SDL_EVENT_FINGER_MOTION:
    case SDL_EVENT_FINGER_CANCELED:
      if (SDL_GetTouchDeviceType(event.tfinger.touchID) != SDL_TOUCH_DEVICE_DIRECT) break;
      return HandleFinger(event.tfinger, now_ns);
  }
  g_host_event_sink ? g_host_event_sink(event) : HandleSdlEvent(event);
}

void Pump() {
  static const uint64_t start_ns = SDL_GetTicksNS();
  const uint64_t now_ns = SDL_GetTicksNS();
  const double seconds = static_cast<double>(now_ns - start_ns) / SDL_NS_PER_SECOND;

  InjectTestStall(seconds);
  RunQueuedCalls();
  ShowPending();
  const bool poll = now_ns >= g_next_poll_ns;
  if (poll) g_next_poll_ns = now_ns + kPollIntervalNs;
  if (!std::exchange(g_waited_in_vain, false) && poll) {
    for (SDL_Event event; SDL_PollEvent(&event);) RouteHostEvent(event, now_ns);
    if (const auto motion = TakeHeldMotion()) RouteHostEvent(*motion, now_ns);
  }
  if (poll) EndIfAWindowIsGone();
  // The game's own picture has not changed, so it need not draw anything for its WM_PAINT.
  if (std::exchange(g_picture_lost, false)) PresentAgain();
  InjectTestFocus(seconds);
  InjectTestInput(seconds);
  CheckLongPress(now_ns);
  MoveGonePointer(now_ns);
  // A stick that made a motion in every pass would keep the game from ever emptying its queue.
  if (poll) PadTick(now_ns);
}

// The presses that a hook took, by mouse and button. Their releases are not the game's, even while
// it holds that button for another mouse.
std::set<std::pair<SDL_MouseID, uint8_t>> g_taken_presses;

bool EndsTakenPress(const SDL_MouseButtonEvent& event) {
  return g_taken_presses.erase({event.which, event.button}) > 0;
}

void NotePress(const SDL_MouseButtonEvent& press, bool taken) {
  EndsTakenPress(press);
  if (!taken) return;
  g_taken_presses.insert({press.which, press.button});
  ForgetClick();
}

// SDL names no window for the release that ends a drag outside, once it has told that the pointer
// is gone. The game would go on dragging.
SDL_WindowID WindowOf(SDL_WindowID named) {
  return named ? named : SDL_GetWindowID(SDL_GetKeyboardFocus());
}

template <class Event>
void Translate(const SDL_Event& event, const Event& details, void (*how)(uint32_t, const Event&)) {
  if (TakenBy(g_app_input_hook, event)) return;
  if (const uint32_t hwnd = HwndForSdl(WindowOf(details.windowID))) how(hwnd, details);
}

}  // namespace

void WaitForHostEvent(std::chrono::milliseconds at_most) {
  g_waited_in_vain = !SDL_WaitEventTimeout(nullptr, static_cast<int32_t>(at_most.count()));
  if (g_waited_in_vain) return;
  // Until the pump may fetch the event, every wait would end at once.
  const uint64_t now_ns = SDL_GetTicksNS();
  if (now_ns < g_next_poll_ns) SDL_DelayNS(g_next_poll_ns - now_ns);
}

bool TakenBy(InputHook hook, const SDL_Event& event) {
  if (!hook) return false;
  const bool taken = hook(event);
  if (event.type == SDL_EVENT_MOUSE_BUTTON_DOWN) NotePress(event.button, taken);
  if (!taken) return false;
  // A menu that opens while something is held must not leave it down for the game.
  if (event.type == SDL_EVENT_KEY_UP) return !GameHoldsKey(event.key.scancode);
  if (event.type == SDL_EVENT_MOUSE_BUTTON_UP) {
    return EndsTakenPress(event.button) || !GameHoldsButton(event.button.button);
  }
  return true;
}

// SDL has released the keys by now. A button's release may go to whatever window comes to the
// front.
void LoseFocus(uint32_t hwnd) {
  ReleaseButtons(hwnd);
  ReleaseKeys();
  if (!Background()) StopScrolling(hwnd);
  ActivateApp(hwnd, false);
}

void HandleSdlEvent(const SDL_Event& event) {
  switch (event.type) {
    case SDL_EVENT_QUIT:
      for (const uint32_t hwnd : HostedWindows()) Post(hwnd, kWmClose);
      return;
    case SDL_EVENT_TEXT_INPUT:  // the game makes its characters from the keys
      TakenBy(g_app_input_hook, event);
      return;
    case SDL_EVENT_KEY_DOWN:
    case SDL_EVENT_KEY_UP:
      // The device looks at the filter key only when it shows a frame, and the game may stand
      // still.
      if (event.key.scancode == SDL_SCANCODE_F10) g_picture_lost = true;
      return Translate(event, event.key, TranslateKey);
    case SDL_EVENT_MOUSE_MOTION:
      LetScroll();
      return Translate(event, event.motion, TranslateMotion);
    case SDL_EVENT_MOUSE_BUTTON_DOWN:
    case SDL_EVENT_MOUSE_BUTTON_UP:
      return Translate(event, event.button, TranslateButton);
    case SDL_EVENT_MOUSE_WHEEL:
      if (const auto steps = InWholeSteps(event.wheel)) {
        Translate({.wheel = *steps}, *steps, TranslateWheel);
      }
      return;
  }
  if (event.type >= SDL_EVENT_WINDOW_FIRST && event.type <= SDL_EVENT_WINDOW_LAST) {
    HandleWindowEvent(event.window);
  }
}

}  // namespace recomp::hle::user32

namespace recomp {

using namespace hle::user32;

bool Background() {
  static const bool background = EnvSwitch("BACKGROUND");
  return background;
}

bool HasDisplay() {
  const std::string_view driver = SDL_GetCurrentVideoDriver();
  return SDL_GetHint(SDL_HINT_VIDEO_DRIVER) || (driver != "offscreen" && driver != "dummy");
}

void EnsureSdlVideo() {
  if (g_sdl_up) return;
  if (!OnMainThread()) FatalF("SDL video requested off the main thread");
  if (Background()) {
    SDL_SetHint(SDL_HINT_WINDOW_ACTIVATE_WHEN_SHOWN, "0");
    SDL_SetHint(SDL_HINT_MAC_BACKGROUND_APP, "1");
  }
  SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
  SDL_SetHint(SDL_HINT_TOUCH_MOUSE_EVENTS, "0");
  // Else closing the window would also be a request to quit, and the game would ask twice.
  SDL_SetHint(SDL_HINT_QUIT_ON_LAST_WINDOW_CLOSE, "0");
  SDL_SetX11EventHook(platform::SeeX11Event, nullptr);
  ApplyTestZoom();
  if (!SDL_Init(SDL_INIT_VIDEO)) EndWithoutDisplay(SDL_GetError());
  if (!HasDisplay() && !Background()) EndWithoutDisplay("there is no display to show the game on");
  OutlastX11Errors();
  HoldMotionsBack();
  MeasureDesktop();
  g_sdl_up = true;
}

void OutlastX11Errors() {
  platform::OutlastX11Errors(EndWithDesktop);
}

void PumpHostEvents() {
  if (g_sdl_up && OnMainThread()) Pump();
}

void SetAppInputHook(InputHook hook) {
  g_app_input_hook = hook;
}

void SetHostEventSink(void (*sink)(const SDL_Event&)) {
  g_host_event_sink = sink;
}

}  // namespace recomp
