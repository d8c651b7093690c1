// A small journey: it makes a land, counts it with several threads, looks for a saved game that is
// not there, and has a hero walk across.
#include "game/game.h"
#include "game/text.h"

enum { kSeed = 1999, kThreads = 4 };

static CRITICAL_SECTION counting;
static int found[kTerrains];

static DWORD WINAPI CountRows(void* first_row) {
  for (int y = (int)first_row; y < kMapHeight; y += kThreads) {
    for (int x = 0; x < kMapWidth; ++x) {
      EnterCriticalSection(&counting);
      ++found[game.map.terrain[y * kMapWidth + x]];
      LeaveCriticalSection(&counting);
    }
  }
  return 0;
}

static BOOL CountTerrain(void) {
  HANDLE threads[kThreads];
  InitializeCriticalSection(&counting);
  for (int i = 0; i < kThreads; ++i) {
    threads[i] = CreateThread(NULL, 0, CountRows, (void*)i, 0, NULL);
  }
  int tiles = 0;
  for (int i = 0; i < kThreads; ++i) {
    WaitForSingleObject(threads[i], INFINITE);
    CloseHandle(threads[i]);
  }
  for (int terrain = 0; terrain < kTerrains; ++terrain) tiles += found[terrain];
  Log("%d tiles of water, %d of sand, %d of grass, %d of forest, %d of mountains\n", found[kWater],
      found[kSand], found[kGrass], found[kForest], found[kMountain]);
  return tiles == kMapTiles;
}

typedef struct SavedGame {
  DWORD signature;
  int hero;
} SavedGame;

static __attribute__((noinline)) int HeroOf(const SavedGame* saved) {
  return saved->signature == 0x53565156 ? saved->hero : -1;
}

// Games of that time found out like this whether memory was theirs to read.
static int LoadHero(const SavedGame* saved) {
  __try {
    return HeroOf(saved);
  } __except (GetExceptionCode() == (DWORD)EXCEPTION_ACCESS_VIOLATION) {
    Log("there is no saved game\n");
  }
  return -1;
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
  ShowFrame();
}

int start(void) {
  SetDisplayMode(800, 600, 1, 0);
  MakeMap(&game.map, kSeed);
  if (!CountTerrain()) return 1;

  game.hero = LoadHero(NULL);
  if (game.hero < 0) game.hero = FirstLand(kMapWidth + 1, 1);
  const int goal = FirstLand(kMapTiles - kMapWidth - 2, -1);
  game.steps = FindWay(&game.map, game.hero, goal, game.way);
  if (game.steps == 0) return 2;
  game.days = TravelDays(&game.map, game.way[game.steps - 1]);

  BOOL (*volatile timer)(void) = TimerPass;  // the game keeps its timers in a table
  do {
    DrawFrame();
    PresentFrame();
  } while (timer());
  Log("the hero arrived at %d, %d after %d days\n", game.hero % kMapWidth, game.hero / kMapWidth,
      game.day);
  ExitProcess(game.hero == goal ? 0 : 3);
  return 4;
}
