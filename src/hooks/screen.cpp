#include "hooks/screen.h"

#include <SDL3/SDL_video.h>

#include <algorithm>
#include <cstdio>
#include <string_view>

#include "hle/user32/display.h"
#include "port/options/window_mode.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"

namespace recomp::gen {
namespace {

struct Size {
  int w, h;
};
constexpr Size kSmall{800, 600}, kMiddle{1024, 768}, kLarge{1280, 1024};
constexpr Size kLayouts[] = {kSmall, kMiddle, kLarge};

void SetLayout(Size size) {
  kLayoutW = size.w;
  kLayoutH = size.h;
}

// In pixels, without the desktop's bars; 0 when it is not known.
int UsableHeight() {
  int w = 0, h = 0;
  DesktopSize(&w, &h);  // starts SDL's video
  const SDL_DisplayID display = SDL_GetPrimaryDisplay();
  SDL_Rect usable;
  if (!SDL_GetDisplayUsableBounds(display, &usable)) return 0;
  // X11 tells a scale too, but its bounds are pixels already.
  const char* const driver = SDL_GetCurrentVideoDriver();
  if (driver && std::string_view(driver) == "x11") return usable.h;
  float scale = std::max(SDL_GetDisplayContentScale(display), 1.0f);
  if (const SDL_DisplayMode* mode = SDL_GetDesktopDisplayMode(display)) {
    scale = std::max(scale, mode->pixel_density);
  }
  return static_cast<int>(static_cast<float>(usable.h) * scale + 0.5f);
}

void ChooseLayout(std::string_view setting) {
  if (setting.starts_with("1024")) SetLayout(kMiddle);
  if (setting.starts_with("800")) SetLayout(kSmall);
  if (setting == "desktop") {
    const int height = UsableHeight();
    if (height > 0 && height < kLarge.h) SetLayout(kMiddle);
    WarnF("qv: layout %dx%d (the screen's usable height %d pixels)\n", kLayoutW, kLayoutH, height);
  }
}

// The desktop's shape at the layout's height.
void WideSize(Screen& screen) {
  int desktop_w = 0, desktop_h = 0;
  DesktopSize(&desktop_w, &desktop_h);
  const int even =
      desktop_h > 0 ? static_cast<int>(int64_t{desktop_w} * kLayoutH / desktop_h) & ~1 : 0;
  screen.w = std::max(even, kLayoutW);
  screen.h = kLayoutH;
  screen.wide = even > kLayoutW;
}

Screen ScreenFromSettings() {
  if (const char* layout = Env("LAYOUT")) ChooseLayout(layout);
  Screen screen;
  const char* const resolution = Env("RESOLUTION");
  if (!resolution) return screen;

  if (std::string_view(resolution) == "wide") {
    screen.layouts = true;
    WideSize(screen);
  } else if (int w = 0, h = 0; std::sscanf(resolution, "%9dx%9d", &w, &h) == 2 && w > 0 && h > 0) {
    screen = {.w = w, .h = h, .wide = w > kLayoutW && h >= kLayoutH};
  }
  if (screen.wide) {
    WarnF("qv: screen %dx%d (wide: %dx%d interface centred)\n", screen.w, screen.h, kLayoutW,
          kLayoutH);
  } else {
    WarnF("qv: screen %dx%d\n", screen.w, screen.h);
  }
  return screen;
}

Screen& MutableScreen() {
  static Screen screen = ScreenFromSettings();
  return screen;
}

}  // namespace

const Screen& TheScreen() {
  return MutableScreen();
}

bool Wide() {
  const Screen& screen = TheScreen();
  return screen.wide && Rd<int32_t>(kScreenW) == screen.w;
}

uint32_t WideTop() {
  return Wide() ? TopWindow() : 0;
}

Rect Layout() {
  const Screen& screen = TheScreen();
  const int left = (screen.w - kLayoutW) / 2, top = (screen.h - kLayoutH) / 2;
  return {left, top, left + kLayoutW, top + kLayoutH};
}

void LayoutRect(int* left, int* top) {
  *left = Layout().left;
  *top = Layout().top;
}

bool IsLayoutWidth(int width) {
  return std::ranges::count(kLayouts, width, &Size::w) != 0;
}

bool SwitchLayout(int width) {
  Screen& screen = MutableScreen();
  if (!screen.layouts || width == kLayoutW || !IsLayoutWidth(width)) return false;
  SetLayout(*std::ranges::find(kLayouts, width, &Size::w));
  WideSize(screen);
  WarnF("qv: layout %dx%d, screen %dx%d\n", kLayoutW, kLayoutH, screen.w, screen.h);
  return true;
}

bool AppFullscreen() {
  return qv::Fullscreen();
}

void SetAppFullscreen(bool on) {
  qv::SetFullscreen(on);
}

}  // namespace recomp::gen
