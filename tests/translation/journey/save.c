/*
 * Keeps one saved game in a file with a fixed name, written and read as the bare bytes of a
 * SavedGame.
 */
#include "journey/save.h"

static const char kFile[] = "Saves\\journey.sav";

BOOL SaveGame(void) {
  const SavedGame saved = {kSavedGame, game.hero, game.day};
  DWORD written = 0;
  const HANDLE file = CreateFileA(kFile, GENERIC_WRITE, 0, NULL, CREATE_ALWAYS, 0, NULL);
  if (file == INVALID_HANDLE_VALUE) return 0;
  const BOOL complete = WriteFile(file, &saved, sizeof saved, &written, NULL);
  /* CloseHandle comes first so that the file is closed even after a failed write. */
  return CloseHandle(file) && complete && written == sizeof saved;
}

const SavedGame* ReadSavedGame(void) {
  /* Static, because the caller gets a pointer to it; the next call overwrites it. */
  static SavedGame saved;
  DWORD read = 0;
  const HANDLE file = CreateFileA(kFile, GENERIC_READ, 0, NULL, OPEN_EXISTING, 0, NULL);
  if (file == INVALID_HANDLE_VALUE) return NULL;
  ReadFile(file, &saved, sizeof saved, &read, NULL);
  CloseHandle(file);
  return read == sizeof saved ? &saved : NULL;
}

void ForgetSavedGame(void) {
  DeleteFileA(kFile);
}
