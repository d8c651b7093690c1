// A small journey: it makes a land, counts it with several threads, and has a hero walk across.
// With "rest" on its command line he rests halfway, and the next start goes on with the saved game.
#include "journey/game.h"
#include "journey/save.h"
#include "journey/text.h"

enum { kSeed = 1999, kThreads = 4 };

// Holds the counting threads back until the map is complete.
static HANDLE land_made;
static CRITICAL_SECTION counting;
static int found[kTerrains];

// Counts every fourth row, beginning with the row number passed in place of a pointer: thread 1
// takes rows 1, 5, 9 up to 45.
static DWORD WINAPI CountRows(void* first_row) {
  WaitForSingleObject(land_made, INFINITE);
  for (int y = (int)first_row; y < kMapHeight; y += kThreads) {
    for (int x = 0; x < kMapWidth; ++x) {
      // All threads add to the same counters; without the lock, additions would get lost and the
      // sum at the end would fall short.
      EnterCriticalSection(&counting);
      ++found[game.map.terrain[y * kMapWidth + x]];
      LeaveCriticalSection(&counting);
    }
  }
  return 0;
}

static BOOL MakeAndCountLand(void) {
  HANDLE threads[kThreads];
  InitializeCriticalSection(&counting);
  // The event is reset by hand (the second argument), so a single SetEvent lets all four threads
  // through and also those that come to wait later.
  land_made = CreateEventA(NULL, 1, 0, NULL);
  for (int i = 0; i < kThreads; ++i) {
    threads[i] = CreateThread(NULL, 0, CountRows, (void*)i, 0, NULL);
  }
  MakeMap(&game.map, kSeed);
  SetEvent(land_made);
  int tiles = 0;
  for (int i = 0; i < kThreads; ++i) {
    WaitForSingleObject(threads[i], INFINITE);
    CloseHandle(threads[i]);
  }
  // All threads have ended here, so the counters can be read without the lock.
  for (int terrain = 0; terrain < kTerrains; ++terrain) tiles += found[terrain];
  Log("%d tiles of water, %d of sand, %d of grass, %d of forest, %d of mountains\n", found[kWater],
      found[kSand], found[kGrass], found[kForest], found[kMountain]);
  return tiles == kMapTiles;
}

// Kept out of line so that the first read through a null pointer faults inside a call made from
// LoadGame's `__try`.
static __attribute__((noinline)) BOOL TakeUp(const SavedGame* saved) {
  if (saved->signature != kSavedGame) return 0;
  game.hero = saved->hero;
  game.day = saved->day;
  return 1;
}

// Games of that time found out like this whether memory was theirs to read.
static BOOL LoadGame(const SavedGame* saved) {
  __try {
    // Without a file `saved` is null, and the access violation leads to the handler and a result
    // of 0. A wrong signature gives 0 too, but without the line in the log.
    return TakeUp(saved);
  } __except (GetExceptionCode() == (DWORD)EXCEPTION_ACCESS_VIOLATION) {
    Log("there is no saved game\n");
  }
  return 0;
}

static BOOL RestsHalfway(void) {
  const char* end = GetCommandLineA();
  while (*end) ++end;
  return end[-4] == 'r' && end[-3] == 'e' && end[-2] == 's' && end[-1] == 't';
}

static int FirstLand(int from, int step) {
  int tile = from;
  while (TravelDays(&game.map, tile) == 0) tile += step;
  return tile;
}

static __attribute__((noinline)) void DrawFrame(void) {
  int rectangle[4];
  PrepareFrame();
  WindowRect(rectangle);
  PaintPass(rectangle[2]);
}

static __attribute__((noinline)) void PresentFrame(void) {
  ++game.frames;
  // As the last thing done here, this call can become a jump.
  ShowFrame();
}

int start(void) {
  SetDisplayMode(800, 600, 1, 0);
  if (!MakeAndCountLand()) return 1;

  if (LoadGame(ReadSavedGame())) {
    Log("the journey goes on after %d days\n", game.day);
  } else {
    game.hero = FirstLand(kMapWidth + 1, 1);
  }
  // The search begins at tile 3006, which is 62, 46, and goes backwards; the hero's begins at tile
  // 65, which is 1, 1.
  const int goal = FirstLand(kMapTiles - kMapWidth - 2, -1);
  // A saved game holds only the tile and the day, so the way is worked out afresh from where he
  // stands.
  game.steps = FindWay(&game.map, game.hero, goal, game.way);
  if (game.steps == 0) return 2;
  game.days = TravelDays(&game.map, game.way[game.steps - 1]);

  const int halfway = RestsHalfway() ? game.steps / 2 : 0;
  // `volatile` has the pointer read anew for each call, which keeps the compiler from calling
  // TimerPass directly.
  BOOL (*volatile timer)(void) = TimerPass;  // the game keeps its timers in a table
  do {
    DrawFrame();
    PresentFrame();
    // Tested after the frame and before the next day, so the saved day is the one just shown. With
    // no rest `halfway` is 0 and must not match the arrival.
    if (game.steps == halfway && halfway > 0) ExitProcess(SaveGame() ? 0 : 5);
  } while (timer());
  ForgetSavedGame();
  Log("the hero arrived at %d, %d after %d days\n", game.hero % kMapWidth, game.hero / kMapWidth,
      game.day);
  ExitProcess(game.hero == goal ? 0 : 3);
  return 4;
}
