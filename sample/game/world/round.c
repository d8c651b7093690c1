// The three movers of a battle. Each lies 8 bytes into an order, which is what gets ended.
#include "game/engine/text.h"
#include "game/world/field.h"
#include "game/world/party.h"

enum { kStepTime = 100, kFacingShift = 13, kTurn = 0x20, kLegs = 6, kLegLength = 64 };

// Entries of a path lie 36 bytes apart, a stride that the array sets. The facing starts at bit 13
// of the flags.
typedef union Leg {
  AT(8, DWORD flags);
  char whole[36];
} Leg;

// The path doubles as a mark: it is NULL unless the walk is under way, which EndRound relies on.
typedef union WalkMover {
  Mover mover;
  AT(36, Field* field);
  AT(72, Figure* creature);
  AT(84, int reach);  // what is left of this leg
  AT(92, int speed);
  AT(100, const Leg* path);
  AT(116, int leg, haste, divisor);
} WalkMover;

// The arrays hold x, y and z in that order. A state above 0 means that the flight is under way.
typedef union FlightMover {
  Mover mover;
  AT(36, Field* field);
  AT(72, Figure* creature);
  AT(80, int heading[3], speed[3], target[3], state);
  AT(140, Figure* shadow);
  AT(156, int divisor);
} FlightMover;

// The distance left counts down to 0, where the shot ends, and so also tells EndRound whether it
// is under way.
typedef union MissileMover {
  Mover mover;
  AT(36, Field* field);
  AT(80, Place3 movement; int divisor, distance_left);
  AT(104, BYTE arcs);
  AT(112, Figure* missile; int speed);
  AT(132, int arc);
} MissileMover;

typedef union WalkOrder {
  AT(8, WalkMover walk);
} WalkOrder;
typedef union FlightOrder {
  AT(8, FlightMover flight);
} FlightOrder;
typedef union ShotOrder {
  AT(8, MissileMover shot);
} ShotOrder;

void METHOD WalkStep(WalkMover* walk);
void METHOD FlightStep(FlightMover* flight);
void METHOD MissileStep(MissileMover* shot);
void METHOD EndWalk(WalkOrder* order);
void METHOD EndFlight(FlightOrder* order);
void METHOD EndShot(ShotOrder* order);

static Class walk_class = {0x0098E9BC, ".?AVt_combat_walk@@", {WalkStep}, NULL};
static Class flight_class = {0x0098E98C, ".?AVt_combat_flight@@", {FlightStep}, NULL};
static Class missile_class = {0x0098D1FC, ".?AVt_missile_mover@@", {MissileStep}, NULL};

// There is one order of each kind, whatever the field, so only one round can run at a time. They
// are static because the timers still use the movers after StartRound has returned.
static WalkOrder walk_order;
static FlightOrder flight_order;
static ShotOrder shot_order;

static void Step(Field* field, Figure* figure, Place3 to) {
  Place(field, figure, &to);
  // The animation wraps round: after frame 5 of 6 comes frame 0.
  SetFrame(field, figure, (figure->frame + 1) % FrameCount(figure));
  AddToTrail(to.x, to.y, to.z);
}

// Has to run exactly once for each mover started, or the count of moving figures goes wrong. The
// last place enters the trail a second time here, after the step that reached it.
static void Ended(void* mover, Field* field, const Figure* figure) {
  StopMover(mover);
  AddToTrail(figure->at.x, figure->at.y, figure->at.z);
  if (--field->moving == 0) Log("the round is over, trail %08X", journey.trail);
}

void METHOD WalkStepItself(WalkMover* walk) {
  Figure* const creature = walk->creature;
  // The shift binds tighter than the mask: flags of 0x2020 give facing 1.
  creature->facing = walk->path[walk->leg].flags >> kFacingShift & 31;
  const Point* const direction = Direction(creature->facing);
  // With speed 48, haste 16 and divisor 2 a step covers 32, so a leg of 64 takes two steps and the
  // six legs take twelve.
  const int distance = Min(walk->reach, (walk->speed + walk->haste) / walk->divisor);
  const Point to = {creature->at.x + distance * direction->x,
                    creature->at.y + distance * direction->y};
  Step(walk->field, creature, (Place3){to.x, to.y, GroundHeight(walk->field, creature, &to)});
  if ((walk->reach -= distance) > 0) return;
  walk->reach = kLegLength;
  // Ending here keeps the next step from reading past the last leg.
  if (++walk->leg == kLegs) EndWalk(&walk_order);
}

void METHOD EndWalkItself(WalkOrder* order) {
  WalkMover* const walk = &order->walk;
  Ended(walk, walk->field, walk->creature);
  // Without this, EndRound would end a finished walk again while the others still move, and lower
  // the count twice.
  walk->path = NULL;
}

// The shadow lies off the flyer by the same amount in x and y, which grows with the body: a size
// of 2 gives 18.
static Place3 ShadowOf(Figure* flyer) {
  const int offset = 8 * BodySize(&flyer->body) + 2;
  return (Place3){flyer->at.x + offset, flyer->at.y + offset, flyer->at.z};
}

// Each axis moves on its own and stops at its target. From 0, -20, 40 the steps are 30, 5 and 3,
// so y is there after 13 steps, z after 14 and x after 15, which ends the flight.
void METHOD FlightStepItself(FlightMover* flight) {
  const Place3 at = flight->creature->at;
  int to[3] = {at.x, at.y, at.z};
  BOOL arrived = 1;
  for (int axis = 0; axis < 3; ++axis) {
    const int step = flight->heading[axis] * flight->speed[axis] / flight->divisor;
    // A positive step may not go above the target, and a negative one not below it.
    to[axis] = (step > 0 ? Min : Max)(to[axis] + step, flight->target[axis]);
    arrived &= to[axis] == flight->target[axis];
  }
  // The shadow's old place enters the trail with height 0, before Step moves it and adds the new
  // one.
  AddToTrail(flight->shadow->at.x, flight->shadow->at.y, 0);
  Step(flight->field, flight->creature, (Place3){to[0], to[1], to[2]});
  // The shadow follows second, since its place is worked out from where the flyer now is.
  Step(flight->field, flight->shadow, ShadowOf(flight->creature));
  if (arrived) EndFlight(&flight_order);
}

void METHOD EndFlightItself(FlightOrder* order) {
  FlightMover* const flight = &order->flight;
  Ended(flight, flight->field, flight->creature);
  flight->state = 0;
}

void METHOD MissileStepItself(MissileMover* shot) {
  const int distance = Min(shot->distance_left, shot->speed);
  const Place3 at = shot->missile->at;
  // The arc falls from 19 to -19 over the 20 steps of a shot, and these sum to 0, so it ends at
  // the height it would have without an arc.
  shot->arc -= 2;
  // Multiplying before dividing matters: 22 * 430 / 440 gives 21, while 430 / 440 alone would be
  // 0. Twenty such steps take x from 60 to 480, where the enemy stands.
  Step(shot->field, shot->missile,
       (Place3){at.x + distance * shot->movement.x / shot->divisor,
                at.y + distance * shot->movement.y / shot->divisor,
                at.z + distance * shot->movement.z / shot->divisor + shot->arc});
  if ((shot->distance_left -= distance) == 0) EndShot(&shot_order);
}

void METHOD EndShotItself(ShotOrder* order) {
  MissileMover* const shot = &order->shot;
  Ended(shot, shot->field, shot->missile);
  // EndRound may stop a shot halfway, so the rest is cleared to mark it as over.
  shot->distance_left = 0;
  shot->missile->shown = 0;
}

void LineUp(Field* field) {
  Figure* const figures = field->figures;
  figures[kWalker].facing = 0;
  Place(field, &figures[kWalker], &(Place3){40, 0, 1});
  Place(field, &figures[kFlyer], &(Place3){0, -20, 40});
  const Place3 shadow = ShadowOf(&figures[kFlyer]);
  Place(field, &figures[kShadow], &shadow);
  Place(field, &figures[kMissile], &(Place3){60, 0, 0});
  Place(field, &figures[kEnemy], &(Place3){480, 64, 12});
}

static void StartWalk(Field* field) {
  // Static, since the walk keeps a pointer to it. The third leg alone has facing 1; the others
  // have 0.
  static const Leg kPath[kLegs] = {
      {.flags = 0},     {.flags = 0}, {.flags = 1 << kFacingShift | kTurn},
      {.flags = kTurn}, {.flags = 0}, {.flags = 0}};
  WalkMover* const walk = &walk_order.walk;
  walk->field = field;
  walk->creature = &field->figures[kWalker];
  walk->path = kPath;
  walk->leg = 0;
  walk->reach = kLegLength;
  walk->speed = 48, walk->haste = 16, walk->divisor = 2;
  StartMover(walk, &walk_class, kStepTime);
}

static void StartFlight(Field* field) {
  static const int kHeading[] = {15, 2, 2}, kSpeed[] = {8, 10, 6}, kTarget[] = {450, 44, 80};
  FlightMover* const flight = &flight_order.flight;
  flight->field = field;
  flight->creature = &field->figures[kFlyer];
  flight->shadow = &field->figures[kShadow];
  for (int axis = 0; axis < 3; ++axis) {
    flight->heading[axis] = kHeading[axis];
    flight->speed[axis] = kSpeed[axis];
    flight->target[axis] = kTarget[axis];
  }
  flight->divisor = 4;
  flight->state = 1;
  StartMover(flight, &flight_class, kStepTime);
}

static void StartShot(Field* field) {
  MissileMover* const shot = &shot_order.shot;
  shot->field = field;
  shot->missile = &field->figures[kMissile];
  shot->missile->shown = 1;
  shot->movement = (Place3){430, 74, 12};
  // At 22 a step, 440 makes 20 steps. The first arc of 21 suits just that number, so a change to
  // either needs a new arc.
  shot->divisor = shot->distance_left = 440;
  shot->speed = 22;
  shot->arcs = 1;
  shot->arc = 21;
  StartMover(shot, &missile_class, kStepTime);
}

void StartRound(Field* field) {
  if (field->moving > 0) return;
  LineUp(field);
  // Counted before the movers start, because each end takes one off and the last one reports the
  // round.
  field->moving = 3;
  StartWalk(field);
  StartFlight(field);
  StartShot(field);
}

// Ends only what is still under way. A walk is over after 12 steps, while a shot takes 20, so the
// marks of the three differ in the middle of a round.
void EndRound(Field* field) {
  if (field->moving == 0) return;
  if (walk_order.walk.path) EndWalk(&walk_order);
  if (flight_order.flight.state > 0) EndFlight(&flight_order);
  if (shot_order.shot.distance_left > 0) EndShot(&shot_order);
}
