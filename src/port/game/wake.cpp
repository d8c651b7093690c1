#include "port/game/wake.h"

#include <SDL3/SDL_init.h>
#include <SDL3/SDL_keyboard.h>
#include <SDL3/SDL_mouse.h>

#include <atomic>

#include "gfx/geometry.h"
#include "hle/user32/input.h"
#include "hle/user32/made_up_events.h"

namespace qv {
namespace {

using recomp::gfx::PointF;
using recomp::hle::user32::InWindow;
using recomp::hle::user32::MotionEvent;

std::atomic<bool> g_redraw_requested = false;

// Only the main thread may ask SDL for these, so it keeps them for the others.
std::atomic<SDL_WindowID> g_focus = 0;
std::atomic<PointF> g_pointer = PointF{};
std::atomic<bool> g_pointer_moved = false;
std::atomic<bool> g_pointer_scripted = false;  // and so in frame pixels

void LookAtFocus() {
  SDL_Window* window = SDL_GetMouseFocus();
  if (!window) window = SDL_GetKeyboardFocus();
  g_focus = window ? SDL_GetWindowID(window) : 0;
  if (g_pointer_moved) return;
  PointF pointer;
  SDL_GetMouseState(&pointer.x, &pointer.y);
  g_pointer = pointer;
}

}  // namespace

void WakeIdleGame() {
  RequestRedraw();
  if (SDL_IsMainThread()) LookAtFocus();
  if (const SDL_WindowID window = g_focus) WakeGame(window, 0);
}

void RequestRedraw() {
  g_redraw_requested = true;
}

bool TakeRandomMapRedraw() {
  LookAtFocus();
  return g_redraw_requested.exchange(false);
}

void NotePointer(const SDL_MouseMotionEvent& motion) {
  if (motion.which == recomp::kTestRelative) return;
  g_pointer = PointF{motion.x, motion.y};
  g_pointer_scripted = motion.which == recomp::kTestPointer;
  g_pointer_moved = true;
}

void WakeGame(SDL_WindowID window, SDL_MouseID mouse) {
  // That one wakes the game as well, and ours behind it would take the pointer back.
  if (SDL_HasEvent(SDL_EVENT_MOUSE_MOTION)) return;
  if (g_pointer_scripted) mouse = recomp::kTestPointer;
  SDL_Event event = InWindow(MotionEvent(mouse, g_pointer, {}), window);
  SDL_PushEvent(&event);
}

}  // namespace qv
