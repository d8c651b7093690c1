// DirectPlay 8, through which the game plays over the LAN: its peer and address objects, on the
// transport of lan/. The game may call them on any thread; its message handler runs on the main
// one.
#pragma once

#include "runtime/cpu/ctx.h"

namespace recomp::hle {

// Until this call the game finds no DirectPlay. On the main thread, before the imports are bound.
void EnableDirectPlay();

// On the main thread. Polls the session and a search for sessions, and hands the game the messages
// that wait for it.
void PumpDirectPlay(Ctx& ctx);

}  // namespace recomp::hle
