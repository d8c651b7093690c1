/*
 * Moves the two parties over the land cell by cell and keeps the journey that a saved game stores.
 * WalkTo sets a goal; a timed mover then takes half a cell per step, and after each cell SetOut
 * asks for the next until there is none. PutParty must come before WalkTo, since it gives the
 * mover its party and divisor. Of the two, only the player's own party adds to the trail and the
 * days.
 */
#include "game/world/party.h"

#include "game/engine/text.h"
#include "game/screens/map_view.h"
#include "game/world/land.h"

enum { kStepsPerCell = 2, kStepTime = 100, kIntoSprite = 12 };

Party own_party = {.name = "the army"}, other_party = {.name = "the other army"};
Journey journey;

static Class army_mover_class = {0x0097B37C, ".?AVt_army_mover@@", {ArmyStep}, NULL};

/* Unsigned arithmetic wraps, so negative places do no harm, and as the places are summed, their
   order does not matter. */
void AddToTrail(int x, int y, int z) {
  journey.trail += (x * 73856093u) ^ (y * 19349663u) ^ (z * 83492791u);
}

void METHOD SetOffsetItself(Sprite* sprite, const Point* offset) {
  RepaintOnLand(sprite->offset);
  sprite->offset = *offset;
  RepaintOnLand(sprite->offset);
}

static void Halt(Party* party) {
  StopMover(&party->walk);
  party->walk.moving = 0;
}

void PutParty(Party* party, Point cell) {
  Halt(party);
  party->present = 1;
  party->walk.party = party;
  party->walk.in_sprite = (char*)&party->sprite + kIntoSprite;
  party->walk.divisor = kStepsPerCell;
  /* With the goal equal to the cell, the party stands still. Cell 3, 2 lies at pixel 96, 64. */
  party->next = party->goal = cell;
  SetOffset(&party->sprite, &(Point){cell.x * kTile, cell.y * kTile});
}

void RemoveParty(Party* party) {
  Halt(party);
  party->present = 0;
  RepaintOnLand(party->sprite.offset);
}

/* The next cell is claimed at once, ahead of the sprite. From 3, 2 to 4, 3 the movement is 32, 32,
   taken as two steps of 16. If NextCell gives back the same cell, the movement is zero and the
   walk is over. */
static BOOL SetOut(Party* party) {
  const Point from = party->next;
  party->next = NextCell(from, party->goal);
  ArmyMover* const walk = &party->walk;
  walk->movement = (Point){(party->next.x - from.x) * kTile, (party->next.y - from.y) * kTile};
  walk->steps_left = kStepsPerCell;
  return walk->moving = walk->movement.x != 0 || walk->movement.y != 0;
}

/* A party under way only gets a new goal: it finishes its cell, then SetOut turns it, and the
   running mover is not started twice. */
void WalkTo(Party* party, Point goal) {
  party->goal = goal;
  if (!party->walk.moving && SetOut(party)) StartMover(&party->walk, &army_mover_class, kStepTime);
}

void METHOD ArmyStepItself(ArmyMover* walk) {
  Party* const party = walk->party;
  const Point at = {party->sprite.offset.x + walk->movement.x / walk->divisor,
                    party->sprite.offset.y + walk->movement.y / walk->divisor};
  SetOffset(&party->sprite, &at);
  if (party == &own_party) AddToTrail(at.x, at.y, 0);
  if (--walk->steps_left > 0) return;
  if (party == &own_party) ++journey.days;
  if (SetOut(party)) return;
  Halt(party);
  Log("%s stands at %d, %d", party->name, at.x / kTile, at.y / kTile);
}

void BeginJourney(void) {
  Muster(&journey.army, kFirstArmy);
  journey.days = journey.trail = 0;
  PutParty(&own_party, land.start);
}

void EndJourney(void) {
  RemoveParty(&own_party);
  RemoveParty(&other_party);
}

typedef struct SavedGame {
  char map[sizeof land.path];
  Point cell;
  int contents[kSlots];
  int days;
  DWORD trail;
} SavedGame;

BOOL SaveGame(const char* name) {
  /* During a walk this is the cell being entered. The goal is not kept, so a loaded party stands
     still. */
  SavedGame saved = {.cell = own_party.next, .days = journey.days, .trail = journey.trail};
  Print(saved.map, "%s", land.path);
  for (int slot = 0; slot < kSlots; ++slot)
    saved.contents[slot] = ContentOf(journey.army.slots[slot]);
  char path[kMaxText];
  Print(path, "games\\%s.qvs", name);
  CreateDirectoryA("games", NULL);
  const BOOL written = WriteWhole(path, &saved, sizeof saved);
  Log(written ? "saved %s on day %d" : "could not save %s", path, saved.days);
  return written;
}

BOOL LoadGame(const char* name) {
  char path[kMaxText];
  Print(path, "games\\%s.qvs", name);
  const Bytes file = ReadWhole(path);
  const SavedGame* const saved = (const SavedGame*)file.data;
  /* The size comes first, because the other tests read the record, and the last byte must be zero
     before the map's name is used as text. */
  const BOOL loaded = file.size == sizeof *saved && saved->map[sizeof saved->map - 1] == 0 &&
                      LoadLand(saved->map) && Holds(Sized(0, 0, land.size, land.size), saved->cell);
  if (loaded) {
    Muster(&journey.army, saved->contents);
    journey.days = saved->days;
    journey.trail = saved->trail;
    PutParty(&own_party, saved->cell);
  }
  Free(file.data);
  Log(loaded ? "loaded %s on day %d" : "could not load %s", path, journey.days);
  return loaded;
}
