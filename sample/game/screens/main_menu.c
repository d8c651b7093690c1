/*
 * Builds the main menu: a window as large as top_window, with a landscape, a title and six
 * buttons. OpenMainMenuItself opens it and adds a button for each row of its table, and from then
 * on the buttons' actions decide what happens. Three of those actions are small wrappers, because
 * what they call takes no Button.
 */
#include "game/engine/pointer.h"
#include "game/engine/sound.h"
#include "game/engine/text.h"
#include "game/screens/screens.h"
#include "game/world/lan.h"

static void METHOD Paint(Window* menu, Canvas* canvas) {
  const Rect rect = menu->rect;
  PaintLandscape(canvas, rect, 0x27477A, 0xF2C9A0, 0x2F5A46);
  const Rect heading = Sized(rect.l, rect.t + Height(rect) / 6, Width(rect), 40);
  PaintCentred(canvas, heading, Phrase("A sample title"), 36, kPale);
  PaintCentred(canvas, Moved(heading, 0, 40), Phrase("It stands in for the game."), 20, kPale);
}

static Class menu_class = {0x0098BABC, ".?AVt_main_menu@@", {Paint}, NULL};

static void NewGame(Button* button) {
  (void)button;
  OpenNewGame();
}

static void Join(Button* button) {
  (void)button;
  JoinGame();
}

static void Quit(Button* button) {
  (void)button;
  PostQuitMessage(0);
}

void WINAPI OpenMainMenuItself(void) {
  enum { kWidth = 240 };
  static const struct {
    const char* text;
    int key;
    Action* action;
  } kEntries[] = {{"New game", 'N', NewGame},    {"Load", VK_F3, OpenLoading}, {"Join", 'J', Join},
                  {"Options", 'O', OpenOptions}, {"Scene", 'D', OpenScene},    {"Quit", 'Q', Quit}};

  /* The old children go before the new menu opens, or it would be closed along with them. */
  CloseChildren(top_window);
  const int width = Width(top_window->rect), height = Height(top_window->rect);
  Window* const menu = NEW_WINDOW(Window, &menu_class, "main menu", width, height);
  OpenAt(menu, 0, 0, top_window);
  for (int i = 0; i < (int)(sizeof kEntries / sizeof *kEntries); ++i) {
    /* In an 800 x 600 window the first button lies at (280, 240) and the sixth at y = 240 + 52 * 5
       = 500. */
    const Rect rect = Sized((width - kWidth) / 2, height * 2 / 5 + 52 * i, kWidth, kButtonHeight);
    AddButton(menu, rect, kEntries[i].text, kEntries[i].key, kEntries[i].action);
  }
  SetLook(kArrow);
  PlayMusic();
  Log("main menu of %d x %d", width, height);
}
