#include "hooks/screen_keyboard.h"

#include <SDL3/SDL_keyboard.h>
#include <SDL3/SDL_timer.h>

#include "gfx/sdl.h"
#include "hooks/windows.h"
#include "port/map_screens/map_screens.h"
#include "runtime/process/environment.h"
#include "runtime/process/log.h"

namespace recomp::gen {
namespace {

constexpr uint64_t kLookEveryMs = 100;
constexpr int kDeepestField = 12;

bool IsTextEdit(uint32_t window) {
  return VtableOf(window) == kTextEditVtable ||
         ClassOf(window).find(kTextEditClassPart) != std::string_view::npos;
}

bool HasFocus(uint32_t field) {
  const uint32_t focus = field + kTextEditFocus;
  return Readable(focus, 2) && Rd8(focus) && Rd8(focus + 1);
}

SDL_Window* KeyboardWindow() {
  if (SDL_Window* const focused = SDL_GetKeyboardFocus()) return focused;
  return gfx::FirstWindow();
}

}  // namespace

uint32_t FocusedTextEdit(uint32_t window) {
  uint32_t found = 0;
  ForTree(window, kDeepestField, [&](uint32_t at, int) {
    if (found || !IsVisible(at)) return false;
    if (IsTextEdit(at) && HasFocus(at)) found = at;
    return true;
  });
  return found;
}

void KeepScreenKeyboard() {
  static const bool screen = SDL_HasScreenKeyboardSupport() || Env("SCREEN_KEYBOARD");
  static uint64_t next = 0;
  static bool was = false;
  if (!screen || SDL_GetTicks() < next) return;
  next = SDL_GetTicks() + kLookEveryMs;

  const uint32_t top = TopWindow();
  const bool wanted = (top && FocusedTextEdit(top)) || qv::RandomMapTyping();
  SDL_Window* const window = wanted != was ? KeyboardWindow() : nullptr;
  if (!window) return;
  was = wanted;
  WarnF("qv: text field %s: keyboard %s\n", wanted ? "focused" : "left", wanted ? "up" : "down");
  (wanted ? SDL_StartTextInput : SDL_StopTextInput)(window);
}

}  // namespace recomp::gen
