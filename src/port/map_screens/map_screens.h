// Random maps inside the game's new-game dialog: a row of buttons under its list, and over it the
// panel in which a map is set up. They show as the presentation's badge. For the main thread.
#pragma once

#include <SDL3/SDL_events.h>

#include <string>

#include "port/ui/view.h"

namespace qv {

// Once for every frame. While the dialog is `shown`, it covers l, t, r, b in frame pixels and lists
// `folder`, a guest path that ends in a backslash, with the file `selected`.
// True when a map was written or removed: the list is to be read again. After a new map `open`, if
// given, names the guest folder that holds it.
bool RandomMapPass(bool shown, int l, int t, int r, int b, const std::string& folder,
                   const std::string& selected, std::string* open);

// Whether the guest path ends in "\RandomMaps\", in any letter case.
bool IsRandomMapsFolder(const std::string& folder);

// Whether the panel waits for typed text.
bool RandomMapTyping();

// Their place in the input chain. True takes the event.
bool RandomMapInput(const SDL_Event& event, FramePoint pointer);

}  // namespace qv
