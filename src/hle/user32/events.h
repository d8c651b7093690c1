// The event pump, and the sources of made-up events that it runs. All of it on the main thread.
#pragma once

#include <SDL3/SDL_events.h>

#include <chrono>
#include <cstdint>
#include <optional>

#include "hle/user32/input.h"

namespace recomp::hle::user32 {

// events.cpp: every event ends here, be it the host's or made up.
void HandleSdlEvent(const SDL_Event& event);

// Returns when there is an event for the pump to fetch.
void WaitForHostEvent(std::chrono::milliseconds at_most);

// Shows the event to a hook; true when it is to go no further.
bool TakenBy(InputHook hook, const SDL_Event& event);

void LoseFocus(uint32_t hwnd);

// held_motions.cpp
void HoldMotionsBack();
std::optional<SDL_Event> TakeHeldMotion();  // once the pump has emptied SDL's queue

// touch.cpp
void HandleFinger(const SDL_TouchFingerEvent& event, uint64_t now_ns);
void CheckLongPress(uint64_t now_ns);

// gamepad.cpp
void PadTick(uint64_t now_ns);
void NotePadPluggedIn();

// test_input.cpp. The times of the test switches count from the pump's first pass.
void ApplyTestZoom();
void InjectTestStall(double seconds);
void InjectTestFocus(double seconds);
void InjectTestInput(double seconds);

}  // namespace recomp::hle::user32
