/*
 * Offers three resolutions and a full-screen switch, and applies a choice at once. Both kinds of
 * button end in Apply, which closes the dialog, stores the two options, sets the mode and lays the
 * screens out again. A button's value holds the width to apply, so the full-screen button can keep
 * the resolution while it flips its own state.
 */
#include "game/engine/screen.h"
#include "game/engine/settings.h"
#include "game/engine/text.h"
#include "game/screens/screens.h"

typedef union Options {
  Window window;
  AT(260, Controls resolutions; Button * full_screen);
} Options;

void METHOD SetUpOptions(Options* options);

static Class options_class = {0, ".?AVt_options_dialog@@", {PaintDialog}, NULL};

static void Apply(Options* options, int width, BOOL full_screen) {
  /* The callers have already read the width and the flag from the buttons, so nothing needs the
     dialog after it closes. */
  Close(options);
  StoreOption("resolution", width);
  StoreOption("full_screen", full_screen);
  SetMode(width, ModeHeight(width), 1, full_screen);
  LayOutAgain();
}

static void PickResolution(Button* button) {
  Options* const options = (Options*)button->window.parent;
  Apply(options, button->value, options->full_screen->chosen);
}

static void SwitchFullScreen(Button* button) {
  Apply((Options*)button->window.parent, button->value, !button->chosen);
}

void METHOD SetUpOptionsItself(Options* options) {
  static const char* const kNames[] = {"800 x 600", "1024 x 768", "1280 x 1024"};
  static const int kWidths[] = {800, 1024, 1280};
  int width = kWidths[0], full_screen = 1;
  LookUpOption("resolution", &width);
  LookUpOption("full_screen", &full_screen);

  Open(&options->window, NULL, top_window);
  Rect rect = Sized(60, 72, 240, kButtonHeight);
  for (int i = 0; i < 3; ++i, rect = Moved(rect, 0, 48)) {
    Button* const button = AddButton(options, rect, kNames[i], '1' + i, PickResolution);
    button->value = kWidths[i];
    /* A stored width that is not in the table marks no resolution, though the full-screen button
       still carries it. */
    button->chosen = kWidths[i] == width;
    AddControl(&options->resolutions, button);
  }
  /* After three moves of 48 the rectangle begins at 72 + 144 = 216, which puts this button at 232
     and the next at 296. */
  options->full_screen =
      AddButton(options, Moved(rect, 0, 16), "Full screen", 'F', SwitchFullScreen);
  options->full_screen->value = width;
  options->full_screen->chosen = full_screen != 0;
  AddButton(options, Moved(rect, 0, 80), "Back", VK_ESCAPE, CloseParent);
  Log("options: resolution %d, full screen %d", width, full_screen);
}

void OpenOptions(Button* from) {
  (void)from;
  SetUpOptions(NEW_WINDOW(Options, &options_class, "Settings", 360, 368));
}
