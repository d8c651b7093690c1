/*
 * Lays out a whole drag beforehand as a queue of delayed mouse events, which SDL's timer thread
 * then pushes one by one while the caller goes on. The threads meet in g_end_ns: it tells when the
 * last drag ended, and ComesAmidDrag compares the times of events with it. One drag has to be over
 * before the next is given, since both would use that one value.
 */
#include "port/army_taps/drag.h"

#include <SDL3/SDL_timer.h>

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>

#include "hle/user32/gamepad.h"
#include "hle/user32/made_up_events.h"
#include "port/ui/clicks.h"

namespace qv::army_taps {
namespace {

namespace user32 = recomp::hle::user32;
using recomp::gfx::PointF;

constexpr uint32_t kStepMs = 40, kBeforeDropMs = 80;
constexpr int kMoves = 6;

struct Step {
  uint32_t delay_ms;  // before it
  SDL_Event e;
};
using Steps = std::deque<Step>;

constexpr uint64_t kNotYet = UINT64_MAX;
std::atomic<uint64_t> g_end_ns = 0;  // of the last drag

SDL_Event Motion(PointF to, SDL_MouseButtonFlags held) {
  SDL_Event event = user32::MotionEvent(recomp::kTestPointer, to, {});
  event.motion.state = held;
  return event;
}

SDL_Event LeftButton(bool down) {
  SDL_Event event = user32::ButtonEvent(SDL_BUTTON_LEFT, down);
  event.button.which = kTapDragMouse;
  return event;
}

Steps StepsOf(SDL_WindowID window, PointF from, PointF to) {
  Steps steps = {{0, Motion(from, 0)}, {kStepMs, LeftButton(true)}};
  for (int i = 1; i <= kMoves; ++i) {
    // Multiplied before it is divided, so the last move lands on the target itself: from 100 to
    // 160 the moves are at 110, 120 and so on up to 160.
    const PointF at = {from.x + (to.x - from.x) * i / kMoves,
                       from.y + (to.y - from.y) * i / kMoves};
    steps.push_back({kStepMs, Motion(at, SDL_BUTTON_LMASK)});
  }
  steps.push_back({kBeforeDropMs, LeftButton(false)});
  steps.push_back({kStepMs, Motion(to, 0)});
  for (Step& step : steps) step.e = user32::InWindow(step.e, window);
  return steps;
}

// The timer owns the steps. It is called again after what it gives, and never after 0.
uint32_t NextStep(void* owned, SDL_TimerID, uint32_t) {
  auto* const steps = static_cast<Steps*>(owned);
  SDL_Event event = steps->front().e;
  steps->pop_front();
  // 0 stands for an empty queue, so no step after the first may have a delay of 0: the rest would
  // be deleted unplayed.
  const uint32_t delay_ms = steps->empty() ? 0 : steps->front().delay_ms;
  recomp::KeepPadPointer(delay_ms > 0);
  if (delay_ms == 0) {
    delete steps;
    g_end_ns = SDL_GetTicksNS();  // so that the last event already tells of it
  }
  SDL_PushEvent(&event);
  return delay_ms;
}

}  // namespace

void GiveDrag(SDL_WindowID window, int x0, int y0, int x1, int y1) {
  const auto point = [](int x, int y) {
    return PointF{static_cast<float>(x), static_cast<float>(y)};
  };
  auto steps = std::make_unique<Steps>(StepsOf(window, point(x0, y0), point(x1, y1)));
  // Before the timer starts, or this could overwrite the end that the timer thread has already
  // noted.
  g_end_ns = kNotYet;
  if (SDL_AddTimer(1, NextStep, steps.get())) {
    steps.release();
  } else {
    g_end_ns = 0;
  }
}

bool IsMadeUp(const SDL_Event& event) {
  return event.type == SDL_EVENT_MOUSE_MOTION ? event.motion.which == recomp::kTestPointer
                                              : event.button.which == kTapDragMouse;
}

bool ComesAmidDrag(const SDL_Event& event) {
  if (TimeOf(event) < g_end_ns) return true;
  if (IsMadeUp(event)) g_end_ns = 0;  // what follows is later, though it may tell an earlier time
  return false;
}

}  // namespace qv::army_taps
