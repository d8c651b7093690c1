// The frame around the land: its borders, and the panel on the right.
#include "game/engine/pointer.h"
#include "game/engine/sound.h"
#include "game/engine/text.h"
#include "game/screens/map_view.h"
#include "game/screens/screens.h"
#include "game/world/lan.h"
#include "game/world/land.h"
#include "game/world/party.h"

void METHOD LayOutAdventure(Window* frame, int width);
void METHOD BuildPanel(Window* panel, const char* sheet);
void METHOD PaintBorder(Picture* border, Canvas* canvas);

enum { kPanelTop = 16 };

// Null while no adventure screen is open, which is how LayOutAgain chooses between it and the
// menu.
static Window* frame;
static int visits;  // each town and each enemy is of the next faction

void METHOD PaintBorderItself(Picture* border, Canvas* canvas) {
  PaintPicture(border, canvas);
}

static void METHOD PaintPlate(Window* plate, Canvas* canvas) {
  // Walks back from the terminator to the last backslash: "maps\north.map" gives "north.map", and
  // a path without a backslash is shown whole.
  const char* name = land.path + Length(land.path);
  while (name > land.path && name[-1] != '\\') --name;
  Fill(canvas, plate->rect, kInk);
  PaintCentred(canvas, plate->rect, name, 16, kPale);
}

// Children are offered an event first, so a move gets here over the bare panel and brings the
// arrow back. Other input is refused and goes on to the windows below.
static BOOL PanelTakes(Window* panel, const Event* event) {
  (void)panel;
  if (event->kind == kMove) SetLook(kArrow);
  return event->kind == kMove;
}

static void End(Window* window) {
  (void)window;
  frame = NULL;
}

static Class frame_class = {0x00979720, ".?AVt_adventure_frame@@", {NULL, NULL, End}, NULL};
static Class border_class = {0, ".?AVt_border@@", {PaintBorder}, NULL};
static Class plate_class = {0, ".?AVt_plate@@", {PaintPlate}, NULL};
static Class panel_class = {0, ".?AVt_panel@@", {NULL, PanelTakes}, NULL};

static void Town(Button* button) {
  (void)button;
  // Towns and battles share the counter: a town of faction 0 is followed by a battle against
  // faction 1, and after the last faction it starts over.
  OpenTown(frame, visits++ % kFactions);
}

static void Battle(Button* button) {
  (void)button;
  OpenBattle(visits++ % kFactions);
}

static void Host(Button* button) {
  (void)button;
  HostGame();
}

static void Leave(Button* button) {
  (void)button;
  LeaveLan();
  EndJourney();
  OpenMainMenu();
}

// Its art reaches above it, into the top border.
void METHOD BuildPanelItself(Window* panel, const char* sheet) {
  enum { kWidth = 240 };
  static const struct {
    const char* text;
    int key;
    Action* action;
  } kEntries[] = {{"Town", 'T', Town}, {"Battle", 'B', Battle},       {"Save", VK_F2, OpenSaving},
                  {"Host", 'H', Host}, {"Options", 'O', OpenOptions}, {"Main menu", 'M', Leave}};

  // The layers' boxes are measured on the whole screen. A right_border that begins at 600 gives an
  // offset of -600, which puts its left edge on the panel's; -kPanelTop makes up for the panel's
  // own top.
  const Point sheet_at = {-FindLayer(sheet, "right_border").box.l, -kPanelTop};
  AddPicture(panel, sheet_at, sheet, "right_border", &picture_class);
  const Rect inside = Moved(AddPicture(panel, sheet_at, sheet, "panel", &picture_class)->layer.box,
                            sheet_at.x, sheet_at.y);
  // Centres the buttons in the panel's art, then goes 8 to the left: an inside from 0 to 260 gives
  // 10 - 8 = 2.
  const int left = (inside.l + inside.r - kWidth) / 2 - 8;
  // Seven slots of 34 make a row of 238, so one pixel to the right centres it over the buttons of
  // 240.
  AddArmyRow(panel, (Point){left + 1, 50}, &journey.army);
  for (int i = 0; i < (int)(sizeof kEntries / sizeof *kEntries); ++i) {
    const Rect rect = Sized(left, 130 + 52 * i, kWidth, kButtonHeight);
    AddButton(panel, rect, kEntries[i].text, kEntries[i].key, kEntries[i].action);
  }
}

// Where things lie is in the art of each mode.
void METHOD LayOutAdventureItself(Window* self, int width) {
  static const char* const kStrips[] = {"top_corner", "bottom_corner", "top", "bottom"};
  const char* const sheet = width >= 1280   ? "adventure.1280"
                            : width >= 1024 ? "adventure.1024"
                                            : "adventure.800";
  CloseChildren(self);
  const Rect whole = Sized(0, 0, width, Height(top_window->rect));
  MoveTo(self, &whole, 1);

  const Rect map = FindLayer(sheet, "map").box;
  AddMapView(self, map);
  // The borders are opened after the map view and so lie over it.
  AddPicture(self, (Point){0, 0}, sheet, "left_border", &picture_class);
  for (int i = 0; i < 4; ++i) AddPicture(self, (Point){0, 0}, sheet, kStrips[i], &border_class);
  OpenAt(NEW_WINDOW(Window, &plate_class, "plate", 280, 24), 120, whole.b - 70, self);

  // The panel takes what the map leaves on the right, down to the bottom edge: 584 high on a
  // screen of 600.
  Window* const panel = NEW_WINDOW(Window, &panel_class, NULL, width - map.r, whole.b - kPanelTop);
  OpenAt(panel, map.r, kPanelTop, self);
  BuildPanel(panel, sheet);
  Log("adventure screen of %d x %d, the army at %d, %d", width, whole.b, own_party.next.x,
      own_party.next.y);
}

void WINAPI OpenAdventureItself(void) {
  StopMusic();
  // Has to come before the new frame is stored: closing an old one runs End, which sets `frame` to
  // null.
  CloseChildren(top_window);
  frame = NEW_WINDOW(Window, &frame_class, "frame", 0, 0);
  OpenAt(frame, 0, 0, top_window);
  LayOutAdventure(frame, Width(top_window->rect));
}

void LayOutAgain(void) {
  frame ? LayOutAdventure(frame, Width(top_window->rect)) : OpenMainMenu();
}
