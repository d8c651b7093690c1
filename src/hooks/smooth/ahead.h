// Smooth motion. The game moves armies, creatures and missiles in steps, by timers called movers.
// Between two steps we show each of them ahead of its true position, by the part of the step that
// has passed, and put it back before the game looks. The game's own state never changes by it.
#pragma once

#include <array>
#include <cstdint>

#include "hooks/hook.h"

namespace recomp::gen {

using Point = std::array<int32_t, 3>;

// An object that is shown away from its true position.
struct Ahead {
  uint32_t mover = 0;
  uint32_t vtable = 0;    // the mover's
  uint32_t named_at = 0;  // the mover's field that names the object
  uint32_t object = 0;
  uint32_t field = 0;  // of the battle; 0 for an army's sprite
  Point position{};    // the true one
};

// They are known by their mover's address, and a flyer's shadow by this.
constexpr uint32_t ShadowKey(uint32_t mover) {
  return mover + 1;
}

// Remembers where the object truly is, and shows it at `drawn`.
void ShowAhead(Ctx& c, uint32_t key, const Ahead& ahead, const Point& drawn);

// Of an object in a battle.
Point TruePosition(uint32_t key, uint32_t object);

// Does nothing for a key that is not shown ahead.
void PutBack(Ctx& c, uint32_t key);

// Shows what a timer moves where it should be at the game's time `now`, if it is a mover.
void MoveAhead(Ctx& c, uint32_t timer, int32_t now);

// The game's clock wraps around.
constexpr int32_t Since(int32_t then, int32_t now) {
  return static_cast<int32_t>(static_cast<uint32_t>(now) - static_cast<uint32_t>(then));
}

}  // namespace recomp::gen
