// Which side picture suits a screen: that of the faction at hand, light beside a dark screen and
// dark beside a light one.
#pragma once

#include <cstdint>
#include <string>

#include "hooks/hook.h"

namespace recomp::gen {

inline constexpr int kNoFaction = -1;

struct Factions {
  int left = kNoFaction, right = kNoFaction;
};
Factions FactionsOfBattle(uint32_t battle);

// That of most of its stacks; among equals, of the earliest.
int ArmyFaction(uint32_t army);
int FactionOfTown(uint32_t town);

// How light the screen is without the game's panel, from 0 to 255; -1 when it cannot be told.
int FieldLuma(Ctx& c);

// The picture's name. Without a faction, that of any.
std::string FactionWing(int faction, bool dark_screen);

}  // namespace recomp::gen
