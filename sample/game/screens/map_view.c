/*
 * Shows the land in a window, and turns mouse and key events into walking and scrolling. The state
 * is static and serves one view at a time. The scroll point ties land pixels to window pixels:
 * painting subtracts it, and finding the cell under the pointer adds it. AddMapView opens the view
 * and then sizes it, which also centres it on the own party. Arrow keys set a direction, and a
 * mover shifts the scroll point step by step until both axes are back at zero.
 */
#include "game/screens/map_view.h"

#include "game/engine/pointer.h"
#include "game/engine/text.h"
#include "game/world/lan.h"
#include "game/world/land.h"
#include "game/world/party.h"

enum { kScrollTime = 50, kScrollSpeed = 32 };

// The mover lies at the very start, so the address of a Scroller also serves as that of its Mover.
typedef union Scroller {
  Mover mover;
  AT(24, Point direction);
  AT(544, int speed);  // pixels in a step
} Scroller;

void METHOD ScrollStep(Scroller* scroller);

static Window* view;
static Point scroll;  // the pixel of the land that lies in the view's corner
static Scroller scroller = {.speed = kScrollSpeed};
static Layer things[kThings], own_picture, other_picture;

void RepaintOnLand(Point at) {
  if (!view) return;
  // Relative to the view's corner and cut to its size: a tile at 1000 with a scroll of 900 begins
  // at 100.
  const Rect rect = Common(Sized(at.x - scroll.x, at.y - scroll.y, kTile, kTile),
                           Sized(0, 0, Width(view->rect), Height(view->rect)));
  Invalidate(view, &rect);
}

void METHOD ResizeMapViewItself(Window* window, const Rect* rect) {
  // One repaint for the old area and one for the new, since the rectangle changes in between.
  Repaint(window);
  window->rect = Sized(window->rect.l, window->rect.t, Width(*rect), Height(*rect));
  // The middle of the party's cell less half the view. For a cell on the land this stays within
  // the limits that ScrollStepItself keeps.
  scroll = (Point){own_party.next.x * kTile + (kTile - Width(*rect)) / 2,
                   own_party.next.y * kTile + (kTile - Height(*rect)) / 2};
  Repaint(window);
}

void METHOD ScrollStepItself(Scroller* self) {
  const Point half = {Width(view->rect) / 2, Height(view->rect) / 2};
  const int extent = land.size * kTile;
  // The middle of the view may reach the land's edges but not pass them. With a view of 600 pixels
  // and a land of 3000, scroll.x stays between -300 and 2700.
  scroll.x = Min(Max(scroll.x + self->direction.x * self->speed, -half.x), extent - half.x);
  scroll.y = Min(Max(scroll.y + self->direction.y * self->speed, -half.y), extent - half.y);
  self->mover.interval = kScrollTime;
  Repaint(view);
}

static Class scroller_class = {0, ".?AVt_scroller@@", {ScrollStep}, NULL};

static void Scroll(int key, BOOL down) {
  // As a factor, down is 1 for a press and 0 for a release, so letting go of either key clears the
  // axis.
  if (key == VK_LEFT || key == VK_RIGHT) scroller.direction.x = down * (key == VK_LEFT ? -1 : 1);
  if (key == VK_UP || key == VK_DOWN) scroller.direction.y = down * (key == VK_UP ? -1 : 1);
  if (scroller.direction.x != 0 || scroller.direction.y != 0) {
    StartMover(&scroller, &scroller_class, 0);
  } else {
    StopMover(&scroller);
    Log("the view begins at %d, %d", scroll.x, scroll.y);
  }
}

static BOOL HasRoad(int x, int y) {
  // The order matters: cells is indexed only for a point that Walkable accepts.
  return Walkable((Point){x, y}) && land.cells[y][x].road;
}

// Stones from the middle towards each neighbour that has a road too.
static void PaintRoad(const Canvas* canvas, int x, int y, Rect rect) {
  enum { kRoad = 0xCDB88C, kVerge = 12, kStep = 4 };
  for (int i = 0; i < 9; ++i) {
    const int dx = i % 3 - 1, dy = i / 3 - 1;
    // A diagonal is dropped where a road cell beside it already makes the turn. With roads to the
    // right and to the lower right, stones lead right but not diagonally.
    const BOOL goes_around = dx && dy && (HasRoad(x + dx, y) || HasRoad(x, y + dy));
    if (!HasRoad(x + dx, y + dy) || goes_around) continue;
    // The stone is inset by 12 and moved by 0, 4, 8 and 12, so the last one touches the tile's
    // edge.
    for (int along = 0; along <= kVerge; along += kStep) {
      Fill(canvas, Moved(Inset(rect, kVerge), dx * along, dy * along), kRoad);
    }
  }
}

static void PaintCell(const Canvas* canvas, int x, int y, Rect rect) {
  static const DWORD kGround[kTerrains] = {0x3F78B0, 0x6FA65A, 0xA08C64, 0x587A62,
                                           0x5A4A48, 0xE6EEF2, 0xE2CE94, 0x96734E,
                                           0x6A5A70, 0x5C9AD0, 0xD8602C, 0xB4DCEC};
  const Cell cell = land.cells[y][x];
  if (cell.terrain == kBeyond) return;
  // The shade depends on the position alone, so a cell looks the same at each repaint: (1, 2)
  // gives (7 + 26 + 2) % 3 = 2.
  Fill(canvas, rect, Mix(kGround[cell.terrain], 0, (x * 7 + y * 13 + x * y) % 3, 48));
  if (cell.road) PaintRoad(canvas, x, y, rect);
  const Thing thing = cell.rock ? kRock : cell.thing;
  if (thing != kNothing) PaintLayer(canvas, &things[thing], rect.l, rect.t);
}

static void METHOD Paint(Window* window, Canvas* canvas) {
  const Point corner = {window->rect.l - scroll.x, window->rect.t - scroll.y};
  Fill(canvas, window->rect, 0x1E3A5A);
  // The drawable part in land pixels, cut to the land, so that the loops skip hidden cells and
  // keep within land.size.
  const Rect area = Common(Moved(Drawable(canvas, window->rect), -corner.x, -corner.y),
                           Sized(0, 0, land.size * kTile, land.size * kTile));
  for (int y = area.t / kTile; y * kTile < area.b; ++y) {
    for (int x = area.l / kTile; x * kTile < area.r; ++x) {
      PaintCell(canvas, x, y, Sized(corner.x + x * kTile, corner.y + y * kTile, kTile, kTile));
    }
  }
  // The parties come after the cells, and the own one last, so it lies on top where they meet.
  const Point other = other_party.sprite.offset, own = own_party.sprite.offset;
  if (other_party.present)
    PaintLayer(canvas, &other_picture, corner.x + other.x, corner.y + other.y);
  PaintLayer(canvas, &own_picture, corner.x + own.x, corner.y + own.y);
}

static BOOL Takes(Window* window, const Event* event) {
  const Point cell = {(event->at.x - window->rect.l + scroll.x) / kTile,
                      (event->at.y - window->rect.t + scroll.y) / kTile};
  if (event->kind == kMove) SetLook(Walkable(cell) ? kFlag : kArrow);
  if (event->kind == kPress && Walkable(cell)) {
    Log("the army is sent to %d, %d", cell.x, cell.y);
    WalkTo(&own_party, cell);
    TellOtherPlayer();
  }
  const BOOL of_key = event->kind == kKeyDown || event->kind == kKeyUp;
  // The four arrow keys have adjoining codes, in the order left, up, right, down.
  if (of_key && event->key >= VK_LEFT && event->key <= VK_DOWN) {
    Scroll(event->key, event->kind == kKeyDown);
  }
  return event->kind == kMove || event->kind == kPress;
}

static void End(Window* window) {
  (void)window;
  // The mover has to stop before view is cleared, since each step reads it. The direction is
  // static and would otherwise carry over into the next view.
  StopMover(&scroller);
  scroller.direction = (Point){0, 0};
  view = NULL;
}

static Class view_class = {0x00979BC0, ".?AVt_adventure_map_window@@", {Paint, Takes, End}, NULL};

void AddMapView(Window* frame, Rect rect) {
  static const char* const kPictures[kThings] = {NULL, "tree", "rock", "town", "house"};
  for (int thing = kTree; thing < kThings; ++thing)
    things[thing] = FindLayer("figures", kPictures[thing]);
  own_picture = PictureOf(kHero);
  other_picture = FindLayer("figures", "guest");

  view = NEW_WINDOW(Window, &view_class, "land", 0, 0);
  OpenAt(view, rect.l, rect.t, frame);
  ResizeMapView(view, &rect);
}
