// The dialog that asks for the name of a saved game.
#include "game/engine/screen.h"
#include "game/engine/text.h"
#include "game/screens/screens.h"
#include "game/world/lan.h"
#include "game/world/party.h"

typedef union Dialog {
  Window window;
  AT(208, TextField* name);
} Dialog;

static Class dialog_class = {0, ".?AVt_save_dialog@@", {PaintDialog}, NULL};

static const char* NameIn(const Button* button) {
  return ((const Dialog*)button->window.parent)->name->text;
}

static void Save(Button* button) {
  if (*NameIn(button) && SaveGame(NameIn(button))) CloseParent(button);
}

static void Load(Button* button) {
  if (!LoadGame(NameIn(button))) return;
  LeaveLan();
  OpenAdventure();
}

// Unlike other dialogs this one finds the middle from the game's size alone, as some of the game's
// do.
static void AskForName(const char* heading, Action* action) {
  enum { kWidth = 420, kHeight = 210 };
  Rect game;
  GameRect(&game);
  Dialog* const dialog = NEW_WINDOW(Dialog, &dialog_class, heading, kWidth, kHeight);
  OpenAt(dialog, (Width(game) - kWidth) / 2, (Height(game) - kHeight) / 2, top_window);
  dialog->name = AddTextField(dialog, Sized(40, 76, kWidth - 80, 40), "name");
  AddButton(dialog, Sized(40, 140, 160, kButtonHeight), "OK", VK_RETURN, action);
  AddButton(dialog, Sized(220, 140, 160, kButtonHeight), "Back", VK_ESCAPE, CloseParent);
  Log("asking for a name");
}

void OpenSaving(Button* from) {
  (void)from;
  AskForName("Save the game", Save);
}

void OpenLoading(Button* from) {
  (void)from;
  AskForName("Load a game", Load);
}
