#include "hooks/frame.h"

#include <utility>

#include "hle/ddraw/present.h"
#include "hooks/cursor.h"
#include "hooks/frame_rate.h"
#include "hooks/menu_overlays.h"
#include "hooks/screen.h"
#include "hooks/screen_keyboard.h"
#include "hooks/wide/wide.h"
#include "hooks/wings/wings.h"
#include "port/game/wake.h"
#include "port/options/window_mode.h"

namespace recomp::gen {
namespace {

// The pass has answered a request for a redraw, but the game need not show a frame after it.
bool g_present_owed = false;

}  // namespace

void KeepWide(Ctx& c) {
  qv::TestWindowMode();
  if (qv::TakeRandomMapRedraw()) g_present_owed = true;
  UpdateMenuOverlays(c);
  if (g_narrowed) return;
  if (const uint32_t top = WideTop()) {
    WideAdventure(c, top);
    CentreScreens(c, top);
  }
  SideWings(c);
}

void RefreshRandomMapOverlay(Ctx& c) {
  if (qv::TakeRandomMapRedraw()) {
    UpdateMenuOverlays(c);
    KeepScreenKeyboard();
    g_present_owed = true;
  }
  if (std::exchange(g_present_owed, false)) hle::PresentAgain();
}

// Runs once in each round of the game's loop.
void f_008D1360(Ctx& c) {
  KeepWide(c);
  KeepScreenKeyboard();
  if (GpuCursorOn()) GpuCursorPlace(c);
  f_008D1360_lifted(c);
}

// Shows a frame.
void f_008D0C70(Ctx& c) {
  ++g_presents;
  ReportFrameRate();
  KeepWide(c);
  KeepScreenKeyboard();
  f_008D0C70_lifted(c);
  WingsWhileBuilding(c);
  if (GpuCursorOn()) GpuCursorPlace(c);
}

}  // namespace recomp::gen
