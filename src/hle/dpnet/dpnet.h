// DirectPlay 8, through which the game plays over the LAN: its peer and address objects, on the
// transport of lan/. It has no lock: everything has to happen on the game's main thread.
#pragma once

#include "runtime/cpu/ctx.h"

namespace recomp::hle {

// Until this call the game finds no DirectPlay. On the main thread, before the imports are bound.
void EnableDirectPlay();

// Polls the session and a search for sessions, and hands the game the messages that wait for it.
void PumpDirectPlay(Ctx& ctx);

}  // namespace recomp::hle
