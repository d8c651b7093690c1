// Gives the game our screen in place of its own modes, and turns the choices in its options into
// ours: a resolution into a layout, and "full screen" into the port's setting.
#include <algorithm>
#include <string>
#include <vector>

#include "base/scoped_value.h"
#include "hooks/screen.h"
#include "hooks/wide/wide.h"
#include "hooks/windows.h"
#include "hooks/wings/wings.h"
#include "port/options/layout.h"

namespace recomp::gen {
namespace {

constexpr size_t kLayoutCount = 3;
constexpr int kResolutionWhileWide = 1024;

uint32_t g_options_dialog = 0;  // while it is being set up
std::vector<uint32_t> g_resolution_buttons;

void PickLayout(Ctx& c, int width) {
  if (!TheScreen().layouts || width == kLayoutW || !IsLayoutWidth(width)) return;
  if (const uint32_t frame = Widened()) Unwiden(c, frame);
  if (SwitchLayout(width)) qv::SaveLayout(width);
}

}  // namespace

// Sets a display mode.
void f_008D3750(Ctx& c) {
  const uint32_t width = ArgAt(c, 0), height = ArgAt(c, 1), full_screen = ArgAt(c, 3);
  const bool chosen = Rd8(ArgAt(c, 2)) != 0;

  bool full = AppFullscreen();
  const bool wants_full = Rd8(full_screen) != 0;
  if (chosen && std::ranges::count(kModeCallsOfItsOwn, Rd32(c.esp)) == 0 && wants_full != full) {
    SetAppFullscreen(wants_full);
    full = wants_full;
  }
  if (chosen) PickLayout(c, RdInt(width));

  const Screen& screen = TheScreen();
  if (screen.w) {
    Wr32(full_screen, full);
    Wr(width, screen.w);
    Wr(height, screen.h);
  }
  f_008D3750_lifted(c);
  if (const uint32_t top = TopWindow(); top && screen.w) InvalidateWhole(c, top);
}

// Tells the rectangle in which the game places its windows.
void f_008D2E20(Ctx& c) {
  const uint32_t out = Rd32(ArgAt(c, 0));
  f_008D2E20_lifted(c);
  if (!Wide()) return;
  const auto own = Rd<Rect>(out);
  Wr(out, Moved(Layout(), own.left, own.top));
}

// Places the top window.
void f_008D22D0(Ctx& c) {
  f_008D22D0_lifted(c);
  const uint32_t top = WideTop();
  if (!top) return;
  const uint32_t rect = Scratch(Area::kPlacement);
  CallFunction(c, kGameWindowRect, {rect});
  Wr(rect, Stretched(Rd<Rect>(rect), Layout().left));
  Call(c, kSetRect, top, {rect, 1});
  RepaintWings();
}

// Looks an option up. The low byte of its result says whether there is one.
void f_0063B840(Ctx& c) {
  constexpr uint32_t kFound = 0xFF;
  const uint32_t name_at = Rd32(ArgAt(c, 0)), value = Rd32(ArgAt(c, 1));
  f_0063B840_lifted(c);
  if (!name_at || !value) return;

  const Screen& screen = TheScreen();
  if (!screen.w) return;
  const std::string name = GStr(name_at);
  if (name == "full_screen") {
    Wr32(value, AppFullscreen());
    c.eax = (c.eax & ~kFound) | 1;
  } else if (name == "resolution" && (screen.wide || screen.layouts) && (c.eax & kFound)) {
    Wr(value, g_options_dialog || !screen.wide ? kLayoutW : kResolutionWhileWide);
  }
}

// Sets the options dialog up.
void f_007CA0D0(Ctx& c) {
  if (!TheScreen().w) return Narrowed(c, f_007CA0D0_lifted);
  {
    const ScopedValue dialog(g_options_dialog, c.ecx);
    g_resolution_buttons.clear();
    Narrowed(c, f_007CA0D0_lifted);
  }
  if (TheScreen().layouts && g_resolution_buttons.size() == kLayoutCount) return;
  for (const uint32_t button : g_resolution_buttons) {
    Wr8(button + kButtonDisabled, 1);
    Call(c, kButtonUpdate, button);
  }
}

// Adds a control to a list.
void f_005A29A0(Ctx& c) {
  if (g_options_dialog && c.ecx == g_options_dialog + kResolutionButtons) {
    g_resolution_buttons.push_back(Rd32(ArgAt(c, 0)));
  }
  f_005A29A0_lifted(c);
}

// Translations leave this one to us, but there is nothing to add.
void f_006ECB80(Ctx& c) {
  f_006ECB80_lifted(c);
}

}  // namespace recomp::gen
