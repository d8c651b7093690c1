// The list of maps.
#include "game/engine/text.h"
#include "game/screens/screens.h"
#include "game/world/lan.h"
#include "game/world/land.h"
#include "game/world/party.h"

enum { kMaxEntries = 512, kRows = 14, kRowHeight = 30, kDirectory = 0x10 };

// The virtual table is what tells a map from a folder; IsMap compares it, and no other mark is
// kept.
typedef union Entry {
  void* kind;  // a virtual table
  AT(8, String name);
} Entry;

// The list lies inside the dialog: begin stays at the start of entries and end points one past the
// last entry in use. The dialog owns the entries until Forget frees them.
typedef union Dialog {
  Picture picture;
  AT(272, String folder);  // with a backslash at its end
  AT(292, Entry** begin, **end);
  AT(380, int selected);
  AT(400, int first_row);
  AT(440, Entry* entries[kMaxEntries]);
} Dialog;

void METHOD ReadMapFolder(Dialog* dialog, const String* folder);
void METHOD ShowList(Dialog* dialog, int unused, int also_unused);

static Class map_class = {0x0098D4D4, ".?AVt_map_item@@", {NULL}, NULL};
static Class folder_class = {0, ".?AVt_folder_item@@", {NULL}, NULL};

static int Count(const Dialog* dialog) {
  return dialog->end - dialog->begin;
}

static BOOL IsMap(const Entry* entry) {
  return entry->kind == VirtualTable(&map_class);
}

// Works from the back and leaves end equal to begin, so the list is valid and empty afterwards,
// and a second call does nothing. The name is tidied while its entry still exists.
static void Forget(Dialog* dialog) {
  while (dialog->end != dialog->begin) {
    Tidy(&(*--dialog->end)->name, 1);
    Free(*dialog->end);
  }
}

static void Add(Dialog* dialog, Class* type, const char* name) {
  // A full list ignores further names, which keeps end within entries.
  if (Count(dialog) == kMaxEntries) return;
  Entry* const entry = NEW(Entry, type);
  Assign(&entry->name, name, Length(name));
  *dialog->end++ = entry;
}

void METHOD ReadMapFolderItself(Dialog* dialog, const String* folder) {
  Forget(dialog);
  // Folders below the top one get a way back, added by hand because the loop skips names that
  // begin with a dot.
  if (!Equal(folder->text, MAPS_FOLDER)) Add(dialog, &folder_class, "..");
  char pattern[kMaxText];
  Print(pattern, "%s*", folder->text);
  WIN32_FIND_DATAA found;
  const HANDLE search = FindFirstFileA(pattern, &found);
  // If the search finds nothing to open, the loop is skipped and the list holds at most the way
  // back.
  for (BOOL more = search != INVALID_HANDLE_VALUE; more; more = FindNextFileA(search, &found)) {
    if (found.dwFileAttributes & kDirectory) {
      if (found.cFileName[0] != '.') Add(dialog, &folder_class, found.cFileName);
    } else if (EndsWith(found.cFileName, ".qvc")) {
      Add(dialog, &map_class, found.cFileName);
    }
  }
  FindClose(search);
  // The old selection may lie beyond the new list, so both indices are reset before ShowList uses
  // them.
  dialog->selected = dialog->first_row = 0;
  ShowList(dialog, 0, 7);
}

void METHOD ShowListItself(Dialog* dialog, int unused, int also_unused) {
  (void)unused, (void)also_unused;
  // Scrolls just far enough to show the selection. From first row 0, selecting entry 20 gives 20 -
  // 14 + 1 = 7, so entries 7 to 20 show; selecting entry 3 after that gives 3.
  dialog->first_row = Max(Min(dialog->first_row, dialog->selected), dialog->selected - kRows + 1);
  Repaint(dialog);
  Log("%s has %d entries, selected: %s", dialog->folder.text, Count(dialog),
      Count(dialog) > 0 ? dialog->begin[dialog->selected]->name.text : "none");
}

static void OpenFolder(Dialog* dialog, const char* folder) {
  Assign(&dialog->folder, folder, Length(folder));
  ReadMapFolder(dialog, &dialog->folder);
}

// Paint and Takes both use this, so a click hits the row that is drawn there. Row 2 begins 90 + 2
// * 30 = 150 pixels below the dialog's top.
static Rect RowRect(const Dialog* dialog, int row) {
  const Rect rect = dialog->picture.window.rect;
  return Sized(rect.l + 60, rect.t + 90 + row * kRowHeight, Width(rect) - 120, kRowHeight);
}

static void METHOD Paint(Dialog* dialog, Canvas* canvas) {
  PaintPicture(&dialog->picture, canvas);
  PaintCentred(canvas, Moved(RowRect(dialog, 0), 0, -48), Phrase("Choose a map"), 28, kInk);
  for (int row = 0; row < kRows && dialog->first_row + row < Count(dialog); ++row) {
    const Entry* const entry = dialog->begin[dialog->first_row + row];
    const Rect rect = RowRect(dialog, row);
    if (dialog->first_row + row == dialog->selected) Fill(canvas, rect, kGold);
    PaintText(canvas, (Point){rect.l + 10, rect.t + 4}, entry->name.text, 22,
              IsMap(entry) ? kInk : 0x27477A);
  }
}

static void Select(Dialog* dialog, int index) {
  // This stops the arrow keys at both ends of the list, and ignores clicks on rows below the last
  // entry.
  if (index < 0 || index >= Count(dialog)) return;
  dialog->selected = index;
  ShowList(dialog, 0, 7);
}

static BOOL Takes(Dialog* dialog, const Event* event) {
  if (event->kind == kKeyDown && event->key == VK_UP) Select(dialog, dialog->selected - 1);
  if (event->kind == kKeyDown && event->key == VK_DOWN) Select(dialog, dialog->selected + 1);
  for (int row = 0; row < kRows && event->kind == kPress; ++row) {
    if (Holds(RowRect(dialog, row), event->at)) Select(dialog, dialog->first_row + row);
  }
  return 1;
}

static void End(Dialog* dialog) {
  Forget(dialog);
  Tidy(&dialog->folder, 1);
}

static void Start(Button* button) {
  Dialog* const dialog = (Dialog*)button->window.parent;
  if (Count(dialog) == 0) return;
  const Entry* const entry = dialog->begin[dialog->selected];
  char path[kMaxText];
  // A folder's path gets a closing backslash, because ReadMapFolderItself appends the search
  // pattern directly to it.
  Print(path, IsMap(entry) ? "%s%s" : "%s%s\\", dialog->folder.text, entry->name.text);
  if (!IsMap(entry)) {
    // The way back leads straight to the top folder, from whatever depth. The entry must not be
    // used after this call, since reading a folder frees the old list.
    OpenFolder(dialog, Equal(entry->name.text, "..") ? MAPS_FOLDER : path);
  } else if (LoadLand(path)) {
    LeaveLan();
    BeginJourney();
    OpenAdventure();
  }
}

static Class dialog_class = {0, ".?AVt_new_map_dialog@@", {Paint, Takes, End}, NULL};

void WINAPI OpenNewGameItself(void) {
  const Layer art = FindLayer("dialog.new_game_options", "background");
  Dialog* const dialog = NEW_WINDOW(Dialog, &dialog_class, "maps", Width(art.box), Height(art.box));
  dialog->picture.layer = art;
  // The list must be set up as empty before OpenFolder, whose first act is to forget the old
  // entries.
  dialog->begin = dialog->end = dialog->entries;
  Open(&dialog->picture.window, NULL, top_window);
  AddButton(dialog, Sized(420, 516, 150, kButtonHeight), "Start", VK_RETURN, Start);
  AddButton(dialog, Sized(590, 516, 150, kButtonHeight), "Back", VK_ESCAPE, CloseParent);
  OpenFolder(dialog, MAPS_FOLDER);
}
