// What the port does for each of the game's frames, and between them.
#pragma once

#include "runtime/cpu/ctx.h"

namespace recomp::gen {

// The per-frame pass: places our own screens, widens and centres the game's, and sees to the side
// pictures. It runs about twice a frame, so it only looks unless something has changed.
void KeepWide(Ctx& c);

// For each time the game asks for a message. An idle game shows no frames, so this shows the last
// one again when a screen of ours has changed.
void RefreshRandomMapOverlay(Ctx& c);

}  // namespace recomp::gen
