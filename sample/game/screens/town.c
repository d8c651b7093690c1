// A town. It opens inside the adventure screen, and is shown before it is finished.
#include "game/engine/pointer.h"
#include "game/engine/screen.h"
#include "game/engine/text.h"
#include "game/screens/screens.h"

typedef union Town {
  void* methods;
  AT(280, int faction);
} Town;

typedef union TownWindow {
  Window window;
  // The window only borrows the town, which has to outlive it.
  AT(1744, const Town* town; Layer houses);
} TownWindow;

void METHOD BuildTown(TownWindow* window, const Town* town);

// Every other faction has its town at night.
static void METHOD Paint(TownWindow* self, Canvas* canvas) {
  const Rect rect = self->window.rect;
  const int faction = self->town->faction;
  if (faction % 2) {
    PaintLandscape(canvas, rect, 0x0E1430, 0x40487A, 0x16281F);
  } else {
    PaintLandscape(canvas, rect, 0x78B4E8, 0xEAF2F0, 0x86B866);
  }
  // Centred, with its foot at four fifths of the height: in a window 600 high the foot is at 480,
  // and a picture 200 high begins at 280.
  PaintLayer(canvas, &self->houses, (rect.l + rect.r - Width(self->houses.box)) / 2,
             rect.t + Height(rect) * 4 / 5 - Height(self->houses.box));
  PaintCentred(canvas, Sized(rect.l, rect.t + 40, Width(rect), 40), Phrase(kFactionNames[faction]),
               36, faction % 2 ? kPale : kInk);
}

// Nothing reaches the screen below.
static BOOL Takes(Window* window, const Event* event) {
  (void)window;
  // Releases are the exception: the map needs them to end a scroll whose key was down when the
  // town opened.
  return event->kind != kKeyUp;
}

static Class town_class = {0x00995F4C, ".?AVt_town@@", {NULL}, NULL};
static Class window_class = {0x009966E4, ".?AVt_town_window@@", {Paint, Takes}, NULL};

void METHOD BuildTownItself(TownWindow* self, const Town* town) {
  Window* const frame = self->window.parent;
  const int width = Width(frame->rect), height = Height(frame->rect);
  // Paint reads the town, the picture and the rectangle, so all three are set before the frame
  // below is shown.
  self->town = town;
  self->houses = FindLayer("towns", kFactionNames[town->faction]);
  self->window.rect = Sized(0, 0, width, height);
  OpenAt(self, 0, 0, frame);
  SetLook(kArrow);
  if (PrepareFrame()) ShowFrame();

  AddButton(self, Sized(width - 170, height - 60, 150, kButtonHeight), "Back", VK_ESCAPE,
            CloseParent);
  Log("town of %s", kFactionNames[town->faction]);
}

void OpenTown(Window* adventure_frame, int faction) {
  // Static, because the window keeps a pointer to it after this function returns. Each opening
  // overwrites the same Town.
  static Town town;
  town.methods = VirtualTable(&town_class);
  town.faction = faction;
  TownWindow* const window = NEW_WINDOW(TownWindow, &window_class, "town", 0, 0);
  // Set by hand before the window is opened, since BuildTownItself takes its size and its place
  // from the parent.
  window->window.parent = adventure_frame;
  BuildTown(window, &town);
}
