// Files as a game of that time uses them.
#include "guest_test.h"

enum { kFileNotFound = 2, kNoMoreFiles = 18, kAlreadyExists = 183, kMissing = -1 };

// Share mode 0: while the handle is open, the file cannot be opened a second time.
static HANDLE Open(const char* name, DWORD access, DWORD disposition) {
  return CreateFileA(name, access, 0, NULL, disposition, 0, NULL);
}

static BOOL Save(const char* name, const void* bytes, DWORD size) {
  DWORD written = 0;
  // CREATE_ALWAYS empties a file that already exists, so an older, longer one leaves no tail.
  const HANDLE file = Open(name, GENERIC_WRITE, CREATE_ALWAYS);
  return WriteFile(file, bytes, size, &written, NULL) & CloseHandle(file) & (written == size);
}

WINDOWS_TEST(saves_a_turn_and_loads_it) {
  static u32 turn[5000], loaded[5000];
  DWORD done = 0;
  for (u32 i = 0; i < 5000; ++i) turn[i] = i * i;
  EXPECT(CreateDirectoryA("Saves", NULL), 1);
  // Names that differ only in case are the same directory.
  EXPECT(CreateDirectoryA("SAVES", NULL), 0);
  EXPECT(GetLastError(), kAlreadyExists);
  EXPECT(Save("Saves\\Turn 1.sav", turn, sizeof turn), 1);

  // The same file by its full path, with other case and forward slashes. It resolves only if the
  // current directory is c:\tests.
  const HANDLE file = Open("c:/tests/saves/TURN 1.SAV", GENERIC_READ, OPEN_EXISTING);
  EXPECT(GetFileSize(file, NULL), sizeof turn);
  // Method 2 counts from the end: 20000 - 8 = 19992.
  EXPECT(SetFilePointer(file, -8, NULL, 2), sizeof turn - 8);
  // A read that meets the end still succeeds and gives what there is: the last two words, the
  // squares of 4998 and 4999.
  EXPECT(ReadFile(file, loaded, 100, &done, NULL), 1);
  EXPECT(done, 8);
  EXPECT(loaded[1], 4999 * 4999);
  SetFilePointer(file, 0, NULL, 0);
  ReadFile(file, loaded, sizeof loaded, &done, NULL);
  for (u32 i = 0; i < 5000; ++i) {
    // Reached only for a wrong word. i is never 5000, so the expectation fails and tells the
    // index.
    if (loaded[i] != i * i) EXPECT(i, 5000);
  }
  CloseHandle(file);
}

// The newest game gets its name only once it is written, and the one before becomes the backup.
WINDOWS_TEST(rotates_its_autosaves) {
  for (char turn = '1'; turn <= '3'; ++turn) {
    EXPECT(Save("new.tmp", &turn, 1), 1);
    // MoveFileA does not replace a file, so the old backup must go first. In turn 1 there is
    // neither backup nor save, in turn 2 only a save.
    EXPECT(DeleteFileA("auto.bak"), turn > '2');
    EXPECT(MoveFileA("auto.sav", "auto.bak"), turn > '1');
    EXPECT(MoveFileA("new.tmp", "auto.sav"), 1);
  }
  char turns[2] = "";
  DWORD done;
  const HANDLE newest = Open("auto.sav", GENERIC_READ, OPEN_EXISTING);
  const HANDLE backup = Open("auto.bak", GENERIC_READ, OPEN_EXISTING);
  ReadFile(newest, &turns[0], 1, &done, NULL);
  ReadFile(backup, &turns[1], 1, &done, NULL);
  EXPECT(turns[0], '3');
  EXPECT(turns[1], '2');
  EXPECT(GetFileAttributesA("new.tmp"), kMissing);
  EXPECT(GetLastError(), kFileNotFound);
}

WINDOWS_TEST(lists_its_saved_games) {
  WIN32_FIND_DATAA found;
  EXPECT(FindFirstFileA("*.sav", &found), INVALID_HANDLE_VALUE);
  EXPECT(GetLastError(), kFileNotFound);
  // The name is edited in place, and each file is as long as its letter is far from 'a': 1, 2 and
  // 3 bytes.
  for (char name[] = "b.sav"; *name <= 'd'; ++*name) Save(name, name, *name - 'a');
  // Saved last but expected first: the listing goes by name.
  Save("A.SAV", "", 0);
  Save("notes.txt", "", 0);

  const HANDLE search = FindFirstFileA("*.sav", &found);
  char expected = 'A';
  do {
    EXPECT(found.cFileName[0], expected);
    EXPECT(found.nFileSizeLow, expected == 'A' ? 0 : expected - 'a');
    expected = expected == 'A' ? 'b' : (char)(expected + 1);
  } while (FindNextFileA(search, &found));
  EXPECT(GetLastError(), kNoMoreFiles);
  // Reaching 'e' shows that A, b, c and d all came.
  EXPECT(expected, 'e');
  EXPECT(FindClose(search), 1);
}
