// Kestrune's own menu: a row of icons over the game's main menu, and the panels that open from it.
// It shows as the presentation's badge, once the language is settled and the game's art is read.
// For the main thread.
#pragma once

namespace qv {

// Once for every frame: answers the player's input, and places the row or the open panel. `shown`
// is whether the main menu is on screen; without it a panel closes. (x, y) is the top right corner
// of the row, in frame pixels. It may present the frame again, so hold no lock.
void ShowLanguageButton(bool shown, int x, int y);

}  // namespace qv
