// A game may compute for half a minute without asking for messages. The motions of a fast mouse
// would fill SDL's queue meanwhile, which then loses the click that follows. So beyond a number
// that is never reached in play only the newest motion waits, outside the queue, until another
// event or the pump comes for it.
#include <SDL3/SDL_events.h>

#include <mutex>
#include <optional>
#include <utility>

#include "hle/user32/events.h"

namespace recomp::hle::user32 {
namespace {

constexpr int kMostInQueue = 1000;

std::mutex g_held_mu;
int g_in_queue = 0;
std::optional<SDL_Event> g_held;

// SDL asks this of each event, on the thread that adds it.
bool MayEnterQueue(void*, SDL_Event* event) {
  const std::lock_guard lock(g_held_mu);
  const bool motion = event->type == SDL_EVENT_MOUSE_MOTION;
  if (motion && g_in_queue < kMostInQueue) {
    ++g_in_queue;
    return true;
  }
  std::optional<SDL_Event> before = std::exchange(g_held, std::nullopt);
  if (motion) g_held = *event;
  if (before && motion && before->motion.which == event->motion.which) {
    g_held->motion.xrel += before->motion.xrel;
    g_held->motion.yrel += before->motion.yrel;
  } else if (before) {
    SDL_PeepEvents(&*before, 1, SDL_ADDEVENT, 0, 0);
  }
  return !motion;
}

}  // namespace

void HoldMotionsBack() {
  SDL_SetEventFilter(MayEnterQueue, nullptr);
}

std::optional<SDL_Event> TakeHeldMotion() {
  const std::lock_guard lock(g_held_mu);
  g_in_queue = 0;
  return std::exchange(g_held, std::nullopt);
}

}  // namespace recomp::hle::user32
