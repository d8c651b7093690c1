/*
 * Keeps the running movers in an unsorted list and calls the step of those whose time has come.
 * TimerPass reads the clock once and searches for the earliest mover anew after each step.
 */
#include "game/engine/timers.h"

#include "game/engine/canvas.h"

typedef union TimerManager {
  AT(12, Node* movers);
} TimerManager;

#define timer_manager VARIABLE_AT(0x00ABDC98, TimerManager*)

static Node* Movers(void) {
  if (!timer_manager) {
    timer_manager = Allocate(sizeof(TimerManager));
    timer_manager->movers = NewList();
  }
  return timer_manager->movers;
}

int WINAPI GameTimeItself(void) {
  return GetTickCount();
}

void StartMover(void* any, Class* type, int interval) {
  Mover* const mover = any;
  // A mover that already runs would else be in the list twice.
  StopMover(mover);
  mover->methods = VirtualTable(type);
  mover->interval = interval;
  mover->due = GameTime() + interval;
  InsertBefore(Movers(), mover);
}

void StopMover(void* mover) {
  Remove(Movers(), mover);
}

static Mover* NextDue(void) {
  Mover* next = NULL;
  FOR_EACH(node, Movers()) {
    Mover* const mover = node->item;
    if (!next || mover->due < next->due) next = mover;
  }
  return next;
}

// A step may stop movers and start others. It frees none: they lie in windows or last for ever.
int WINAPI TimerPassItself(void) {
  const int now = GameTime();
  Mover* mover;
  while ((mover = NextDue()) && mover->due <= now) {
    mover->methods->step(mover);
    // The interval is read after the step, which may change it. At least 1 is added, or an
    // interval of 0 would keep this loop going for ever.
    mover->due = now + Max(mover->interval, 1);
  }
  return mover ? mover->due - now : 0;
}
