// What the rest of the program asks of the window layer: its main thread, SDL's video and events,
// and the host's window behind one of the guest's.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/cpu/ctx.h"

struct SDL_MessageBoxData;
struct SDL_Window;

namespace recomp {

// Only the main thread starts SDL's video and fetches events. Until it is named, it is the one that
// started the program.
void SetMainThread();
bool OnMainThread();

// Starts SDL's video unless it is up. Ends the program when that fails, and off the main thread.
void EnsureSdlVideo();

// Without a display SDL's video starts all the same, with windows that nobody can see, let alone
// close. This tells, once it is up.
bool HasDisplay();

// For whoever starts SDL's video: what the X server refuses no longer ends the program. Without the
// server it ends as at a logout.
void OutlastX11Errors();

// A run that nobody watches (QV_BACKGROUND): it takes no input and asks no questions.
bool Background();

// What shows the game's message boxes in place of SDL_ShowMessageBox, and as that does.
using MessageBoxHook = bool (*)(const SDL_MessageBoxData* box, int* chosen);
void SetMessageBoxHook(MessageBoxHook hook);

// Turns the host's events into messages. Does nothing off the main thread or without video.
void PumpHostEvents();

// Runs on the main thread whenever the guest asks for a message, before the events are fetched.
using GuestMessagePumpHook = void (*)(Ctx&);
void SetGuestMessagePumpHook(GuestMessagePumpHook hook);

// Null for a child window and for what is no window.
SDL_Window* SdlWindowFor(uint32_t hwnd);

// What the game draws into, in its pixels: the window's display mode, or else its client area.
void ClientAreaSize(uint32_t hwnd, int* w, int* h);

// Shows a window without a message to it.
void ShowWindowNoActivate(uint32_t hwnd);

// For the player the program has ended then, though it may still have work to do.
void HideHostWindows();

// A window of the calling thread without a class or a procedure; gives its handle.
uint32_t CreateSdl2Window(const std::string& utf8_title, int w, int h, uint64_t sdl_flags,
                          SDL_Window** host);
void DestroySdl2Window(uint32_t hwnd);

// A window's device context is its handle with a mark; that of window 0 is the screen's.
inline constexpr uint32_t kWindowDcMark = 0x40000000;
inline constexpr uint32_t kScreenDc = 0x00D00001;
constexpr uint32_t DcForWindow(uint32_t hwnd) {
  return hwnd ? hwnd | kWindowDcMark : kScreenDc;
}
constexpr uint32_t WindowForDc(uint32_t dc) {
  return dc & kWindowDcMark ? dc & ~kWindowDcMark : 0;
}

}  // namespace recomp
