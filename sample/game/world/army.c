/*
 * Converts between the numbers that describe an army and the stacks in its slots. Muster replaces
 * all slots with what NewStack makes of the numbers, and ContentOf goes the other way, telling a
 * hero from a creature by its virtual table. A creature's number is also its faction, so it picks
 * the picture too.
 */
#include "game/world/army.h"

const char* const kFactionNames[kFactions] = {"life", "order", "death", "chaos", "nature", "might"};
const int kFirstArmy[kSlots] = {kHero, 0, 4, kEmpty, kEmpty, kEmpty, kEmpty};

// The map generator reads this table out of the executable. It finds it by the first keyword, which
// has to follow a zero byte.
static const char kKeywords[][12] = {
    "",          "edwin",       "quillon",  "harrowmere", "linden",     "ashgrove",
    "belltower", "copperhand",  "dunmarsh", "embercrypt", "frostgrave", "gallowmere",
    "hollowell", "ironwhisper", "jackdaw",  "kindlewick", "lockbane",   "mossbeard",
    "nettleby",  "oakhollow",   "rockjaw",  "saltmane",   "thornfist",  "umberhide"};
// The 1 skips the empty string at the front, so number 0 is "edwin".
#define PORTRAIT(number, faction) \
  { kKeywords[1 + (number)], faction }
__attribute__((used)) const struct {
  const char* keyword;
  int faction;
} kPortraits[] = {PORTRAIT(0, 0),  PORTRAIT(1, 0),  PORTRAIT(2, 0),  PORTRAIT(3, 0),
                  PORTRAIT(4, 1),  PORTRAIT(5, 1),  PORTRAIT(6, 1),  PORTRAIT(7, 1),
                  PORTRAIT(8, 2),  PORTRAIT(9, 2),  PORTRAIT(10, 2), PORTRAIT(11, 2),
                  PORTRAIT(12, 3), PORTRAIT(13, 3), PORTRAIT(14, 3), PORTRAIT(15, 4),
                  PORTRAIT(16, 4), PORTRAIT(17, 4), PORTRAIT(18, 4), PORTRAIT(19, 5),
                  PORTRAIT(20, 5), PORTRAIT(21, 5), PORTRAIT(22, 5), {NULL, kFactions}};

// The array fixes the size at 224 bytes, and with it the step of creature_traits: the faction of
// entry 2 lies at 2 * 224 + 68 = 516.
typedef union Traits {
  AT(68, int faction);
  char whole[224];
} Traits;
#define creature_traits ((Traits*)0x00AB1F30)

static Class hero_class = {0x00989298, ".?AVt_hero@@", {NULL}, NULL};
static Class creature_class = {0x00984624, ".?AVt_creature_stack@@", {NULL}, NULL};

static Stack* NewStack(int content) {
  // Anything but a hero or a faction from 0 to 5, kEmpty included, leaves the slot NULL.
  if (content != kHero && (content < 0 || content >= kFactions)) return NULL;
  Stack* const stack = Allocate(sizeof *stack);
  stack->kind = VirtualTable(content == kHero ? &hero_class : &creature_class);
  if (content == kHero) {
    stack->hero_faction = kPortraits[0].faction;
  } else {
    stack->creature_type = content;
    creature_traits[content].faction = content;
  }
  return stack;
}

void Muster(Army* army, const int contents[kSlots]) {
  for (int slot = 0; slot < kSlots; ++slot) {
    // The army owns its stacks, so each slot must hold NULL or an allocated stack before the first
    // call.
    Free(army->slots[slot]);
    army->slots[slot] = NewStack(contents[slot]);
  }
}

void MusterFaction(Army* army, int faction) {
  Muster(army, (int[]){faction, kEmpty, faction, kEmpty, kEmpty, kEmpty, kEmpty});
}

int ContentOf(const Stack* stack) {
  if (!stack) return kEmpty;
  return stack->kind == VirtualTable(&hero_class) ? kHero : stack->creature_type;
}

Layer PictureOf(int content) {
  // Callers must not pass kEmpty, which is no index into the names.
  return FindLayer("figures", content == kHero ? "hero" : kFactionNames[content]);
}
