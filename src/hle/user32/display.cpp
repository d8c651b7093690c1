/*
 * Answers the guest's calls that list and change display modes, and decides for each host window
 * whether it fills the screen. The guest's screen size, a window's own mode and the player's
 * choice are stored first, and each change then goes through UpdateFullscreen. That function
 * compares the wanted state with the recorded one under g_mu, records the new one, and calls SDL
 * after the lock is released. UndoLateFullscreen later corrects a window that enters the full
 * screen after it was told to leave. The list of modes depends on the measured desktop, so it
 * needs SDL's video to be up.
 */
#include "hle/user32/display.h"

#include <SDL3/SDL_timer.h>
#include <SDL3/SDL_video.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string_view>

#include "base/ascii.h"
#include "base/format.h"
#include "gfx/sdl.h"
#include "hle/user32/host.h"
#include "hle/user32/main_thread.h"
#include "hle/user32/window.h"
#include "runtime/imports/hle.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"
#include "runtime/process/process.h"

namespace recomp::hle::user32 {
namespace {

using Fullscreen = GameConfig::Fullscreen;

constexpr uint64_t kSlowestAnswerMs = 5000;  // of a window manager

// kNone holds until SetWindowed is first called, and leaves the decision to the configuration.
enum class Choice { kNone, kFullScreen, kWindowed };
std::atomic<Choice> g_windowed = Choice::kNone;  // the player's

Fullscreen ConfiguredPolicy() {
  const char* const variable = Env("FULLSCREEN");
  const std::string_view name = variable ? variable : "";
  // An empty variable counts as unset. A value that is given wins even in the background, where a
  // window is otherwise the default.
  if (name.empty()) return Background() ? Fullscreen::Window : Game().fullscreen;
  if (name == "window") return Fullscreen::Window;
  if (name == "desktop") return Fullscreen::Desktop;
  if (name == "exclusive") return Fullscreen::Exclusive;
  FatalF("FULLSCREEN=%s: expected window, desktop or exclusive", variable);
}

Fullscreen FullscreenPolicy() {
  const Choice choice = g_windowed;
  if (choice == Choice::kWindowed) return Fullscreen::Window;
  // The player's settings are read before there is a game to be configured.
  if (!g_proc) return Fullscreen::Desktop;
  // Worked out once, on the first call that gets this far. The return above has to stay ahead of
  // it, or the policy would be fixed before there is a game to ask.
  static const Fullscreen configured = ConfiguredPolicy();
  // Asking for the full screen changes only a configured window policy; Exclusive stays Exclusive.
  const bool overruled = choice == Choice::kFullScreen && configured == Fullscreen::Window;
  return overruled ? Fullscreen::Desktop : configured;
}

// The player may size the window, and it keeps the picture's shape.
void MakeResizable(SDL_Window* host, Size picture) {
  // A picture without a height would mean a division by zero, so the old shape then stays.
  if (picture.w > 0 && picture.h > 0) {
    const float shape = static_cast<float>(picture.w) / static_cast<float>(picture.h);
    // Setting it also asks for the last known size again, which would undo a resize under way.
    float least = 0, most = 0;
    SDL_GetWindowAspectRatio(host, &least, &most);
    if (least != shape || most != shape) SDL_SetWindowAspectRatio(host, shape, shape);
  }
  SDL_SetWindowResizable(host, true);
}

// To the size of the picture, or to less of it when the player wants a window and the desktop has
// no room for that.
void Resize(SDL_Window* host, Size picture) {
  // SDL sizes windows in points, while the picture is in pixels: at a density of 2, 1024x768
  // pixels take 512x384 points.
  Size size = ToPoints(picture, SDL_GetWindowPixelDensity(host)), before;
  const SDL_DisplayID display = SDL_GetDisplayForWindow(host);
  std::optional<Size> shrunk;
  if (SDL_Rect usable;
      g_windowed == Choice::kWindowed && SDL_GetDisplayUsableBounds(display, &usable)) {
    shrunk = ShrunkToFit(size, {usable.w, usable.h});
  }
  SDL_GetWindowSize(host, &before.w, &before.h);
  size = shrunk.value_or(size);
  // The shape comes first: SDL would bend the new size to the old one.
  MakeResizable(host, picture);
  SDL_SetWindowSize(host, size.w, size.h);
  const auto centre = static_cast<int>(SDL_WINDOWPOS_CENTERED_DISPLAY(display));
  // Centred only if the size really changes, so a repeated call leaves the window where the player
  // has moved it.
  if (shrunk && size != before) SDL_SetWindowPosition(host, centre, centre);
}

std::optional<SDL_DisplayMode> HostModeFor(SDL_Window* host, Size screen) {
  const SDL_DisplayID display = SDL_GetDisplayForWindow(host);
  const SDL_DisplayMode* const desktop = SDL_GetDesktopDisplayMode(display);
  int count = 0;
  const gfx::SdlArray<SDL_DisplayMode*> modes(SDL_GetFullscreenDisplayModes(display, &count));
  if (!desktop || !modes) return std::nullopt;
  std::vector<Size> sizes;
  // `sizes` gets one entry for each mode, in the same order, so the index that BestHostMode gives
  // also fits `modes`.
  for (const SDL_DisplayMode* const mode : std::span(modes.get(), static_cast<size_t>(count))) {
    const float density = mode->pixel_density > 0 ? mode->pixel_density : 1;
    sizes.push_back({static_cast<int>(std::lround(static_cast<float>(mode->w) * density)),
                     static_cast<int>(std::lround(static_cast<float>(mode->h) * density))});
  }
  const std::optional<size_t> best = BestHostMode(sizes, screen, {desktop->w, desktop->h});
  // The mode is copied out, as the array that holds it is freed on return.
  return best ? std::optional(*modes[*best]) : std::nullopt;
}

void EnterFullscreen(SDL_Window* host, uint32_t hwnd, Size screen) {
  const auto mode =
      FullscreenPolicy() == Fullscreen::Exclusive ? HostModeFor(host, screen) : std::nullopt;
  // Null makes SDL use a borderless window at the desktop's own mode, which also covers the case
  // that no host mode was found.
  SDL_SetWindowFullscreenMode(host, mode ? &*mode : nullptr);
  SDL_SetWindowFullscreen(host, true);
  const std::string in_mode = mode ? FormatText(", host mode %dx%d", mode->w, mode->h) : "";
  std::fprintf(stderr, "user32: window %X fullscreen for a %dx%d screen%s\n", hwnd, screen.w,
               screen.h, in_mode.c_str());
}

void LeaveFullscreen(SDL_Window* host, Size picture) {
  // SDL does not resize a window that is full screen, so leaving has to be asked for first.
  SDL_SetWindowFullscreen(host, false);
  Resize(host, picture);
}

void UpdateFullscreenAll() {
  for (const uint32_t hwnd : HostedWindows()) UpdateFullscreen(hwnd);
}

// DEVMODEA
struct DevMode {
  char device_name[32];
  uint16_t spec_version, driver_version, size, driver_extra;
  uint32_t fields;
  uint8_t of_printers[60];
  uint32_t bpp, w, h, display_flags, frequency;
  uint8_t of_colour_matching[32];
};
// The guest reads and writes these bytes directly, so the layout is fixed: 32 + 8 + 4 + 60 bytes
// come before bpp, and 20 + 32 more make 156.
static_assert(sizeof(DevMode) == 156 && offsetof(DevMode, bpp) == 104);

constexpr uint32_t kDmBitsPerPel = 0x40000;
constexpr uint32_t kDmPelsWidth = 0x80000;
constexpr uint32_t kDmPelsHeight = 0x100000;
constexpr uint32_t kDmDisplayFrequency = 0x400000;

struct Mode {
  Size size;
  // A mode built from a size alone is 32 bits deep, one of the depths that Modes lists.
  uint32_t bpp = 32;

  friend bool operator==(const Mode&, const Mode&) = default;
};

// The order gives the guest its mode numbers: all sizes at 16 bits, then all at 32. With five
// sizes, 0 to 4 are 16 bits deep and 5 to 9 are 32.
std::vector<Mode> Modes() {
  std::vector<Mode> modes;
  for (const uint32_t bpp : {16u, 32u}) {
    for (const ModeSize size : DisplayModeSizes()) modes.push_back({size, bpp});
  }
  return modes;
}

void PutDevMode(gaddr address, const Mode& mode) {
  // Members not named here are zero, and the copy below leaves the last byte of the name alone, so
  // the name is always terminated.
  DevMode out{.spec_version = 0x401,
              .size = sizeof out,
              .fields = kDmBitsPerPel | kDmPelsWidth | kDmPelsHeight | kDmDisplayFrequency,
              .bpp = mode.bpp,
              .w = static_cast<uint32_t>(mode.size.w),
              .h = static_cast<uint32_t>(mode.size.h),
              .frequency = 60};
  (ascii::Upper(Game().id) + " Display").copy(out.device_name, sizeof out.device_name - 1);
  Wr(address, out);
}

// What the guest does not name stays as it is.
Mode ReadDevMode(gaddr address) {
  const uint32_t fields = Rd32(address + offsetof(DevMode, fields));
  // Starts from the current screen at 32 bits. A guest that names just 800 and 600 therefore asks
  // for 800x600 at 32.
  Mode mode{DisplaySize()};
  if (fields & kDmPelsWidth) mode.size.w = Rd<int32_t>(address + offsetof(DevMode, w));
  if (fields & kDmPelsHeight) mode.size.h = Rd<int32_t>(address + offsetof(DevMode, h));
  if (fields & kDmBitsPerPel) mode.bpp = Rd32(address + offsetof(DevMode, bpp));
  return mode;
}

uint64_t hle_EnumDisplaySettingsA(Ctx& c) {
  constexpr uint32_t kCurrentSettings = 0xFFFFFFFF, kRegistrySettings = 0xFFFFFFFE;
  const uint32_t index = Arg32(c, 1);
  const gaddr out = Arg(c, 2);
  const std::vector<Mode> modes = Modes();
  const bool current = index == kCurrentSettings || index == kRegistrySettings;
  // A guest that counts upwards learns from this 0 that the list has ended.
  if (!current && index >= modes.size()) return 0;
  PutDevMode(out, current ? Mode{DisplaySize()} : modes[index]);
  return 1;
}
const Registrar r_EnumDisplaySettingsA("user32.dll", "EnumDisplaySettingsA", 3,
                                       hle_EnumDisplaySettingsA);

// Without a mode: back to the desktop's.
uint64_t hle_ChangeDisplaySettingsA(Ctx& c) {
  constexpr uint32_t kOnlyTest = 2;
  constexpr uint32_t kSuccessful = 0, kBadMode = 0xFFFFFFFE;
  const gaddr given = Arg(c, 0);
  const uint32_t flags = Arg32(c, 1);
  const std::vector<Mode> modes = Modes();
  const Mode mode = given ? ReadDevMode(given) : Mode{{g_desktop_w, g_desktop_h}};
  // Checked before anything is stored, so a refused mode leaves the screen as it was, and a test
  // gets the same refusal as a real change.
  if (std::ranges::find(modes, mode) == modes.end()) return kBadMode;
  if (given && (flags & kOnlyTest)) return kSuccessful;
  // The depth has to match a listed mode but is not kept. The new size must be in place before the
  // windows are compared with it.
  g_display_w = mode.size.w;
  g_display_h = mode.size.h;
  UpdateFullscreenAll();
  return kSuccessful;
}
const Registrar r_ChangeDisplaySettingsA("user32.dll", "ChangeDisplaySettingsA", 2,
                                         hle_ChangeDisplaySettingsA);

}  // namespace

void ResizeHostWindow(uint32_t hwnd, Size pixels) {
  CallWithHostWindow(hwnd, [pixels](SDL_Window* host) { Resize(host, pixels); });
}

void UpdateFullscreen(uint32_t hwnd) {
  std::unique_lock lock(g_mu);
  Window* const window = Win(hwnd);
  if (!window || !window->sdl) return;
  const bool has_mode = window->mode.w != 0;
  const bool was = window->fullscreen;
  // A window with a mode of its own need not cover the guest's screen; one without has to. Either
  // must be visible.
  const bool want = FullscreenPolicy() != Fullscreen::Window && window->visible &&
                    (has_mode || CoversScreen(*window, DisplaySize()));
  const Size screen = has_mode ? window->mode : DisplaySize();
  // A window that is to stay windowed does not stop here, since its picture may have a new shape
  // for MakeResizable to apply.
  if (want && was && screen == window->fullscreen_for) return;
  if (was && !want) window->late_fullscreen_until_ms = SDL_GetTicks() + kSlowestAnswerMs;
  // Recorded before SDL is asked, so UndoLateFullscreen can tell an unwanted full screen by this
  // field.
  window->fullscreen = want;
  window->fullscreen_for = screen;
  const Size picture = window->PictureSize();
  lock.unlock();

  // Works on copies, as `window` may no longer be used once the lock is released.
  CallWithHostWindow(hwnd, [=](SDL_Window* host) {
    if (want) return EnterFullscreen(host, hwnd, screen);
    was ? LeaveFullscreen(host, picture) : MakeResizable(host, picture);
  });
}

// SDL drops a request to leave the full screen while the one to enter it is still unanswered.
void UndoLateFullscreen(uint32_t hwnd) {
  std::unique_lock lock(g_mu);
  const Window* const window = Win(hwnd);
  // If the window was told to leave at 12000 ms, an entry at 13000 is undone, but from 17000 on it
  // is no longer taken for a late answer.
  if (!window || window->fullscreen || SDL_GetTicks() >= window->late_fullscreen_until_ms) return;
  const Size picture = window->PictureSize();
  lock.unlock();

  CallWithHostWindow(hwnd, [picture](SDL_Window* host) {
    if (SDL_GetWindowFlags(host) & SDL_WINDOW_FULLSCREEN) LeaveFullscreen(host, picture);
  });
}

}  // namespace recomp::hle::user32

namespace recomp {

using namespace hle::user32;

void DesktopSize(int* w, int* h) {
  // EnsureSdlVideo ends the program if another thread has to start the video, so other threads get
  // the sizes as they stand.
  if (OnMainThread()) EnsureSdlVideo();
  *w = g_desktop_w;
  *h = g_desktop_h;
}

// Must first be called on the main thread, unless the video is already up. This holds for the
// guest's mode calls too, which get their list here.
std::vector<ModeSize> DisplayModeSizes() {
  EnsureSdlVideo();
  return ModeSizesFor({g_desktop_w, g_desktop_h});
}

void SetExclusiveMode(uint32_t hwnd, int w, int h) {
  std::unique_lock lock(g_mu);
  Window* const window = Win(hwnd);
  if (!window) return;
  window->mode = {w, h};
  // A window that is full screen gets its size later, when LeaveFullscreen gives it one.
  const bool resize = w != 0 && !window->fullscreen;
  lock.unlock();
  if (resize) ResizeHostWindow(hwnd, {w, h});
  UpdateFullscreen(hwnd);
}

void SetWindowed(bool windowed) {
  // Stored first, because FullscreenPolicy reads it for each window in the update.
  g_windowed = windowed ? Choice::kWindowed : Choice::kFullScreen;
  UpdateFullscreenAll();
}

bool Windowed() {
  const std::lock_guard lock(g_mu);
  for (const auto& [hwnd, window] : g_windows) {
    // The first visible host window found decides, by its recorded state rather than by the
    // player's choice: one too small to cover the screen counts as windowed under any policy. The
    // policy answers when there is no such window.
    if (window.sdl && window.visible) return !window.fullscreen;
  }
  return FullscreenPolicy() == Fullscreen::Window;
}

}  // namespace recomp
