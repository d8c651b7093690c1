// Where each kind of mover would have its object if it moved all the time.
#include <algorithm>

#include "hooks/smooth/ahead.h"

namespace recomp::gen {
namespace {

// A game timer seen as a mover. MoveAhead builds it only with an interval above 0, so the
// functions below divide by it unchecked. Int widens to 64 bits, which gives products of a step
// and the elapsed time room before they are divided.
struct Mover {
  uint32_t address;
  int64_t interval;
  int64_t elapsed;  // since its last step; less than two intervals

  uint32_t Word(uint32_t offset) const { return Rd32(address + offset); }
  int64_t Int(uint32_t offset) const { return RdInt(address + offset); }
  Point Triple(uint32_t offset) const { return Rd<Point>(address + offset); }

  // For the object in a battle that it names there.
  Ahead InBattle(uint32_t key, uint32_t named_at) const {
    // The object may still be shown ahead from an earlier pass, so its place comes from
    // TruePosition and not from its own fields; otherwise each pass would add to the last.
    const uint32_t object = Word(named_at);
    return {address, VtableOf(address), named_at,
            object,  Word(kMoverField), TruePosition(key, object)};
  }
};

int32_t Plus(int32_t coordinate, int64_t distance) {
  return static_cast<int32_t>(coordinate + distance);
}

// Shifts an army's sprite by the elapsed share of its step, on two axes.
void DrawAhead(Ctx& c, const Mover& mover) {
  using namespace army_mover;
  PutBack(c, mover.address);  // the game may have run its timers again from within one
  const uint32_t named = mover.Word(kSprite);
  const int64_t divisor = mover.Int(kDivisor), steps = mover.Int(kStepsLeft);
  // The field points kIntoSprite bytes into the sprite, so a value no greater than that, null
  // included, names none and would wrap in the subtraction below.
  if (named <= kIntoSprite || !Rd8(mover.address + kMoving) || steps <= 0 || divisor <= 0) return;

  const uint32_t sprite = named - kIntoSprite;
  // The last step must not be overshot, as none follows it. With an interval of 50, 70 elapsed and
  // a step of 8 over a divisor of 1, the shift is 8 * 70 / 50 = 11; with one step left, 49 counts
  // instead and it is 7.
  const int64_t elapsed = steps == 1 ? std::min(mover.elapsed, mover.interval - 1) : mover.elapsed;
  Point offset{}, drawn{};
  for (const uint32_t axis : {0, 1}) {
    // Read from the sprite itself, which is right only because PutBack has already run.
    offset[axis] = RdInt(sprite + kSpriteOffset + 4 * axis);
    drawn[axis] =
        Plus(offset[axis], mover.Int(kStep + 4 * axis) * elapsed / mover.interval / divisor);
  }
  if (drawn == offset) return;
  ShowAhead(c, mover.address, {mover.address, kArmyMoverVtable, kSprite, sprite, 0, offset}, drawn);
}

// Whether that step of the walker's path goes straight on.
bool GoesStraight(const Mover& mover, int64_t index, int32_t facing) {
  using namespace walk_mover;
  const uint32_t path = mover.Word(kPath);
  // WalkedDistance also asks about index - 1, which is negative at the path's first entry.
  if (!path || index < 0) return false;
  const gaddr flags_at = path + index * kStepSize + kStepFlags;
  if (!Readable(flags_at, 4)) return false;
  const uint32_t flags = Rd32(flags_at);
  // Puts the facing's top bit into the sign bit, so that shifting back down extends the sign: a
  // field of all ones comes out as -1 and can be compared with the creature's signed facing.
  const auto on_top = static_cast<int32_t>(flags << (32 - kFacingShift - kFacingBits));
  return on_top >> (32 - kFacingBits) == facing && !(flags & kStepTurns);
}

// 0 or less where it cannot be foreseen.
int64_t WalkedDistance(const Mover& mover) {
  using namespace walk_mover;
  constexpr int64_t kStraightOnReach = 16;
  const uint32_t creature = mover.Word(kMoverCreature);
  const int64_t index = mover.Int(kPathIndex), divisor = mover.Int(kDivisor);
  int64_t reach = mover.Int(kReach);
  if (!creature || !mover.Word(kMoverField) || divisor <= 0 || reach <= 0) return 0;
  const int32_t facing = RdInt(creature + kFacing);
  if (!GoesStraight(mover, index, facing)) return 0;

  // When the neighbouring entry is straight too, the walker may be shown beyond its present reach.
  // With a reach of 10, a speed of 12 and 60 of 50 elapsed, the distance is 14 if this holds and
  // 10 if not.
  if (GoesStraight(mover, index - 1, facing)) reach += kStraightOnReach;
  const int64_t speed = (mover.Int(kSpeedTerms[0]) + mover.Int(kSpeedTerms[1])) / divisor;
  return std::min(reach, speed * mover.elapsed / mover.interval);
}

void WalkAhead(Ctx& c, const Mover& mover) {
  const int64_t distance = WalkedDistance(mover);
  // A walker shown ahead earlier must not stay there once its way cannot be foreseen.
  if (distance <= 0) return PutBack(c, mover.address);

  const Ahead walker = mover.InBattle(mover.address, kMoverCreature);
  const uint32_t direction = CallFunction(c, kDirection, {Rd32(walker.object + kFacing)});
  Point drawn = {Plus(walker.position[0], distance * RdInt(direction)),
                 Plus(walker.position[1], distance * RdInt(direction + 4))};
  // The height is asked for at the new x and y, so both must be set before this call.
  drawn[2] = static_cast<int32_t>(
      Call(c, kGroundZ, walker.field, {walker.object, Scratch(Area::kPoint, drawn)}));
  ShowAhead(c, mover.address, walker, drawn);
}

// Places the shadow relative to where the flyer is drawn, under a key of its own, since one mover
// then has two objects shown ahead.
void ShadowAhead(Ctx& c, const Mover& mover, uint32_t creature, Point drawn) {
  constexpr int64_t kPerSize = 8, kBeside = 2;
  const uint32_t body = creature + kCreatureBody;
  const auto size = static_cast<int32_t>(Call(c, Rd32(VtableOf(body) + kBodySizeSlot), body));
  // A body size of 3 moves the shadow by 3 * 8 + 2 = 26 on both axes.
  for (const size_t axis : {0, 1}) drawn[axis] = Plus(drawn[axis], size * kPerSize + kBeside);
  const uint32_t key = ShadowKey(mover.address);
  ShowAhead(c, key, mover.InBattle(key, flight_mover::kShadow), drawn);
}

void FlightAhead(Ctx& c, const Mover& mover) {
  using namespace flight_mover;
  const uint32_t creature = mover.Word(kMoverCreature);
  const int64_t divisor = mover.Int(kDivisor);
  if (!creature || !mover.Word(kMoverField) || divisor <= 0 || mover.Int(kState) <= 0 ||
      std::ranges::count(kAnimationsOutOfFlight, Rd32(creature + kAnimation))) {
    // Flyer and shadow are separate entries, so both have to be put back.
    PutBack(c, mover.address);
    return PutBack(c, ShadowKey(mover.address));
  }

  const Ahead flyer = mover.InBattle(mover.address, kMoverCreature);
  const Point first = mover.Triple(kFirstFactor), second = mover.Triple(kSecondFactor);
  // Starts at the target, so an axis that would pass it simply keeps this value. From 100 towards
  // 120, a computed 124 is dropped and 120 stays.
  Point drawn = mover.Triple(kTarget);
  for (size_t axis = 0; axis < drawn.size(); ++axis) {
    const int64_t from = flyer.position[axis], target = drawn[axis];
    const int64_t to = from + mover.elapsed * first[axis] * second[axis] / mover.interval / divisor;
    const bool past = (from < target && to > target) || (from > target && to < target);
    if (!past) drawn[axis] = static_cast<int32_t>(to);
  }
  ShowAhead(c, mover.address, flyer, drawn);
  if (mover.Word(kShadow)) ShadowAhead(c, mover, creature, drawn);
}

void MissileAhead(Ctx& c, const Mover& mover) {
  using namespace missile_mover;
  constexpr int64_t kFall = 2;  // by which an arc's rise gets less with each step
  const int64_t divisor = mover.Int(kDivisor), speed = mover.Int(kSpeed);
  const int64_t left = mover.Int(kDistanceLeft);
  if (!mover.Word(kMissile) || !mover.Word(kMoverField) || divisor <= 0 || speed <= 0 ||
      left <= 0) {
    return PutBack(c, mover.address);
  }

  const Ahead missile = mover.InBattle(mover.address, kMissile);
  // Never beyond what is left to fly: a speed of 30 with 75 of 50 elapsed gives 45, but 40 if only
  // 40 is left.
  const int64_t distance = std::min(left, speed * mover.elapsed / mover.interval);
  const Point movement = mover.Triple(kMovement);
  Point drawn;
  for (size_t axis = 0; axis < drawn.size(); ++axis) {
    drawn[axis] = Plus(missile.position[axis], distance * movement[axis] / divisor);
  }
  if (Rd8(mover.address + kArcs)) {
    // The arc comes on top of the straight movement and goes by time, not by the capped distance.
    // A term below kFall lowers the missile.
    drawn[2] = Plus(drawn[2], (mover.Int(kArcTerm) - kFall) * mover.elapsed / mover.interval);
  }
  ShowAhead(c, mover.address, missile, drawn);
}

}  // namespace

void MoveAhead(Ctx& c, uint32_t timer, int32_t now) {
  if (!Readable(timer, kTimerDue + 4)) return;
  const int64_t interval = RdInt(timer + kTimerInterval);
  // The last step was one interval before the due time. Due at 1000 with an interval of 50, a
  // timer has 30 elapsed at 980, and 60 at 1010 when it is late.
  const int64_t elapsed = interval + Since(RdInt(timer + kTimerDue), now);
  if (interval <= 0 || elapsed <= 0) return;
  // A late timer is followed for less than two intervals, so for 50 the most is 99.
  const Mover mover = {timer, interval, std::min(elapsed, 2 * interval - 1)};
  switch (VtableOf(timer)) {
    case kArmyMoverVtable:
      return DrawAhead(c, mover);
    case kCombatWalkVtable:
      return WalkAhead(c, mover);
    case kFlightVtable:
      return FlightAhead(c, mover);
    case kMissileVtable:
      return MissileAhead(c, mover);
  }
}

}  // namespace recomp::gen
