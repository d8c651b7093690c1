/*
 * Decides when the strips beside a centred screen are shown, which pictures they bear, and paints
 * them. SideWings is the regular step: it takes up a changed option, chooses names, switches the
 * wings on or off and paints if the surface or the names have changed. WingsWhileBuilding does the
 * same early for a town under construction. Both share the names and the window they were chosen
 * for, which spares a new measurement each time, and both end in PaintWingsOn.
 */
#include "hooks/wings/wings.h"

#include <string>
#include <utility>

#include "hle/user32/input.h"
#include "hooks/screen.h"
#include "hooks/surfaces.h"
#include "hooks/wide/wide.h"
#include "hooks/windows.h"
#include "hooks/wings/choice.h"
#include "hooks/wings/pictures.h"
#include "port/options/side_panels.h"
#include "runtime/process/log.h"

namespace recomp::gen {
namespace {

constexpr int kDarkestMeasured = 12;  // below this a screen is still fading in
constexpr int kDarkBelow = 110;

const WingNames kUsualWings = {.left = "paradise", .right = "hell"};

WingNames g_names = kUsualWings;
// Compared by address, so it goes back to 0 once neither a battle nor a town is up; the next
// screen may get the same address.
uint32_t g_wings_for = 0;  // the battle or town for which they were chosen

bool g_wings = false;
bool g_wings_primary = false;  // they have to be painted again
uint32_t g_painted = 0;        // the primary surface that shows them
Rect g_bounds;                 // outside which the game gets no clicks

void Choose(const WingNames& names, uint32_t window) {
  // Noted even if the names stay the same, or the screen would be measured again at the next step.
  g_wings_for = window;
  if (names == g_names) return;
  g_names = names;
  RepaintWings();
}

void ChooseByFactions(const char* kind, uint32_t window, int luma, Factions factions) {
  const bool dark = luma < kDarkBelow;
  WingNames names = {.left = FactionWing(factions.left, dark), .mirror_right = true};
  // Two armies of one known faction share one picture, mirrored on the right. With no faction
  // known, each side draws its own at random.
  const bool same = factions.left == factions.right && factions.left != kNoFaction;
  names.right = same ? names.left : FactionWing(factions.right, dark);
  WarnF("qv: %s wings: luma %d, factions %d, %d: %s, %s\n", kind, luma, factions.left,
        factions.right, names.left.c_str(), names.right.c_str());
  Choose(names, window);
}

void ChooseForBattle(Ctx& c, uint32_t battle) {
  // Waits until the battle has its battlefield, as there is nothing to measure before.
  if (battle == g_wings_for || !Rd32(battle + kCombatBattlefield)) return;
  const int luma = FieldLuma(c);
  // Too dark a screen, or the -1 of a failed measurement, leaves g_wings_for alone, so the next
  // step measures again.
  if (luma >= kDarkestMeasured) ChooseByFactions("battle", battle, luma, FactionsOfBattle(battle));
}

void ChooseForTown(Ctx& c, uint32_t screen) {
  if (screen == g_wings_for) return;
  const int luma = FieldLuma(c);
  if (luma < kDarkestMeasured) return;
  const int faction = FactionOfTown(Rd32(screen + kTownOfWindow));
  ChooseByFactions("town", screen, luma, {faction, faction});
}

void ChooseWings(Ctx& c) {
  if (const uint32_t top = WideTop()) {
    // Looked for among all the top window's children before any centred screen, so a battle takes
    // precedence over a town.
    const uint32_t battle = LastChild(top, [](uint32_t window) {
      return IsVisible(window) && VtableOf(window) == kCombatWindowVtable;
    });
    if (battle) return ChooseForBattle(c, battle);
    const uint32_t screen = CentredScreen(top);
    if (screen && VtableOf(screen) == kTownWindowVtable) return ChooseForTown(c, screen);
  }
  Choose(kUsualWings, 0);
}

void Show(Ctx& c, bool shown) {
  const bool changed = std::exchange(g_wings, shown) != shown;
  // With the state unchanged there is still work if the wings are up and the layout has moved,
  // since pointer bounds and strips depend on it.
  if (!changed && (!shown || g_bounds == Layout())) return;
  if (changed) WarnF("qv: side wings %s\n", shown ? "on" : "off");
  g_bounds = Layout();
  // Makes SideWings see the primary surface as not yet painted.
  g_painted = 0;
  SetPointerBounds(shown, g_bounds.left, g_bounds.top, g_bounds.right, g_bounds.bottom);

  const uint32_t top = TopWindow();
  if (top && changed && DumpsWindows()) DumpTree(top);
  // Nothing here erases the wings; the game has to paint its whole window over them.
  if (top && !shown) InvalidateWhole(c, top);
}

void PaintBothSurfaces(Ctx& c, uint32_t top) {
  const uint32_t primary = Rd32(kPrimarySurface);
  const Rect origin = RectOf(top);
  // The back surface starts at the top window's corner, the primary one at the screen's.
  PaintWingsOn(c, Rd32(kBackSurface), origin.left, origin.top);
  // A failed paint stays pending and is tried again at the next step.
  g_wings_primary = !PaintWingsOn(c, primary, 0, 0);
  g_painted = primary;
  // No hole is given for the pointer above, so it is painted anew. The walk uses a copy of the
  // list because invalidating calls the game.
  for (const uint32_t window : ChildrenOf(top)) {
    if (IsPointer(window)) InvalidateWhole(c, window);
  }
}

// Both rectangles are in the surface's pixels. Without a picture the side is black.
template <class Pixel, class Pack>
void PaintSide(const SurfacePixels& surface, const Rect& side, const Image* picture,
               const Rect& hole, Pack pack) {
  const Rect area = Intersection(side, surface.bounds);
  for (int y = area.top; y < area.bottom; ++y) {
    const bool by_hole = y >= hole.top && y < hole.bottom;
    for (int x = area.left; x < area.right; ++x) {
      const uint32_t at = surface.At(x, y);
      // Inside the hole, pixels other than black belong to what the game has drawn there and are
      // kept; black ones get the picture.
      if (by_hole && x >= hole.left && x < hole.right && Rd<Pixel>(at) != 0) continue;
      // Counted from the side's own corner, not the clipped area's: for a side that starts at -10,
      // column 0 of the surface shows column 10 of the picture.
      Wr<Pixel>(at, picture ? pack(picture->At(x - side.left, y - side.top)) : 0);
    }
  }
}

void PaintSide(const SurfacePixels& surface, const Rect& side, const Image* picture,
               const Rect& hole) {
  // Surfaces of other depths are left as they are.
  if (surface.bits == 16) {
    PaintSide<uint16_t>(surface, side, picture, hole, [](uint32_t argb) { return Pack565(argb); });
  } else if (surface.bits == 32) {
    PaintSide<uint32_t>(surface, side, picture, hole,
                        [](uint32_t argb) { return argb & 0xFFFFFF; });
  }
}

}  // namespace

bool WingsShown() {
  return g_wings;
}

void RepaintWings() {
  // Sets a flag and no more, so it can be called without a context; SideWings does the painting.
  g_wings_primary = true;
}

void SideWings(Ctx& c) {
  if (qv::TakeSidePanelsChange()) {
    // Empty names differ from any real choice, and window 0 lifts the memory of the last one, so
    // ChooseWings starts afresh. The call after it is needed when the names were empty already.
    Choose({}, 0);
    RepaintWings();
  }
  if (!qv::BlackSidePanels()) ChooseWings(c);

  const uint32_t top = WideTop();
  // The stretched adventure screen fills the width by itself, so it has wings only while a centred
  // screen is up as well.
  Show(c, top && (!AdventureFrame(top) || CentredScreen(top)));
  if (g_wings && (g_wings_primary || Rd32(kPrimarySurface) != g_painted)) PaintBothSurfaces(c, top);
}

void WingsWhileBuilding(Ctx& c) {
  if (!g_narrowed || !g_building_town || !Wide() || g_building_town_window == g_wings_for) return;
  const int luma = FieldLuma(c);
  if (luma < kDarkestMeasured) return;
  const int faction = FactionOfTown(g_building_town);
  const std::string name = FactionWing(faction, luma < kDarkBelow);
  // Set directly and not through Choose, which would ask for a repaint; the primary surface is
  // painted right here.
  g_names = {.left = name, .right = name, .mirror_right = true};
  if (!PaintWingsOn(c, Rd32(kPrimarySurface), 0, 0)) return;
  // Noted only after the paint went through, so a failure is tried again at the next call. Once
  // set, ChooseForTown leaves this window alone.
  g_wings_for = g_building_town_window;
  WarnF("qv: town wings (while built): luma %d, faction %d: %s\n", luma, faction, name.c_str());
}

bool PaintWingsOn(Ctx& c, uint32_t surface, int ox, int oy, const Rect& hole) {
  // True means that there is nothing left to try again: having no surface or no pictures counts as
  // done. Otherwise the result is that of WithPixels.
  if (!surface) return true;
  const Rect layout = Layout();
  const Rect left = {0, layout.top, layout.left, layout.bottom};
  // Both strips have one width: on a screen 1280 wide with the layout's left at 240, they cover 0
  // to 240 and 1040 to 1280.
  const Rect right = Moved(left, TheScreen().w - left.width(), 0);
  Wings pictures;
  if (!qv::BlackSidePanels()) {
    pictures = TheWings(g_names, left, right);
    if (!pictures.ok()) return true;
  }
  return WithPixels(c, surface, [&](const SurfacePixels& pixels) {
    // Strips and hole are in screen coordinates and shift together by the surface's origin. For
    // black panels the pictures are null, and PaintSide fills with 0.
    PaintSide(pixels, Moved(left, -ox, -oy), pictures.left, Moved(hole, -ox, -oy));
    PaintSide(pixels, Moved(right, -ox, -oy), pictures.right, Moved(hole, -ox, -oy));
  });
}

}  // namespace recomp::gen
