// The guest's pointer: where it is, and what the host's mouse events make of it.
#pragma once

#include <SDL3/SDL_events.h>

#include <atomic>
#include <cstdint>
#include <optional>

#include "hle/user32/geometry.h"

namespace recomp::hle::user32 {

// In screen pixels. Any thread reads and sets it.
inline std::atomic<Point> g_mouse = Point{};

// The host's pointer in client pixels, also beside the picture, and whether it is over a window.
inline std::atomic<Point> g_real = Point{};
inline std::atomic<bool> g_pointer_inside = false;

// mouse.cpp, on the main thread
void TranslateMotion(uint32_t hwnd, const SDL_MouseMotionEvent& event);
void TranslateButton(uint32_t hwnd, const SDL_MouseButtonEvent& event);
std::optional<SDL_MouseWheelEvent> InWholeSteps(SDL_MouseWheelEvent event);
void TranslateWheel(uint32_t hwnd, const SDL_MouseWheelEvent& event);
void ForgetClick();               // the next one is the first to the game
void PointerLeft(uint32_t hwnd);  // the host's window
void FindPointer(uint32_t hwnd);  // where it has stayed while another window had the focus
bool GameHoldsButton(uint8_t sdl_button);
void ReleaseButtons(uint32_t hwnd);  // now, and not again when the player lets go

// A pointer that is gone moves away from the edges, though not before the game has had time to ask
// where the last click was.
void StopScrolling(uint32_t hwnd);
void LetScroll();                       // the pointer is back
void MoveGonePointer(uint64_t now_ns);  // in each pass of the pump

// In the points of the host's window. Nothing before the first motion.
std::optional<gfx::PointF> PointerInWindow(uint32_t hwnd);

// cursor.cpp. Shows or hides it as the guest has asked, which may have been before SDL was up.
void UpdateSystemCursor();
// On a thread that may call SDL. The cursor is shown while there is a box.
void NoteMessageBox(bool open);

// A clip waits for a window that holds it, and belongs to that one from then on.
void AttachClip();
void DetachClip(uint32_t hwnd);
std::optional<Rect> ClipOf(uint32_t hwnd);

}  // namespace recomp::hle::user32
