// Every key, text and mouse event is offered to our own screens, one after the other, before the
// game gets it. On the main thread, with no lock held between them.
#pragma once

#include <SDL3/SDL_events.h>

namespace qv {

// Puts the chain into the window layer. Once is enough, and more does no harm.
void InstallAppInput();

// The first in the chain; true takes the event. Setting it installs the chain.
void SetMenuInputHook(bool (*hook)(const SDL_Event&));

// The chain itself. True when the event was taken.
bool OnAppInput(const SDL_Event& event);

// Offers an event to some of our screens. True when they took it. A gamepad's events come here
// twice: the menu gets them before the chain does.
bool OfferToScreens(const SDL_Event& event, bool (*screens)(const SDL_Event&));

}  // namespace qv
