// SDL wants its window calls on the main thread, and the guest makes them on any. This is the one
// door for them: on the main thread a call runs at once, from any other it is queued until the main
// thread next fetches events. Calls run in the order in which they were made. Hold no lock.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>

struct SDL_Window;

namespace recomp::hle::user32 {

inline std::atomic<bool> g_sdl_up = false;

void CallOnMainThread(std::function<void()> call);

// With the window's host window, provided that it has one by then.
void CallWithHostWindow(uint32_t hwnd, std::function<void(SDL_Window*)> call);

// For a call with a result. The main thread may itself be waiting for the caller: when it has not
// begun the call after a while, the caller makes it.
void CallOnMainThreadAndWait(const std::function<void()>& call);

void RunQueuedCalls();

}  // namespace recomp::hle::user32
