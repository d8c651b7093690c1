/*
 * Sets the display mode and brings painted windows to the screen in two stages. PaintPass paints
 * the dirty area into the back surface and adds it to a changed area, which ShowFrameItself copies
 * to the primary surface and then clears. OpenScreen has to come before a mode is set, since it
 * makes the DirectDraw object and the top window.
 */
#include "game/engine/screen.h"

#include "game/engine/text.h"

int screen_height;
IDirectDraw7* direct_draw;

static HANDLE host_window;
static Rect changed_area;  // painted, but not yet shown

static void METHOD PaintBlack(Window* window, Canvas* canvas) {
  Fill(canvas, window->rect, 0);
}

static Class top_class = {0, ".?AVt_top_window@@", {PaintBlack}, NULL};

void OpenScreen(HANDLE window) {
  host_window = window;
  if (DirectDrawCreateEx(NULL, &direct_draw, &IID_IDirectDraw7, NULL) != 0) Fail("no DirectDraw");
  top_window = NEW_WINDOW(Window, &top_class, "top", 0, 0);
  // Set by hand, as the top window has no parent to be opened in. Its size stays zero until a mode
  // is set.
  top_window->visible = 1;
}

IDirectDrawSurface7* NewSurface(DDSURFACEDESC2 description) {
  IDirectDrawSurface7* surface;
  // The description is the function's own copy, so size and flag are completed here and callers
  // give just what differs.
  description.dwSize = sizeof description;
  description.dwFlags |= DDSD_CAPS;
  if (CALL(direct_draw, CreateSurface, &description, &surface, NULL) != 0) Fail("no surface");
  return surface;
}

void DropPrimarySurface(void) {
  if (primary_surface) CALL(primary_surface, Release);
  // NULL tells ShowFrameItself that there is nothing to copy to.
  primary_surface = NULL;
}

void MakePrimarySurface(void) {
  primary_surface = NewSurface((DDSURFACEDESC2){.ddsCaps.dwCaps = DDSCAPS_PRIMARYSURFACE});
  // The new surface has none of the picture yet, so everything has to be painted and copied again.
  Repaint(top_window);
}

int ModeHeight(int width) {
  // 4 to 3, as 800 x 600, except for 1280 x 1024.
  return width == 1280 ? 1024 : width * 3 / 4;
}

BOOL SetModeItself(int width, int height, BYTE chosen, BYTE full_screen) {
  (void)chosen;
  // Both surfaces belong to the old mode and are released before it changes.
  DropPrimarySurface();
  if (back_surface) CALL(back_surface, Release);
  CALL(direct_draw, SetCooperativeLevel, host_window,
       full_screen ? DDSCL_FULLSCREEN | DDSCL_EXCLUSIVE : DDSCL_NORMAL);
  // 16 bits a pixel, which the 5-6-5 painting relies on.
  CALL(direct_draw, SetDisplayMode, width, height, 16, 0, 0);
  screen_width = width;
  screen_height = height;
  back_surface = NewSurface((DDSURFACEDESC2){.dwFlags = DDSD_WIDTH | DDSD_HEIGHT,
                                             .dwWidth = width,
                                             .dwHeight = height,
                                             .ddsCaps.dwCaps = DDSCAPS_OFFSCREENPLAIN});
  // Needs the new screen size from above, as the top window is fitted to it through GameRect.
  PlaceTopWindow();
  MakePrimarySurface();
  Log("display mode %d x %d, full screen %d", width, height, full_screen != 0);
  return 1;
}

void WINAPI GameRectItself(Rect* rect) {
  *rect = Sized(0, 0, screen_width, screen_height);
}

void WINAPI PlaceTopWindowItself(void) {
  Rect rect;
  GameRect(&rect);
  MoveTo(top_window, &rect, 1);
}

void WINAPI PaintPassItself(Rect* changed) {
  const Point origin = {top_window->rect.l, top_window->rect.t};
  const Rect area =
      Common(Common(dirty_area, top_window->rect), Sized(0, 0, screen_width, screen_height));
  // Cleared before painting, so that what a window marks dirty while it is painted stays for the
  // next pass.
  dirty_area = (Rect){0};
  DDSURFACEDESC2 locked = {.dwSize = sizeof locked};
  if (Empty(area) || CALL(back_surface, Lock, NULL, &locked, DDLOCK_WAIT, NULL) != 0) return;
  // The pitch comes in bytes and is halved to pixels. The surface begins at the top window's
  // corner, hence the origin and the shifted clip.
  Canvas canvas = {.pixels = locked.lpSurface, .pitch = locked.lPitch / 2, .origin = origin};
  canvas.clip = Moved(area, -origin.x, -origin.y);
  PaintTree(top_window, &canvas);
  CALL(back_surface, Unlock, NULL);
  *changed = Around(*changed, area);
}

BOOL WINAPI PrepareFrameItself(void) {
  // Painting ahead leaves only the copy to ShowFrameItself, unless something gets dirty in
  // between. The result says whether there is anything to show.
  if (!Empty(dirty_area)) PaintPass(&changed_area);
  return !Empty(changed_area);
}

void WINAPI ShowFrameItself(void) {
  if (!Empty(dirty_area)) PaintPass(&changed_area);
  Rect to = Common(changed_area, top_window->rect);
  // The same area counted from the top window's corner, where the back surface begins.
  Rect from = Moved(to, -top_window->rect.l, -top_window->rect.t);
  changed_area = (Rect){0};
  // Without a primary surface the area is forgotten, but MakePrimarySurface has everything
  // repainted. The casts rely on Rect having the four fields of a RECT in the same order.
  if (primary_surface)
    CALL(primary_surface, Blt, (RECT*)&to, back_surface, (RECT*)&from, DDBLT_WAIT, NULL);
}
